// The fonts that metafiles name, and the characters that their codes stand for. Most of these fonts are not
// installed, so their codes must be converted to Unicode.
#pragma once

#include <cstdint>

#include <QByteArrayView>
#include <QString>

namespace pixolan {

// What both kinds of metafiles store between a font's numbers and its name.
struct TStoredFontFlags {
    uint8_t Italic, Underline, StrikeOut, CharSet, OutPrecision, ClipPrecision, Quality, PitchAndFamily;
};

struct TMetafileFont {
    double Height = -12; // negative: of the em square, positive: of the whole line
    double Angle = 0;    // degrees, counter-clockwise
    int Weight = 0;      // 0 is normal
    bool Italic = false;
    bool Underline = false;
    bool StrikeOut = false;
    uint8_t CharSet = 0;
    QString Face;

    // `Stored` must have Height, Escapement, Weight and Flags.
    template <typename Stored>
    static TMetafileFont From(const Stored& font, const QString& face) {
        return {
            double(font.Height),       font.Escapement / 10.0,    font.Weight,        font.Flags.Italic != 0,
            font.Flags.Underline != 0, font.Flags.StrikeOut != 0, font.Flags.CharSet, face};
    }

    bool IsInstalled() const; // the font itself, not a substitute
    bool IsSymbolic() const;  // its codes are signs, not letters
    // Whether the font has the symbol character set, and neither it nor a substitute is installed.
    bool IsUnknownSymbolic() const;
    // Uses the code page of the font's character set.
    QString Decode(QByteArrayView bytes) const;
};

// Both replace each code with one character. Unknown codes become blanks, and the result is then false.
bool SymbolsToText(QString& codes, const TMetafileFont& font);
bool GlyphNumbersToText(QString& numbers, const TMetafileFont& font);

}
