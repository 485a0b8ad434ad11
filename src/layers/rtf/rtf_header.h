// The tables at the head of an RTF file, which its text refers to by number.
#pragma once

#include <map>
#include <vector>

#include "layers/rich_text/text_styles.h"
#include "layers/rtf/rtf_tokens.h"

namespace pixolan {

struct TRtfFont {
    QString Name;
    TFontCharset Charset = 1;
    TFontPitch Pitch = fpDefault;
    int CodePage = 0; // 0: the file's
};

struct TRtfListLevel {
    TPXNumbering Numbering = nbArabicNumbers;
    TPXNumberingStyle Style = nsPeriod;
    int Start = 1;
    int Left = 0;
    int First = 0;
};
inline constexpr int RtfListLevels = 9;

// Each Read function reads the rest of the open group, including its closing brace.
struct TRtfHeader {
    void ReadFonts(TRtfTokens& tokens);
    void ReadColors(TRtfTokens& tokens);
    void ReadStyles(TRtfTokens& tokens);
    void ReadLists(TRtfTokens& tokens);
    void ReadListUses(TRtfTokens& tokens);

    TColor Color(int number, TColor automatic) const;
    const TRtfListLevel* ListLevel(int use, int level) const;
    QString Decode(const QByteArray& bytes, const TRtfFont* font) const;

    int CodePage = 1252;
    std::map<int, TRtfFont> Fonts;
    std::vector<TColor> Colors;              // clNone: automatic
    std::map<int, TPXHeadingStyle> Headings; // by the number of the style
    std::map<int, std::vector<TRtfListLevel>> Lists;
    std::map<int, int> ListUses;
};

// Returns the style for the signs before and after the number.
TPXNumberingStyle NumberingStyleOf(const QByteArray& signs);

}
