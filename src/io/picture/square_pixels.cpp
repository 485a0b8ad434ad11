/*
 * Resamples pictures whose horizontal and vertical resolutions differ, so that they look right on
 * square pixels. One path works from the resolutions in the parameters and updates these along
 * with the bitmap. The other takes the height of a pixel relative to its width, only enlarges, and
 * hands the growth factors back or adds them to the bitmap's turns.
 */
#include "io/picture/square_pixels.h"

#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
#include "processing/geometry/turning.h"
#include "processing/resample/resampling.h"

namespace pixolan {

// Resolutions from a file may stretch a picture beyond what any bitmap holds.
static constexpr double MaxSide = 65535;

void MakeSquarePixels(TPXBitmap& bitmap, TIOParams& params, bool filtered) {
    const int dpiX = params.DpiX();
    const int dpiY = params.DpiY();
    if (dpiX == dpiY || dpiX < 1 || dpiY < 1 || bitmap.IsEmpty() || params.Width < 1 || params.Height < 1)
        return;
    int width = bitmap.Width();
    int height = bitmap.Height();
    // The parameters choose the side, but its new length comes from the bitmap. With 1728 x 1100
    // pixels at 204 x 98 dpi, the height becomes 1100 / 98 * 204, cut to 2289.
    const bool changeHeight = params.Height < params.Width;
    const double size =
        changeHeight ? std::trunc(double(height) / dpiY * dpiX) : std::trunc(double(width) / dpiX * dpiY);
    // Checked while still a double, as converting a value beyond the range of int is undefined.
    if (size < 1 || size > MaxSide)
        return;
    (changeHeight ? height : width) = int(size);

    if (filtered && bitmap.PixelFormat() != px24RGB)
        bitmap.SetPixelFormat(px24RGB);
    TPXBitmap square;
    if (!square.Allocate(width, height, bitmap.PixelFormat()))
        return;
    ResampleBitmap(bitmap, square, filtered ? PXGlobalSettings().DefaultResampleFilter() : rfNone);
    square.SwitchTo(bitmap);
    (changeHeight ? params.Height : params.Width) = int(size);
    params.SetDpi(changeHeight ? dpiX : dpiY);
}

TDPoint EnlargeToSquarePixels(TPXBitmap& bitmap, double pixelHeight) {
    const double exact = std::max(pixelHeight, 1 / pixelHeight), whole = std::nearbyint(exact);
    // For a pixel height of 2.08 the nearest whole factor is 2, which is off by 1.04. If that is
    // below the limit, each row is simply doubled.
    const bool repeats = std::max(exact / whole, whole / exact) < TIOParams::NoticedPixelHeight;
    const double factor = repeats ? whole : exact;
    const TDPoint growth = pixelHeight > 1 ? TDPoint(1, factor) : TDPoint(factor, 1);
    // Palette indexes can't be averaged, and one bit has no room for shades between.
    const bool canMix = !repeats && bitmap.PixelFormat() != px1g && bitmap.PixelFormat() != px8p;
    ResampleBitmapInPlace(
        bitmap, {RoundCoordinate(bitmap.Width() * growth.X), RoundCoordinate(bitmap.Height() * growth.Y)},
        canMix ? PXGlobalSettings().DefaultResampleFilter() : rfNone);
    return growth;
}

TDPoint EnlargeWithResolution(TPXBitmap& bitmap, double pixelHeight) {
    const TDPoint growth = EnlargeToSquarePixels(bitmap, pixelHeight);
    TPXTurns turns = bitmap.Turns();
    // Multiplied, so that growth from earlier calls is kept.
    turns.DpiGrowth = {turns.DpiGrowth.X * growth.X, turns.DpiGrowth.Y * growth.Y};
    bitmap.SetTurns(turns);
    return growth;
}

void MakeSquareToTurn(TPXBitmap& bitmap, double pixelHeight, double angle) {
    if (pixelHeight == 1 || bitmap.IsEmpty() || QuarterTurnsOf(angle) >= 0)
        return;
    EnlargeWithResolution(bitmap, pixelHeight);
}

void TPixolanIO::AdjustDPI() {
    if (PrepareBitmap(false, {}, false))
        AdjustDPI(*PXBitmap());
}

void TPixolanIO::AdjustDPI(TPXBitmap& picture) {
    MakeSquarePixels(picture, Params(), FilteredAdjustDPI);
}

}
