// An image layer on its way into the view's back buffer.
#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "layers/model/layer_border.h"
#include "layers/model/layer_work.h"
#include "layers/pxxLayers.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"
#include "processing/resample/resampling.h"

namespace pixolan {

namespace {

// Keeps position and display size while the layer stands in for its turned self.
class TGeometryKeeper {
public:
    TGeometryKeeper(double& x, double& y, double& width, double& height)
        : fTargets{&x, &y, &width, &height}, fValues{x, y, width, height} {}
    ~TGeometryKeeper() {
        for (size_t i = 0; i < fTargets.size(); ++i)
            *fTargets[i] = fValues[i];
    }
    TGeometryKeeper(const TGeometryKeeper&) = delete;
    TGeometryKeeper& operator=(const TGeometryKeeper&) = delete;

private:
    std::array<double*, 4> fTargets;
    std::array<double, 4> fValues;
};

// The size that a picture is brought to before it is turned or given a shadow: the one that it is shown at,
// unless that would take far more memory than the picture itself.
TSize WorkingSize(const TPXImageLayer& layer) {
    const TDPoint turned = CalcRotatedSize(layer.Width(), layer.Height(), layer.Rotate());
    const double most = std::max(MostRenderedPixels, 4.0 * layer.OriginalWidth() * layer.OriginalHeight());
    const double scale = std::min(1.0, std::sqrt(most / (turned.X * turned.Y)));
    return {std::max(RoundCoordinate(layer.Width() * scale), 1),
            std::max(RoundCoordinate(layer.Height() * scale), 1)};
}

}

// What is painted in place of the layer's own bitmap.
struct TPXImageLayer::TWorking {
    TPXBitmap* Bitmap = nullptr;
    std::unique_ptr<TPXBitmap> Owned;
    bool BorderDrawn = false;
    bool StoreInCache = false;

