// The control words that format letters and paragraphs. Their effect ends with the group.
#pragma once

#include "layers/rtf/rtf_header.h"

namespace pixolan {

// Returns whether word processors give the letter the font of complex scripts, such as Arabic, Hebrew and
// Thai.
bool IsComplexLetter(QChar letter);

struct TRtfLetters {
    // Returns false for a word that doesn't format letters.
    bool Take(const TRtfToken& word, const TRtfHeader& header);
    void SetFont(int number, const TRtfHeader& header);
    TPXCharStyle ComplexStyle() const;

    TPXCharStyle Style;
    std::optional<TPXCharStyle>
        Complex; // only the font, its size, bold and italic; if not set, as in `Style`
    int Font = -1;
    bool AllCapitals = false;
};

struct TRtfParagraph {
    bool Take(const TRtfToken& word, const TRtfHeader& header);
    // Returns the style without the properties of a list in the header.
    TPXParaStyle Resolved() const;

    TPXParaStyle Style;
    std::optional<int> Left;  // of all lines but the first
    std::optional<int> First; // of the first line, relative to `Left`
    int Spacing = 0;
    bool SpacingIsMultiple = false;
    TPXTabStop NextTab;
    int ListUse = 0;
    int ListLevel = 0;
    int TableDepth = 0;
};

}
