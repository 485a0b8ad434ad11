/*
 * Finds the bounds of point lists, stretches them into a rectangle, shifts points and lines, and
 * computes centres. Both fitting functions first take the bounds, then let CalcFit derive scales
 * and offsets, and finally rewrite the points in place. The integer and floating-point versions
 * share templates and differ in rounding and marker test. Markers are passed over, since they are
 * recognised by their exact coordinates and would be lost if moved.
 */
#include "foundation/geometry/geometry.h"

#include <algorithm>
#include <cmath>

namespace pixolan {

namespace {

// How a list of points is brought into a rectangle: scaled from the corner of its bounds, then moved.
struct TFit {
    double ScaleX = 1;
    double ScaleY = 1;
    double OffsetX = 0;
    double OffsetY = 0;

    bool ChangesNothing() const { return ScaleX == 1 && ScaleY == 1 && OffsetX == 0 && OffsetY == 0; }
};

// `half` halves the room that is left when the proportions are kept.
template <typename Half>
TFit CalcFit(const TDRect& bounds, const TDRect& rect, bool keepAspect, Half half) {
    // A side of 0 can't be scaled, so its scale stays 1 and the points are only moved along that
    // axis.
    auto scale = [](double to, double from) { return to == 0 || from == 0 ? 1.0 : to / from; };
    TFit fit{scale(rect.Width(), bounds.Width()), scale(rect.Height(), bounds.Height()),
             rect.Left - bounds.Left, rect.Top - bounds.Top};
    if (!keepAspect)
        return fit;
    // The smaller scale serves both axes, so nothing sticks out. Bounds of 100 x 50 in a 200 x 200
    // box have scales 2 and 4; both become 2, and the 100 left in height moves the points down by
    // 50.
    if (fit.ScaleY > fit.ScaleX) {
        fit.ScaleY = fit.ScaleX;
        fit.OffsetY += half(rect.Height() - bounds.Height() * fit.ScaleX);
    } else {
        fit.ScaleX = fit.ScaleY;
        fit.OffsetX += half(rect.Width() - bounds.Width() * fit.ScaleY);
    }
    return fit;
}

template <typename Bounds, typename Points, typename IsMarker>
Bounds BoundsOf(const Points& points, IsMarker isMarker) {
    Bounds bounds;
    bool any = false;
    for (const auto& p : points) {
        if (isMarker(p))
            continue;
        // The first real point replaces the zeros. Otherwise points at 5 and 9 would get bounds
        // that start at 0.
        if (!any)
            bounds = {p.X, p.Y, p.X, p.Y};
        any = true;
        bounds = {std::min(bounds.Left, p.X), std::min(bounds.Top, p.Y), std::max(bounds.Right, p.X),
                  std::max(bounds.Bottom, p.Y)};
    }
    return bounds;
}

}

TRect GetPointsBounds(std::span<const TPoint> points) {
    return BoundsOf<TRect>(points, IsPointPathMarker);
}

TDRect GetDPointsBounds(std::span<const TDPoint> points) {
    return BoundsOf<TDRect>(points, IsDPointPathMarker);
}

void FitDPointsToRect(std::span<TDPoint> points, const TDRect& rect, bool keepAspect) {
    TDRect bounds = GetDPointsBounds(points);
    TFit fit = CalcFit(bounds, rect, keepAspect, [](double room) { return room / 2; });
    if (fit.ChangesNothing())
        return;
    for (TDPoint& p : points)
        if (!IsDPointPathMarker(p))
            p = {bounds.Left + fit.OffsetX + fit.ScaleX * (p.X - bounds.Left),
                 bounds.Top + fit.OffsetY + fit.ScaleY * (p.Y - bounds.Top)};
}

void FitPointsToRect(std::span<TPoint> points, const TRect& rect, bool keepAspect) {
    TRect bounds = GetPointsBounds(points);
    // The room is halved to whole pixels, so 5 spare pixels move the points by 2.
    TFit fit = CalcFit(bounds, rect, keepAspect,
                       [](double room) { return std::trunc(RoundCoordinate(room) / 2.0); });
    if (fit.ChangesNothing())
        return;
    // Coordinates are rounded once, after scaling and moving, so that the errors don't add up.
    for (TPoint& p : points)
        if (!IsPointPathMarker(p))
            p = {RoundCoordinate(bounds.Left + fit.OffsetX + fit.ScaleX * (double(p.X) - bounds.Left)),
                 RoundCoordinate(bounds.Top + fit.OffsetY + fit.ScaleY * (double(p.Y) - bounds.Top))};
}

void OffsetDPoints(std::span<TDPoint> points, double dx, double dy) {
    for (TDPoint& p : points)
        if (!IsDPointPathMarker(p))
            p.Offset(dx, dy);
}

TDPoint OffsetDPointXY(TDPoint p, double dx, double dy) {
    return {p.X + dx, p.Y + dy};
}

std::pair<TDPoint, TDPoint> OffsetSegment(TDPoint p1, TDPoint p2, int distance) {
    double dx = p2.X - p1.X, dy = p2.Y - p1.Y, length = std::hypot(dx, dy);
    if (length == 0)
        return {p1, p2};
    // This is the line's direction turned by a right angle and brought to `distance`. (0, 0)-(10,
    // 0) at 5 moves to y = 5, down on the screen; a negative distance goes the other way. A line
    // without length has no direction and was returned unchanged above.
    double sideX = -dy * distance / length, sideY = dx * distance / length;
    return {{p1.X + sideX, p1.Y + sideY}, {p2.X + sideX, p2.Y + sideY}};
}

TRect CenterRectCoordsInBox(const TRect& rect, const TRect& box) {
    // Only the size of `rect` matters, not its position. A `rect` larger than the box gets a
    // negative offset and sticks out on both sides.
    return Bounds(box.Left + (box.Width() - rect.Width()) / 2, box.Top + (box.Height() - rect.Height()) / 2,
                  rect.Width(), rect.Height());
}

TDPoint GetDPolygonCentroid(std::span<const TDPoint> points) {
    double area = 0, sumX = 0, sumY = 0;
    const TDPoint* previous = nullptr;
    auto addEdge = [&](const TDPoint& a, const TDPoint& b) {
        // The cross product is twice the signed area of the triangle that the edge forms with the
        // origin.
        double f = a.X * b.Y - b.X * a.Y;
        area += f;
        sumX += (a.X + b.X) * f;
        sumY += (a.Y + b.Y) * f;
    };
    const TDPoint* first = nullptr;
    for (const TDPoint& p : points) {
        if (IsDPointPathMarker(p))
            continue;
        if (previous)
            addEdge(*previous, p);
        else
            first = &p;
        previous = &p;
    }
    if (previous)
        addEdge(*previous, *first);
    // `area` holds twice the area, hence 3 instead of the usual 6. The square (0, 0), (2, 0), (2,
    // 2), (0, 2) sums to an area of 8 and 24 for each axis, which gives (1, 1). The sign cancels
    // out, so the direction of the points doesn't matter. An empty list, a single point or a flat
    // shape has no area and returns the default point.
    return area == 0 ? TDPoint{} : TDPoint{sumX / (3 * area), sumY / (3 * area)};
}

}
