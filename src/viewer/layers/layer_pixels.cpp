#include "viewer/layers/layer_pixels.h"

#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/geometry.h"
#include "layers/model/layer_border.h"

namespace pixolan {

bool LooksLikeItsBitmap(const TPXLayer& layer) {
    return ShowsPlainBitmap(layer) && layer.IsOriginalSize() && layer.CombinedOpacity() >= 1;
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

bool FixLayerBorders(TPXImageLayer& layer) {
    TPXBitmap& bitmap = *layer.Bitmap();
    const bool resized = !layer.IsOriginalSize();
    const TSize old{bitmap.Width(), bitmap.Height()};
    const TDPoint stretch = layer.Stretch();
    TRect kept;
    if (!bitmap.HasAlphaChannel() || !bitmap.CropAlpha(0, &kept) ||
        old == TSize{bitmap.Width(), bitmap.Height()})
        return false;
    // A flipped layer shows on the left what its bitmap has on the right.
    const int left = layer.Flip() == fdHorizontal ? old.Width - bitmap.Width() - kept.Left : kept.Left;
    const int top = layer.Flip() == fdVertical ? old.Height - bitmap.Height() - kept.Top : kept.Top;
    layer.SetBounds(layer.PosXD() + left * stretch.X, layer.PosYD() + top * stretch.Y,
                    resized ? bitmap.Width() * stretch.X : 0, resized ? bitmap.Height() * stretch.Y : 0);
    layer.InvalidateCache();
    return true;
}

bool FixLayerRotation(TPXImageLayer& layer, const TMergeSettings& settings, bool cropAlpha) {
    const double angle = layer.Rotate();
    TPXBitmap& bitmap = *layer.Bitmap();
    if (angle == 0 || bitmap.IsEmpty())
        return false;
    FixLayerSize(layer, settings);
    bitmap.AlphaChannel();
    if (layer.ScaledBorderWidth(1) > 0) {
        DrawLayerBorder(bitmap, {0, 0, bitmap.Width(), bitmap.Height()}, layer.BorderColor(),
                        layer.BorderWidth());
        layer.SetBorderWidth(0);
    }
    // The box stays while the bitmap takes another size: it says where the layer's middle goes.
    layer.SetBounds(layer.PosXD(), layer.PosYD(), layer.Width(), layer.Height());
    // Shearing doesn't keep a picture in the middle of its result.
    bitmap.Rotate(angle, settings.RotationFilter == pxrFast ? pxrBilinear : settings.RotationFilter, clNone);
    const TRect place = TurnedPlace(layer, {bitmap.Width(), bitmap.Height()});
    // On the screen too, it is turned first and flipped then.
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
