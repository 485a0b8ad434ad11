/*
 * Turns what layers only show (size, rotation, border, flip) into pixels, and merges several
 * layers into one picture. MergedLayer works from the bottom up: each pass lays the next layer
 * over the result so far, through Merged and the layers' own MergeWithLayer. Turned pictures are
 * first replaced by upright copies, so the source layers stay unchanged. The FixLayer functions,
 * by contrast, alter the layer they get; FixLayerRotation builds on the other two.
 */
#include "viewer/layers/flattening.h"

#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/geometry.h"
#include "layers/model/layer_border.h"

namespace pixolan {

namespace {

// The layer itself where it is an upright picture; else such a copy of it, which `copy` keeps.
TPXLayer& Upright(TPXLayer& layer, const TMergeSettings& settings, bool isBackground,
                  std::unique_ptr<TPXImageLayer>& copy) {
    // Only pictures are straightened here; other kinds are returned as they are, even when turned.
    // The result may refer to `*copy`, so the caller must keep `copy` alive while using it.
    if (layer.Kind() != pxlkImage || layer.Rotate() == 0)
        return layer;
    copy = std::make_unique<TPXImageLayer>(nullptr);
    copy->Assign(layer);
    if (isBackground)
        copy->SoftShadow.Enabled = false;
    // Shearing doesn't keep a picture in the middle of its result.
    TMergeSettings centered = settings;
    if (centered.RotationFilter == pxrFast)
        centered.RotationFilter = pxrBilinear;
    // A background keeps its transparent edges, as cropping them would change the extent of the
    // page.
    FixLayerRotation(*copy, centered, !isBackground);
    return *copy;
}

std::unique_ptr<TPXImageLayer> Merged(TPXLayerHost* owner, TPXLayer& lower, const TMaskedLayer& upper,
                                      bool cropToLower, bool lowerIsBackground,
                                      const TMergeSettings& settings) {
    std::unique_ptr<TPXImageLayer> copy;
    // The view shows a turned layer without its mask.
    TPXLayer* mask = upper.Layer->Rotate() == 0 ? upper.Mask : nullptr;
    auto bitmap = std::make_unique<TPXBitmap>();
    // `place` is where the merged bitmap lies, which may start left of or above the lower layer.
    // The new layer takes its position from it.
    const TRect place =
        lower.MergeWithLayer(Upright(*upper.Layer, settings, false, copy), mask, cropToLower,
                             !lowerIsBackground, settings.Background, settings.Filter, *bitmap);
    auto merged = std::make_unique<TPXImageLayer>(owner, std::move(bitmap));
    merged->SetPosXD(place.Left);
    merged->SetPosYD(place.Top);
    return merged;
}

}

bool FixLayerSize(TPXImageLayer& layer, const TMergeSettings& settings) {
    if (layer.IsOriginalSize())
        return false;
    layer.Bitmap()->Resample(layer.Width(), layer.Height(),
                             layer.UseResampleFilter() ? layer.ResampleFilter() : settings.Filter);
    // The bitmap now has the size that was shown, so the layer gives up its own size. The cache
    // still holds the old pixels and must go.
    layer.RestoreSize();
    layer.InvalidateCache();
    return true;
}

// Cuts off fully transparent edges without moving the visible part. A bitmap 200 wide and shown
// 100 wide has scaleX 0.5. If 20 columns go on the left and 150 remain, the layer moves right by
// 10 and becomes 75 wide. Flipped horizontally, the 30 columns cut on the right count instead, and
// it moves by 15.
bool FixLayerBorders(TPXImageLayer& layer) {
    TPXBitmap& bitmap = *layer.Bitmap();
    const bool resized = !layer.IsOriginalSize();
    const TSize old{bitmap.Width(), bitmap.Height()};
    // Has to be computed before CropAlpha changes the bitmap's size. The lower limit of 1 avoids a
    // division by zero for an empty bitmap.
    const double scaleX = layer.WidthD() / std::max(old.Width, 1),
                 scaleY = layer.HeightD() / std::max(old.Height, 1);
    TRect kept;
    if (!bitmap.HasAlphaChannel() || !bitmap.CropAlpha(0, &kept) ||
        old == TSize{bitmap.Width(), bitmap.Height()})
        return false;
    // A flipped layer shows on the left what its bitmap has on the right.
    const int left = layer.Flip() == fdHorizontal ? old.Width - bitmap.Width() - kept.Left : kept.Left;
    const int top = layer.Flip() == fdVertical ? old.Height - bitmap.Height() - kept.Top : kept.Top;
    // A layer that wasn't resized passes 0 as its size, and so stays at the size of its bitmap.
    layer.SetBounds(layer.PosXD() + left * scaleX, layer.PosYD() + top * scaleY,
                    resized ? bitmap.Width() * scaleX : 0, resized ? bitmap.Height() * scaleY : 0);
    layer.InvalidateCache();
    return true;
}

bool FixLayerRotation(TPXImageLayer& layer, const TMergeSettings& settings, bool cropAlpha) {
    const double angle = layer.Rotate();
    TPXBitmap& bitmap = *layer.Bitmap();
    if (angle == 0 || bitmap.IsEmpty())
        return false;
    // Comes first, so that the rotation works on the pixels at their shown size and the outline
    // below matches them.
    FixLayerSize(layer, settings);
    // Where the view paints the turned picture.
    const TDRect bounds = GetDPointsBounds(layer.Outline().Points);
    const TSize shown = CalcRotatedExtent(bitmap.Width(), bitmap.Height(), angle);
    // Called for its effect: the corners that the rotation adds need an alpha channel to be
    // transparent.
    bitmap.AlphaChannel();
    // The border is painted into the pixels before the rotation, so that it turns with them. Its
    // width is then cleared, or it would be drawn a second time, upright.
    if (layer.ScaledBorderWidth(1) > 0) {
        DrawLayerBorder(bitmap, {0, 0, bitmap.Width(), bitmap.Height()}, layer.BorderColor(),
                        layer.BorderWidth());
        layer.SetBorderWidth(0);
    }
    bitmap.Rotate(angle, settings.RotationFilter, clNone);
    // On the screen too, it is turned first and flipped then.
    if (layer.Flip() != fdNone) {
        bitmap.Flip(layer.Flip());
        layer.SetFlip(fdNone);
    }
    layer.SetRotate(0);
    // The rotated bitmap may differ in size from the extent on the screen, so half the difference
    // keeps it centred there: 141 shown and 145 in the bitmap give -2, and the layer starts two
    // pixels further left.
    layer.SetBounds(TruncCoordinate(bounds.Left) + (shown.Width - bitmap.Width()) / 2,
                    TruncCoordinate(bounds.Top) + (shown.Height - bitmap.Height()) / 2, 0, 0);
    // Must follow SetBounds, as the cropping moves the layer from its current position.
    if (cropAlpha)
        FixLayerBorders(layer);
    return true;
}

// A mask joins the layer before it. Picture, mask, mask, text gives two pairs: the picture with
// the first mask, and the text without one; the second mask is dropped. A mask at the very start
// has no layer below it and is treated as a layer.
std::vector<TMaskedLayer> PairWithMasks(std::span<const std::unique_ptr<TPXLayer>> layers) {
    std::vector<TMaskedLayer> pairs;
    for (const std::unique_ptr<TPXLayer>& layer : layers)
        if (!layer->IsMask() || pairs.empty())
            pairs.push_back({layer.get()});
        else if (!pairs.back().Mask)
            pairs.back().Mask = layer.get();
    return pairs;
}

std::unique_ptr<TPXImageLayer> MergedLayer(TPXLayerHost* owner, std::span<const TMaskedLayer> layers,
                                           bool firstIsBackground, const TMergeSettings& settings,
                                           const std::function<void(int)>& onProgress) {
    // `layers` must not be empty.
    TPXLayer& first = *layers.front().Layer;
    std::unique_ptr<TPXImageLayer> result;
    // The bottom one goes through its mask, and one that is alone through its effects, by being laid over
    // nothing.
    if (layers.front().Mask || layers.size() == 1) {
        // A single transparent pixel serves as the lower layer. It is put at the middle of the
        // first layer as shown, turned around its pivot, so that it lies within that layer's
        // picture. For a 100 x 60 layer with a central pivot, that is (50, 30) from its corner at
        // any angle.
        TPXImageLayer nothing(nullptr, std::make_unique<TPXBitmap>(1, 1, clBlack, 0));
        const TDPoint pivot(first.Width() * first.RotateCenterX(), first.Height() * first.RotateCenterY());
        const TDPoint middle = RotateDPointXY({first.Width() / 2.0, first.Height() / 2.0}, pivot,
                                              first.Kind() == pxlkImage ? first.Rotate() : 0);
        nothing.SetPosXD(first.PosX() + std::floor(middle.X));
        nothing.SetPosYD(first.PosY() + std::floor(middle.Y));
        result = Merged(owner, nothing, layers.front(), false, false, settings);
    }
    // Lives outside the loop because Upright may return a reference into it. It is used in the
    // first pass at most, since `result` is set from then on.
    std::unique_ptr<TPXImageLayer> turned;
    for (size_t i = 1; i < layers.size(); ++i) {
        // With four layers this reports 25, 50 and 75; 100 isn't reported, and a single layer
        // reports nothing.
        if (onProgress)
            onProgress(int(i * 100 / layers.size()));
        // The old result is the lower layer of this merge and is released only when the new one
        // has been returned.
        result = Merged(owner, result ? *result : Upright(first, settings, firstIsBackground, turned),
                        layers[i], settings.Cropped && firstIsBackground, firstIsBackground, settings);
    }
    // `result` is set here in each case: a single layer went through the branch above, and several
    // went through the loop.
    result->SetLocked(first.Locked());
    result->SetVisibleBox(first.VisibleBox() && !firstIsBackground);
    result->SetSelectable(first.Selectable());
    return result;
}

}
