// Where the layer lies on the screen, and what lies under the mouse.
#include <algorithm>
#include <cmath>

#include "bitmap/canvas/points_list.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "layers/pxxLayers.h"

namespace pixolan {

// The box on the screen

TRect TPXLayer::UpdateClientAreaBox(bool force) {
    if (!fOwner)
        return fClientAreaBox;
    const TPXBitmap* bitmap = OwnBitmap();
    const int smallest = fOwner->MinBitmapSize();
    const bool notPainted = !fVisible || fOwner->ShowsDocumentWithLayers() ||
                            (bitmap && (bitmap->Width() < smallest || bitmap->Height() < smallest)) ||
                            (fKind == pxlkText && fOwner->TextEditingLayer() == LayerIndex());
    if (!force && !notPainted)
        return fClientAreaBox;
    return fClientAreaBox = ScreenBox(LayerRect());
}

TRect TPXLayer::ScreenBox(const TRect& place) const {
    // The conversion may land one screen pixel beside the column it was asked for.
    const auto snapX = [this](int column) {
        const int x = fOwner->XBmp2Scr(column);
        const int shown = fOwner->XScr2Bmp(x);
        return shown < column ? x + 1 : shown > column ? x - 1 : x;
    };
    const auto snapY = [this](int row) {
        const int y = fOwner->YBmp2Scr(row);
        const int shown = fOwner->YScr2Bmp(y);
        return shown < row ? y + 1 : shown > row ? y - 1 : y;
    };
    const int left = snapX(place.Left);
    const int top = snapY(place.Top);
    if (fScaleLocking.Has(pxslSize))
        return Bounds(left, top, place.Width(), place.Height());
    return {left, top, snapX(place.Right), snapY(place.Bottom)};
}

void TPXLayer::SetClientAreaBox(const TRect& box) {
    if (!fOwner)
        return;
    const TTemporarily silence(fUpdating, true);
    SetLayerRect({fOwner->XScr2Bmp(box.Left), fOwner->YScr2Bmp(box.Top), fOwner->XScr2Bmp(box.Right),
                  fOwner->YScr2Bmp(box.Bottom)});
}

// Client pixels and pixels of the layer's own bitmap

int TPXLayer::ConvXScr2Bmp(int x) const {
    if (!fOwner)
        return 0;
    const int shifted = x - TruncCoordinate(PosX() * fOwner->ZoomX() / 100);
    return TruncCoordinate(double(fOwner->XScr2Bmp(shifted)) * OriginalWidth() / Width());
}

int TPXLayer::ConvYScr2Bmp(int y) const {
    if (!fOwner)
        return 0;
    const int shifted = y - TruncCoordinate(PosY() * fOwner->ZoomY() / 100);
    return TruncCoordinate(double(fOwner->YScr2Bmp(shifted)) * OriginalHeight() / Height());
}

int TPXLayer::ConvXBmp2Scr(int x) const {
    if (!fOwner || OriginalWidth() == 0)
        return 0;
    return fOwner->XBmp2Scr(TruncCoordinate(double(Width()) * x / OriginalWidth())) +
           TruncCoordinate(PosX() * fOwner->ZoomX() / 100);
}

int TPXLayer::ConvYBmp2Scr(int y) const {
    if (!fOwner || OriginalHeight() == 0)
        return 0;
    return fOwner->YBmp2Scr(TruncCoordinate(double(Height()) * y / OriginalHeight())) +
           TruncCoordinate(PosY() * fOwner->ZoomY() / 100);
}

int TPXLayer::DrawnPointCount() const {
    return fOwner ? fDrawnPoints->PointCount() : 0;
}

TPoint TPXLayer::GetDrawnPoints(int index) {
    const TRect box = UpdateClientAreaBox(false);
    const TDPoint point = fDrawnPoints->GetPoint(index);
    const bool scaled = fOwner && !fScaleLocking.Has(pxslSize);
    return {box.Left + RoundCoordinate(point.X * (scaled ? fOwner->ZoomX() / 100 : 1)),
            box.Top + RoundCoordinate(point.Y * (scaled ? fOwner->ZoomY() / 100 : 1))};
}

// Points in different bases

void TPXLayer::ConvertPointBase(double& x, double& y, const TDRect& layer, TPXPointBase from,
                                TPXPointBase to) const {
    if (from == to || IsPathMarkerDouble(x) || IsPathMarkerDouble(y))
        return;
    const double width = std::max(1.0, layer.Width());
    const double height = std::max(1.0, layer.Height());
    if (from == pxpbClientArea) {
        x = fOwner ? fOwner->XScr2Bmp(RoundCoordinate(x)) : 0;
        y = fOwner ? fOwner->YScr2Bmp(RoundCoordinate(y)) : 0;
    } else if (from == pxpbRange) {
        x = layer.Left + x / 1000 * width;
        y = layer.Top + y / 1000 * height;
    }
    if (to == pxpbRange) {
        x = (x - layer.Left) / width * 1000;
        y = (y - layer.Top) / height * 1000;
    } else if (to == pxpbClientArea) {
        x = fOwner ? fOwner->XBmp2Scr(RoundCoordinate(x)) : 0;
        y = fOwner ? fOwner->YBmp2Scr(RoundCoordinate(y)) : 0;
    } else if (to != pxpbBitmap) {
        throw EPXException(QStringLiteral("Base Conversion Error"));
    }
}

void TPXLayer::SnapPointToRotateStep(double& x, double& y, TSize size, const TDPoint& center) const {
    if (!fOwner)
        return;
    const double width = std::max(1, size.Width) / 1000.0;
    const double height = std::max(1, size.Height) / 1000.0;
    const TDPoint middle{center.X * width, center.Y * height};
    const TDPoint point{x * width, y * height};
    const double angle = RadiansToDegrees(CalcLineAngle(middle, point));
    const int snapped = SnapToStep(angle, fOwner->LayersRotateStep(), 0, 0);
    const double distance = DPointDistance(middle, point);
    const TDPoint moved = DPointOnEllipse(middle, distance, distance, snapped);
    x = moved.X / width;
    y = moved.Y / height;
}

// Hits

bool TPXLayer::PointOverLayer(int x, int y, bool canSelectAlpha, int tolerance) {
    const TRect& box = fClientAreaBox;
    const bool inside = x >= box.Left - tolerance && x <= box.Right + tolerance && y >= box.Top - tolerance &&
                        y <= box.Bottom + tolerance;
    if (canSelectAlpha || !inside || fIsMask)
        return inside;
    TPXBitmap* bitmap = OwnBitmap();
    double scaleX = 1, scaleY = 1;
    if (!bitmap && fOwner) {
        const int caching = fOwner->LayersCaching();
        const bool cached = (caching == -1 || caching > fOwner->LayersCount()) && fCachedLayerBitmapValid;
        if (fForceLayerCaching || cached)
            bitmap = fCachedLayerBitmap.get();
        if (bitmap) {
            scaleX = double(bitmap->Width()) / Width();
            scaleY = double(bitmap->Height()) / Height();
        }
    }
    if (!bitmap || bitmap->IsEmpty() || !bitmap->HasAlphaChannel())
        return true;
    const auto isVisibleAt = [&](int px, int py) {
        int column = RoundCoordinate(ConvXScr2Bmp(px) * scaleX);
        int row = RoundCoordinate(ConvYScr2Bmp(py) * scaleY);
        if (fFlip == fdHorizontal)
            column = bitmap->Width() - 1 - column;
        else if (fFlip == fdVertical)
            row = bitmap->Height() - 1 - row;
        return bitmap->Alpha(std::clamp(column, 0, bitmap->Width() - 1),
                             std::clamp(row, 0, bitmap->Height() - 1)) > 0;
    };
    if (isVisibleAt(x, y))
        return true;
    for (int d = 1; d <= tolerance; ++d)
        if (isVisibleAt(x - d, y) || isVisibleAt(x + d, y) || isVisibleAt(x, y - d) || isVisibleAt(x, y + d))
            return true;
    return false;
}

}
