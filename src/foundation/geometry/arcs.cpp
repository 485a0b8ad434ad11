#include "foundation/geometry/curves.h"

#include <algorithm>
#include <cmath>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

// Returns the direction in degrees. Coordinates are rounded to thousandths, so that nearly level lines count
// as level.
double Direction(TDPoint from, TDPoint to) {
    auto thousandths = [](TDPoint p) {
        return TDPoint{std::nearbyint(p.X * 1000), std::nearbyint(p.Y * 1000)};
    };
    return RadiansToDegrees(CalcLineAngle(thousandths(from), thousandths(to)));
}

}

std::optional<TArc> CalcArcThroughDPoints(TDPoint p1, TDPoint p2, double radiusMult) {
    TArc arc;
    arc.Radius = DPointDistance(p1, p2) / 2;
    if (radiusMult == 0 || arc.Radius == 0)
        return std::nullopt;
    TDPoint center{(p1.X + p2.X) / 2, (p1.Y + p2.Y) / 2};
    double bend = std::abs(radiusMult);
    if (bend != 1) {
        double across = DegreesToRadians(90 + Direction(p2, p1));
        double shift = (bend < 1 ? (1 / bend - 1) * 5 / 8 : 1 - bend) * arc.Radius;
        if (radiusMult < 0)
            shift = -shift;
        center.Offset(std::cos(across) * shift, -std::sin(across) * shift);
        arc.Radius = DPointDistance(center, p1);
    }
    arc.StartAngle = Direction(center, p1);
    arc.SweepAngle = Direction(center, p2) - arc.StartAngle;
    if (radiusMult < 0 && arc.SweepAngle > 0)
        arc.SweepAngle -= 360;
    else if (radiusMult > 0 && arc.SweepAngle <= 0)
        arc.SweepAngle += 360;
    return arc;
}

std::optional<TArc> CalcArcThroughPoints(TPoint p1, TPoint p2, double radiusMult) {
    return CalcArcThroughDPoints(TDPoint(p1), TDPoint(p2), radiusMult);
}

}
