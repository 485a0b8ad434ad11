/*
 * Converts colours between packed numbers, separate channels, several colour models and text. TRGB
 * is the hub: the variants for a TColor unpack it, call the TRGB routine and pack the result
 * again. Floating-point results are rounded and limited in one helper, while the YCbCr and
 * byte-sized HSV routines stay in whole numbers. Apart from a table built at its first use and the
 * global random generator, nothing is kept between calls.
 */
#include "foundation/colors/color_spaces.h"

#include <algorithm>
#include <array>
#include <cmath>

#include <QRandomGenerator>

#include "platform/graphics/color_names.h"

namespace pixolan {

namespace {

// Limits the value before the cast, because converting a double that does not fit an int is
// undefined. The limits lie one step outside the byte range, and ClampByte does the rest.
uint8_t RoundToByte(double value) {
    return ClampByte(int(std::nearbyint(std::clamp(value, -1.0, 256.0))));
}

// The hue angle, from 0 to 359, of a colour whose channels are not all equal.
int HueDegrees(int r, int g, int b, int max, int min) {
    // The caller must make sure that max exceeds min, or this divides by zero. Red 255, green 0,
    // blue 128 gives -7680 / 255 = -30, which becomes 330.
    int d = max - min;
    int hue = r == max ? (g - b) * 60 / d : g == max ? (b - r) * 60 / d + 120 : (r - g) * 60 / d + 240;
    return hue < 0 ? hue + 360 : hue;
}

// Returns red, green and blue of a hue. `v` is the largest channel, `p` the smallest, `t` the rising and `q`
// the falling one.
std::array<int, 3> HueSector(int sector, int v, int p, int q, int t) {
    switch (sector) {
    case 0:
        return {v, t, p};
    case 1:
        return {q, v, p};
    case 2:
        return {p, v, t};
    case 3:
        return {p, q, v};
    case 4:
        return {t, p, v};
    default:
        return {v, p, q};
    }
}

}

TRGB ColorToTRGB(TColor color) {
    uint32_t c = uint32_t(ColorToRGB(color));
    return CreateTRGB(uint8_t(c), uint8_t(c >> 8), uint8_t(c >> 16));
}

uint32_t ColorToARGB(TColor color, uint8_t alpha) {
    TRGB c = ColorToTRGB(color);
    return MakeARGB(c.r, c.g, c.b, alpha);
}

TColor ColorSwapRB(TColor color) {
    uint32_t c = uint32_t(ColorToRGB(color));
    // The mask keeps the top byte and green in place while the outer two bytes trade places:
    // $00112233 becomes $00332211.
    return TColor((c & 0xFF00FF00u) | (c & 0xFF) << 16 | (c >> 16 & 0xFF));
}

uint32_t ColorToRGBValue(TColor color) {
    return ColorToARGB(color, 0);
}

TRGB TextToTRGB(const QString& text) {
    const QStringList pieces = text.split(',');
    // A missing piece comes back as an empty string, which toInt turns into 0, so short texts need
    // no check.
    auto sample = [&](int index) { return uint8_t(pieces.value(index).trimmed().toInt()); };
    // The braces fill the fields in their order in memory, which is blue, green, red; hence the
    // last piece comes first.
    return {sample(2), sample(1), sample(0)};
}

QByteArray TRGBToAnsiText(TRGB color) {
    return QByteArray::number(color.r) + ", " + QByteArray::number(color.g) + ", " +
           QByteArray::number(color.b);
}

double ByteToUnitFloat(int value) {
    // Only the upper end is limited; a negative value passes through, so -51 gives -0.2.
    return std::min(value, 255) / 255.0;
}

int UnitFloatToByte(double value) {
    // Negative values keep their sign down to -255, matching the opposite conversion: -0.2 gives
    // -51, and 1.5 gives 255.
    return int(std::nearbyint(std::clamp(value * 255, -255.0, 255.0)));
}

TRGB OffsetTRGB(TRGB color, int delta) {
    // Limiting the offset first changes no result, as 255 already reaches either end, and it keeps
    // the sums below from overflowing.
    delta = ClampInt(delta, -255, 255);
    return CreateTRGB(ClampByte(color.r + delta), ClampByte(color.g + delta), ClampByte(color.b + delta));
}

TColor AverageColors(TColor a, TColor b) {
    return TRGBToColor(AverageTRGB(ColorToTRGB(a), ColorToTRGB(b)));
}

TColor RandomColor(bool light) {
    auto channel = [light] {
        auto* random = QRandomGenerator::global();
        return uint8_t(light ? 105 + random->bounded(150) : random->bounded(255));
    };
    // Separate initialisers fix the order of the draws; as arguments of one call they could be
    // evaluated in any order.
    uint8_t r = channel(), g = channel(), b = channel();
    return CreateColorRGB(r, g, b);
}

THSL TRGBToHSL(TRGB color) {
    double r = color.r / 255.0, g = color.g / 255.0, b = color.b / 255.0;
    double max = std::max({r, g, b}), min = std::min({r, g, b});
    THSL hsl{0, 0, (max + min) / 2};
    // A grey has no hue, and going on would divide by zero. It is reported with hue and saturation
    // 0.
    if (max == min)
        return hsl;
    double d = max - min;
    hsl.S = hsl.L < 0.5 ? d / (max + min) : d / (2 - max - min);
    // Counts in sixths of the circle from the largest channel: red starts at 0, green at 2, blue
    // at 4. Hues between magenta and red come out negative and are moved up by one turn.
    hsl.H = (r == max ? (g - b) / d : g == max ? (b - r) / d + 2 : (r - g) / d + 4) / 6;
    if (hsl.H < 0)
        hsl.H += 1;
    return hsl;
}

THSL ColorToHSL(TColor color) {
    return TRGBToHSL(ColorToTRGB(color));
}

TRGB HSLToTRGB(THSL hsl) {
    // Corrects by one turn only, which is enough for the thirds added and subtracted below.
    auto wrapped = [](double hue) { return hue < 0 ? hue + 1 : hue > 1 ? hue - 1 : hue; };
    double h = wrapped(hsl.H), s = ClampDouble(hsl.S, 0, 1), l = ClampDouble(hsl.L, 0, 1);
    if (s == 0) {
        uint8_t grey = RoundToByte(l * 255);
        return CreateTRGB(grey, grey, grey);
    }
    // The largest and the smallest channel. Pure red, with s = 1 and l = 0.5, has q = 1 and p = 0.
    double q = l <= 0.5 ? l * (1 + s) : l + s - l * s;
    double p = 2 * l - q;
    auto channel = [&](double t) {
        t = wrapped(t);
        // Along the circle a channel rises from p to q, stays at q, falls back and stays at p. The
        // three channels read this same curve a third of a turn apart.
        double value = 6 * t < 1   ? p + (q - p) * 6 * t
                       : 2 * t < 1 ? q
                       : 3 * t < 2 ? p + (q - p) * (2.0 / 3 - t) * 6
                                   : p;
        return RoundToByte(value * 255);
    };
    return CreateTRGB(channel(h + 1.0 / 3), channel(h), channel(h - 1.0 / 3));
}

TColor HSLToColor(THSL hsl) {
    return TRGBToColor(HSLToTRGB(hsl));
}

double TRGBLightness(TRGB color) {
    return (std::max({color.r, color.g, color.b}) + std::min({color.r, color.g, color.b})) / 2.0;
}

THSV TRGBToHSV(TRGB color) {
    // The channels are reduced to 0 to 99 before anything else, so neighbouring bytes can share a
    // result and a round trip need not return the same colour.
    auto scaled = [](uint8_t channel) { return int(std::nearbyint(channel / 255.0 * 99)); };
    int r = scaled(color.r), g = scaled(color.g), b = scaled(color.b);
    int max = std::max({r, g, b}), min = std::min({r, g, b});
    THSV hsv{0, max == 0 ? 0 : (max - min) * 99 / max, max};
    // The quotient is 0 exactly when all scaled channels are equal, so this test also protects
    // HueDegrees from a zero divisor.
    if (hsv.S != 0)
        hsv.H = HueDegrees(r, g, b, max, min);
    return hsv;
}

TRGB HSVToTRGB(THSV hsv) {
    int h = hsv.H < 0 ? hsv.H + 360 : hsv.H >= 360 ? hsv.H - 360 : hsv.H;
    int s = ClampInt(hsv.S, 0, 99), v = ClampInt(hsv.V, 0, 99), m = h % 60;
    // 5940 is 99 * 60, the full saturation times the degrees of a sector. Hue 30 with s = v = 99
    // gives 99, 50 and 0, which scale to 255, 129 and 0.
    auto [r, g, b] = HueSector(h / 60, v, v - s * v / 99, v - s * v * m / 5940, v - s * v * (60 - m) / 5940);
    auto scaled = [](int channel) { return RoundToByte(channel / 99.0 * 255); };
    return CreateTRGB(scaled(r), scaled(g), scaled(b));
}

THSV RGBToHSVBytes(TRGB c) {
    int max = std::max({c.r, c.g, c.b}), min = std::min({c.r, c.g, c.b});
    THSV hsv{0, max == 0 ? 0 : (max - min) * 255 / max, max};
    if (hsv.S != 0)
        hsv.H = HueDegrees(c.r, c.g, c.b, max, min);
    return hsv;
}

TRGB HSVToRGBBytes(THSV hsv) {
    // Without this, 360 would land in the last sector at position 0 and give magenta instead of
    // red. Other hues must already be within 0 to 359.
    int h = hsv.H == 360 ? 0 : hsv.H;
    int s = ClampInt(hsv.S, 0, 255), v = ClampInt(hsv.V, 0, 255), m = h % 60;
    auto [r, g, b] =
        HueSector(h / 60, v, v - s * v / 255, v - m * s * v / 15300, v - (60 - m) * s * v / 15300);
    return CreateTRGB(ClampByte(r), ClampByte(g), ClampByte(b));
}

// Calculates with whole numbers, because a grey must keep its luma and stay without a tint.
TYCbCr TRGBToYCbCr(TRGB c) {
    // The luma weights add up to 1000 and those of each chroma to 0, so a grey of 100 gives
    // exactly 100, 128, 128. The added 12800000 is the centre 128 in the same scale, and it keeps
    // the sums positive before the division.
    return {(299 * c.r + 587 * c.g + 114 * c.b) / 1000,
            ClampByte((-16874 * c.r - 33126 * c.g + 50000 * c.b + 12800000) / 100000),
            ClampByte((50000 * c.r - 41869 * c.g - 8131 * c.b + 12800000) / 100000)};
}

TRGB YCbCrToTRGB(TYCbCr c) {
    // Chroma is centred on 128. For a grey both differences are 0, and each channel equals the
    // luma again.
    int cb = c.Cb - 128, cr = c.Cr - 128;
    return CreateTRGB(ClampByte((1000 * c.Y + 1402 * cr) / 1000),
                      ClampByte((100000 * c.Y - 34414 * cb - 71414 * cr) / 100000),
                      ClampByte((1000 * c.Y + 1772 * cb) / 1000));
}

TRGB YUVToTRGB(int y, int u, int v) {
    // Stretches the 219 steps between black and white to the full range: 235 gives 254.9, which
    // rounds to 255.
    double e = 1.164 * (y - 16);
    return CreateTRGB(RoundToByte(e + 1.596 * (v - 128)),
                      RoundToByte(e - 0.813 * (v - 128) - 0.391 * (u - 128)),
                      RoundToByte(e + 2.018 * (u - 128)));
}

// Lab colours in files and profiles have D50 as their white point. The screen's D65 is adapted to it by the
// Bradford matrix, which the numbers below include.
constexpr struct { double X = 0.96422, Z = 0.82521; } LabWhite;

// Undoes the sRGB curve, forms X, Y and Z, and takes Lab from their ratios to the white point.
// Each matrix row adds up to that white, so white gets a = b = 0. Lightness is stored as 0 to 255
// instead of 0 to 100; a and b are whole numbers with a sign.
TCIELab TRGBToCIELab(TRGB color) {
    static const auto linear = [] {
        std::array<double, 256> table;
        for (int i = 0; i < 256; ++i) {
            double c = i / 255.0;
            table[i] = c > 0.04045 ? std::pow((c + 0.055) / 1.055, 2.4) : c / 12.92;
        }
        return table;
    }();
    // Near black the cube root is too steep, so a straight line replaces it there.
    auto f = [](double t) { return t > 0.008856 ? std::cbrt(t) : 7.787 * t + 16.0 / 116; };

    double r = linear[color.r], g = linear[color.g], b = linear[color.b];
    double x = (0.4360747 * r + 0.3850649 * g + 0.1430804 * b) / LabWhite.X;
    double y = 0.2225045 * r + 0.7168786 * g + 0.0606169 * b;
    double z = (0.0139322 * r + 0.0971045 * g + 0.7141733 * b) / LabWhite.Z;
    double lightness = y > 0.008856 ? 116 * f(y) - 16 : 903.3 * y;
    return {RoundToByte(lightness * 2.55), int8_t(std::nearbyint(500 * (f(x) - f(y)))),
            int8_t(std::nearbyint(200 * (f(y) - f(z))))};
}

TRGB CIELabToTRGB(TCIELab lab) {
    // The factor is 100 / 255 and turns the stored byte back into a lightness of 0 to 100.
    double fy = (lab.l * 0.39215686275 + 16) / 116;
    auto cubed = [](double t) {
        double cube = t * t * t;
        return cube > 0.008856 ? cube : (t - 0.13793103448) / 7.787;
    };
    double x = LabWhite.X * cubed(fy + lab.a / 500.0), y = cubed(fy),
           z = LabWhite.Z * cubed(fy - lab.b / 200.0);
    // Lab can describe colours that the screen cannot show; their channels are cut to the range.
    // Negative values take the straight branch, so the power never gets a negative base.
    auto channel = [](double v) {
        return RoundToByte((v > 0.0031308 ? 1.055 * std::pow(v, 1 / 2.4) - 0.055 : 12.92 * v) * 255);
    };
    return CreateTRGB(channel(3.1338561 * x - 1.6168667 * y - 0.4906146 * z),
                      channel(-0.9787684 * x + 1.9161415 * y + 0.0334540 * z),
                      channel(0.0719453 * x - 0.2289914 * y + 1.4052427 * z));
}

QString ColorToHtml(TColor color, bool allowNone) {
    if (allowNone && color == clNone)
        return QStringLiteral("none");
    // The plain cast leaves system colours unresolved. Only the three low bytes are used below, so
    // there are never more than six digits.
    uint32_t c = uint32_t(color);
    uint32_t value = (c & 0xFF) << 16 | (c & 0xFF00) | (c >> 16 & 0xFF);
    return u'#' + QStringLiteral("%1").arg(value, 6, 16, QLatin1Char('0')).toUpper();
}

TColor HtmlToColor(const QString& text, TColor fallback) {
    if (text.size() <= 1)
        return fallback;
    QString name = text;
    if (name.startsWith(u'"'))
        name.remove(0, 1);
    if (name.endsWith(u'"'))
        name.chop(1);
    if (name.compare(u"none", Qt::CaseInsensitive) == 0 ||
        name.compare(u"transparent", Qt::CaseInsensitive) == 0)
        return clNone;
    if (name.startsWith(u'#') && (name.size() == 7 || name.size() == 4)) {
        QString digits = name.mid(1);
        // Doubles the digits from the back, so that an insertion does not move those still to be
        // copied: "1af" becomes "11aaff".
        if (digits.size() == 3)
            for (int i : {2, 1, 0})
                digits.insert(i, digits[i]);
        // The limit of 128 comes first because isxdigit is undefined for values that do not fit an
        // unsigned char. Text that fails here is still tried as a colour name.
        bool hexadecimal = std::all_of(digits.begin(), digits.end(), [](QChar c) {
            return c.unicode() < 128 && std::isxdigit(c.unicode());
        });
        if (hexadecimal)
            return TRGBToColor(RGBValueToTRGB(digits.toUInt(nullptr, 16)));
    }
    return ColorByName(name).value_or(fallback);
}

TColor StringToColorDef(const QString& text, TColor fallback) {
    // The prefix decides: such a text is looked up without its "cl" and is not tried as a number.
    if (text.startsWith(u"cl", Qt::CaseInsensitive))
        return ColorByName(text.mid(2)).value_or(fallback);
    bool isNumber;
    // Base 0 lets the prefix choose the base, so "0x" means hexadecimal and a leading 0 octal. The
    // 64 bits leave room for both signed and unsigned 32-bit numbers, which the range check below
    // accepts.
    int64_t value =
        text.startsWith(u'$') ? text.mid(1).toLongLong(&isNumber, 16) : text.toLongLong(&isNumber, 0);
    return isNumber && value >= INT32_MIN && value <= UINT32_MAX ? TColor(value) : fallback;
}

}
