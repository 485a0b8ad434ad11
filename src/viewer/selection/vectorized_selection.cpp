/*
 * Keeps a selection as one flat list of points, cut into polygons by markers, with a parallel list
 * of intensities. Figures and single points are appended to the polygon that BeginNewPolygon
 * opened last, so that call has to come first when a separate polygon is wanted. RasterizeTo
 * splits the list at the markers and draws the polygons in order into a mask, which is how a later
 * polygon of intensity 0 takes pixels away again. The stream methods store the same two lists and
 * check the rules for markers and coordinates when loading.
 */
#include "viewer/selection/vectorized_selection.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include <QImage>
#include <QPainter>
#include <QPainterPath>

#include "bitmap/mask/mask.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

constexpr TDPoint Marker(PathBreak, PathBreak);
// Larger coordinates could be taken for markers.
constexpr int FarthestPoint = 1'000'000;

bool IsMarker(const TDPoint& point) {
    return IsPathMarkerDouble(point.X);
}

TDPoint Within(TDPoint point, TSize limit) {
    return {std::clamp<double>(point.X, 0, limit.Width), std::clamp<double>(point.Y, 0, limit.Height)};
}

// Shortens a move so that the span from `first` to `last` stays between 0 and `limit`. For a span
// from 10 to 30, a limit of 100 and a move of 90, the result is 70. If the span is longer than the
// limit, the far border wins, because its bound is applied last. The sums are 64 bits wide so that
// extreme moves can't overflow.
int ShortenedMove(int first, int last, int move, int limit) {
    return int(std::min<int64_t>(std::max<int64_t>(move, -int64_t(first)), int64_t(limit) - last));
}

}

std::vector<TPoint> TPXVectorizedSelection::Points() const {
    std::vector<TPoint> points;
    // Markers are converted like the other points and keep their places, so the result has as many
    // entries as the list.
    for (const TDPoint& point : fPoints)
        points.push_back({RoundCoordinate(point.X), RoundCoordinate(point.Y)});
    return points;
}

std::vector<std::span<const TDPoint>> TPXVectorizedSelection::Polygons() const {
    std::vector<std::span<const TDPoint>> polygons;
    // The spans point into fPoints and are valid only until the list changes. A marker at the end
    // opens no empty polygon: A, B, C, marker gives one span, and A, B, C, marker, D, E gives two.
    for (auto first = fPoints.begin(); first != fPoints.end();) {
        const auto marker = std::find_if(first, fPoints.end(), IsMarker);
        polygons.emplace_back(first, marker);
        first = marker == fPoints.end() ? marker : marker + 1;
    }
    return polygons;
}

bool TPXVectorizedSelection::EndsWithMarker() const {
    return !IsEmpty() && IsMarker(fPoints.back());
}

bool TPXVectorizedSelection::IsRectangle() const {
    if (fPoints.size() != 4 || std::any_of(fPoints.begin(), fPoints.end(), IsMarker))
        return false;
    // The sides have to alternate between vertical and horizontal, starting with the direction of
    // the first. A side of zero length is both at once and fails the test in the loop, so flat
    // boxes are not rectangles here.
    const bool firstIsVertical = fPoints[0].X == fPoints[1].X;
    for (size_t i = 0; i < 4; ++i) {
        const TDPoint &from = fPoints[i], &to = fPoints[(i + 1) % 4];
        const bool vertical = firstIsVertical == (i % 2 == 0);
        if ((from.X == to.X) != vertical || (from.Y == to.Y) == vertical)
            return false;
    }
    return true;
}

TRect TPXVectorizedSelection::Box() const {
    const TDRect box = GetDPointsBounds(fPoints);
    return {RoundCoordinate(box.Left), RoundCoordinate(box.Top), RoundCoordinate(box.Right),
            RoundCoordinate(box.Bottom)};
}

// Point by point

void TPXVectorizedSelection::Clear() {
    fPoints.clear();
    Layout = FreeLayout;
}

void TPXVectorizedSelection::AddPt(int x, int y) {
    fPoints.emplace_back(std::clamp(x, -FarthestPoint, FarthestPoint),
                         std::clamp(y, -FarthestPoint, FarthestPoint));
    Layout = FreeLayout;
}

