// What a layer may keep of its last painting, so that the others need no drawing while one is moved.
#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"
#include "layers/model/layer_look.h"
#include "layers/model/layer_work.h"
#include "layers/pxxLayers.h"
#include "platform/memory.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

std::unique_ptr<TPXBitmap>& LayerWorkBitmap() {
    static std::unique_ptr<TPXBitmap> bitmap;
    return bitmap;
}

void FreeLayerWorkBitmap() {
    LayerWorkBitmap().reset();
}

bool TPXLayer::IsBeingChanged(int layerIndex) const {
    if (layerIndex != fOwner->LayersCurrent())
        return false;
    switch (fOwner->InteractionState()) {
    case pxisMeasuring:
    case pxisCreatingLayer:
    case pxisCreatingLineLayer:
    case pxisEditingLineLayer:
    case pxisResizingLayer:
    case pxisBrushPainting:
    case pxisRetouching:
    case pxisCloning:
        return true;
    default:
        return false;
    }
}

bool TPXLayer::CanCache(int layerIndex, TPXLayerCacheMethod forImages, TPXLayerCacheMethod forOthers) const {
    const TPXLayerCacheMethod method = OwnBitmap() ? forImages : forOthers;
    if (!fForceLayerCaching && !PXGlobalSettings().LayerCacheMethods().Has(method))
        return false;
    if (!fOwner || fForceLayerCaching)
        return true;
    const int limit = fOwner->LayersCaching();
    return fOwner->IsLayerEditingMode() && (limit == -1 || layerIndex < limit) && !IsBeingChanged(layerIndex);
}

bool TPXLayer::CanCacheContent(int layerIndex) const {
    return CanCache(layerIndex, pxcmImageLayerContent, pxcmOtherLayerContent);
}

// The rendering has the shadow that a layer casts everywhere but at the bottom.
bool TPXLayer::CanCacheRendering(int layerIndex) const {
    return (layerIndex > 0 || !SoftShadow.Enabled) &&
           CanCache(layerIndex, pxcmImageLayerRendering, pxcmOtherLayerRendering);
}

bool TPXLayer::ContentCacheValid(int layerIndex, int width, int height) const {
    return fCachedLayerBitmap && fCachedLayerBitmapValid && fCachedLayerBitmap->Width() == width &&
           fCachedLayerBitmap->Height() == height && CanCacheContent(layerIndex);
}

bool TPXLayer::DrawCacheValid(int layerIndex, int width, int height) const {
    return CanCacheRendering(layerIndex) && std::ranges::any_of(fKeptLooks, [&](const TKeptLook& kept) {
               const TRect& own = kept.Look.Own;
               return std::abs(own.Width() - width) <= 1 && std::abs(own.Height() - height) <= 1;
           });
}

bool TPXLayer::MayKeepLooks(int layerIndex) const {
    if (CanCacheRendering(layerIndex))
        return true;
    const TPXLayerCacheMethod method = OwnBitmap() ? pxcmImageLayerRendering : pxcmOtherLayerRendering;
    if (!PXGlobalSettings().LayerCacheMethods().Has(method) || !fOwner->IsLayerEditingMode() ||
        IsBeingChanged(layerIndex))
        return false;
    // What a ruler says follows the scale of the picture, and a handler may draw anything.
    return fRulerMode == pxrmNone && !fOwner->HasBeforeDrawLayer();
}

// Besides the layers that the view's LayersCaching names, pictures keep their look as far as there is plenty
// of memory: it takes about as much as they do, and a large one takes long to be made. Beyond that they keep
// what the screen shows of it, which serves until they are seen otherwise. Drawn layers, whose look changes
// with the zoom, keep little unless the user drags layers: then nothing but the dragged ones has to be drawn
// again.
void TPXLayer::LimitKeptLooks(int layerIndex) {
    constexpr double little = 32e6, plenty = 256e6; // pixels
    constexpr size_t mostLooks = 4;                 // a pixel wider or higher
    constexpr int bytesOfPixel = 4;
    const bool isDragging = fOwner->IsLayerTransforming(), isPicture = OwnBitmap() != nullptr;
    TPlacedBitmap& last = fKeptLooks.front().Look;
    double pixels = last.PixelCount(); // of all layers of its sort
    for (int i = 0; i < fOwner->LayersCount(); ++i)
        if (TPXLayer& other = fOwner->GetLayer(i);
            i != layerIndex && (other.OwnBitmap() != nullptr) == isPicture)
            for (const TKeptLook& kept : other.fKeptLooks)
                pixels += kept.Look.PixelCount();
    const auto isAffordable = [&] {
        return pixels <= (isDragging || isPicture ? plenty : little) ||
               (isPicture && pixels * bytesOfPixel < double(AvailableMemory()) / 4);
    };
    const bool isWhole = CanCacheRendering(layerIndex) || isAffordable();
    if (last.IsBorrowed() || !(isWhole || isPicture))
        return fKeptLooks.clear();
    if (!isWhole)
        last.KeepShown();
    if (!isDragging || fKeptLooks.size() > mostLooks)
        fKeptLooks.erase(fKeptLooks.begin() + 1, fKeptLooks.end());
}

