/*
 * Mixes a row of upper pixels into the row below it, in place, by one of many arithmetic rules.
 * BlendRow picks the rule once per call and hands it to one of two loops: a channel rule gets red,
 * green and blue one after the other as plain numbers, a pixel rule gets whole colours because its
 * channels depend on one another. The helpers above it are such rules, and several operations
 * reuse one with its arguments swapped or with another scale. Two rules read from tables that are
 * built at their first use and are constant afterwards.
 */
#include "foundation/colors/blending.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "foundation/colors/color_spaces.h"
#include "foundation/pxsettings.h"

namespace pixolan {

namespace {

// The rules for one channel: `s` belongs to the upper pixel, `d` to the lower one.

constexpr int Multiply(int s, int d) {
    // Doubles the product, so it fits a byte only if one factor is below 128, which the callers
    // check: 127 * 255 >> 7 is 253.
    return (s * d) >> 7;
}
constexpr int Screen(int s, int d) {
    // The counterpart for a deciding channel of 128 or more: 127 * 255 >> 7 is 253, so the result
    // does not fall below 2.
    return 255 - (((255 - s) * (255 - d)) >> 7);
}
constexpr int Dodge(int s, int d, int scale) {
    // The test for 255 avoids a division by zero and makes the result white even over black. With
    // scale 256, s = 128 and d = 50 give 12800 / 127 = 100.
    return s == 255 ? 255 : std::min(255, d * scale / (255 - s));
}
constexpr int Burn(int s, int d, int scale) {
    // Zero is handled first, as it is the divisor. With scale 256, s = 128 and d = 200 give 255 -
    // 55 * 256 / 128 = 145.
    return s == 0 ? 0 : std::max(0, 255 - (255 - d) * scale / s);
}
constexpr int Reflect(int s, int d) {
    // Squares the lower channel, so dark areas stay dark longer: d = 100 under s = 155 gives 10000
    // / 100 = 100.
    return s == 255 ? 255 : std::min(255, d * d / (255 - s));
}
constexpr int Freeze(int s, int d) {
    // Reflect on inverted channels: d = 155 and s = 200 give 255 - 10000 / 200 = 205.
    return s == 0 ? 0 : std::max(0, 255 - (255 - d) * (255 - d) / s);
}

// Fades from the product to the screened value as the lower channel gets brighter. For s = d = 128
// these are 64 and 192, and half of the way between them is 128.
constexpr int XFader(int s, int d) {
    int multiplied = (s * d) >> 8;
    int screened = 255 - (((255 - d) * (255 - s)) >> 8);
    return multiplied + (((screened - multiplied) * d) >> 8);
}

int SoftLight(int s, int d) {
    // The square root is too slow to take per channel, so all 65536 results are computed once. The
    // first index is the upper channel, the second the lower one; swapping them gives a different
    // blend.
    static const auto table = [] {
        std::array<std::array<uint8_t, 256>, 256> rows;
        for (int i = 0; i < 256; ++i)
            for (int j = 0; j < 256; ++j) {
                long double a = i / 255.0L, b = j / 255.0L;
                long double v =
                    a < 0.5L ? (1 - 2 * a) * b * b + 2 * a * b : std::sqrt(b) * (2 * a - 1) + 2 * b * (1 - a);
                // Cuts the fraction off: an upper 0 squares the lower share, so 128 becomes 64.25
                // and is stored as 64.
                rows[i][j] = uint8_t(255 * v);
            }
        return rows;
    }();
    return table[s][d];
}

int Interpolate(int s, int d) {
    // Each entry follows half a cosine wave from 0 to 128. Two entries can therefore add up to
    // 256, which is why the sum is limited below.
    static const auto table = [] {
        std::array<int, 256> values;
        for (int i = 0; i < 256; ++i)
            values[i] = int(std::nearbyint(64 - 64 * std::cos(i * M_PI / 255)));
        return values;
    }();
    return std::min(255, table[s] + table[d]);
}

// The rules for whole pixels.

// Hue, saturation and luminosity as other programs define them for layers: luminosity is the perceived
// brightness, saturation the distance between the largest and the smallest channel.
struct TColorShares {
    double R, G, B;