void TPXVectorizedSelection::BeginNewPolygon(int intensity) {
    // Cuts or pads the list to the polygons that exist, so that the new intensity lands at the
    // index of the polygon about to begin. Calling this twice without adding points therefore
    // replaces the intensity instead of adding a second one.
    Values.resize(size_t(CountPolygons()));
    Values.push_back(intensity);
    if (IsEmpty() || EndsWithMarker())
        return;
    fPoints.push_back(Marker);
    Layout = FreeLayout;
}

void TPXVectorizedSelection::RemoveLastPoint() {
    if (!IsEmpty())
        fPoints.pop_back();
    // A marker must not be left at the end once its polygon has lost its last point. New points
    // then continue the previous polygon.
    while (EndsWithMarker())
        fPoints.pop_back();
    Layout = FreeLayout;
}

void TPXVectorizedSelection::RemoveLastPolygon() {
    const auto marker = std::find_if(fPoints.rbegin(), fPoints.rend(), IsMarker);
    // The base of a reverse iterator lies one past its element, so one less is the marker itself.
    // From A, B, marker, C, D only A, B remain. Without a marker everything goes.
    fPoints.erase(marker == fPoints.rend() ? fPoints.begin() : marker.base() - 1, fPoints.end());
    Layout = FreeLayout;
}

// Figures

void TPXVectorizedSelection::SetRectanglePoints(const TRect& rect) {
    // Has to be asked before the points are added. Only a figure that stands alone keeps its kind;
    // together with other points the selection is free, as AddPt has already set it.
    const bool alone = IsEmpty();
    AddPt(rect.Left, rect.Top);
    AddPt(rect.Right, rect.Top);
    AddPt(rect.Right, rect.Bottom);
    AddPt(rect.Left, rect.Bottom);
    if (alone)
        Layout = RectangleLayout;
}

void TPXVectorizedSelection::SetEllipsePoints(TPoint center, TSize size, TSize limit, int pointCount) {
    constexpr double Turn = 2 * std::numbers::pi;
    const bool alone = IsEmpty();
    const int radiusX = std::min(size.Width / 2, FarthestPoint);
    const int radiusY = std::min(size.Height / 2, FarthestPoint);
    // The default is about one point for each pixel of the smaller circumference, but at least 50.
    // Radii of 100 and 60 give int(60 * 6.28...) = 376 points.
    if (pointCount <= 0)
        pointCount = std::max(50, int(std::min(radiusX, radiusY) * Turn));
    // The last angle stays one step short of the full turn, so the first point is not repeated.
    for (int k = 0; k < pointCount; ++k) {
        const double angle = Turn * k / pointCount;
        fPoints.push_back(
            Within({std::cos(angle) * radiusX + center.X, std::sin(angle) * radiusY + center.Y}, limit));
    }
    Layout = alone ? EllipseLayout : FreeLayout;
}

void TPXVectorizedSelection::SetRoundRectPoints(const TRect& rect, TSize rounding, TSize limit) {
    const auto [left, top, right, bottom] = OrderRect(rect);
    // The rounding reaches at most to the middle of a side, so that neighbouring corners don't
    // overlap: a side of 30 cuts a rounding of 20 down to 15. Sides shorter than 2 still allow 1.
    // A rounding of 0 or less adds no points at all.
    const int width = std::min(rounding.Width, std::max(right - left, 2) / 2);
    const int height = std::min(rounding.Height, std::max(bottom - top, 2) / 2);
    if (width <= 0 || height <= 0)
        return;
    const bool alone = IsEmpty();
    // For example, a rounding of 5 by 4 gets 20 points at each corner. The product is 64 bits
    // wide, as large roundings would overflow an int before the cap applies.
    const int steps = int(std::min<int64_t>(int64_t(width) * height, 2000));
    // Adds a curve from the vertical side to the horizontal one, or in reverse order at every second corner.
    const auto addCorner = [&](TPoint corner, int inwardX, int inwardY) {
        const TPoint end{corner.X + inwardX * width, corner.Y};
        std::vector<TDPoint> curve;
        double t = 0;
        for (int k = 0; k < steps; ++k) {
            t += 1.0 / steps;
            // These are the weights of a cubic Bézier curve that starts on the vertical side, is
            // pulled towards the corner and has its last two control points together at `end`.
            // Halfway, `side` is 0.125, `middle` 0.375 and `rest` 0.5.
            const double u = 1 - t, side = u * u * u, middle = 3 * t * u * u, rest = 1 - side - middle;
            curve.emplace_back((side + middle) * corner.X + rest * end.X,
                               side * (corner.Y + inwardY * height) + middle * corner.Y + rest * end.Y);
        }
        // The corners are visited clockwise on the screen, from the top left one. The curves at
        // the top right and bottom left have to run from the horizontal side to the vertical one,
        // or the outline would cross itself.
        if (inwardX != inwardY)
            std::reverse(curve.begin(), curve.end());
        for (const TDPoint& point : curve)
            fPoints.push_back(Within(point, limit));
    };
    addCorner({left, top}, 1, 1);
    addCorner({right, top}, -1, 1);
    addCorner({right, bottom}, -1, -1);
    addCorner({left, bottom}, 1, -1);
    Layout = alone ? RoundRectLayout : FreeLayout;
}

