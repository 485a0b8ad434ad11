/*
 * Tells whether points, lines, rectangles and polygons lie in or meet one another, and snaps a
 * line to a straight or diagonal direction. Both polygon tests hand their points to IsInside,
 * which counts how often a ray crosses the edges. PolygonIntersectsRect combines these point tests
 * with a search for crossing edges. No function keeps state, so calls may come in any order.
 */
#include "foundation/geometry/geometry.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "foundation/geometry/rectangles.h"

namespace pixolan {

namespace {

// Whether the ray from (x, y) to the right crosses the sub-paths an odd number of times. Each sub-path is
// closed by itself. The upper end of an edge belongs to it, the lower end doesn't.
template <typename Points, typename IsMarker, typename Crosses>
bool IsInside(const Points& points, IsMarker isMarker, double y, Crosses crosses) {
    bool inside = false;
    size_t start = 0;
    while (start < points.size()) {
        size_t end = start;
        while (end < points.size() && !isMarker(points[end]))
            ++end;
        // `j` trails `i` by one and starts at the last point, which adds the closing edge. When
        // two markers follow each other, `start` equals `end` and the loop doesn't run, so the
        // wrapped value of `end - 1` is never used.
        for (size_t i = start, j = end - 1; i < end; j = i++) {
            const auto &a = points[j], &b = points[i];
            // The half-open range counts a corner shared by a rising and a falling edge correctly.
            // It also skips horizontal edges, which would divide by zero below.
            if ((b.Y <= y && y < a.Y) || (a.Y <= y && y < b.Y))
                inside ^= crosses((double(a.X) - b.X) * (y - b.Y) / (double(a.Y) - b.Y) + b.X);
        }
        start = end + 1;
    }
    return inside;
}

}

bool PointInPolygon(int x, int y, std::span<const TPoint> points) {
    // Because the comparison is strict, a square from 0 to 10 contains x = 0 but not x = 10.
    return IsInside(points, IsPointPathMarker, y, [x](double edgeX) { return x < edgeX; });
}

bool PointInDPolygon(double x, double y, std::span<const TDPoint> points) {
    return IsInside(points, IsDPointPathMarker, y, [x](double edgeX) { return x < edgeX; });
}

bool PointInRectIncl(int x, int y, const TRect& rect) {
    return x >= rect.Left && x <= rect.Right && y >= rect.Top && y <= rect.Bottom;
}

bool PointInDRect(int x, int y, const TDRect& rect) {
    return x >= rect.Left && x <= rect.Right && y >= rect.Top && y <= rect.Bottom;
}

bool PointInRectCoords(int x, int y, int x1, int y1, int x2, int y2) {
    return PointInRectIncl(x, y, OrderRect({x1, y1, x2, y2}));
}

bool PointInEllipse(int x, int y, const TRect& rect) {
    const double radiusX = (double(rect.Right) - rect.Left) / 2,
                 radiusY = (double(rect.Bottom) - rect.Top) / 2;
    // A flat rectangle has no ellipse, and its radius would be a divisor below.
    if (radiusX == 0 || radiusY == 0)
        return false;
    // Scales the ellipse to a circle of radius 1. In the rectangle 0, 0, 10, 4 the point (5, 0)
    // gives 0 and -1, so it lies on the border and counts.
    const double dx = (x - rect.Left - radiusX) / radiusX, dy = (y - rect.Top - radiusY) / radiusY;
    return dx * dx + dy * dy <= 1;
}

bool RectIntersectsRect(const TRect& a, const TRect& b) {
    return a.Left < b.Right && b.Left < a.Right && a.Top < b.Bottom && b.Top < a.Bottom;
}

bool PolygonIntersectsRect(const TRect& rect, std::span<const TPoint> points) {
    const auto [left, top, right, bottom] = rect;
    const std::array<TPoint, 4> corners{{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
    // These tests find a polygon with a point in the rectangle, and a rectangle with a corner in
    // the polygon.
    if (std::any_of(points.begin(), points.end(),
                    [&](TPoint p) { return PointInRectIncl(p.X, p.Y, rect); }) ||
        std::any_of(corners.begin(), corners.end(),
                    [&](TPoint p) { return PointInPolygon(p.X, p.Y, points); }))
        return true;
    auto toDouble = [](TPoint p) { return TDPoint{double(p.X), double(p.Y)}; };
    // Shapes can cross without holding each other's corners: a bar 0, 4, 10, 6 and an upright one
    // 4, 0, 6, 10 meet only in their edges.
    for (size_t i = 0; i < points.size(); ++i) {
        const TPoint p1 = points[i], p2 = points[(i + 1) % points.size()];
        if (IsPointPathMarker(p1) || IsPointPathMarker(p2))
            continue;
        for (size_t k = 0; k < corners.size(); ++k)
            if (DSegmentIntersection(toDouble(p1), toDouble(p2), toDouble(corners[k]),
                                     toDouble(corners[(k + 1) % corners.size()])))
                return true;
    }
    return false;
}

bool RectWithinRectTolerance(const TRect& rect, const TRect& outer, double factor) {
    // The tolerance is cut to whole pixels: a width of 110 and a factor of 0.25 allow 27.
    const double tx = std::trunc(rect.Width() * factor), ty = std::trunc(rect.Height() * factor);
    auto reaches = [](int edge, double tolerance, int low, int high) {
        return edge + tolerance >= low && edge - tolerance <= high;
    };
    return reaches(rect.Left, tx, outer.Left, outer.Right) &&
           reaches(rect.Right, tx, outer.Left, outer.Right) &&
           reaches(rect.Top, ty, outer.Top, outer.Bottom) &&
           reaches(rect.Bottom, ty, outer.Top, outer.Bottom);
}

bool BoundsOverlapRect(TPoint p1, TPoint p2, const TRect& rect) {
    const TRect box = OrderRect({p1.X, p1.Y, p2.X, p2.Y});
    return box.Left <= rect.Right && box.Right >= rect.Left && box.Top <= rect.Bottom &&
           box.Bottom >= rect.Top;
}

TSegmentPlace ClassifySegmentInRect(const TRect& rect, TPoint p1, TPoint p2) {
    const bool x1 = p1.X >= rect.Left && p1.X <= rect.Right, x2 = p2.X >= rect.Left && p2.X <= rect.Right;
    const bool y1 = p1.Y >= rect.Top && p1.Y <= rect.Bottom, y2 = p2.Y >= rect.Top && p2.Y <= rect.Bottom;
    if (x1 && x2 && y1 && y2)
        return pxsgInside;
    // Only the four flags decide; no crossing point is computed. In the rectangle 0, 0, 10, 10 the
    // line (5, 5)-(20, 5) differs in x while y is in range, so it crosses.
    const bool crossing = (x1 != x2 && (y1 || y2)) || (y1 != y2 && (x1 || x2)) || (x1 != x2 && y1 != y2);
    return crossing ? pxsgCrossing : pxsgOutside;
}

TPoint ConstrainLineAngle(TPoint start, TPoint end) {
    const int x = end.X - start.X, y = end.Y - start.Y;
    const int dx = std::abs(x), dy = std::abs(y);
    // A line counts as straight when its sides differ by more than 30: 10 by 50 becomes vertical,
    // 40 by 50 goes on to the diagonal.
    if (dx + 30 < dy)
        return {start.X, end.Y};
    if (dy < dx - 30)
        return {end.X, start.Y};
    // Without this, a short horizontal line of 20 by 0 would become a diagonal of 20 by 20.
    if (x == 0 || y == 0)
        return end;
    // The shorter side grows, but towards the upper left the longer one shrinks.
    const int side = x < 0 && y < 0 ? std::min(dx, dy) : std::max(dx, dy);
    return {start.X + (x < 0 ? -side : side), start.Y + (y < 0 ? -side : side)};
}

}
