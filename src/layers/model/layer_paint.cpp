// A layer on its way into the view's back buffer: rendered, given its effects, laid over what is there.
#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/pxsettings.h"
#include "layers/model/layer_shadows.h"
#include "layers/model/layer_work.h"
#include "layers/pxxLayers.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

namespace {

constexpr double EffectsZoomLimit = 500; // percent; above, shadows are as large as the screen

// What a figure's rendering may cost: a few times the destination. One that is no larger than the picture
// under it keeps every pixel of its own, so that it is as sharp as that picture.
double PixelBudget(const TPXLayer& figure, TPXLayerHost& view, const TPXBitmap& dest) {
    constexpr double leastPixels = 4e6, destinations = 4;
    const TPXLayer& picture = view.GetLayer(0);
    const double own = std::min(double(figure.Width()) * figure.Height(),
                                double(picture.OriginalWidth()) * picture.OriginalHeight());
    return std::min(std::max({leastPixels, destinations * dest.Width() * dest.Height(), own}),
                    MostRenderedPixels);
}

// The factor, at most 1, that brings a rendering of this size within the budget. A thin figure pays for the
// rows that its shadow adds, too.
double AffordableDetail(const TPXLayer& figure, TPXLayerHost& view, const TPXBitmap& dest, TSize size) {
    double width = size.Width;
    double height = size.Height;
    const double budget = PixelBudget(figure, view, dest);
    if (width * height <= budget)
        return 1;
    if (figure.SoftShadow.Enabled && view.ZoomX() <= EffectsZoomLimit) {
        const TShadow shadow = ScaledShadow(figure.SoftShadow, width / figure.Width());
        width += 5 * shadow.Radius + 2 * std::abs(shadow.OffsetX);
        height += 5 * shadow.Radius + 2 * std::abs(shadow.OffsetY);
    }
    return std::sqrt(budget / (width * height));
}

// For a rendering that is stretched afterwards, and its shadow with it.
TShadow Reduced(TShadow shadow, double detail) {
    shadow.OffsetX = RoundCoordinate(shadow.OffsetX * detail);
    shadow.OffsetY = RoundCoordinate(shadow.OffsetY * detail);
    shadow.Radius = RoundCoordinate(shadow.Radius * detail);
    return shadow;
}

}

void TPXLayer::PaintTo(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting) {
    if (fOriginalAspectRatio == 0)
        UpdateOriginalAspectRatio();
    const TPXLayerFastDrawingEffects effects = PXGlobalSettings().LayerFastDrawingEffects();
    bool fast = painting.FastDrawing || (effects.Has(pxleNoAntiAlias) && fForceLayerCaching);
    if (fKind == pxlkLine && fOwner->ZoomX() < 100)
        fast = false;
    const bool useCache = CanCacheContent(layerIndex);

    int width = Width();
    int height = Height();
    const bool drawnAtZoom =
        fKind == pxlkLine || fKind == pxlkPolyline || fKind == pxlkAngle || useCache || !fast;
    if (!fForceLayerCaching && drawnAtZoom && !fScaleLocking.Has(pxslSize)) {
        width = std::max(RoundCoordinate(width * fOwner->ZoomX() / 100), 1);
        height = std::max(RoundCoordinate(height * fOwner->ZoomY() / 100), 1);
        if (useCache && fKind != pxlkText) {
            if (std::abs(width - fClientAreaBox.Width()) == 1)
                width = fClientAreaBox.Width();
            if (std::abs(height - fClientAreaBox.Height()) == 1)
                height = fClientAreaBox.Height();
        }
    }

    const double detail = fForceLayerCaching ? 1 : AffordableDetail(*this, *fOwner, dest, {width, height});
    if (detail < 1) {
        width = std::max(RoundCoordinate(width * detail), 1);
        height = std::max(RoundCoordinate(height * detail), 1);
    }

    TCompositing how;
    how.UpdRect = painting.UpdRect;
    how.Info = ComputeDrawingInfo(width, height);
    how.EnableAlpha = painting.EnableAlpha;
    how.SolidBackground = painting.SolidBackground;
    how.Filter = painting.Filter;
    if (fast && DrawCacheValid(layerIndex, width, height))
        fast = false;
    how.FastDrawing = fast;
    how.AllowDrawCache = !fast && detail == 1; // that cache has the full size
    if (!useCache) {
        RenderLayer(LayerWorkBitmap(), width, height, fast, painting.EnableAlpha, false, pxlrPaint);
        CompositeTo(dest, layerIndex, *LayerWorkBitmap(), true, how);
        return;
    }
    if (!fast && fCachedLayerBitmapFastDrawn)
        fCachedLayerBitmapValid = false;
    if (!ContentCacheValid(layerIndex, width, height)) {
        RenderLayer(fCachedLayerBitmap, width, height, fast, painting.EnableAlpha, false, pxlrPaint);
        fCachedLayerBitmapFastDrawn = fast;
    }
    CompositeTo(dest, layerIndex, *fCachedLayerBitmap, false, how);
    fCachedLayerBitmapValid = true;
}

