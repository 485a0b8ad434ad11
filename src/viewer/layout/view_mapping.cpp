// Client pixels to pixels of the picture and back.
#include <algorithm>
#include <cmath>

#include "viewer/pixolanview.h"

namespace pixolan {

TZoomedAxis TPixolanView::AxisX() const {
    return {fZoomD100X, f100DZoomX, fLayersRect.width, fZZWW};
}

TZoomedAxis TPixolanView::AxisY() const {
    return {fZoomD100Y, f100DZoomY, fLayersRect.height, fZZHH};
}

int TPixolanView::XScr2Bmp(int x, bool currentLayer) {
    if (currentLayer)
        return CurrentLayer()->ConvXScr2Bmp(x);
    const int64_t d = int64_t(x) - fOffX;
    return fWindowX.PixelAt(d).value_or(TruncCoordinate(double(d) * f100DZoomX + fScX)) - PageOrigin().X;
}

int TPixolanView::YScr2Bmp(int y, bool currentLayer) {
    if (currentLayer)
        return CurrentLayer()->ConvYScr2Bmp(y);
    const int64_t d = int64_t(y) - fOffY;
    return fWindowY.PixelAt(d).value_or(TruncCoordinate(double(d) * f100DZoomY + fScY)) - PageOrigin().Y;
}

int TPixolanView::XBmp2Scr(int x, bool currentLayer) {
    if (currentLayer)
        return CurrentLayer()->ConvXBmp2Scr(x);
    x += PageOrigin().X;
    if (const std::optional<int> position = fWindowX.PositionOf(int64_t(x) - fScX))
        return *position + fOffX;
    const double first = std::nearbyint(-AxisX().Snap(fViewX) * f100DZoomX);
    return RoundCoordinate((x + first) * fZoomD100X + fOffX);
}

int TPixolanView::YBmp2Scr(int y, bool currentLayer) {
    if (currentLayer)
        return CurrentLayer()->ConvYBmp2Scr(y);
    y += PageOrigin().Y;
    if (const std::optional<int> position = fWindowY.PositionOf(int64_t(y) - fScY))
        return *position + fOffY;
    const double first = std::nearbyint(-AxisY().Snap(fViewY) * f100DZoomY);
    return RoundCoordinate((y + first) * fZoomD100Y + fOffY);
}

TRect TPixolanView::RectBmp2Scr(const TRect& rect) {
    return {XBmp2Scr(rect.Left), YBmp2Scr(rect.Top), XBmp2Scr(rect.Right), YBmp2Scr(rect.Bottom)};
}

TRect TPixolanView::RectScr2Bmp(const TRect& rect) {
    return {XScr2Bmp(rect.Left), YScr2Bmp(rect.Top), XScr2Bmp(rect.Right), YScr2Bmp(rect.Bottom)};
}

TPXDrawingInfo TPixolanView::GetRenderRectangles() {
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
    return {fOffX - AxisX().Snap(fViewX), fOffY - AxisY().Snap(fViewY)};
}

TDPoint TPixolanView::PictureCorner() const {
    const TPoint corner = TopLeftCorner(), page = PageOrigin();
    return {corner.X + page.X * fZoomD100X, corner.Y + page.Y * fZoomD100Y};
}

TPixolanView::TSourceSpan TPixolanView::CalcSourceSpan(const TZoomedAxis& axis, int view, int extent) {
    TSourceSpan span;
    if (axis.Zoomed != 0) {
        const double perPosition = double(axis.Pixels) / axis.Zoomed;
        span.First = int(std::nearbyint(axis.Snap(view) * perPosition));
        span.Count = int(std::nearbyint(perPosition * extent));
        if (span.First + span.Count > axis.Pixels)
            --span.Count;
    }
    if (axis.Scale <= 1) {
        span.Rendered = std::max(extent, 0);
        return span;
    }
    span.Rendered = int(span.Count * axis.Scale);
    if (span.Rendered < extent && span.First + span.Count + 1 <= axis.Pixels) {
        ++span.Count;
        span.Rendered = int(span.Count * axis.Scale);
    }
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
    if (fRW <= 0 || fRH <= 0 || fLayersRect.width <= 0 || fLayersRect.height <= 0) {
        fWindowX.Clear();
        fWindowY.Clear();
        return;
    }
    fWindowX.Build(AxisX(), fViewX, fScX, fRW, fExtX + 1);
    fWindowY.Build(AxisY(), fViewY, fScY, fRH, fExtY + 1);
}

}
