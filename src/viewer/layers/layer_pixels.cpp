#include "viewer/layers/layer_pixels.h"

#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "layers/model/layer_border.h"
#include "processing/geometry/turning.h"

namespace pixolan {

bool LooksLikeItsBitmap(const TPXLayer& layer) {
    return ShowsPlainBitmap(layer) && layer.IsOriginalSize() && layer.CombinedOpacity() >= 1;
}

void ResetBackground(TPXLayer& layer) {
    layer.SetDefaults();
    layer.SetVisibleBox(false);
    layer.SetLocked(true);
}

bool FixLayerSize(TPXImageLayer& layer, const TMergeSettings& settings) {
    if (layer.IsOriginalSize())
        return false;
    layer.Bitmap()->Resample(layer.Width(), layer.Height(),
                             layer.UseResampleFilter() ? layer.ResampleFilter() : settings.Filter);
    layer.RestoreSize();
    layer.InvalidateCache();
    return true;
}

bool FixLayerStretch(TPXImageLayer& layer) {
    TPXBitmap& bitmap = *layer.Bitmap();
    const TDPoint size(layer.WidthD(), layer.HeightD()), pixels(bitmap.Width(), bitmap.Height());
    const double stretch = size.X * pixels.Y - size.Y * pixels.X;
    // A difference this small comes from rounding.
    if (layer.IsOriginalSize() || std::abs(stretch) <= std::max(pixels.X, pixels.Y))
        return false;
    // All pixels are kept, unless a photograph is squeezed into a strip, which would fill the memory when it
    // is turned.
    const double finest = std::max(pixels.X / size.X, pixels.Y / size.Y);
    const double enough = 3 * std::sqrt(pixels.X * pixels.Y) / std::max(size.X, size.Y);
    const double density = std::min(finest, std::max(enough, 1.0));
    const TDPoint growth = bitmap.Turns().Growth;
    bitmap.Resample(
        std::max(RoundCoordinate(size.X * density), 1), std::max(RoundCoordinate(size.Y * density), 1),
        layer.UseResampleFilter() ? layer.ResampleFilter() : PXGlobalSettings().DefaultResampleFilter());
    // The resolution of an X-ray follows its pixels, and would take the stretch back.
    TPXTurns turns = bitmap.Turns();
    turns.Growth = growth;
    bitmap.SetTurns(turns);
    layer.SetBounds(layer.PosXD(), layer.PosYD(), size.X, size.Y);
    layer.InvalidateCache();
    return true;
}

bool FixLayerBorders(TPXImageLayer& layer) {
    const TPXBitmap& bitmap = *layer.Bitmap();
    const TSize old{bitmap.Width(), bitmap.Height()};
    return layer.Bitmap()->HasAlphaChannel() && layer.CropAlpha() &&
           old != TSize{bitmap.Width(), bitmap.Height()};
}

bool FixLayerRotation(TPXImageLayer& layer, const TMergeSettings& settings, bool cropAlpha) {
    const double angle = layer.Rotate();
    TPXBitmap& bitmap = *layer.Bitmap();
    if (angle == 0 || bitmap.IsEmpty())
        return false;
    FixLayerSize(layer, settings);
    bitmap.AlphaChannel();
    if (layer.ScaledBorderWidth(1) > 0) {
        DrawLayerBorder(bitmap, {0, 0, bitmap.Width(), bitmap.Height()},
                        InDocument(layer, layer.BorderColor()), layer.BorderWidth());
        layer.SetBorderWidth(0);
    }
    if (QuarterTurnsOf(angle) < 0 && TPXPixelFormats{px1g, px8p}.Has(bitmap.PixelFormat()))
        bitmap.SetPixelFormat(px24RGB); // smooth edges need its colours
    // The box stays while the bitmap gets another size, as it determines where the layer's middle goes.
    layer.SetBounds(layer.PosXD(), layer.PosYD(), layer.Width(), layer.Height());
    // The rotation shears the picture, which doesn't keep it in the middle of the result.
    bitmap.Rotate(angle, settings.RotationFilter == pxrFast ? pxrBilinear : settings.RotationFilter, clNone);
    const TRect place = TurnedPlace(layer, {bitmap.Width(), bitmap.Height()});
    // The screen also shows the layer turned first and flipped then.
    if (layer.Flip() != fdNone) {
        bitmap.Flip(layer.Flip());
        layer.SetFlip(fdNone);
    }
    layer.SetRotate(0);
    layer.SetBounds(place.Left, place.Top, 0, 0);
    if (cropAlpha)
        FixLayerBorders(layer);
    return true;
}

}
