// The control words that format letters and paragraphs. Their effect ends with the group.
#pragma once

#include "layers/rtf/rtf_header.h"

namespace pixolan {

// Word processors keep a font, a size and the like for each kind of script. Complex ones are Arabic, Hebrew
// and Thai, for example, and Asian ones Chinese, Japanese and Korean.
enum class TRtfScript : uint8_t { Western, Complex, Asian };
// Returns nothing for digits, blanks and signs, which take the script of their neighbours.
std::optional<TRtfScript> ScriptOf(QChar letter);

struct TRtfLetters {
    // Values that aren't set are those of `Style`.
    struct TOfScript {
        std::optional<TRtfFont> Font;
        std::optional<int> Size;
        std::optional<bool> Bold, Italic;
    };

    // Returns false for a word that doesn't format letters.
    bool Take(const TRtfToken& word, const TRtfHeader& header);
    void SetFont(int number, const TRtfHeader& header);
    TPXCharStyle StyleOf(TRtfScript script) const;
    void TakeDirection(bool isRightToLeft);

    TPXCharStyle Style; // of Western letters
    TOfScript Complex, Asian;
    TRtfScript Associated = TRtfScript::Complex; // what the words with an "a", such as \af, are for
    std::optional<TRtfScript> Signs;             // the script of characters that have none, if it is known
    bool IsAfterLtrch = false;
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