TPXDrawingInfo TPXLayer::ComputeDrawingInfo(int width, int height) {
    const TRect box = UpdateClientAreaBox(true);
    TPXDrawingInfo info{box.Left, box.Top, box.Width(), box.Height(), 0, 0, width, height};
    if (fOwner && (fCropped || fOwner->LayersCropped())) {
        const TRect picture = fOwner->GetLayer(0).LayerRect();
        const int layerWidth = Width();
        const int layerHeight = Height();
        if (fOwner->XScr2Bmp(info.XDst) < picture.Left) {
            info.XSrc = -TruncCoordinate(double(PosX() - picture.Left) * width / layerWidth);
            info.WidthSrc = width - info.XSrc;
            info.XDst = fOwner->XBmp2Scr(picture.Left);
            info.WidthDst = fOwner->XBmp2Scr(PosX() + layerWidth) - info.XDst;
        }
        if (fOwner->YScr2Bmp(info.YDst) < picture.Top) {
            info.YSrc = -TruncCoordinate(double(PosY() - picture.Top) * height / layerHeight);
            info.HeightSrc = height - info.YSrc;
            info.YDst = fOwner->YBmp2Scr(picture.Top);
            info.HeightDst = fOwner->YBmp2Scr(PosY() + layerHeight) - info.YDst;
        }
        if (fOwner->XScr2Bmp(info.XDst + info.WidthDst) > picture.Right && box.Width() > 0) {
            info.WidthDst = fOwner->XBmp2Scr(picture.Right) - info.XDst;
            info.WidthSrc = TruncCoordinate(double(width) / box.Width() * info.WidthDst);
        }
        if (fOwner->YScr2Bmp(info.YDst + info.HeightDst) > picture.Bottom && box.Height() > 0) {
            info.HeightDst = fOwner->YBmp2Scr(picture.Bottom) - info.YDst;
            info.HeightSrc = TruncCoordinate(double(height) / box.Height() * info.HeightDst);
        }
    }
    fDrawingInfo = info;
    return info;
}

bool TPXLayer::PaintDrawCache(TPXBitmap& dest, int layerIndex, const TPXBitmap& source,
                              const TCompositing& how) {
    const double scale = fCachedDrawBitmapScaling;
    const int boxWidth = fClientAreaBox.Width();
    const int boxHeight = fClientAreaBox.Height();
    if (source.IsEmpty() ||
        !DrawCacheValid(layerIndex, RoundCoordinate(boxWidth * scale), RoundCoordinate(boxHeight * scale)))
        return false;
    const double scaleX = double(fCachedDrawBitmap->Width()) / source.Width();
    const double scaleY = double(fCachedDrawBitmap->Height()) / source.Height();
    const TPXDrawingInfo& info = how.Info;
    const TPXRectangle from{RoundCoordinate(info.XSrc * scaleX), RoundCoordinate(info.YSrc * scaleY),
                            RoundCoordinate(info.WidthSrc * scaleX),
                            RoundCoordinate(info.HeightSrc * scaleY)};
    // One pixel more or less isn't worth resampling.
    TPXRectangle to = info.Dst();
    if (std::abs(from.width - to.width) <= 1)
        to.width = from.width;
    if (std::abs(from.height - to.height) <= 1)
        to.height = from.height;
    fCachedDrawBitmap->RenderToTPXBitmap(dest, to, from, RenderOptions(how));
    return true;
}

TPXRenderOptions TPXLayer::RenderOptions(const TCompositing& how) const {
    TPXRenderOptions options;
    options.EnableAlpha = how.EnableAlpha;
    options.SolidBackground = how.SolidBackground;
    options.Transparency = fTransparency;
    options.Filter = how.Filter;
    options.RenderOperation = fOperation;
    options.Opacity = fOpacity;
    options.UpdRect = how.UpdRect;
    options.XLUT = how.XLUT;
    options.YLUT = how.YLUT;
    return options;
}