void TPXVectorizedSelection::SetShapePoints(const TRect& rect, TPXShape shape, int angle, int shapeModifier) {
    const bool alone = IsEmpty();
    // All further polygons of the shape take the intensity of the newest one, so a subtracted
    // shape is subtracted as a whole.
    const int intensity = Values.empty() ? 1 : Values.back();
    bool afterMarker = false;
    for (const TDPoint& point : GetShapePoints(shape, rect, {.Angle = angle, .Modifier = shapeModifier})) {
        // A marker is only remembered here and set when a point follows it. Markers at the end of
        // the shape or in a row thus can't break the order of the list.
        if (!IsMarker(point)) {
            if (afterMarker)
                BeginNewPolygon(intensity);
            fPoints.push_back(point);
        }
        afterMarker = IsMarker(point);
    }
    Layout = alone ? FirstShapeLayout + shape : FreeLayout;
}

// The whole selection

void TPXVectorizedSelection::Move(int dx, int dy, TSize limit, bool cutSel) {
    const TRect box = Box();
    // True when no part of the box would be left inside the limits. Take a box from 10 to 30, a
    // limit of 100 and `cutSel`: a move by 80 is done in full and the points beyond 100 are
    // pressed onto the border, giving 90 to 100. A move by 90 would leave nothing, so it is
    // shortened to 70.
    const bool leaves = int64_t(box.Left) + dx >= limit.Width || int64_t(box.Top) + dy >= limit.Height ||
                        int64_t(box.Right) + dx <= 0 || int64_t(box.Bottom) + dy <= 0;
    if (!cutSel || leaves) {
        dx = ShortenedMove(box.Left, box.Right, dx, limit.Width);
        dy = ShortenedMove(box.Top, box.Bottom, dy, limit.Height);
    }
    // Markers are left out, since a shifted or clamped marker would turn into an ordinary point.
    for (TDPoint& point : fPoints)
        if (!IsMarker(point))
            point = {std::clamp<double>(point.X + dx, 0, limit.Width),
                     std::clamp<double>(point.Y + dy, 0, limit.Height)};
}

void TPXVectorizedSelection::FitInto(const TRect& box) {
    FitDPointsToRect(fPoints, box, false);
}

// Draws over what the mask holds, by the even-odd rule.
static void DrawSmoothPolygon(TPXMask& mask, std::span<const TDPoint> polygon, int value) {
    QPainterPath outline;
    QPolygonF corners;
    for (const TDPoint& point : polygon)
        corners << QPointF(point.X, point.Y);
    outline.addPolygon(corners);
    outline.closeSubpath();
    // Rounding outwards takes in the pixels that the outline covers only in part. The intersection
    // keeps the rows and columns within the mask.
    const QRect box = outline.boundingRect().toAlignedRect().intersected({0, 0, mask.Width(), mask.Height()});
    constexpr int Side = 4096; // a painter reaches no further than 32,767 pixels
    for (int top = box.top(); top <= box.bottom(); top += Side)
        for (int left = box.left(); left <= box.right(); left += Side) {
            const QRect part = QRect(left, top, Side, Side).intersected(box);
            QImage covered(part.size(), QImage::Format_Grayscale8);
            covered.fill(Qt::black);
            QPainter painter(&covered);
            painter.setRenderHint(QPainter::Antialiasing);
            // Each part is drawn from the whole outline, shifted by whole pixels, so the parts
            // join without seams.
            painter.translate(-part.topLeft());
            painter.fillPath(outline, Qt::white);
            painter.end();
            for (int y = 0; y < part.height(); ++y) {
                const uint8_t* share = covered.constScanLine(y);
                uint8_t* selected = mask.GetScanline(part.top() + y) + part.left();
                // Mixes the old value and the polygon's by the covered share, and adding 127
                // rounds to the nearest. An old value of 0, an intensity of 255 and a share of 128
                // give 128. A share of 0 leaves the pixel as it was.
                for (int x = 0; x < part.width(); ++x)
                    selected[x] = uint8_t((selected[x] * (255 - share[x]) + value * share[x] + 127) / 255);
            }
        }
}

