// What a layer may keep of its last painting, so that the others need no drawing while one is moved.
#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "layers/model/layer_look.h"
#include "layers/model/layer_work.h"
#include "layers/pxxLayers.h"

namespace pixolan {

std::unique_ptr<TPXBitmap>& LayerWorkBitmap() {
    static std::unique_ptr<TPXBitmap> bitmap;
    return bitmap;
}

void FreeLayerWorkBitmap() {
    LayerWorkBitmap().reset();
}

// While the user drags layers, all that keep their look are drawn once and then only laid down.
bool TPXLayer::IsKeptForDrag(int layerIndex) const {
    return fOwner && fOwner->IsDraggingLayers() &&
           (fOwner->InteractionState() == pxisMovingLayer ||
            !(Selected() || layerIndex == fOwner->LayersCurrent()));
}

bool TPXLayer::CanCache(int layerIndex, TPXLayerCacheMethod forImages, TPXLayerCacheMethod forOthers) const {
    const TPXLayerCacheMethod method = OwnBitmap() ? forImages : forOthers;
    if (!fForceLayerCaching && !PXGlobalSettings().LayerCacheMethods().Has(method))
        return false;
    if (!fOwner || fForceLayerCaching)
        return true;
    const int limit = IsKeptForDrag(layerIndex) ? -1 : fOwner->LayersCaching();
    if (!fOwner->IsLayerEditingMode() || (limit != -1 && layerIndex >= limit))
        return false;
    if (layerIndex != fOwner->LayersCurrent())
        return true;
    switch (fOwner->InteractionState()) {
    case pxisMeasuring:
    case pxisCreatingLayer:
    case pxisCreatingLineLayer:
    case pxisEditingLineLayer:
    case pxisResizingLayer:
    case pxisBrushPainting:
    case pxisRetouching:
    case pxisCloning:
        return false;
    default:
        return true;
    }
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
    if (!fCachedDrawBitmap || !fCachedDrawBitmapValid ||
        std::abs(fCachedDrawBitmap->Own.Width() - width) > 1 ||
        std::abs(fCachedDrawBitmap->Own.Height() - height) > 1 || !CanCacheRendering(layerIndex))
        return false;
    return fKind != pxlkText || (fOwner && fCachedDrawBitmapZoom == RoundCoordinate(fOwner->ZoomX()));
}

double ComputeDrawCacheScale(double zoom, double minWidth, double minHeight, double height, double width) {
    const double smallest = std::max(minHeight / height, minWidth / width);
    for (; zoom >= 200; zoom -= 100) {
        const double scale = 1 / std::trunc(zoom / 100);
        if (scale > smallest)
            return scale;
    }
    return 1;
}

void TPXLayer::FreeCache() {
    InvalidateCache();
    fCachedLayerBitmap.reset();
    fCachedDrawBitmap.reset();
}

TPlacedBitmap TPXLayer::Drawn(TSize size, const TLookOptions& how) {
    std::unique_ptr<TPXBitmap> passing;
    if (!how.ForScreen) {
        CopyToBitmap(passing, size.Width, size.Height, how.EnableAlpha, false);
        return {std::move(passing), LayerRect()};
    }
    const int index = LayerIndex();
    const bool isKept = CanCacheContent(index);
    if (isKept && !how.FastDrawing && fCachedLayerBitmapFastDrawn)
        fCachedLayerBitmapValid = false;
    if (!isKept || !ContentCacheValid(index, size.Width, size.Height))
        RenderLayer(isKept ? fCachedLayerBitmap : passing, size.Width, size.Height, how.FastDrawing,
                    how.EnableAlpha, false, pxlrPaint);
    if (!isKept)
        return {std::move(passing), LayerRect()};
    fCachedLayerBitmapValid = true;
    fCachedLayerBitmapFastDrawn = how.FastDrawing;
    return {*fCachedLayerBitmap, LayerRect()};
}

TPXBitmap* TPXLayer::GetBitmap() {
    const int index = LayerIndex();
    const bool fast = fOwner && fOwner->LayersFastOutput();
    const bool alpha = !fOwner || fOwner->EnableAlphaChannel();
    std::unique_ptr<TPXBitmap>* result = &LayerWorkBitmap();
    if (CanCacheContent(index)) {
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
    // The cache keeps the layer as it was rendered.
    if (result != &LayerWorkBitmap())
        LayerWorkBitmap() = std::make_unique<TPXBitmap>(**result);
    TPXBitmap& mask = *LayerWorkBitmap();
    mask.RemoveAlphaChannel(true, clWhite); // where nothing is drawn, the mask is open
    if (fMaskInverted)
        mask.Negative();
    mask.SetPixelFormat(px8g);
    return &mask;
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
