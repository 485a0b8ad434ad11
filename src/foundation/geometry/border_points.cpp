#include "foundation/geometry/geometry.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

TDPoint EllipseOffset(double radiusX, double radiusY, double angle) {
    double radians = DegreesToRadians(-angle);
    return {std::cos(radians) * radiusX, std::sin(radians) * radiusY};
}

struct TLineEnds {
    TPoint P1;
    TPoint P2;
};

// The line from the top to the bottom edge, for angles nearer to the vertical.
TLineEnds SteepLine(const TRect& rect, int angle) {
    double halfWidth = rect.Width() / 2.0, halfHeight = rect.Height() / 2.0;
    double c = std::abs(std::tan(DegreesToRadians(90 - angle)) * halfHeight);
    if (angle >= 46)
        c = -c;
    return {{RoundCoordinate(rect.Left + halfWidth - c), rect.Top},
            {RoundCoordinate(rect.Left + halfWidth + c), rect.Bottom}};
}

// The line from the left to the right edge.
TLineEnds ShallowLine(const TRect& rect, int angle) {
    double halfWidth = rect.Width() / 2.0, halfHeight = rect.Height() / 2.0;
    double c = std::abs(std::tan(DegreesToRadians(angle)) * halfWidth);
    if (angle < 0)
        c = -c;
    return {{rect.Left, RoundCoordinate(rect.Top + halfHeight + c)},
            {rect.Right, RoundCoordinate(rect.Top + halfHeight - c)}};
}

}

TPoint PointAtAngle(TPoint origin, double distance, double angle) {
    return PointOnEllipse(origin, distance, distance, angle);
}

TPoint PointOnEllipse(TPoint center, double radiusX, double radiusY, double angle) {
    TDPoint offset = EllipseOffset(radiusX, radiusY, angle);
    return {center.X + TruncCoordinate(offset.X), center.Y + TruncCoordinate(offset.Y)};
}

TDPoint DPointOnEllipse(TDPoint center, double radiusX, double radiusY, double angle) {
    TDPoint offset = EllipseOffset(radiusX, radiusY, angle);
    return {center.X + offset.X, center.Y + offset.Y};
}

TPoint RectEdgePointAtAngle(const TRect& rect, double angle) {
    TDPoint ray = EllipseOffset(1, 1, angle);
    // How far the ray may go until it passes a pair of parallel edges.
    auto reach = [](double halfSide, double direction) {
        constexpr double parallel = 1e-12;
        return std::abs(direction) < parallel ? std::numeric_limits<double>::infinity()
                                              : halfSide / std::abs(direction);
    };
    double halfWidth = rect.Width() / 2.0, halfHeight = rect.Height() / 2.0;
    double distance = std::min(reach(halfWidth, ray.X), reach(halfHeight, ray.Y));
    return {RoundCoordinate(rect.Left + halfWidth + ray.X * distance),
            RoundCoordinate(rect.Top + halfHeight + ray.Y * distance)};
}

std::pair<TPoint, TPoint> CalcLineInRect(const TRect& rect, int angle) {
    if (rect.Right < rect.Left || rect.Bottom < rect.Top)
        return {{-1, -1}, {-1, -1}};
    int turn = (angle % 360 + 360) % 360;
    int slope = turn % 180 > 90 ? turn % 180 - 180 : turn % 180;

    bool steep = slope < -45 || slope > 45;
    TLineEnds line = steep ? SteepLine(rect, slope) : ShallowLine(rect, slope);
    bool leavesRect =
        steep ? std::min(line.P1.X, line.P2.X) < rect.Left : std::min(line.P1.Y, line.P2.Y) < rect.Top;
    if (leavesRect) {
        TLineEnds other = steep ? ShallowLine(rect, slope) : SteepLine(rect, slope);
        // The ends keep their order.
        if ((line.P1.X < line.P2.X) != (other.P1.X < other.P2.X))
            std::swap(other.P1.X, other.P2.X);
        if ((line.P1.Y < line.P2.Y) != (other.P1.Y < other.P2.Y))
            std::swap(other.P1.Y, other.P2.Y);
        line = other;
    }
    if (turn > 45 && turn <= 225)
        std::swap(line.P1, line.P2);
    return {line.P1, line.P2};
}

}