    void Take(std::unique_ptr<TPXBitmap> bitmap) {
        Owned = std::move(bitmap);
        Bitmap = Owned.get();
    }
};

void TPXImageLayer::PaintTo(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& asked) {
    fOwner->WaitForImageReady();
    if (fBitmap->IsEmpty())
        return;
    TPXLayerPainting painting = asked;
    bool fast = false;
    const TRect& box = fClientAreaBox;
    if (asked.FastDrawing && !DrawCacheValid(layerIndex, box.Width(), box.Height())) {
        const TPXLayerFastDrawingEffects left = PXGlobalSettings().LayerFastDrawingEffects();
        if (fOwner->IsLayerEditingMode() && left.Has(pxleNoImageFilters) &&
            (!IsOriginalSize() || fOwner->ZoomX() != 100 || fOwner->ZoomY() != 100 || fRotate != 0 ||
             SoftShadow.Enabled)) {
            painting.Filter = rfNone;
            fast = true;
        }
        if (left.Has(pxleNoRotationFilter) && fRotate != 0) {
            painting.RotationFilter = pxrNone;
            fast = true;
        }
    }
    const bool magnifies = layerIndex >= 1 && Magnify.Enabled && Magnify.Rate >= 1;
    if (magnifies) {
        FillMagnifier(dest, painting.Filter);
        fCachedLayerBitmapValid = fCachedDrawBitmapValid = false;
    }
    const bool allowDrawCache =
        !(fast || magnifies || (painting.Filter == rfNone && fResampleFilter != rfNone));
    const bool lonePicture = layerIndex == 0 && fOwner->LayersCount() == 1 && !fOwner->LayerEditingMode() &&
                             IsOriginalSize() && PosX() == 0 && PosY() == 0 && fRotate == 0 &&
                             !SoftShadow.Enabled && !InnerGlow.Enabled && !fOwner->HasBeforeDrawLayer();
    if (lonePicture)
        PaintDirectly(dest, layerIndex, painting, fast, allowDrawCache);
    else
        PaintTransformed(dest, layerIndex, painting, fast, allowDrawCache);
}

// The view's tables say which pixel of the picture each screen pixel shows.
void TPXImageLayer::PaintDirectly(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting,
                                  bool fast, bool allowDrawCache) {
    const TPXDrawingInfo& info = painting.Picture;
    TCompositing how;
    how.XLUT = painting.XLUT;
    how.YLUT = painting.YLUT;
    how.UpdRect = painting.UpdRect;
    how.Info = info;
    how.EnableAlpha = painting.EnableAlpha;
    how.SolidBackground = painting.SolidBackground;
    how.Filter = painting.Filter;
    how.FastDrawing = fast;
    how.AllowDrawCache = allowDrawCache;
    CompositeTo(dest, layerIndex, *fBitmap, false, how);
    fClientAreaBox = Bounds(info.XDst, info.YDst, info.WidthDst, info.HeightDst);
    fDrawingInfo = info;
    DrawLayerBorder(dest, fClientAreaBox, fBorderColor, ScaledBorderWidth(fOwner->ZoomX() / 100));
}

std::unique_ptr<TPXBitmap> TPXImageLayer::ResampledWithBorder(int width, int height, TResampleFilter filter,
                                                              bool& borderDrawn) {
    auto result = std::make_unique<TPXBitmap>(width, height, fBitmap->PixelFormat());
    ResampleBitmap(*fBitmap, *result, filter);
    borderDrawn = DrawLayerBorder(*result, {0, 0, width, height}, fBorderColor,
                                  ScaledBorderWidth(fOwner->ZoomX() / 100));
    return result;
}

void TPXImageLayer::PaintTransformed(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting,
                                     bool fast, bool allowDrawCache) {
    const TGeometryKeeper keeper(fPosX, fPosY, fResizedWidth, fResizedHeight);
    const auto [width, height] = WorkingSize(*this);
    TWorking working;
    working.Bitmap = fBitmap;
    if (fRotate != 0) {
        PrepareRotated(working, layerIndex, painting);
    } else if (SoftShadow.Enabled &&
               (fBitmap->Width() != width || fBitmap->Height() != height || ScaledBorderWidth(1) >= 1)) {
        if (ContentCacheValid(layerIndex, width, height)) {
            working.Bitmap = fCachedLayerBitmap.get();
            working.BorderDrawn = ScaledBorderWidth(fOwner->ZoomX() / 100) >= 1;
        } else {
            working.Take(ResampledWithBorder(width, height, painting.Filter, working.BorderDrawn));
            working.StoreInCache = CanCacheContent(layerIndex);
        }
    }
    if (working.StoreInCache && !fast) {
        fCachedLayerBitmap = std::make_unique<TPXBitmap>(*working.Bitmap);
        fCachedLayerBitmapValid = true;
    }
    DoBeforeDrawLayer(*working.Bitmap);

    TCompositing how;
    how.UpdRect = painting.UpdRect;
    how.Info = ComputeDrawingInfo(working.Bitmap->Width(), working.Bitmap->Height());
    how.EnableAlpha = painting.EnableAlpha;
    how.SolidBackground = painting.SolidBackground;
    how.Filter = painting.Filter;
    how.FastDrawing = fast;
    how.AllowDrawCache = allowDrawCache;
    CompositeTo(dest, layerIndex, *working.Bitmap, false, how);
    if (!working.BorderDrawn) {
        const TPXRectangle place = how.Info.Dst();
        DrawLayerBorder(dest, Bounds(place.x, place.y, place.width, place.height), fBorderColor,
                        ScaledBorderWidth(fOwner->ZoomX() / 100));
    }
}

void TPXImageLayer::PrepareRotated(TWorking& working, int layerIndex, const TPXLayerPainting& painting) {
    const auto [width, height] = WorkingSize(*this);
    const TPoint turned = CalcRotatedSize(width, height, fRotate).ToPoint();
    if (ContentCacheValid(layerIndex, turned.X, turned.Y)) {
        working.Bitmap = fCachedLayerBitmap.get();
        working.BorderDrawn = true;
    } else {
        std::unique_ptr<TPXBitmap> scaled;
        if (fBitmap->Width() != width || fBitmap->Height() != height || ScaledBorderWidth(1) >= 1)
            scaled = ResampledWithBorder(width, height, painting.Filter, working.BorderDrawn);
        TPXBitmap& source = scaled ? *scaled : *fBitmap;
        if (painting.RotationFilter == pxrNone || painting.RotationFilter == pxrFast) {
            // The corners that the turned picture leaves free are transparent.
            auto alpha = std::make_unique<TPXVirtualRotatedBitmap>(*source.AlphaChannel(), fRotate, clBlack);
            alpha->SetFull(false);
            auto view = scaled
                            ? std::make_unique<TPXVirtualRotatedBitmap>(std::move(scaled), fRotate, clBlack)
                            : std::make_unique<TPXVirtualRotatedBitmap>(*fBitmap, fRotate, clBlack);
            view->ReplaceAlphaChannel(std::move(alpha));
            working.Take(std::move(view));
        } else {
            auto view = std::make_unique<TPXBitmap>();
            view->AssignEx(source, false);
            view->Rotate(fRotate, painting.RotationFilter, clNone);
            working.Take(std::move(view));
        }
        working.StoreInCache = CanCacheContent(layerIndex);
    }
    const std::array<TPoint, 4> corners = TurnedCorners();
    const double stretch = Width() > Height() ? double(Width()) / width : double(Height()) / height;
    fResizedWidth = working.Bitmap->Width() * stretch;
    fResizedHeight = working.Bitmap->Height() * stretch;

    const bool zoomed = !fScaleLocking.Has(pxslSize);
    const double scaleX = zoomed ? fOwner->ZoomX() / 100 : 1;
    const double scaleY = zoomed ? fOwner->ZoomY() / 100 : 1;
    const TRect bounds = GetPointsBounds(corners);
    for (size_t i = 0; i < corners.size(); ++i)
        fRotatedClientAreaPts[i] = {
            TruncCoordinate((corners[i].X + fPosX) * scaleX) + fOwner->OffsetX() - fOwner->ViewX(),
            TruncCoordinate((corners[i].Y + fPosY) * scaleY) + fOwner->OffsetY() - fOwner->ViewY()};
    fPosX += bounds.Left;
    fPosY += bounds.Top;
}

// The layer as a glass over what lies below: its own bitmap receives the enlarged part.
void TPXImageLayer::FillMagnifier(TPXBitmap& dest, TResampleFilter filter) {
    TPXBitmap& glass = *fBitmap;
    if (double(Width()) * Height() > MostRenderedPixels)
        return; // no screen has what such a glass would show
    if (fResizedWidth > 0)
        glass.SetWidth(RoundCoordinate(fResizedWidth));
    if (fResizedHeight > 0)
        glass.SetHeight(RoundCoordinate(fResizedHeight));
    const double zoomX = fOwner->ZoomX() / 100;
    const double zoomY = fOwner->ZoomY() / 100;
    const int width = TruncCoordinate(glass.Width() / (Magnify.Rate / zoomX));
    const int height = TruncCoordinate(glass.Height() / (Magnify.Rate / zoomY));
    const int centerX = fOwner->XBmp2Scr(PosX()) + TruncCoordinate(glass.Width() * zoomX / 2);
    const int centerY = fOwner->YBmp2Scr(PosY()) + TruncCoordinate(glass.Height() * zoomY / 2);
    const TRect seen = Bounds(centerX - width / 2, centerY - height / 2, width, height);
    if (Magnify.Source == pxmBackgroundLayer) {
        glass.SetPixelFormat(px24RGB);
        const TPXBitmap& below = *fOwner->GetLayer(0).Bitmap();
        const int x = fOwner->XScr2Bmp(seen.Left);
        const int y = fOwner->YScr2Bmp(seen.Top);
        const int w = fOwner->XScr2Bmp(seen.Right) - x + 1;
        const int h = fOwner->YScr2Bmp(seen.Bottom) - y + 1;
        if (x >= 0 && y >= 0 && x < below.Width() - w && y < below.Height() - h) {
            glass.Fill(0.0);
            below.RenderToTPXBitmapEx(glass, {0, 0, glass.Width(), glass.Height()}, {x, y, w, h}, true, 255,
                                      filter);
        }
    } else {
        glass.SetLocation(pxTBitmap);
        glass.Canvas().CopyRect({0, 0, glass.Width(), glass.Height()}, dest.Canvas(), seen);
    }
    TPXBitmap& alpha = *glass.AlphaChannel();
    alpha.Fill(Magnify.Style == pxmEllipse ? 0.0 : 255.0);
    if (Magnify.Style == pxmEllipse) {
        const double radiusX = glass.Width() / 2.0;
        const double radiusY = glass.Height() / 2.0;
        for (int y = 0; y < alpha.Height(); ++y) {
            const double dy = (y + 0.5 - radiusY) / radiusY;
            const double half = radiusX * std::sqrt(std::max(0.0, 1 - dy * dy));
            const int first = std::max(RoundCoordinate(radiusX - half), 0);
            const int last = std::min(RoundCoordinate(radiusX + half), alpha.Width());
            std::fill(alpha.Scanline(y) + first, alpha.Scanline(y) + std::max(first, last), uint8_t(255));
        }
    }
    alpha.SetFull(Magnify.Style != pxmEllipse);
}

}
