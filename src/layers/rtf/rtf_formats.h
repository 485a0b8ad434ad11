// The control words that format letters and paragraphs. A group keeps what they set until it closes.
#pragma once

#include "layers/rtf/rtf_header.h"

namespace pixolan {

struct TRtfLetters {
    // False for a word that isn't one of them.
    bool Take(const TRtfToken& word, const TRtfHeader& header);
    void SetFont(int number, const TRtfHeader& header);

    TPXCharStyle Style;
    int Font = -1;
    bool AllCapitals = false;
};

struct TRtfParagraph {
    bool Take(const TRtfToken& word, const TRtfHeader& header);
    // Without what a list of the header says.
    TPXParaStyle Resolved() const;

    TPXParaStyle Style;
    std::optional<int> Left;  // of all lines but the first
    std::optional<int> First; // from that
    int Spacing = 0;
    bool SpacingIsMultiple = false;
    TPXTabStop NextTab;
    int ListUse = 0;
    int ListLevel = 0;
    int TableDepth = 0;
};

}
