// Paints an image layer into the view's back buffer.
#include <algorithm>
#include <cmath>

#include <QScopeGuard>

#include "bitmap/pixels/pane.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "layers/model/layer_look.h"
#include "layers/model/layer_work.h"
#include "layers/pxxLayers.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

void TPXImageLayer::PaintTo(TPXBitmap& dest, int layerIndex, const TPXLayerPainting& painting) {
    // The owner is used unchecked throughout painting, so the layer must belong to one.
    fOwner->WaitForImageReady();
    if (fBitmap->IsEmpty())
        return;
    // The lowest layer has nothing beneath it to magnify. The enlarged part has to be in fBitmap
    // before the painting below, which shows that bitmap like any other picture.
    const bool magnifies = layerIndex >= 1 && Magnify.Enabled && Magnify.Rate >= 1;
    if (magnifies)
        FillMagnifier(dest, painting.FastDrawing ? InHaste(painting).Filter : painting.Filter);
    if (IsPictureAlone(layerIndex))
        PaintDirectly(dest, painting);
    else
        PaintLook(dest, layerIndex, painting, !magnifies);
}

TPXLayerPainting TPXImageLayer::InHaste(const TPXLayerPainting& painting) const {
    TPXLayerPainting hasty = TPXLayer::InHaste(painting);
    const TPXLayerFastDrawingEffects left = PXGlobalSettings().LayerFastDrawingEffects();
    // At original size, 100 percent zoom, no rotation and no shadow there is no filtering to save.
    const bool isFiltered = !IsOriginalSize() || fOwner->ZoomX() != 100 || fOwner->ZoomY() != 100 ||
                            fRotate != 0 || SoftShadow.Enabled;
    const bool skipsFilter = fOwner->IsLayerEditingMode() && left.Has(pxleNoImageFilters) && isFiltered;
    const bool skipsRotationFilter = left.Has(pxleNoRotationFilter) && fRotate != 0;
    if (skipsFilter) {
        hasty.Filter = QuickFilter(*this, *fBitmap, painting.Filter);
        hasty.SizeFilter = rfNone;
    }
    if (skipsRotationFilter)
        hasty.RotationFilter = pxrNone;
    // Tells the caller whether anything was really simplified, whatever the base class had set.
    hasty.FastDrawing = skipsFilter || skipsRotationFilter;
    return hasty;
}

bool TPXImageLayer::IsPictureAlone(int layerIndex) const {
    // The zoom tables map screen pixels straight to bitmap pixels, so the picture must lie
    // unscaled at the origin, with no other layer and no special look.
    return layerIndex == 0 && fOwner->LayersCount() == 1 && !fOwner->LayerEditingMode() && IsOriginalSize() &&
           PosX() == 0 && PosY() == 0 && ShowsPlainBitmap(*this);
}

// The view's tables say which pixel of the picture each screen pixel shows. With a filter, the whole picture
// is stretched instead, as it is among other layers, so that nothing moves when the first one is added.
void TPXImageLayer::PaintDirectly(TPXBitmap& dest, const TPXLayerPainting& painting) {
    fDrawingInfo = painting.Picture;
    const TPXRectangle seen = fDrawingInfo.Dst();
    fClientAreaBox = Bounds(seen.x, seen.y, seen.width, seen.height);
    const TRect box = ScreenBox(LayerRect());
    const TPXRectangle place{box.Left, box.Top, box.Width(), box.Height()};
    TPXRenderOptions options = RenderOptions(painting, *fBitmap, place);
    if (options.Filter == rfNone) {
        options.XLUT = painting.XLUT;
        options.YLUT = painting.YLUT;
        return fBitmap->RenderToTPXBitmap(dest, seen, fDrawingInfo.Src(), options);
    }
    // The stretched picture can be larger than the view, so drawing is limited to the visible
    // part. Edges are inclusive: a view from 0 with a width of 800 ends at 799, and an asked area
    // from 700 to 900 leaves 700 to 799.
    TRect part{seen.x, seen.y, seen.x + seen.width - 1, seen.y + seen.height - 1};
    if (const TRect* asked = options.UpdRect)
        part = {std::max(part.Left, asked->Left), std::max(part.Top, asked->Top),
                std::min(part.Right, asked->Right), std::min(part.Bottom, asked->Bottom)};
    // Points to a local variable, which has to outlive the rendering call below.
    options.UpdRect = &part;
    fBitmap->RenderToTPXBitmap(dest, place, {0, 0, fBitmap->Width(), fBitmap->Height()}, options);
}

