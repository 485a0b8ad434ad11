// TPixolanProc: hue, saturation and colour tones.

#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "processing/component/operation_codes.h"
#include "processing/pixolanproc.h"
#include "processing/rows/color_passes.h"
#include "processing/rows/pixel_rows.h"
#include "processing/tone/hue_saturation.h"

namespace pixolan {

namespace {

// Turns the hue in the plane of the two colour differences; the luma stays.
class THueTurn {
public:
    // Sine and cosine are worked out once for each turn and kept multiplied by 256, which the call
    // operator divides out again.
    explicit THueTurn(int degrees)
        : fCos(std::cos(float(degrees * 3.14159 / 180)) * 256),
          fSin(std::sin(float(degrees * 3.14159 / 180)) * 256) {}

    TRGB operator()(TRGB c) const {
        // The weights add up to 100, so for a gray both differences are 0 and the colour stays.
        // For (100, 0, 0) the luma is 30, redness 70 and blueness -30; half a turn makes them -70
        // and 30, green becomes 30, and the result is (0, 60, 60) after clamping.
        const int luma = RoundToEven((30 * c.r + 59 * c.g + 11 * c.b) / 100.0);
        const int redness = RoundToEven((70 * c.r - 59 * c.g - 11 * c.b) / 100.0);
        const int blueness = RoundToEven((89 * c.b - 30 * c.r - 59 * c.g) / 100.0);
        const int blue = RoundToEven((fCos * blueness - fSin * redness) / 256);
        const int red = RoundToEven((fSin * blueness + fCos * redness) / 256);
        // Follows from the luma weights: for the luma to stay, 30 red + 59 green + 11 blue must be
        // 0. Dividing 30 and 11 by 59 gives about 0.51 and 0.19.
        const int green = RoundToEven((-51 * red - 19 * blue) / 100.0);
        // Clamping can shift the luma of strong colours, as in the example above, where red would
        // be -40.
        return CreateTRGB(ClampByte(luma + red), ClampByte(luma + green), ClampByte(luma + blue));
    }

private:
    float fCos;
    float fSin;
};

// Takes the two bounds in either order and includes both, so 20 lies between 30 and 10. A range of
// fixed colours can thus run upwards in one channel and downwards in another.
constexpr bool IsBetween(uint8_t value, uint8_t a, uint8_t b) {
    return a <= b ? a <= value && value <= b : b <= value && value <= a;
}

}

void TPixolanProc::HSLvar(int hue, int saturation, int lightness) {
    Process({px24RGB, px32RGB}, PXMsg_AdjustHsl, pxopHSLvar, [&](TPXBitmap& bitmap, const TRect& region) {
        AdjustHSLBitmap(bitmap, region, {hue, saturation, lightness}, OnPercent());
    });
}

void TPixolanProc::HSVvar(int hue, int saturation, int value) {
    Process({px24RGB, px32RGB}, PXMsg_AdjustHsv, pxopHSVvar, [&](TPXBitmap& bitmap, const TRect& region) {
        AdjustHSVBitmap(bitmap, region, {hue, saturation, value}, OnPercent());
    });
}

void TPixolanProc::AdjustSaturation(int amount) {
    Process({px24RGB}, PXMsg_Saturation, pxopAdjustSaturation, [&](TPXBitmap& bitmap, const TRect&) {
        // The amount counts from 0, while the function takes it raised by 100: 0 is passed as 100
        // and -100 as 0.
        AdjustSaturationBitmap(bitmap, amount + 100, OnPercent());
    });
}

void TPixolanProc::AdjustTint(int amount) {
    Process({px24RGB}, PXMsg_AdjustTint, pxopAdjustTint, [&](TPXBitmap& bitmap, const TRect&) {
        // Made once before the pass, so that the sine and cosine aren't calculated for each pixel.
        const THueTurn turn(amount);
        ChangeColors(bitmap, WholeBitmap(bitmap), OnPercent(), [&](TRGB& c) { c = turn(c); });
    });
}

void TPixolanProc::AdjustTint(int amount, TRGB fixedColorStart, TRGB fixedColorEnd) {
    Process({px24RGB}, PXMsg_AdjustTint, pxopAdjustTint, [&](TPXBitmap& bitmap, const TRect&) {
        const THueTurn turn(amount);
        ChangeColors(bitmap, WholeBitmap(bitmap), OnPercent(), [&](TRGB& c) {
            // A colour is kept only if all three channels lie in their ranges; one channel outside
            // is enough for it to be turned.
            const bool fixed = IsBetween(c.r, fixedColorStart.r, fixedColorEnd.r) &&
                               IsBetween(c.g, fixedColorStart.g, fixedColorEnd.g) &&
                               IsBetween(c.b, fixedColorStart.b, fixedColorEnd.b);
            if (!fixed)
                c = turn(c);
        });
    });
}

void TPixolanProc::AdjustTint(int amount, TPoint fixedColorPosition) {
    Process({px24RGB}, PXMsg_AdjustTint, pxopAdjustTint, [&](TPXBitmap& bitmap, const TRect&) {
        // Contains is tested first, so that the opacity is never looked up outside the bitmap. If
        // the position is outside or hidden, no colour is kept and every pixel is turned.
        const bool inside = WholeBitmap(bitmap).Contains(fixedColorPosition) &&
                            !TOpacities(bitmap).IsHidden(fixedColorPosition.X, fixedColorPosition.Y);
        // Copied before the pass starts, because the pixel it comes from is among those being
        // changed.
        const TRGB fixed = inside ? bitmap.Row<TRGB>(fixedColorPosition.Y)[fixedColorPosition.X] : TRGB{};
        const THueTurn turn(amount);
        ChangeColors(bitmap, WholeBitmap(bitmap), OnPercent(), [&](TRGB& c) {
            // Compares colours, not positions: each pixel of exactly this colour stays, wherever
            // it is.
            if (!inside || c != fixed)
                c = turn(c);
        });
    });
}

void TPixolanProc::Colorize(int hue, int saturation, double luminosity) {
    Process({px8p, px24RGB}, PXMsg_Colorize, pxopColorize, [&](TPXBitmap& bitmap, const TRect&) {
        const auto weights = PXGlobalSettings().GetColorToGrayCoefficients();
        auto colorized = [&](TRGB c) {
            // The shift divides by 256, so the weights are parts of 256. The gray then sets the
            // value of the new colour: a gray of 200 with a luminosity of 0.5 gives 100.
            const int gray = (c.r * weights.Red + c.g * weights.Green + c.b * weights.Blue) >> 8;
            return HSVToTRGB({hue, saturation, TruncCoordinate(luminosity * gray)});
        };
        // With a palette it is enough to recolour the entries; the pixels keep their indexes.
        if (bitmap.PixelFormat() == px8p)
            for (int i = 0; i < bitmap.PaletteLength(); ++i)
                bitmap.SetPalette(i, colorized(bitmap.Palette(i)));
        else
            ChangeColors(bitmap, WholeBitmap(bitmap), OnPercent(), [&](TRGB& c) { c = colorized(c); });
    });
}

void TPixolanProc::ConvertToSepia(int depth) {
    Process({px24RGB}, PXMsg_Sepia, pxopConvertToSepia, [&](TPXBitmap& bitmap, const TRect& region) {
        // Just the low eight bits count, so 256 acts like 0 and 300 like 44.
        const int warmth = depth & 255;
        ChangeColors(bitmap, region, OnPercent(), [warmth](TRGB& c) {
            // The plain mean of the channels, without the weights used in Colorize. With a warmth
            // of 20, (90, 120, 60) has a mean of 90 and becomes (130, 110, 90). Blue is the mean
            // itself, which can't exceed 255 and needs no clamping.
            const int gray = (c.b + c.g + c.r) / 3;
            c = CreateTRGB(ClampByte(gray + 2 * warmth), ClampByte(gray + warmth), uint8_t(gray));
        });
    });
}

void TPixolanProc::ConvertToGray() {
    Process({px24RGB}, PXMsg_ConvertToGray, pxopConvertToGray,
            [&](TPXBitmap& bitmap, const TRect& region) { ConvertRectToGray(bitmap, region, OnPercent()); });
}

}
