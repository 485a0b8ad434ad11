/*
 * Resamples a picture with unequal resolutions so that its pixels become square, and corrects size
 * and resolution in the parameters. MakeSquarePixels does this for a given bitmap, and AdjustDPI
 * applies it to the component's picture.
 */
#include "io/component/square_pixels.h"

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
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
    // The parameters, not the bitmap, decide which side changes. A fax of 1728 x 1000 at 204 x 98
    // dpi keeps its width, and its height becomes 1000 / 98 * 204, cut to 2081.
    const bool changeHeight = params.Height < params.Width;
    const double size =
        changeHeight ? std::trunc(double(height) / dpiY * dpiX) : std::trunc(double(width) / dpiX * dpiY);
    if (size < 1 || size > MaxSide)
        return;
    (changeHeight ? height : width) = int(size);

    if (filtered && bitmap.PixelFormat() != px24RGB)
        bitmap.SetPixelFormat(px24RGB);
    TPXBitmap square;
    if (!square.Allocate(width, height, bitmap.PixelFormat()))
        return;
    ResampleBitmap(bitmap, square, filtered ? PXGlobalSettings().DefaultResampleFilter() : rfNone);
    // The parameters follow only after the new bitmap was allocated, so they don't announce a size
    // that the picture lacks.
    square.SwitchTo(bitmap);
    (changeHeight ? params.Height : params.Width) = int(size);
    params.SetDpi(changeHeight ? dpiX : dpiY);
}

void TPixolanIO::AdjustDPI() {
    if (PrepareBitmap(false, {}, false))
        AdjustDPI(*PXBitmap());
}

void TPixolanIO::AdjustDPI(TPXBitmap& picture) {
    MakeSquarePixels(picture, Params(), FilteredAdjustDPI);
}

}
