// TPixolanProc: hue, saturation and colour tones.

#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "processing/component/operation_codes.h"
#include "processing/pixolanproc.h"
#include "processing/rows/color_passes.h"
#include "processing/tone/hue_saturation.h"

namespace pixolan {

namespace {

// Turns the hue in the plane of the two colour differences; the luma stays.
class THueTurn {
public:
    explicit THueTurn(int degrees)
        : fCos(std::cos(float(degrees * 3.14159 / 180)) * 256),
          fSin(std::sin(float(degrees * 3.14159 / 180)) * 256) {}

    TRGB operator()(TRGB c) const {
        const int luma = RoundToEven((30 * c.r + 59 * c.g + 11 * c.b) / 100.0);
        const int redness = RoundToEven((70 * c.r - 59 * c.g - 11 * c.b) / 100.0);
        const int blueness = RoundToEven((89 * c.b - 30 * c.r - 59 * c.g) / 100.0);
        const int blue = RoundToEven((fCos * blueness - fSin * redness) / 256);
        const int red = RoundToEven((fSin * blueness + fCos * redness) / 256);
        const int green = RoundToEven((-51 * red - 19 * blue) / 100.0);
        return CreateTRGB(ClampByte(luma + red), ClampByte(luma + green), ClampByte(luma + blue));
    }

private:
    float fCos;
    float fSin;
};

constexpr bool IsBetween(uint8_t value, uint8_t a, uint8_t b) {
    return a <= b ? a <= value && value <= b : b <= value && value <= a;
}

}

void TPixolanProc::HSLvar(int hue, int saturation, int lightness) {
    TOperation operation =
        BeginImageProcessing({px24RGB, px32RGB}, LookupMsgWord(PXMsg_AdjustHsl), pxopHSLvar);
    if (!operation)
        return;
    AdjustHSLBitmap(operation.Bitmap(), operation.Region(), {hue, saturation, lightness}, OnPercent());
    operation.Commit();
}

void TPixolanProc::HSVvar(int hue, int saturation, int value) {
    TOperation operation =
        BeginImageProcessing({px24RGB, px32RGB}, LookupMsgWord(PXMsg_AdjustHsv), pxopHSVvar);
    if (!operation)
        return;
    AdjustHSVBitmap(operation.Bitmap(), operation.Region(), {hue, saturation, value}, OnPercent());
    operation.Commit();
}

void TPixolanProc::AdjustSaturation(int amount) {
    TOperation operation =
        BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Saturation), pxopAdjustSaturation);
    if (!operation)
        return;
    AdjustSaturationBitmap(operation.Bitmap(), amount + 100, OnPercent());
    operation.Commit();
}

void TPixolanProc::AdjustTint(int amount) {
    TOperation operation = BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_AdjustTint), pxopAdjustTint);
    if (!operation)
        return;
    const THueTurn turn(amount);
    ChangeColors(operation.Bitmap(), WholeBitmap(operation.Bitmap()), OnPercent(),
                 [&](TRGB& c) { c = turn(c); });
    operation.Commit();
}

void TPixolanProc::AdjustTint(int amount, TRGB fixedColorStart, TRGB fixedColorEnd) {
    TOperation operation = BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_AdjustTint), pxopAdjustTint);
    if (!operation)
        return;
    const THueTurn turn(amount);
    ChangeColors(operation.Bitmap(), WholeBitmap(operation.Bitmap()), OnPercent(), [&](TRGB& c) {
        const bool fixed = IsBetween(c.r, fixedColorStart.r, fixedColorEnd.r) &&
                           IsBetween(c.g, fixedColorStart.g, fixedColorEnd.g) &&
                           IsBetween(c.b, fixedColorStart.b, fixedColorEnd.b);
        if (!fixed)
            c = turn(c);
    });
    operation.Commit();
}

void TPixolanProc::AdjustTint(int amount, TPoint fixedColorPosition) {
    TOperation operation = BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_AdjustTint), pxopAdjustTint);
    if (!operation)
        return;
    const TPXBitmap& bitmap = operation.Bitmap();
    const bool inside = WholeBitmap(bitmap).Contains(fixedColorPosition);
    const TRGB fixed = inside ? bitmap.Row<TRGB>(fixedColorPosition.Y)[fixedColorPosition.X] : TRGB{};
    const THueTurn turn(amount);
    ChangeColors(operation.Bitmap(), WholeBitmap(bitmap), OnPercent(), [&](TRGB& c) {
        if (!inside || c != fixed)
            c = turn(c);
    });
    operation.Commit();
}

void TPixolanProc::Colorize(int hue, int saturation, double luminosity) {
    TOperation operation = BeginImageProcessing({px8p, px24RGB}, LookupMsgWord(PXMsg_Colorize), pxopColorize);
    if (!operation)
        return;
    const auto weights = PXGlobalSettings().GetColorToGrayCoefficients();
    auto colorized = [&](TRGB c) {
        const int gray = (c.r * weights.Red + c.g * weights.Green + c.b * weights.Blue) >> 8;
        return HSVToTRGB({hue, saturation, TruncCoordinate(luminosity * gray)});
    };
    TPXBitmap& bitmap = operation.Bitmap();
    if (bitmap.PixelFormat() == px8p)
        for (int i = 0; i < bitmap.PaletteLength(); ++i)
            bitmap.SetPalette(i, colorized(bitmap.Palette(i)));
    else
        ChangeColors(bitmap, WholeBitmap(bitmap), OnPercent(), [&](TRGB& c) { c = colorized(c); });
    operation.Commit();
}

void TPixolanProc::ConvertToSepia(int depth) {
    TOperation operation = BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_Sepia), pxopConvertToSepia);
    if (!operation)
        return;
    const int warmth = depth & 255;
    ChangeColors(operation.Bitmap(), operation.Region(), OnPercent(), [warmth](TRGB& c) {
        const int gray = (c.b + c.g + c.r) / 3;
        c = CreateTRGB(ClampByte(gray + 2 * warmth), ClampByte(gray + warmth), uint8_t(gray));
    });
    operation.Commit();
}

void TPixolanProc::ConvertToGray() {
    TOperation operation =
        BeginImageProcessing({px24RGB}, LookupMsgWord(PXMsg_ConvertToGray), pxopConvertToGray);
    if (!operation)
        return;
    ConvertRectToGray(operation.Bitmap(), operation.Region(), OnPercent());
    operation.Commit();
}

}
