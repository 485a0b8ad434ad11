#include "foundation/geometry/geometry.h"

#include <cmath>

namespace pixolan {

namespace {

// A point farther than this from a segment's end, in pixels, is never near enough to matter.
constexpr int farAway = 45000;
constexpr double noDistance = 1000000;

double DistanceToEnd(TPoint p, TPoint end) {
    bool near = std::abs(int64_t(p.X) - end.X) <= farAway && std::abs(int64_t(p.Y) - end.Y) <= farAway;
    return near ? PointDistance(p, end) : noDistance;
}

}

double PointDistanceXY(int x1, int y1, int x2, int y2) {
    return DPointDistanceXY(x1, y1, x2, y2);
}

double PointDistance(TPoint p1, TPoint p2) {
    return DPointDistanceXY(p1.X, p1.Y, p2.X, p2.Y);
}

double DPointDistanceXY(double x1, double y1, double x2, double y2) {
    return std::sqrt((x2 - x1) * (x2 - x1) + (y2 - y1) * (y2 - y1));
}

double DPointDistance(TDPoint p1, TDPoint p2) {
    return DPointDistanceXY(p1.X, p1.Y, p2.X, p2.Y);
}

double PointToLineDistance(TPoint p, TPoint line1, TPoint line2) {
    if (line1 == line2)
        return PointDistance(p, line1);
    double dx = double(line2.X) - line1.X, dy = double(line2.Y) - line1.Y;
    return std::abs(dx * (double(p.Y) - line1.Y) - dy * (double(p.X) - line1.X)) / std::hypot(dx, dy);
}

double PointToSegmentDistance(TPoint p, TPoint end1, TPoint end2) {
    if (end1 == end2)
        return PointDistance(p, end1);
    double dx = double(end2.X) - end1.X, dy = double(end2.Y) - end1.Y;
    double along = (dy * (double(p.Y) - end1.Y) + dx * (double(p.X) - end1.X)) / (dx * dx + dy * dy);
    if (along > 1)
        return DistanceToEnd(p, end2);
    if (along < 0)
        return DistanceToEnd(p, end1);
    return PointToLineDistance(p, end1, end2);
}

double TriangleHeight(TDPoint p1, TDPoint p2, TDPoint p3) {
    double a = DPointDistance(p1, p2), b = DPointDistance(p2, p3), c = DPointDistance(p1, p3);
    if (a == 0)
        return b;
    double s = (a + b + c) / 2;
    // Rounding makes the product negative for points on one line.
    return 2 * std::sqrt(std::max(0.0, s * (s - a) * (s - b) * (s - c))) / a;
}

double TriangleSignedArea(TDPoint p1, TDPoint p2, TDPoint p3) {
    return (-p2.X * p1.Y + p1.Y * p3.X + p1.X * p2.Y - p3.X * p2.Y - p1.X * p3.Y + p2.X * p3.Y) / 2;
}

TDPoint CalcPerpendicularOffset(TDPoint p1, TDPoint p2, TDPoint p3) {
    double length = DPointDistance(p1, p2);
    if (length == 0)
        return {};
    double height = TriangleHeight(p1, p2, p3);
    if (TriangleSignedArea(p1, p2, p3) > 0)
        height = -height;
    return {(p2.Y - p1.Y) * height / length, (p1.X - p2.X) * height / length};
}

TDPoint PerpendicularFoot(TDPoint linePoint, double slope, TDPoint p) {
    double e = (slope * (linePoint.X - p.X) - (linePoint.Y - p.Y)) / (slope * slope + 1);
    return {p.X + slope * e, p.Y - e};
}

std::optional<TDPoint> DSegmentIntersection(TDPoint p1, TDPoint p2, TDPoint p3, TDPoint p4) {
    TDPoint a{p2.X - p1.X, p2.Y - p1.Y}, b{p4.X - p3.X, p4.Y - p3.Y}, c{p1.X - p3.X, p1.Y - p3.Y};
    double d = a.X * b.Y - b.X * a.Y;
    if (d == 0)
        return std::nullopt;
    double s = (a.X * c.Y - c.X * a.Y) / d;
    double t = (b.X * c.Y - b.Y * c.X) / d;
    if (!(s >= 0 && s <= 1 && t >= 0 && t <= 1))
        return std::nullopt;
    return TDPoint{p1.X + t * a.X, p1.Y + t * a.Y};
}

std::optional<TDPoint> SegmentCrossesQuad(std::span<const TDPoint, 4> quad, TDPoint p1, TDPoint p2) {
    constexpr int edges[4][2] = {{0, 1}, {1, 2}, {3, 2}, {0, 3}};
    for (auto [from, to] : edges) {
        auto crossing = DSegmentIntersection(p1, p2, quad[from], quad[to]);
        if (crossing && *crossing != p1 && *crossing != p2)
            return crossing;
    }
    return std::nullopt;
}

}