TPlacedBitmap TPXLayer::Drawn(TSize size, const TRect& part, const TLookOptions& how) {
    std::unique_ptr<TPXBitmap> passing;
    if (!how.ForScreen) {
        CopyToBitmap(passing, size.Width, size.Height, how.EnableAlpha, false);
        return {std::move(passing), LayerRect()};
    }
    FollowSilentChanges();
    // No parameter of RenderLayer: programs call that, too.
    const TTemporarily drawn(fDrawnPart, part, how.Seen.has_value());
    const int index = LayerIndex();
    const bool isKept = CanCacheContent(index);
    if (isKept && !how.FastDrawing && fCachedLayerBitmapFastDrawn)
        fCachedLayerBitmapValid = false;
    if (!isKept || !ContentCacheValid(index, size.Width, size.Height))
        RenderLayer(isKept ? fCachedLayerBitmap : passing, size.Width, size.Height, how.FastDrawing,
                    how.EnableAlpha, false, pxlrPaint);
    if (!isKept) {
        TPlacedBitmap figure(std::move(passing), LayerRect());
        if (how.Seen)
            figure.Own = Bounds(-part.Left, -part.Top, size.Width, size.Height);
        return figure;
    }
    fCachedLayerBitmapValid = true;
    fCachedLayerBitmapFastDrawn = how.FastDrawing;
    return {*fCachedLayerBitmap, LayerRect()};
}

// A mask shows what lies under white and hides what lies under black; a figure in a full colour is as good as
// a white one. Around the figure it does the opposite: a light one cuts out a part, a dark one a hole.
static std::unique_ptr<TPXBitmap> MaskOf(const TPXBitmap& figure) {
    TColorRows rows(figure);
    const TOpacities opacities(figure);
    auto mask = std::make_unique<TPXBitmap>(figure.Width(), figure.Height(), px8g);
    const auto forEach = [&](auto action) {
        for (int y = 0; y < figure.Height(); ++y) {
            const TRGB* colors = rows[y];
            for (int x = 0; x < figure.Width(); ++x)
                action(std::max({colors[x].r, colors[x].g, colors[x].b}), opacities(x, y),
                       mask->Scanline(y)[x]);
        }
    };
    int64_t light = 0;
    forEach([&](int value, int opacity, uint8_t&) { light += (2 * value - 255) * opacity; });
    const int around = light > 0 ? 0 : 255;
    forEach([&](int value, int opacity, uint8_t& result) {
        result = uint8_t(around + (value - around) * opacity / 255);
    });
    return mask;
}

// What takes the whole figure needs it.
bool TPXLayer::CanDrawPart() const {
    return !OwnBitmap() && !fOwner->HasBeforeDrawLayer() && !CanCacheContent(LayerIndex());
}

TPXBitmap* TPXLayer::GetBitmap() {
    const int index = LayerIndex();
    const bool fast = fOwner && fOwner->LayersFastOutput();
    const bool alpha = !fOwner || fOwner->EnableAlphaChannel();
    std::unique_ptr<TPXBitmap>* result = &LayerWorkBitmap();
    if (CanCacheContent(index)) {
        FollowSilentChanges();
        if (fCachedLayerBitmapFastDrawn && !fast && !fForceLayerCaching)
            fCachedLayerBitmapValid = false;
        result = &fCachedLayerBitmap;
        if (!ContentCacheValid(index, Width(), Height())) {
            RenderLayer(fCachedLayerBitmap, Width(), Height(), fast, alpha, false, pxlrPaint);
            fCachedLayerBitmapFastDrawn = fast;
            fCachedLayerBitmapValid = true;
        }
    } else {
        CopyToBitmap(LayerWorkBitmap(), Width(), Height(), alpha, false);
    }
    if (!fIsMask)
        return result->get();
    LayerWorkBitmap() = MaskOf(**result); // the cache keeps the layer as it was rendered
    if (fMaskInverted)
        LayerWorkBitmap()->Negative();
    return LayerWorkBitmap().get();
}

TColor TPXLayer::EdgeSmoothingColor() const {
    // Smoothing tints whatever is partly transparent, and would take such a filling for an edge.
    const bool showsThrough = fFillColor != clNone && fFillOpacity < 1;
    const bool possible = !showsThrough && fOwner && fOwner->LayerOptions().Has(loEdgeSmoothing) &&
                          fAlphaEdgeFeathering == 0 && !InnerGlow.Enabled && !SoftShadow.Enabled &&
                          !fIsMask && fAntiAlias;
    return possible ? KindEdgeSmoothingColor() : clNone;
}

}
