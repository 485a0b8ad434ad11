/*
 * Shifts hue, saturation and brightness, or removes colour, one pixel at a time. Each public
 * function prepares its constants and hands ChangeColors a lambda that rewrites a single colour in
 * place, so no pixel depends on another. The HSL and HSV variants convert, add their offsets and
 * convert back. The other two calculate directly with blue, green and red.
 */
#include "processing/tone/hue_saturation.h"

#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "foundation/pxsettings.h"
#include "processing/rows/color_passes.h"

namespace pixolan {

namespace {

// A change of saturation leaves greys unchanged, unless the hue changes as well.
bool StaysGray(TRGB c, int hueChange) {
    // A grey has no hue of its own. More saturation would tint it with whatever hue the conversion
    // returns.
    return hueChange == 0 && c.r == c.g && c.g == c.b;
}

}

void AdjustHSLBitmap(TPXBitmap& bitmap, const TRect& region, const THSLChange& change,
                     const TPercentEvent& onPercent) {
    ChangeColors(bitmap, region, onPercent, [change](TRGB& color) {
        THSL hsl = TRGBToHSL(color);
        // THSL takes fractions: 90 degrees add 0.25. The HSV variant below adds its changes
        // unscaled.
        hsl.H += change.Hue / 360.0;
        if (!StaysGray(color, change.Hue))
            hsl.S += change.Saturation / 100.0;
        hsl.L += change.Lightness / 100.0;
        color = HSLToTRGB(hsl);
    });
}

void AdjustHSVBitmap(TPXBitmap& bitmap, const TRect& region, const THSVChange& change,
                     const TPercentEvent& onPercent) {
    ChangeColors(bitmap, region, onPercent, [change](TRGB& color) {
        THSV hsv = TRGBToHSV(color);
        hsv.H += change.Hue;
        if (!StaysGray(color, change.Hue))
            hsv.S += change.Saturation;
        hsv.V += change.Value;
        color = HSVToTRGB(hsv);
    });
}

void AdjustSaturationBitmap(TPXBitmap& bitmap, int percentage, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB)
        return;
    const double factor = percentage / 100.0;
    ChangeColors(bitmap, WholeBitmap(bitmap), onPercent, [factor](TRGB& c) {
        double luma = 0.3 * c.r + 0.59 * c.g + 0.11 * c.b;
        // Moves the channel away from the luma or towards it. For red 200, green 100 and blue 50,
        // the luma is 124.5. A factor of 2 gives red 275.5 and blue -24.5, which the clamp limits
        // to 255 and 0.
        auto channel = [=](uint8_t value) {
            return ClampByte(RoundCoordinate(luma + factor * (value - luma)));
        };
        c = {channel(c.b), channel(c.g), channel(c.r)};
    });
}

void ConvertRectToGray(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB)
        return;
    const auto weights = PXGlobalSettings().GetColorToGrayCoefficients();
    ChangeColors(bitmap, region, onPercent, [weights](TRGB& c) {
        // The weights may add up to 100 at most, so that the result fits into a byte.
        uint8_t gray = uint8_t((c.r * weights.Red + c.g * weights.Green + c.b * weights.Blue) / 100);
        c = {gray, gray, gray};
    });
}

}