// An 8-bit mask gets smooth edges. Upright rectangles stay sharp, as their sides lie between the pixels.
void TPXVectorizedSelection::RasterizeTo(TPXMask& mask) const {
    const std::vector<std::span<const TDPoint>> polygons = Polygons();
    // Removing points or polygons doesn't shorten Values, so surplus entries are cut off here.
    // Polygons without an entry count as 1.
    std::vector<int> values = Values;
    values.resize(polygons.size(), 1);
    if (mask.BitsPerPixel() == 8) {
        for (size_t i = 0; i < polygons.size(); ++i)
            DrawSmoothPolygon(mask, polygons[i], values[i]);
        // The rows were written directly, so the mask's box and "full" flag have to be brought up
        // to date.
        mask.SyncRect();
        mask.SyncFull();
        return;
    }
    std::vector<TPoint> points = Points();
    // A marker at the end belongs to a polygon that has no points yet, and so has no entry in
    // `values`.
    if (EndsWithMarker())
        points.pop_back();
    // In a 1-bit mask only 1 stands for "selected".
    for (int& value : values)
        value = value != 0;
    if (!points.empty())
        mask.DrawPolygon(1, points, values);
}

// Streams

void TPXVectorizedSelection::SavePointsToStream(TStream& stream) const {
    stream.WriteValue<int32_t>(PointsCount());
    for (const TDPoint& point : fPoints)
        stream.WriteValue(point);
    // The reader works the box out from the points, but has to step over these bytes.
    stream.WriteValue(Box());
    stream.WriteValue(int32_t(Values.size()));
    for (const int32_t value : Values)
        stream.WriteValue(value);
}

bool TPXVectorizedSelection::LoadPointsFromStream(TStream& stream, int loadingVersion) {
    static_assert(sizeof(TDPoint) == 16 && sizeof(TPoint) == 8 && sizeof(TRect) == 16);
    Clear();
    Values.clear();
    // The count may be wrong, so no memory is reserved for it. The lists grow with what the stream really
    // holds.
    const int32_t pointCount = stream.ReadValue<int32_t>();
    for (int32_t i = 0; i < pointCount; ++i) {
        const TDPoint point =
            loadingVersion == 0 ? TDPoint(stream.ReadValue<TPoint>()) : stream.ReadValue<TDPoint>();
        // A marker counts only after a point. At the start or after another marker it falls
        // through to the range test, which lets nothing beyond FarthestPoint pass. The comparisons
        // there are also false for NaN, so such points are refused. The constant is stored in
        // place of the value read, whose Y may be anything.
        if (IsMarker(point) && !IsEmpty() && !EndsWithMarker())
            fPoints.push_back(Marker);
        else if (std::abs(point.X) <= FarthestPoint && std::abs(point.Y) <= FarthestPoint)
            fPoints.push_back(point);
        else
            return false;
    }
    stream.ReadValue<TRect>(); // the box, which follows from the points
    const int32_t valueCount = loadingVersion == 0 ? 0 : stream.ReadValue<int32_t>();
    for (int32_t i = 0; i < valueCount; ++i)
        Values.push_back(std::clamp(stream.ReadValue<int32_t>(), 0, 255));
    // Streams of version 0 get an intensity of 1 for every polygon this way, as do newer ones with
    // too few values.
    if (int(Values.size()) < CountPolygons())
        Values.resize(size_t(CountPolygons()), 1);
    // Negative counts skip the loops above and are reported only here, after the other fields have
    // been read.
    return pointCount >= 0 && valueCount >= 0;
}

}
