// Client pixels to pixels of the picture and back.
#include <algorithm>
#include <cmath>

#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Limits coordinates to half the range of an int, which leaves room for the sums that callers make.
int Coordinate(int64_t value) {
    // Two such values add up to 2147483646 at most, which still fits into an int.
    constexpr int64_t Far = INT32_MAX / 2;
    return int(std::clamp(value, -Far, Far));
}

// Returns the first position that is shown. A view can be scrolled one pixel further than the picture
// reaches, but nothing is shown beyond the end of a reduced picture.
int Origin(const TZoomedAxis& axis, int view, int extent) {
    // With 500 zoomed pixels and 400 shown, a reduced picture begins at 100 at the latest, even
    // when the view is at 101.
    return axis.Snap(axis.Scale <= 1 ? std::min(view, std::max(axis.Zoomed - extent, 0)) : view);
}

// `place` counts client pixels from the first one that shows the picture.
int PixelUnder(const TZoomedAxis& axis, int origin, int64_t place) {
    return Coordinate(axis.PixelAt(origin + place));
}

int PlaceOfPixel(const TZoomedAxis& axis, int origin, int64_t pixel) {
    return Coordinate(axis.PositionOf(pixel) - origin);
}

}

TZoomedAxis TPixolanView::AxisX() const {
    // Built anew from the members at each call, so it is only as current as the zoom, the layers'
    // rectangle and the last UpdateExtents.
    return {fZoomD100X, f100DZoomX, fLayersRect.width, fZZWW};
}

TZoomedAxis TPixolanView::AxisY() const {
    return {fZoomD100Y, f100DZoomY, fLayersRect.height, fZZHH};
}

int TPixolanView::XScr2Bmp(int x, bool currentLayer) {
    // At scale 4 with view 10 the origin snaps to 8. With an offset of 20 and no page origin,
    // client pixel 33 is place 13, position 21 and so pixel 5.
    return currentLayer
               ? CurrentLayer()->ConvXScr2Bmp(x)
               : PixelUnder(AxisX(), Origin(AxisX(), fViewX, fExtX), int64_t(x) - fOffX) - PageOrigin().X;
}

int TPixolanView::YScr2Bmp(int y, bool currentLayer) {
    return currentLayer
               ? CurrentLayer()->ConvYScr2Bmp(y)
               : PixelUnder(AxisY(), Origin(AxisY(), fViewY, fExtY), int64_t(y) - fOffY) - PageOrigin().Y;
}

int TPixolanView::XBmp2Scr(int x, bool currentLayer) {
    // Gives the first client pixel that shows x. In the example of XScr2Bmp, pixel 5 begins at
    // position 20, which is place 12 and client pixel 32, not 33.
    return currentLayer
               ? CurrentLayer()->ConvXBmp2Scr(x)
               : PlaceOfPixel(AxisX(), Origin(AxisX(), fViewX, fExtX), int64_t(x) + PageOrigin().X) + fOffX;
}

int TPixolanView::YBmp2Scr(int y, bool currentLayer) {
    return currentLayer
               ? CurrentLayer()->ConvYBmp2Scr(y)
               : PlaceOfPixel(AxisY(), Origin(AxisY(), fViewY, fExtY), int64_t(y) + PageOrigin().Y) + fOffY;
}

TRect TPixolanView::RectBmp2Scr(const TRect& rect) {
    return {XBmp2Scr(rect.Left), YBmp2Scr(rect.Top), XBmp2Scr(rect.Right), YBmp2Scr(rect.Bottom)};
}

TRect TPixolanView::RectScr2Bmp(const TRect& rect) {
    // Each edge becomes the pixel under it, so a magnified pixel that the right edge cuts is left
    // out: at scale 4 without offsets, 0 to 7 becomes 0 to 1.
    return {XScr2Bmp(rect.Left), YScr2Bmp(rect.Top), XScr2Bmp(rect.Right), YScr2Bmp(rect.Bottom)};
}

TPXDrawingInfo TPixolanView::GetRenderRectangles() {
    // The rectangle comes first, as the source spans are computed from its size. The offsets are
    // taken as the last UpdateExtents left them.
    UpdateLayersRect();
    UpdateSourceAndTables();
    return {fOffX, fOffY, fRW, fRH, fScX, fScY, fScW, fScH};
}

TRect TPixolanView::GetViewAreaRect() const {
    const int left = std::max(-fOffX, 0);
    const int top = std::max(-fOffY, 0);
    return {left, top, ViewAreaWidth() - left, ViewAreaHeight() - top};
}

TPoint TPixolanView::TopLeftCorner() const {
    // The place of the first zoomed pixel, which lies outside the window once the view is scrolled
    // past it.
    return {fOffX - Origin(AxisX(), fViewX, fExtX), fOffY - Origin(AxisY(), fViewY, fExtY)};
}

TDPoint TPixolanView::PictureCorner() const {
    const TPoint corner = TopLeftCorner(), page = PageOrigin();
    return {corner.X + page.X * fZoomD100X, corner.Y + page.Y * fZoomD100Y};
}

TPixolanView::TSourceSpan TPixolanView::CalcSourceSpan(const TZoomedAxis& axis, int view, int extent) {
    TSourceSpan span;
    if (axis.Zoomed != 0) {
        // The zoomed length was rounded, so the ratio is taken from the two lengths instead of the
        // scale.
        const double perPosition = double(axis.Pixels) / axis.Zoomed;
        span.First = int(std::nearbyint(Origin(axis, view, extent) * perPosition));
        span.Count = int(std::nearbyint(perPosition * extent));
        // Start and count are rounded separately and can together go one pixel too far.
        if (span.First + span.Count > axis.Pixels)
            --span.Count;
    }
    if (axis.Scale <= 1) {
        span.Rendered = std::max(extent, 0);
        return span;
    }
    // Magnified pixels are drawn whole. An extent of 10 at scale 4 with 400 zoomed pixels first
    // gives 2 pixels, 8 wide; one more makes 12 and covers the extent. UpdateSourceAndTables cuts
    // off the surplus.
    span.Rendered = int(span.Count * axis.Scale);
    if (span.Rendered < extent && span.First + span.Count + 1 <= axis.Pixels) {
        ++span.Count;
        span.Rendered = int(span.Count * axis.Scale);
    }
    if (span.First + span.Count >= axis.Pixels) // up to the end of the picture, whose length was rounded
        span.Rendered = std::min(extent, axis.Zoomed - Origin(axis, view, extent));
    return span;
}

void TPixolanView::UpdateSourceAndTables() {
    const TSourceSpan x = CalcSourceSpan(AxisX(), fViewX, fExtX);
    const TSourceSpan y = CalcSourceSpan(AxisY(), fViewY, fExtY);
    fScX = x.First;
    fScW = x.Count;
    fRW = x.Rendered;
    fScY = y.First;
    fScH = y.Count;
    fRH = y.Rendered;
    // Empty tables stand for nothing to show, so no old ones may remain.
    if (fRW <= 0 || fRH <= 0 || fLayersRect.width <= 0 || fLayersRect.height <= 0) {
        fShownColumns.clear();
        fShownRows.clear();
        return;
    }
    // Starts at the same origin as the conversions, so a click finds the pixel that is drawn
    // there.
    fShownColumns = ShownPixels(AxisX(), Origin(AxisX(), fViewX, fExtX), std::min(fRW, fExtX + 1));
    fShownRows = ShownPixels(AxisY(), Origin(AxisY(), fViewY, fExtY), std::min(fRH, fExtY + 1));
}

}
