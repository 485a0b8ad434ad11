// The caches of a layer. With them, the other layers needn't be drawn again while one is moved.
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

// The cached rendering includes the shadow, which the lowest layer doesn't cast.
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
    // The text of a ruler depends on the picture's scale, and a handler may draw anything.
    return fRulerMode == pxrmNone && !fOwner->HasBeforeDrawLayer();
}

double TPXLayer::MostKeptPixels() const {
    constexpr double little = 32e6, plenty = 256e6;
    return OwnBitmap() || fOwner->IsLayerTransforming() ? plenty : little;
}

double TPXLayer::KeptPixelsWith(double look, int layerIndex) const {
    const double most = MostKeptPixels();
    const bool isPicture = OwnBitmap() != nullptr;
    // A look that takes no more than an equal share always stays. Otherwise each of thousands of small
    // figures would look at all others.
    const int count = fOwner->LayersCount(), counted = look * count <= most ? 0 : count;
    double pixels = look;
    for (int i = 0; i < counted && (isPicture || pixels <= most); ++i)
        if (const TPXLayer& other = fOwner->GetLayer(i);
            i != layerIndex && (other.OwnBitmap() != nullptr) == isPicture)
            for (const TKeptLook& kept : other.fKeptLooks)
                pixels += kept.Look.PixelCount();
    return pixels;
}

// Layers that the view's LayersCaching allows keep their whole look. Other pictures keep it while there is
// plenty of memory, as it takes about as much as the picture and is slow to make. Beyond that they keep only
// what the screen shows, which serves until the view changes. Other drawn layers, whose look changes with the
// zoom, keep little, except while the user drags layers: then only the dragged ones are drawn again.
void TPXLayer::LimitKeptLooks(int layerIndex) {
    constexpr size_t mostLooks = 4; // looks that differ by a pixel in width or height
    constexpr int bytesOfPixel = 4;
    const bool isPicture = OwnBitmap() != nullptr;
    TPlacedBitmap& last = fKeptLooks.front().Look;
    const auto isAffordable = [&] {
        const double pixels = KeptPixelsWith(last.PixelCount(), layerIndex);
        return pixels <= MostKeptPixels() ||
               (isPicture && pixels * bytesOfPixel < double(AvailableMemory()) / 4);
    };
    const bool isWhole = CanCacheRendering(layerIndex) || isAffordable();
    if (last.IsBorrowed() || !(isWhole || isPicture))
        return fKeptLooks.clear();
    if (!isWhole)
        last.KeepShown();
    if (!fOwner->IsLayerTransforming() || fKeptLooks.size() > mostLooks)
        fKeptLooks.erase(fKeptLooks.begin() + 1, fKeptLooks.end());
}

TPlacedBitmap TPXLayer::Drawn(TSize size, const TRect& part, const TLookOptions& how) {
    std::unique_ptr<TPXBitmap> passing;
    const bool isBox = part == Bounds(0, 0, size.Width, size.Height);
    // RenderLayer has no parameter for this, because programs call that function too.
    const TTemporarily drawn(fDrawnPart, part, !isBox);
    const auto figure = [&] {
        TPlacedBitmap placed(std::move(passing), LayerRect());
        placed.Own = Bounds(-part.Left, -part.Top, size.Width, size.Height);
        return placed;
    };
    if (!how.ForScreen) {
        CopyToBitmap(passing, size.Width, size.Height, how.EnableAlpha, false);
        return figure();
    }
    FollowSilentChanges();
    const int index = LayerIndex();
    const bool isKept = isBox && CanCacheContent(index);
    if (isKept && !how.FastDrawing && fCachedLayerBitmapFastDrawn)
        fCachedLayerBitmapValid = false;
    if (!isKept || !ContentCacheValid(index, size.Width, size.Height))
        RenderLayer(isKept ? fCachedLayerBitmap : passing, size.Width, size.Height, how.FastDrawing,
                    how.EnableAlpha, false, pxlrPaint);
    if (!isKept)
        return figure();
    fCachedLayerBitmapValid = true;
    fCachedLayerBitmapFastDrawn = how.FastDrawing;
    return {*fCachedLayerBitmap, LayerRect()};
}

// A mask shows what lies under white and hides what lies under black. A figure in a full colour counts as
// white. The area around the figure gets the opposite value: a light figure shows only what lies under it, a
// dark one cuts a hole.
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

bool TPXLayer::CanDrawPart() const {
    return !OwnBitmap() && !(fOwner && fOwner->HasBeforeDrawLayer());
}

std::unique_ptr<TPXBitmap> TPXLayer::DrawnMask(double scale) {
    std::unique_ptr<TPXBitmap> figure;
    const auto pixels = [=](int length) { return int(std::ceil(length * scale)); };
    CopyToBitmap(figure, pixels(Width()), pixels(Height()), !fOwner || fOwner->EnableAlphaChannel(), false);
    std::unique_ptr<TPXBitmap> mask = MaskOf(*figure);
    if (fMaskInverted)
        mask->Negative();
    return mask;
}

TPXBitmap* TPXLayer::GetBitmap() {
    if (fIsMask) {
        LayerWorkBitmap() = DrawnMask();
        return LayerWorkBitmap().get();
    }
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
    return result->get();
}

TColor TPXLayer::EdgeSmoothingColor() const {
    // Smoothing tints everything that is partly transparent, and would treat a translucent fill as an edge.
    const bool showsThrough = fFillColor != clNone && fFillOpacity < 1;
    const bool possible = !showsThrough && fOwner && fOwner->LayerOptions().Has(loEdgeSmoothing) &&
                          fAlphaEdgeFeathering == 0 && !InnerGlow.Enabled && !SoftShadow.Enabled &&
                          !fIsMask && fAntiAlias;
    return possible ? KindEdgeSmoothingColor() : clNone;
}

}