void TPXLayer::CompositeTo(TPXBitmap& dest, int layerIndex, TPXBitmap& source, bool sourceDisposable,
                           const TCompositing& how) {
    if (source.IsEmpty() || PaintDrawCache(dest, layerIndex, source, how))
        return;
    const double zoom = fOwner->ZoomX();
    const bool effects = zoom <= EffectsZoomLimit;
    const TColor smoothing = EdgeSmoothingColor();
    bool feather = effects && fAlphaEdgeFeathering > 0;
    bool shadow = effects && SoftShadow.Enabled && layerIndex > 0;
    bool glow = effects && InnerGlow.Enabled;
    bool smooth = effects && !glow && smoothing != clNone;
    const double detail =
        OwnBitmap() || fForceLayerCaching
            ? 1
            : AffordableDetail(*this, *fOwner, dest, {fClientAreaBox.Width(), fClientAreaBox.Height()});
    bool fast = how.FastDrawing;
    if (fast) {
        const TPXLayerFastDrawingEffects left = PXGlobalSettings().LayerFastDrawingEffects();
        if (left.Has(pxleNoFeathering))
            feather = false;
        else
            fast = false;
        if (left.Has(pxleNoSoftShadows)) {
            shadow = glow = smooth = false;
            fast = true;
        }
    }
    const bool needsWork = feather || shadow || glow || smooth || fFlip != fdNone;
    if (needsWork && !sourceDisposable) {
        TPXBitmap copy(source);
        TCompositing again = how;
        again.AllowDrawCache = how.AllowDrawCache && !fast;
        CompositeTo(dest, layerIndex, copy, true, again);
        return;
    }

    TCompositing placed = how;
    TPXDrawingInfo& info = placed.Info;
    TSize grown;
    if (fFlip != fdNone)
        source.Flip(fFlip);
    if (feather)
        source.FeatherAlphaEdges(std::max(RoundCoordinate(fAlphaEdgeFeathering * detail), 1), false);
    const double scale = fScaleLocking.Has(pxslSize) ? 1 : (fOwner->ZoomX() + fOwner->ZoomY()) / 200;
    if (glow)
        ApplyInnerShadow(source, Reduced(ScaledShadow(InnerGlow, scale), detail));
    if (shadow) {
        const TSize before{source.Width(), source.Height()};
        TSoftShadowOptions options;
        options.Intensity = SoftShadow.Intensity;
        options.AlphaThreshold = PXGlobalSettings().LayerShadowAlphaThreshold();
        ApplySoftShadow(source, Reduced(ScaledShadow(SoftShadow, scale), detail), options);
        grown = {source.Width() - before.Width, source.Height() - before.Height};
        const double shareX = double(Width()) * grown.Width / before.Width * scale;
        const double shareY = double(Height()) * grown.Height / before.Height * scale;
        // Of an odd number of new pixels, the one left over lies right of the layer and below it.
        info.XDst -= RoundCoordinate(Width() * scale * (grown.Width / 2) / before.Width);
        info.YDst -= RoundCoordinate(Height() * scale * (grown.Height / 2) / before.Height);
        info.WidthDst += RoundCoordinate(shareX);
        info.HeightDst += RoundCoordinate(shareY);
        info.XSrc = std::max(0, info.XSrc - grown.Width / 2);
        info.YSrc = std::max(0, info.YSrc - grown.Height / 2);
        info.WidthSrc += grown.Width;
        info.HeightSrc += grown.Height;
    } else if (smooth) {
        ApplyInnerShadow(source, {0, 0, std::trunc(scale), ColorToTRGB(smoothing)});
    }

    // Tiny layers keep their pixels.
    if (info.WidthDst < 5 && std::abs(info.WidthDst - info.WidthSrc) <= 1 && fOwner->ZoomX() < 100)
        info.WidthDst = info.WidthSrc;
    if (info.HeightDst < 5 && std::abs(info.HeightDst - info.HeightSrc) <= 1 && fOwner->ZoomY() < 100)
        info.HeightDst = info.HeightSrc;
    source.RenderToTPXBitmap(dest, info.Dst(), info.Src(), RenderOptions(placed));

    const int boxWidth = fClientAreaBox.Width();
    const int boxHeight = fClientAreaBox.Height();
    const bool changed = needsWork ? shadow || glow || smooth
                                   : (OwnBitmap() && Rotate() != 0) || source.Width() != boxWidth ||
                                         source.Height() != boxHeight;
    if (changed && how.AllowDrawCache && !fast && boxWidth > 0 && boxHeight > 0 &&
        CanCacheRendering(layerIndex))
        KeepDrawCache(source, {boxWidth + grown.Width, boxHeight + grown.Height}, how.Filter);
}

// Without transparency, opacity and blend mode: those are applied each time that the cache is painted.
void TPXLayer::KeepDrawCache(TPXBitmap& source, TSize size, TResampleFilter filter) {
    const double zoom = fOwner->ZoomX();
    double scale = 1;
    if (zoom >= 200 && PXGlobalSettings().LayerFastDrawingEffects().Has(pxleCachingScaleLarge))
        scale = ComputeDrawCacheScale(zoom, 1000, 1000, size.Height, size.Width);
    fCachedDrawBitmapValid = false;
    if (size.Width * scale * size.Height * scale > MostRenderedPixels)
        return;
    fCachedDrawBitmapScaling = scale;
    fCachedDrawBitmap = std::make_unique<TPXBitmap>(RoundCoordinate(size.Width * scale),
                                                    RoundCoordinate(size.Height * scale), clNone, 255);
    fCachedDrawBitmap->MergeWithAlpha(source, 0, 0, fCachedDrawBitmap->Width(), fCachedDrawBitmap->Height(),
                                      255, filter);
    fCachedDrawBitmapValid = true;
    fCachedDrawBitmapZoom = RoundCoordinate(zoom);
}

void TPXLayer::DrawToCanvas(TCanvas& dest, int width, int height, bool useDisplayAR) {
    std::unique_ptr<TPXBitmap> copy;
    CopyToBitmap(copy, width, height, true, useDisplayAR);
    copy->DrawToCanvasWithAlpha(dest, 0, 0);
}

void TPXLayer::RenderGeometryOnly() {
    RenderLayer(LayerWorkBitmap(), Width(), Height(), true, false, true, pxlrGeometryOnly);
}

}
