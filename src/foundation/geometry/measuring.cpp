/*
 * Converts lengths between pixels and physical units, measures distances, rectangles and ellipses,
 * grows bounds, snaps values to a grid and computes angles. Every unit conversion goes through
 * inches. The measuring functions get their sides from SidesInUnit, which scales each axis by its
 * own resolution before the sides are combined. Angles are in radians, and AngleAtVertexXY relies
 * on CounterClockwise to tell an angle from its counterpart beyond pi.
 */
#include "foundation/geometry/measuring.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "foundation/geometry/geometry.h"

namespace pixolan {

namespace {

constexpr double pi = std::numbers::pi;

// The absolute values let the corners come in any order, so MeasureDistance can pass its two
// points as a rectangle.
TDPoint SidesInUnit(const TDRect& rect, TPXUnits unit, double dpiX, double dpiY) {
    TDPoint pixel = GetPixelSizeInUnit(unit, dpiX, dpiY);
    return {std::abs(rect.Width()) * pixel.X, std::abs(rect.Height()) * pixel.Y};
}

}

// For pixels the result is `dpi` itself, so 0 comes back for an unknown resolution and must not be
// used as a divisor.
double MeasureUnitsPerInch(TPXUnits unit, double dpi) {
    switch (unit) {
    case pxuPixels:
        return dpi;
    case pxuInches:
        return 1;
    case pxuKM:
        return 0.0000254;
    case pxuMeters:
        return 0.0254;
    case pxuCentimeters:
        return 2.54;
    case pxuMillimeters:
        return 25.4;
    case pxuMicrons:
        return 25400;
    case pxuNanometers:
        return 25400000;
    case pxuFeet:
        return 1.0 / 12;
    case pxuYards:
        return 1.0 / 36;
    case pxuMiles:
        return 1.0 / 63360;
    }
    return 1;
}

double ConvertMeasureUnit(double value, TPXUnits fromUnit, TPXUnits toUnit, double dpi) {
    // Coming before the resolution check, this lets pixels convert to pixels without a resolution.
    if (fromUnit == toUnit)
        return value;
    if (dpi == 0 && (fromUnit == pxuPixels || toUnit == pxuPixels))
        throw EPXException(QStringLiteral("Cannot convert pixels. DPI not set"));
    // The division gives inches: 300 pixels at 150 dpi are 2 inches, or 5.08 centimeters.
    return value / MeasureUnitsPerInch(fromUnit, dpi) * MeasureUnitsPerInch(toUnit, dpi);
}

TDPoint GetPixelSizeInUnit(TPXUnits unit, double dpiX, double dpiY) {
    // One missing resolution is enough to measure both axes in pixels, whatever `unit` says. This
    // also keeps ConvertMeasureUnit from throwing.
    if (unit == pxuPixels || dpiX == 0 || dpiY == 0)
        return {1, 1};
    return {ConvertMeasureUnit(1, pxuPixels, unit, dpiX), ConvertMeasureUnit(1, pxuPixels, unit, dpiY)};
}

double MeasureDistance(TDPoint p1, TDPoint p2, TPXUnits unit, double dpiX, double dpiY) {
    TDPoint sides = SidesInUnit({p1.X, p1.Y, p2.X, p2.Y}, unit, dpiX, dpiY);
    return std::hypot(sides.X, sides.Y);
}

double MeasureRectArea(const TDRect& rect, TPXUnits unit, bool isEllipse, double dpiX, double dpiY) {
    TDPoint sides = SidesInUnit(rect, unit, dpiX, dpiY);
    return sides.X * sides.Y * (isEllipse ? pi / 4 : 1);
}

double MeasureRectPerimeter(const TDRect& rect, TPXUnits unit, bool isEllipse, double dpiX, double dpiY) {
    TDPoint sides = SidesInUnit(rect, unit, dpiX, dpiY);
    if (!isEllipse)
        return 2 * (sides.X + sides.Y);
    // Ramanujan's approximation, with half axes. It is exact for a circle, and less than 0.5 % too short
    // otherwise.
    const double a = sides.X / 2, b = sides.Y / 2;
    return pi * (3 * (a + b) - std::sqrt((3 * a + b) * (a + 3 * b)));
}

TRect InitBoundsRect() {
    // The bounds start inside out, so the first point replaces all four edges. Left stays greater
    // than Right until a point is added.
    constexpr int max = std::numeric_limits<int>::max();
    return {max, max, -max, -max};
}

void ExtendBoundsRect(TRect& rect, int x, int y) {
    rect = {std::min(rect.Left, x), std::min(rect.Top, y), std::max(rect.Right, x), std::max(rect.Bottom, y)};
}

void ExtendBoundsRectPt(TRect& rect, TPoint p) {
    ExtendBoundsRect(rect, p.X, p.Y);
}

void ExtendBoundsRectDPt(TRect& rect, TDPoint p) {
    ExtendBoundsRectPt(rect, p.ToPoint());
}

int SnapToStep(double value, double step, int origin, int mode) {
    if (step == 0)
        return RoundCoordinate(value);
    // With a step of 10 from origin 0, 14 goes to 10 and 15 to 20 in mode 0. Mode 1 takes 16 to 10
    // and 17 to 20; mode -1 already takes 4 to 10.
    double threshold = mode == 0 ? step / 2 : mode > 0 ? step / 3 : step * 0.66;
    double shifted = value < 0 ? value - threshold : value + threshold;
    return RoundCoordinate(origin + std::trunc(step * std::trunc((shifted - origin) / step)));
}

int EllipseRowWidth(int width, int height, int row) {
    // The extra 1 in the height keeps the first and last rows from vanishing. For a height of 3,
    // `x` is -1, 0 and 1, so a width of 10 gives about 8.7, 10 and 8.7 before rounding. Rows
    // beyond the ellipse give 0.
    double h = height + 1.0, x = row + 1 - h / 2;
    double share = h == 0 ? 0 : 1 - 4 * x * x / (h * h);
    return share <= 0 ? 0 : RoundCoordinate(width * std::sqrt(share));
}

double DegreesToRadians(double degrees) {
    return degrees * pi / 180;
}

double RadiansToDegrees(double radians) {
    return radians * 180 / pi;
}

double SafeArcCos(double x) {
    // NaN fails both comparisons and so gives 0 too.
    return x >= -1 && x <= 1 ? std::acos(x) : 0;
}

double AngleBetweenVectors(TDPoint p1, TDPoint p2, TDPoint p3) {
    // Both vectors run backwards along the path, so a straight path gives 0 and a full reversal
    // gives pi.
    TDPoint a{p1.X - p2.X, p1.Y - p2.Y}, b{p2.X - p3.X, p2.Y - p3.Y};
    double lengths = std::hypot(a.X, a.Y) * std::hypot(b.X, b.Y);
    return lengths > 0 ? SafeArcCos(std::clamp((a.X * b.X + a.Y * b.Y) / lengths, -1.0, 1.0)) : 0;
}

double CalcLineAngle(TDPoint from, TDPoint to) {
    constexpr double equal = 1e-8;
    // `dy` is reversed because y grows downwards. From (0, 0) to (1, 1) atan2 returns -pi / 4,
    // which becomes 7 pi / 4 below.
    double dx = to.X - from.X, dy = from.Y - to.Y;
    if (std::abs(dx) < equal)
        return std::abs(dy) < equal ? 0 : dy > 0 ? pi / 2 : 3 * pi / 2;
    if (std::abs(dy) < equal)
        return dx > 0 ? 0 : pi;
    double angle = std::atan2(dy, dx);
    return angle < 0 ? angle + 2 * pi : angle;
}

int CounterClockwise(TPoint p0, TPoint p1, TPoint p2) {
    // Products of two differences don't fit 64 bits at the far ends of the range.
    using TWide = __int128;
    int64_t x1 = int64_t(p1.X) - p0.X, y1 = int64_t(p1.Y) - p0.Y;
    int64_t x2 = int64_t(p2.X) - p0.X, y2 = int64_t(p2.Y) - p0.Y;
    // The sign of this cross product is the turn. (0, 0), (1, 0), (0, 1) gives 1, which looks
    // clockwise on the screen, where y grows downwards.
    TWide turn = TWide(x1) * y2 - TWide(y1) * x2;
    if (turn != 0)
        return turn > 0 ? 1 : -1;
    if (TWide(x1) * x2 < 0 || TWide(y1) * y2 < 0)
        return -1;
    return TWide(x1) * x1 + TWide(y1) * y1 < TWide(x2) * x2 + TWide(y2) * y2 ? 1 : 0;
}

double AngleAtVertexXY(TPoint a, TPoint vertex, TPoint b) {
    // A length of 0 becomes 1 because the law of cosines below divides by both arms.
    auto side = [](TPoint p, TPoint q) {
        double length = PointDistance(p, q);
        return length == 0 ? 1 : length;
    };
    double vb = side(vertex, b), ab = side(a, b), va = side(vertex, a);
    auto isBetween = [](int low, int v, int high) { return (low < v && v < high) || (high < v && v < low); };
    bool onVertical = a.X == vertex.X && vertex.X == b.X && isBetween(a.Y, vertex.Y, b.Y);
    bool onHorizontal = a.Y == vertex.Y && vertex.Y == b.Y && isBetween(a.X, vertex.X, b.X);
    if (onVertical || onHorizontal)
        return pi;
    // On a straight line the cosine may round to beyond -1.
    double angle = std::acos(std::clamp((vb * vb + va * va - ab * ab) / (2 * vb * va), -1.0, 1.0));
    // The arc cosine can't exceed pi, so the turn picks the side. With the vertex at (0, 0) and
    // `a` at (1, 0), `b` at (0, -1) gives pi / 2, and (0, 1) gives 3 pi / 2.
    return CounterClockwise(a, vertex, b) == -1 ? 2 * pi - angle : angle;
}

double AngleAtVertex(std::span<const TPoint> points) {
    if (points.size() < 3)
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, int(points.size())));
    return AngleAtVertexXY(points[0], points[1], points[2]);
}

}