TDPoint TPXImageLayer::WorkingScale(const TPXBitmap&, const TLookOptions&) {
    const double detail = DetailInView(*this);
    return {detail, detail};
}

// Fills the bitmap of a magnifying layer with the enlarged part of what lies below.
void TPXImageLayer::FillMagnifier(TPXBitmap& dest, TResampleFilter filter) {
    TPXBitmap& glass = *fBitmap;
    if (double(Width()) * Height() > MostRenderedPixels)
        return; // larger than any screen
    // Filling the glass is part of painting and no edit, so a bitmap that was unmodified is so
    // again on every way out.
    const QScopeGuard unchanged([&glass, was = glass.Modified()] {
        if (!was) // setting the flag again would call handlers
            glass.SetModified(false);
    });
    // The glass gets as many pixels as the layer shows, since the calculations below take its
    // width and height as the layer's size.
    if (fResizedWidth > 0)
        glass.SetWidth(RoundCoordinate(fResizedWidth));
    if (fResizedHeight > 0)
        glass.SetHeight(RoundCoordinate(fResizedHeight));
    const double zoomX = fOwner->ZoomX() / 100;
    const double zoomY = fOwner->ZoomY() / 100;
    // The size of the area to enlarge, in screen pixels. A glass 200 wide with a rate of 2 covers
    // 100 at full zoom and 50 at half zoom, around the same centre as the layer.
    const int width = TruncCoordinate(glass.Width() / (Magnify.Rate / zoomX));
    const int height = TruncCoordinate(glass.Height() / (Magnify.Rate / zoomY));
    const int centerX = fOwner->XBmp2Scr(PosX()) + TruncCoordinate(glass.Width() * zoomX / 2);
    const int centerY = fOwner->YBmp2Scr(PosY()) + TruncCoordinate(glass.Height() * zoomY / 2);
    const TRect seen = Bounds(centerX - width / 2, centerY - height / 2, width, height);
    if (Magnify.Source == pxmBackgroundLayer) {
        glass.SetPixelFormat(px24RGB);
        TPXLayer& background = fOwner->GetLayer(0);
        const TPXBitmap& below = *background.Bitmap();
        // If the background is rotated or mirrored, the corners may be the other way round.
        const TPoint first = background.ScreenToBitmap(TPoint{seen.Left, seen.Top});
        const TPoint last = background.ScreenToBitmap(TPoint{seen.Right, seen.Bottom});
        const auto [x, right] = std::minmax(first.X, last.X);
        const auto [y, bottom] = std::minmax(first.Y, last.Y);
        const int w = right - x + 1, h = bottom - y + 1;
        // The background is sampled just when the whole area lies inside it.
        if (x >= 0 && y >= 0 && x < below.Width() - w && y < below.Height() - h) {
            glass.Fill(0.0);
            below.RenderToTPXBitmapEx(glass, {0, 0, glass.Width(), glass.Height()}, {x, y, w, h}, true, 255,
                                      filter);
        }
    } else {
        // The source here is dest itself, so the glass shows what has been painted there so far.
        glass.SetLocation(pxTBitmap);
        glass.Canvas().CopyRect({0, 0, glass.Width(), glass.Height()}, TPXPane::WindowOf(dest).Canvas(),
                                seen);
    }
    TPXBitmap& alpha = *glass.AlphaChannel();
    alpha.Fill(Magnify.Style == pxmEllipse ? 0.0 : 255.0);
    if (Magnify.Style == pxmEllipse) {
        const double radiusX = glass.Width() / 2.0;
        const double radiusY = glass.Height() / 2.0;
        for (int y = 0; y < alpha.Height(); ++y) {
            // Each row is measured at its middle. In a glass of 200 x 100, row 0 gives dy = -0.99
            // and a half width of about 14.1, so columns 86 to 113 become opaque.
            const double dy = (y + 0.5 - radiusY) / radiusY;
            const double half = radiusX * std::sqrt(std::max(0.0, 1 - dy * dy));
            const int first = std::max(RoundCoordinate(radiusX - half), 0);
            const int last = std::min(RoundCoordinate(radiusX + half), alpha.Width());
            // The larger of both ends keeps the range from running backwards when a row is too
            // narrow.
            std::fill(alpha.Scanline(y) + first, alpha.Scanline(y) + std::max(first, last), uint8_t(255));
        }
    }
    alpha.SetFull(Magnify.Style != pxmEllipse);
}

}