    explicit TColorShares(TRGB c) : R(c.r), G(c.g), B(c.b) {}
    double Least() const { return std::min({R, G, B}); }
    double Most() const { return std::max({R, G, B}); }
    // The weights add up to 1. Combine relies on this: moving all channels by one amount moves the
    // luminosity by the same amount.
    double Luminosity() const { return 0.3 * R + 0.59 * G + 0.11 * B; }
    // Multiplies the distance of each channel from `center` by `factor` and moves the centre to `newCenter`.
    void Spread(double center, double factor, double newCenter) {
        for (double* channel : {&R, &G, &B})
            *channel = newCenter + (*channel - center) * factor;
    }
};

// Takes three properties from up to three pixels. The order matters: stretching to the wanted
// saturation changes the luminosity, so that is set afterwards, and only then can channels be out
// of range.
TRGB Combine(TRGB hue, TRGB saturation, TRGB luminosity) {
    TColorShares color(hue);
    const TColorShares vivid(saturation);
    // A grey has no range to stretch, so it stays grey and the division is skipped. Otherwise the
    // smallest channel becomes 0: (200, 100, 50) with a wanted range of 75 is halved to (75, 25,
    // 0).
    if (const double range = color.Most() - color.Least(); range > 0)
        color.Spread(color.Least(), (vivid.Most() - vivid.Least()) / range, 0);
    const double light = TColorShares(luminosity).Luminosity();
    color.Spread(color.Luminosity(), 1, light);
    // Channels outside 0 to 255 are brought into range by moving the colour towards the grey of the same
    // luminosity.
    if (const double least = color.Least(); least < 0)
        color.Spread(light, light / (light - least), light);
    // Measured again, because the step before may have changed it. With a luminosity of 200 and a
    // largest channel of 300 the factor is 55 / 100, which puts that channel at 255.
    if (const double most = color.Most(); most > 255)
        color.Spread(light, (255 - light) / (most - light), light);
    const auto whole = [](double value) { return ClampByte(int(std::nearbyint(value))); };
    return CreateTRGB(whole(color.R), whole(color.G), whole(color.B));
}

// For red and cyan glasses: the left eye sees the lower picture, the right eye the upper one.
TRGB Dubois(TRGB s, TRGB d) {
    // The negative weights can push a sum below 0, so it is clamped: white over black gives about
    // -34 for red. The weights of each output channel add up to 1, so white over white stays
    // white.
    auto channel = [](double sum) { return ClampByte(int(std::nearbyint(sum))); };
    return CreateTRGB(channel(0.4561 * d.r + 0.500484 * d.g + 0.176381 * d.b - 0.0434706 * s.r -
                              0.0879388 * s.g - 0.00155529 * s.b),
                      channel(-0.0400822 * d.r - 0.0378246 * d.g - 0.0157589 * d.b + 0.378476 * s.r +
                              0.73364 * s.g - 0.0184503 * s.b),
                      channel(-0.0152161 * d.r - 0.0205971 * d.g - 0.00546856 * d.b - 0.0721527 * s.r -
                              0.112961 * s.g + 1.2264 * s.b));
}

}

void BlendPixel(TRGB src, TRGB& dst, TPXRenderOperation op, int row) {
    BlendRow(&src, &dst, 1, op, row);
}

void BlendRow(const TRGB* src, TRGB* dst, int count, TPXRenderOperation op, int row) {
    auto pixels = [&](auto rule) {
        for (int i = 0; i < count; ++i)
            dst[i] = rule(src[i], dst[i]);
    };
    // The result is cast to a byte without a check, so a channel rule must itself return 0 to 255.
    auto channels = [&](auto rule) {
        pixels([rule](TRGB s, TRGB d) {
            return CreateTRGB(uint8_t(rule(s.r, d.r)), uint8_t(rule(s.g, d.g)), uint8_t(rule(s.b, d.b)));
        });
    };

    switch (op) {
    case pxlNormal:
        std::copy_n(src, count, dst);
        break;
    case pxlAdd:
        return channels([](int s, int d) { return std::min(255, s + d); });
    // The distance between the two, not a difference that stops at 0: 200 over 50 gives 150.
    case pxlSub:
        return channels([](int s, int d) { return std::abs(d - s); });
    case pxlDiv:
        return channels([](int s, int d) { return d / std::max(1, s); });
    case pxlMul:
        return channels([](int s, int d) { return (s * d) >> 8; });
    case pxlOR:
        return channels([](int s, int d) { return s | d; });
    case pxlAND:
        return channels([](int s, int d) { return s & d; });
    case pxlXOR:
        return channels([](int s, int d) { return s ^ d; });
    case pxlMAX:
        return channels([](int s, int d) { return std::max(s, d); });
    case pxlMIN:
        return channels([](int s, int d) { return std::min(s, d); });
    case pxlAverage:
        return channels([](int s, int d) { return (s + d) >> 1; });
    case pxlScreen:
        return channels([](int s, int d) { return (255 * 255 - (255 - d) * (255 - s)) / 255; });
    case pxlNegation:
        return channels([](int s, int d) { return 255 - std::abs(255 - s - d); });
    // An upper 128 gives 128 whatever lies below, because the product term then cancels d.
    case pxlExclusion:
        return channels([](int s, int d) { return s + d - ((s * d) >> 7); });
    // The lower channel chooses the half here, the upper one in the hard light below; the formulas
    // are the same.
    case pxlOverlay:
        return channels([](int s, int d) { return d < 128 ? Multiply(s, d) : Screen(s, d); });
    case pxlHardLight:
        return channels([](int s, int d) { return s < 128 ? Multiply(s, d) : Screen(s, d); });
    case pxlSoftLight:
        return channels(SoftLight);
    case pxlXFader:
        return channels(XFader);
    case pxlColorEdge:
        return channels([](int s, int d) { return Dodge(s, d, 256); });
    case pxlColorBurn:
        return channels([](int s, int d) { return Burn(s, d, 256); });
    case pxlInverseColorDodge:
        return channels([](int s, int d) { return Dodge(d, s, 256); });
    case pxlInverseColorBurn:
        return channels([](int s, int d) { return Burn(d, s, 256); });
    // Half the scale makes two halves that meet in the middle: up to a sum of 255 the dodge gives
    // at most 128 unless s is 255, above it the burn gives at least 128.
    case pxlSoftDodge:
        return channels([](int s, int d) { return s + d <= 255 ? Dodge(s, d, 128) : Burn(d, s, 128); });
    case pxlSoftBurn:
        return channels([](int s, int d) { return s + d <= 255 ? Dodge(d, s, 128) : Burn(s, d, 128); });
    case pxlReflect:
        return channels(Reflect);
    case pxlGlow:
        return channels([](int s, int d) { return Reflect(d, s); });
    case pxlFreeze:
        return channels(Freeze);
    case pxlEat:
        return channels([](int s, int d) { return Freeze(d, s); });
    case pxlSubtractive:
        return channels([](int s, int d) { return std::max(0, s + d - 256); });
    case pxlInterpolation:
        return channels(Interpolate);
    // An upper 128 is neutral; other values shift the lower channel by twice their distance from
    // it, so 200 over 50 gives 194.
    case pxlStamp:
        return channels([](int s, int d) { return int(ClampByte(d + 2 * s - 256)); });
    case pxlRed:
        return pixels([](TRGB s, TRGB d) { return CreateTRGB(s.r, d.g, d.b); });
    case pxlGreen:
        return pixels([](TRGB s, TRGB d) { return CreateTRGB(d.r, s.g, d.b); });
    case pxlBlue:
        return pixels([](TRGB s, TRGB d) { return CreateTRGB(d.r, d.g, s.b); });
    // Combine expects the sources of hue, saturation and luminosity in this order; these four
    // cases differ just in which pixel they pass for each.
    case pxlHue:
        return pixels([](TRGB s, TRGB d) { return Combine(s, d, d); });
    case pxlSaturation:
        return pixels([](TRGB s, TRGB d) { return Combine(d, s, d); });
    case pxlColor:
        return pixels([](TRGB s, TRGB d) { return Combine(s, s, d); });
    case pxlLuminosity:
        return pixels([](TRGB s, TRGB d) { return Combine(d, d, s); });
    case pxlStereoBW: {
        // Read once per call and copied into the rule, so the settings are not asked for each
        // pixel. The division by 100 treats the weights as percentages.
        const auto weights = PXGlobalSettings().GetColorToGrayCoefficients();
        auto grey = [weights](TRGB c) {
            return ClampByte((c.r * weights.Red + c.g * weights.Green + c.b * weights.Blue) / 100);
        };
        return pixels([grey](TRGB s, TRGB d) { return CreateTRGB(grey(d), grey(s), grey(s)); });
    }
    case pxlStereoColor:
        return pixels([](TRGB s, TRGB d) { return CreateTRGB(d.r, s.g, s.b); });
    case pxlStereoColorDubois:
        return pixels(Dubois);
    case pxlStereoEven:
    case pxlStereoOdd:
        // The low bit of the row is compared with 1 for the odd operation and 0 for the even one.
        // Rows that do not match keep the lower picture.
        if ((row & 1) == (op == pxlStereoOdd))
            std::copy_n(src, count, dst);
        break;
    // Replaces the luma in YCbCr, while the luminosity above works with Combine. Channels that
    // leave the range are cut one by one here, not moved towards grey.
    case pxlLuminosity2:
        return pixels([](TRGB s, TRGB d) {
            TYCbCr below = TRGBToYCbCr(d);
            return YCbCrToTRGB({TRGBToYCbCr(s).Y, below.Cb, below.Cr});
        });
    case pxlStereoRedGreen:
        return pixels([](TRGB s, TRGB d) { return CreateTRGB(d.r, s.g, 0); });
    }
}

}
