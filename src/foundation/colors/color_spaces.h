// Colours: packing and unpacking, conversions between colour models, colour text.
//
// A TColor holds red in its low byte, an RGB value ($00RRGGBB) and an ARGB value ($AARRGGBB) hold blue there.
// Routines that take a TColor replace system colours by their RGB first, unless they say otherwise.
#pragma once

#include <cstdint>

#include <QByteArray>
#include <QString>

#include "foundation/pxxDefs.h"
#include "platform/graphics/colors.h"

namespace pixolan {

// --- Limits ---

constexpr int ClampInt(int value, int min, int max) {
    return value <= min ? min : value >= max ? max : value;
}
constexpr double ClampDouble(double value, double min, double max) {
    return min > value ? min : value > max ? max : value;
}
constexpr uint8_t ClampByte(int value) {
    return uint8_t(value < 0 ? 0 : value > 255 ? 255 : value);
}
constexpr uint16_t ClampWord(int value) {
    return uint16_t(value < 0 ? 0 : value > 65535 ? 65535 : value);
}

// --- Packing and unpacking ---

constexpr TRGB CreateTRGB(uint8_t r, uint8_t g, uint8_t b) {
    return TRGB{b, g, r};
}
constexpr TRGB48 CreateTRGB48(uint16_t r, uint16_t g, uint16_t b) {
    return TRGB48{r, g, b};
}
constexpr uint32_t MakeARGB(uint8_t r, uint8_t g, uint8_t b, uint8_t a) {
    return uint32_t(a) << 24 | uint32_t(r) << 16 | uint32_t(g) << 8 | b;
}
constexpr TColor CreateColorRGB(uint8_t r, uint8_t g, uint8_t b) {
    return TColor(r | g << 8 | b << 16);
}

TRGB ColorToTRGB(TColor color);
constexpr TColor TRGBToColor(TRGB c) {
    return CreateColorRGB(c.r, c.g, c.b);
}
uint32_t ColorToARGB(TColor color, uint8_t alpha = 255);
// Exchanges red and blue; the top byte stays.
TColor ColorSwapRB(TColor color);
constexpr TRGB RGBValueToTRGB(uint32_t value) {
    return CreateTRGB(uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value));
}
uint32_t ColorToRGBValue(TColor color);
constexpr TRGB48 TRGBToTRGB48(TRGB c) {
    return CreateTRGB48(uint16_t(c.r * 257), uint16_t(c.g * 257), uint16_t(c.b * 257));
}
// Returns "255, 0, 0" for red.
QByteArray TRGBToAnsiText(TRGB color);
// Reads "red,green,blue"; a channel that is missing or no number is 0.
TRGB TextToTRGB(const QString& text);

// These convert between an opacity of 0 to 255 and one of 0 to 1. Values above the range are cut to its end.
double ByteToUnitFloat(int value);
int UnitFloatToByte(double value);

// --- Mixes ---

// Adds `delta` to each channel and keeps it in range.
TRGB OffsetTRGB(TRGB color, int delta);
constexpr TRGB AverageTRGB(TRGB a, TRGB b) {
    return CreateTRGB(uint8_t((a.r + b.r) >> 1), uint8_t((a.g + b.g) >> 1), uint8_t((a.b + b.b) >> 1));
}
TColor AverageColors(TColor a, TColor b);
// A light colour has channels from 105 to 254, any other from 0 to 254.
TColor RandomColor(bool light);

// --- Hue, saturation, lightness: each 0..1 ---

struct THSL {
    double H = 0;
    double S = 0;
    double L = 0;
};

THSL TRGBToHSL(TRGB color);
THSL ColorToHSL(TColor color);
TRGB HSLToTRGB(THSL hsl);
TColor HSLToColor(THSL hsl);
// The mean of the largest and the smallest channel, 0..255; it may end in .5.
double TRGBLightness(TRGB color);

// --- Hue, saturation, value: hue in degrees, 0..359 ---

struct THSV {
    int H = 0;
    int S = 0;
    int V = 0;

    friend bool operator==(const THSV&, const THSV&) = default;
};

// Saturation and value are 0..99; HSVToTRGB brings values outside into range.
THSV TRGBToHSV(TRGB color);
TRGB HSVToTRGB(THSV hsv);
// Saturation and value are 0..255.
THSV RGBToHSVBytes(TRGB color);
TRGB HSVToRGBBytes(THSV hsv);

// --- Luma and chroma ---

struct TYCbCr {
    int Y = 0;
    int Cb = 128;
    int Cr = 128;

    friend bool operator==(const TYCbCr&, const TYCbCr&) = default;
};

// The full-range form of JPEG files.
TYCbCr TRGBToYCbCr(TRGB color);
TRGB YCbCrToTRGB(TYCbCr color);
// Video range: black is 16, white 235.
TRGB YUVToTRGB(int y, int u, int v);

// --- CIE L*a*b* for sRGB, with the white of D50 ---

TCIELab TRGBToCIELab(TRGB color);
TRGB CIELabToTRGB(TCIELab lab);

// --- Colour text ---

// "#RRGGBB"; system colours are not resolved. `clNone` gives "none" where that is allowed.
QString ColorToHtml(TColor color, bool allowNone);
// Reads "#RGB", "#RRGGBB", "none", "transparent" and colour names, also between quotation marks.
TColor HtmlToColor(const QString& text, TColor fallback);
// Reads a colour name such as "clRed", or the number of a TColor, in hexadecimal behind "$" or "0x".
TColor StringToColorDef(const QString& text, TColor fallback);

}
