// Where the layer lies on the screen, and what lies under the mouse.
#include <algorithm>
#include <cmath>

#include <QTransform>

#include "bitmap/canvas/points_list.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "foundation/geometry/rectangles.h"
#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"
#include "processing/transparency/shadows.h"

namespace pixolan {

namespace {

// Qt maps only its own point types, so the point goes through QPointF. The result keeps its
// fractions; FirstPixel does the rounding where whole pixels are needed.
TDPoint Mapped(const QTransform& map, TDPoint point) {
    const QPointF mapped = map.map(QPointF(point.X, point.Y));
    return {mapped.x(), mapped.y()};
}

// Returns the transform from the layer's own pixels to the picture. `detail` is the DetailInView with which a
// view draws a rotated picture; it moves the pixels by less than one.
QTransform OntoPictureOf(const TPXLayer& layer, double detail) {
    const TSize pixels{layer.OriginalWidth(), layer.OriginalHeight()};
    // Without pixels there is no scale to derive, so only the layer's position counts.
    if (pixels.Width < 1 || pixels.Height < 1 || layer.Width() < 1 || layer.Height() < 1)
        return QTransform::fromTranslate(layer.PosX(), layer.PosY());
    return ToPicture(layer, pixels, detail);
}

QTransform OntoViewedPicture(const TPXLayer& layer) {
    return OntoPictureOf(layer, DetailInView(layer));
}

// Returns the pixel that contains the point, regardless of rounding errors of a rotation.
TPoint FirstPixel(TDPoint point) {
    // A rotation may return 4.9999999 for 5, which floor alone would turn into pixel 4. Floor
    // instead of truncation puts -0.3 into pixel -1, so that points before the layer don't count
    // as pixel 0.
    constexpr double Rounding = 1e-6;
    return {TruncCoordinate(std::floor(point.X + Rounding)), TruncCoordinate(std::floor(point.Y + Rounding))};
}

}

// The box on the screen

TRect TPXLayer::UpdateClientAreaBox(bool force) {
    if (!fOwner)
        return fClientAreaBox;
    // For a layer in one of these states the box is calculated at each call. In all other cases
    // the kept box is returned as it is unless `force` is set, so it may be older than the layer's
    // present place.
    const bool notPainted = !fOwner->ShowsLayer(*this) || fOwner->ShowsDocumentWithLayers() ||
                            (fKind == pxlkText && fOwner->TextEditingLayer() == LayerIndex());
    if (!force && !notPainted)
        return fClientAreaBox;
    return fClientAreaBox = ScreenBox(LayerRect());
}

// Needs a view, as there is no check for null here.
TRect TPXLayer::ScreenBox(const TRect& place) const {
    // The conversion may land one screen pixel beside the column it was asked for.
    const auto snapX = [this](int column) {
        // If XBmp2Scr(10) returns 19, but XScr2Bmp(19) is column 9, the result is 20. The
        // correction is never more than one pixel.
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
    // Here the width and height in pixels of the picture are taken as pixels of the screen. Only
    // the corner follows the zoom.
    if (fScaleLocking.Has(pxslSize))
        return Bounds(left, top, place.Width(), place.Height());
    // If the layer reaches the end of the picture, it also ends there on the screen, where the view rounds
    // the size of the zoomed picture.
    const TRect picture = fOwner->GetLayer(0).LayerRect();
    // The picture must begin at 0, since the end is calculated below as `place.Right` times the
    // zoom. With 101 columns at 33% that is 33.33, so the box ends 33 pixels after column 0. A
    // picture of 10 columns at 1% still gets one pixel.
    const bool reachesRight = picture.Left == 0 && place.Right == picture.Right,
               reachesBottom = picture.Top == 0 && place.Bottom == picture.Bottom;
    return {left, top,
            reachesRight ? snapX(0) + std::max(RoundCoordinate(place.Right * (fOwner->ZoomX() / 100)), 1)
                         : snapX(place.Right),
            reachesBottom ? snapY(0) + std::max(RoundCoordinate(place.Bottom * (fOwner->ZoomY() / 100)), 1)
                          : snapY(place.Bottom)};
}

TRect TPXLayer::PaintedArea() {
    const TRect area = ScreenBox(DrawnRect(*this));
    int reach = 3; // for rounding
    if (SoftShadow.Enabled) {
        // Never less than 1, so the margin grows with the zoom but doesn't shrink in a reduced
        // view.
        const double pixel = std::max({fOwner->ZoomX(), fOwner->ZoomY(), 100.0}) / 100;
        // Half of the extent goes to each side. An extent of 20 at 200% adds 20 * 2 / 2 = 20,
        // which makes a reach of 23 with the 3 for rounding.
        reach += RoundCoordinate(
            CalcShadowExtent(SoftShadow.OffsetX(), SoftShadow.OffsetY(), SoftShadow.Radius) * pixel / 2);
    }
    return Inflated(area, reach);
}

void TPXLayer::SetClientAreaBox(const TRect& box) {
    if (!fOwner)
        return;
    // `fUpdating` must be set before SetLayerRect runs and stay set until it has returned.
    const TTemporarily silence(fUpdating, true);
    // The edges are converted to whole columns and rows of the picture, so the layer's box on the
    // screen may afterwards differ slightly from `box`.
    SetLayerRect({fOwner->XScr2Bmp(box.Left), fOwner->YScr2Bmp(box.Top), fOwner->XScr2Bmp(box.Right),
                  fOwner->YScr2Bmp(box.Bottom)});
}

// The client area and the layer's own bitmap

QTransform TPXLayer::OntoPicture() const {
    // A detail of 1 keeps the result independent of the zoom, unlike the conversions to and from
    // the screen, which use DetailInView.
    return OntoPictureOf(*this, 1);
}

// Needs a view; ExactScreenToBitmap and ExactBitmapToScreen check for it before they call this.
QTransform TPXLayer::OntoScreen() const {
    const TDPoint corner = fOwner->PictureCorner();
    const double zoomX = fOwner->ZoomX() / 100, zoomY = fOwner->ZoomY() / 100;
    // In a product of Qt transforms the left one is applied first, so pixels go to the picture and
    // then to the screen. For a locked size only the position is scaled: with PosX 100 at 200%,
    // the shift of 100 * (2 - 1) takes the layer's corner to 200, and a point 10 pixels further
    // right to 210 instead of 220.
    if (!fScaleLocking.Has(pxslSize))
        return OntoViewedPicture(*this) * QTransform(zoomX, 0, 0, zoomY, corner.X, corner.Y);
    // The layer moves with the picture, but keeps its size on the screen.
    return OntoViewedPicture(*this) *
           QTransform::fromTranslate(corner.X + PosX() * (zoomX - 1), corner.Y + PosY() * (zoomY - 1));
}

TDPoint TPXLayer::BitmapToPicture(TDPoint point) const {
    return Mapped(OntoPicture(), point);
}

TDPoint TPXLayer::ExactScreenToBitmap(TDPoint point) const {
    return fOwner ? Mapped(OntoScreen().inverted(), point) : TDPoint();
}

TDPoint TPXLayer::ExactBitmapToScreen(TDPoint point) const {
    return fOwner ? Mapped(OntoScreen(), point) : TDPoint();
}

bool TPXLayer::FollowsTables() const {
    // Under these conditions pixels of the layer and of the picture coincide, so the view's own
    // conversions can be used instead of PaintedAt. Rotation rules this out only for pictures.
    return PosX() == 0 && PosY() == 0 && IsOriginalSize() && (Kind() != pxlkImage || fRotate == 0);
}

// The area of the layer is stretched onto whole pixels of the screen, and each of them shows one pixel of the
// layer. A rotated layer is drawn first, and then stretched in the same way.
TDPoint TPXLayer::PaintedAt(TPoint client, double within) const {
    // The result is a point of the picture, not of the layer; callers still have to map it back.
    // `within` chooses the point inside the pixel: 0 is its first corner, 0.5 its middle.
    const TRect covered = CoveredRect(*this), box = ScreenBox(covered);
    const auto painted = [within](int position, int first, int length, double from, double size, int pixels) {
        // If 4 pixels from column 10 are shown on 8 screen pixels from 20, position 25 gives 5 * 4
        // / 8 = 2.5, thus pixel 2, whose middle is 12.5. The small addend keeps a quotient just
        // below a whole number from falling into the previous pixel.
        const double pixel = std::floor((double(position) - first) * pixels / std::max(length, 1) + 1e-9);
        return from + (pixel + within) * size / std::max(pixels, 1);
    };
    TSize pixels{OriginalWidth(), OriginalHeight()};
    // What is stretched onto the screen is then the rotated bitmap, which has its own number of
    // pixels.
    if (Kind() == pxlkImage && fRotate != 0)
        pixels = TurnedPixels(*this, DetailInView(*this));
    return {painted(client.X, box.Left, box.Width(), covered.Left, covered.Width(), pixels.Width),
            painted(client.Y, box.Top, box.Height(), covered.Top, covered.Height(), pixels.Height)};
}

// The result isn't limited to the bitmap, so callers that read pixels must clamp it, as IsSeenAt
// does.
TPoint TPXLayer::PixelAt(TPoint client) const {
    if (!fOwner)
        return {};
    if (fScaleLocking.Has(pxslSize))
        return FirstPixel(ExactScreenToBitmap({client.X + 0.5, client.Y + 0.5}));
    // The middle of a pixel is used because its corner, after rotating back, could fall into a
    // neighbour.
    const TDPoint middle = FollowsTables()
                               ? TDPoint(fOwner->XScr2Bmp(client.X) + 0.5, fOwner->YScr2Bmp(client.Y) + 0.5)
                               : PaintedAt(client, 0.5);
    return FirstPixel(Mapped(OntoViewedPicture(*this).inverted(), middle));
}

TPoint TPXLayer::ScreenToBitmap(TPoint point) const {
    if (!fOwner || fScaleLocking.Has(pxslSize))
        return FirstPixel(ExactScreenToBitmap(point));
    // Starts from the first corner of the pixel, where PixelAt takes the middle. For rotated or
    // resized layers the two can therefore return different pixels.
    const TDPoint corner =
        FollowsTables() ? TDPoint(fOwner->XScr2Bmp(point.X), fOwner->YScr2Bmp(point.Y)) : PaintedAt(point, 0);
    return FirstPixel(Mapped(OntoViewedPicture(*this).inverted(), corner));
}

TPoint TPXLayer::BitmapToScreen(TPoint point) const {
    if (!fOwner || fScaleLocking.Has(pxslSize))
        return FirstPixel(ExactBitmapToScreen(point));
    const TDPoint place = Mapped(OntoViewedPicture(*this), point);
    if (FollowsTables()) {
        const TPoint pixel = FirstPixel(place);
        return {fOwner->XBmp2Scr(pixel.X), fOwner->YBmp2Scr(pixel.Y)};
    }
    const TRect covered = CoveredRect(*this), box = ScreenBox(covered);
    // Returns the first screen pixel that shows this point, as the inverse of PaintedAt. With 3
    // pixels on 10 screen pixels, pixel 1 begins at 3.33 and the result is 4: PaintedAt finds 4 *
    // 3 / 10 = 1.2 there, but 0.9, still pixel 0, at 3. The subtraction keeps rounding errors from
    // skipping a pixel.
    const auto first = [](double at, double from, double size, int start, int length) {
        return start + TruncCoordinate(std::ceil((at - from) * length / std::max(size, 1.0) - 1e-6));
    };
    return {first(place.X, covered.Left, covered.Width(), box.Left, box.Width()),
            first(place.Y, covered.Top, covered.Height(), box.Top, box.Height())};
}

int TPXLayer::ConvXScr2Bmp(int x) const {
    // In a rotated layer the column also depends on the row, so the result holds only for row 0 of
    // the client area. The three methods below have the same limit.
    return PixelAt({x, 0}).X;
}

int TPXLayer::ConvYScr2Bmp(int y) const {
    return PixelAt({0, y}).Y;
}

int TPXLayer::ConvXBmp2Scr(int x) const {
    return BitmapToScreen(TPoint{x, 0}).X;
}

int TPXLayer::ConvYBmp2Scr(int y) const {
    return BitmapToScreen(TPoint{0, y}).Y;
}

int TPXLayer::DrawnPointCount() const {
    return fOwner ? fDrawnPoints->PointCount() : 0;
}

TPoint TPXLayer::GetDrawnPoints(int index) {
    // The index isn't checked here; it must be below the number of points in the list.
    return DrawnOnScreen(fDrawnPoints->GetPoint(index));
}

TPoint TPXLayer::DrawnOnScreen(TDPoint point) {
    // Points are measured from the corner of the layer's box, in pixels of the picture. They are
    // scaled by the zoom, unless the size is locked, but not rotated.
    const TRect box = UpdateClientAreaBox(false);
    const bool scaled = fOwner && !fScaleLocking.Has(pxslSize);
    return {box.Left + RoundCoordinate(point.X * (scaled ? fOwner->ZoomX() / 100 : 1)),
            box.Top + RoundCoordinate(point.Y * (scaled ? fOwner->ZoomY() / 100 : 1))};
}

// Points in different bases

void TPXLayer::ConvertPointBase(double& x, double& y, const TDRect& layer, TPXPointBase from,
                                TPXPointBase to) const {
    // Markers in a list of points are no coordinates, and calculating with them would destroy
    // them. One marker is enough to leave both values unchanged.
    if (from == to || IsPathMarkerDouble(x) || IsPathMarkerDouble(y))
        return;
    // An empty layer counts as one pixel wide and high, which avoids a division by zero below.
    const double width = std::max(1.0, layer.Width());
    const double height = std::max(1.0, layer.Height());
    // Each conversion goes through pixels of the picture: first from the old base to them, then on
    // to the new base. The client area has only whole pixels, so fractions are lost there, and
    // without a view the result is 0.
    if (from == pxpbClientArea) {
        x = fOwner ? fOwner->XScr2Bmp(RoundCoordinate(x)) : 0;
        y = fOwner ? fOwner->YScr2Bmp(RoundCoordinate(y)) : 0;
    } else if (from == pxpbRange) {
        // A range counts thousandths of the layer. With Left 50 and a width of 200, 250 becomes 50
        // + 0.25 * 200 = 100, and the way back gives 250 again.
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
        // By now x and y may already have been converted to pixels of the picture.
        throw EPXException(QStringLiteral("Base Conversion Error"));
    }
}

void TPXLayer::SnapPointToRotateStep(double& x, double& y, TSize size, const TDPoint& center) const {
    if (!fOwner)
        return;
    // Points and centre come in thousandths of the size, which would distort angles if the sides
    // differ. In 2000 x 1000 pixels, the step from (500, 500) to (600, 700) is 200 pixels both
    // ways, thus 45 degrees, while the thousandths would give about 63.
    const double width = std::max(1, size.Width) / 1000.0;
    const double height = std::max(1, size.Height) / 1000.0;
    const TDPoint middle{center.X * width, center.Y * height};
    const TDPoint point{x * width, y * height};
    const double angle = RadiansToDegrees(CalcLineAngle(middle, point));
    const int snapped = SnapToStep(angle, fOwner->LayersRotateStep(), 0, 0);
    const double distance = DPointDistance(middle, point);
    // Two equal radii make the ellipse a circle, so the point keeps its distance from the centre
    // and only its direction snaps.
    const TDPoint moved = DPointOnEllipse(middle, distance, distance, snapped);
    x = moved.X / width;
    y = moved.Y / height;
}

// Hits

// Whether `pixel` has visible pixels on all four sides, in the directions of a text that is rotated by
// `degrees`.
static bool LiesBetweenVisible(TPXBitmap& drawn, TPoint pixel, double degrees) {
    const QTransform upright = QTransform().rotate(degrees);
    bool left = false, right = false, above = false, below = false;
    for (int y = 0; y < drawn.Height(); ++y)
        for (int x = 0; x < drawn.Width(); ++x)
            if (drawn.Alpha(x, y) > 0) {
                const QPointF place = upright.map(QPointF(x - pixel.X, y - pixel.Y));
                // The four sides may be found by different pixels: offsets of (-5, -5) and (5, 5)
                // suffice without rotation. An offset of 0 counts for both opposite sides.
                left |= place.x() <= 0;
                right |= place.x() >= 0;
                above |= place.y() <= 0;
                below |= place.y() >= 0;
            }
    return left && right && above && below;
}

bool TPXLayer::PointOverLayer(int x, int y, bool canSelectAlpha, int tolerance) {
    // Uses the kept box without updating it. The test of single pixels comes last, as it may have
    // to draw the layer.
    const TRect& box = fClientAreaBox;
    const bool inside = x >= box.Left - tolerance && x <= box.Right + tolerance && y >= box.Top - tolerance &&
                        y <= box.Bottom + tolerance;
    return inside && (canSelectAlpha || fIsMask || IsSeenAt({x, y}, tolerance));
}

bool TPXLayer::IsSeenAt(TPoint client, int tolerance) {
    TPXBitmap* bitmap = OwnBitmap();
    std::unique_ptr<TPXBitmap> drawn;
    if (!bitmap && fOwner && fOwner->EnableAlphaChannel()) {
        // The layer is drawn in the size of the screen, as letters have other edges in other sizes.
        constexpr double mostPixels = 250e3; // it is drawn again for each move of the mouse
        const double width = std::max(fClientAreaBox.Width(), 1),
                     height = std::max(fClientAreaBox.Height(), 1);
        // A box of 1000 x 1000 gets the scale 0.5 and is drawn with 500 x 500 pixels; smaller
        // boxes up to the limit keep their full size.
        const double scale = std::min(1.0, std::sqrt(mostPixels / (width * height)));
        CopyToBitmap(drawn, int(std::ceil(width * scale)), int(std::ceil(height * scale)), true, false);
        bitmap = drawn.get();
    }
    // Without transparency there is nothing to look through, so the whole box counts as visible.
    if (!bitmap || bitmap->IsEmpty() || !bitmap->HasAlphaChannel())
        return true;
    const auto pixelAt = [&](int x, int y) {
        if (!drawn)
            return PixelAt({x, y});
        const auto [across, down] = ExactScreenToBitmap({x + 0.5, y + 0.5});
        // Converts from the layer's size to that of the drawn bitmap: at a width of 200, drawn
        // with 400 pixels, 50.25 becomes 100.5, thus pixel 100.
        return FirstPixel({across * drawn->Width() / Width(), down * drawn->Height() / Height()});
    };
    const auto isVisibleAt = [&](int x, int y) {
        const TPoint pixel = pixelAt(x, y);
        // With a tolerance the point may lie outside the layer; the nearest pixel of the edge then
        // decides.
        return bitmap->Alpha(std::clamp(pixel.X, 0, bitmap->Width() - 1),
                             std::clamp(pixel.Y, 0, bitmap->Height() - 1)) > 0;
    };
    const auto [x, y] = client;
    if (isVisibleAt(x, y))
        return true;
    constexpr int beside = 2; // points further away count only between visible pixels
    // Searches outwards in four directions, not diagonally, and the first distance with a visible
    // pixel decides. At a distance of 4, a gap between letters still counts as a hit, but a point
    // beside the whole text doesn't.
    for (int d = 1; d <= tolerance; ++d)
        if (isVisibleAt(x - d, y) || isVisibleAt(x + d, y) || isVisibleAt(x, y - d) || isVisibleAt(x, y + d))
            return d <= beside || LiesBetweenVisible(*bitmap, pixelAt(x, y), Rotate());
    return false;
}

}
