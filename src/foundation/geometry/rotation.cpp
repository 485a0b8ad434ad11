#include "foundation/geometry/geometry.h"

#include <array>
#include <cmath>

#include "foundation/geometry/fitting.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

// Turns offsets from a centre. A positive angle is counter-clockwise on the screen, where y grows downwards.
struct TTurn {
    explicit TTurn(double angle)
        : Cos(std::cos(DegreesToRadians(-angle))), Sin(std::sin(DegreesToRadians(-angle))) {}

    TDPoint operator()(double dx, double dy) const { return {Cos * dx - Sin * dy, Sin * dx + Cos * dy}; }

    double Cos;
    double Sin;
};

TDRect PixelBounds(int width, int height, TDPoint center, double angle) {
    return CalcRotatedDRectBounds({0, 0, width - 1.0, height - 1.0}, center, angle);
}

}

void RotateIntPoints(std::span<TPoint> points, TPoint center, double angle) {
    TTurn turn(angle);
    for (TPoint& p : points) {
        if (IsPointPathMarker(p))
            continue;
        TPoint offset = turn(double(p.X) - center.X, double(p.Y) - center.Y).ToPoint();
        p = {center.X + offset.X, center.Y + offset.Y};
    }
}

void RotateDPoints(std::span<TDPoint> points, TDPoint center, double angle) {
    TTurn turn(angle);
    for (TDPoint& p : points) {
        if (IsDPointPathMarker(p))
            continue;
        TDPoint offset = turn(p.X - center.X, p.Y - center.Y);
        p = {center.X + offset.X, center.Y + offset.Y};
    }
}

void RotateDPointsAroundCenter(std::span<TDPoint> points, double angle) {
    RotateDPoints(points, GetDPolygonCentroid(points), angle);
}

TPoint RotatePointXY(TPoint p, TPoint center, double angle) {
    TDPoint offset = TTurn(angle)(double(p.X) - center.X, double(p.Y) - center.Y);
    return {center.X + TruncCoordinate(offset.X), center.Y + TruncCoordinate(offset.Y)};
}

TDPoint RotateDPointXY(TDPoint p, TDPoint center, double angle) {
    TDPoint offset = TTurn(angle)(p.X - center.X, p.Y - center.Y);
    return {center.X + offset.X, center.Y + offset.Y};
}

std::pair<TDPoint, TDPoint> RotateSegmentAroundMid(TDPoint p1, TDPoint p2, double angle) {
    TDPoint middle{(p1.X + p2.X) / 2, (p1.Y + p2.Y) / 2};
    return {RotateDPointXY(p1, middle, angle), RotateDPointXY(p2, middle, angle)};
}

TDRect CalcRotatedDRectBounds(const TDRect& rect, TDPoint center, double angle) {
    std::array<TDPoint, 4> corners{
        {{rect.Left, rect.Top}, {rect.Right, rect.Top}, {rect.Right, rect.Bottom}, {rect.Left, rect.Bottom}}};
    RotateDPoints(corners, center, angle);
    return GetDPointsBounds(corners);
}

TDPoint CalcRotatedSize(int width, int height, double angle) {
    TDRect bounds = PixelBounds(width, height, {(width - 1) / 2.0, (height - 1) / 2.0}, angle);
    return {bounds.Width() + 1, bounds.Height() + 1};
}

TSize CalcRotatedSizeInt(int width, int height, TDPoint center, double angle) {
    TDRect bounds = PixelBounds(width, height, center, angle);
    return {RoundCoordinate(bounds.Width() + 1), RoundCoordinate(bounds.Height() + 1)};
}

double CalcRotatedAspectRatio(double ratio, double angle) {
    if (ratio == 0 || RoundCoordinate(angle) % 180 == 0)
        return ratio;
    if (angle == 90 || angle == 270)
        return 1 / ratio;
    TSize turned = CalcRotatedSizeInt(RoundCoordinate(ratio * 1000), 1000, {}, angle);
    return double(turned.Width) / turned.Height;
}

TSize CalcRotatedExtent(int width, int height, double angle) {
    if (angle == 0)
        return {width, height};
    double c = std::cos(DegreesToRadians(angle)), s = std::sin(DegreesToRadians(angle));
    return {RoundCoordinate(std::abs(width * c) + std::abs(height * s)),
            RoundCoordinate(std::abs(width * s) + std::abs(height * c))};
}

TSize CalcRotatedRectExtent(const TRect& rect, double angle) {
    TTurn turn(angle);
    double dx = double(rect.Left) - rect.Right, dy = double(rect.Top) - rect.Bottom;
    return {TruncCoordinate(std::abs(turn.Cos * dx) + std::abs(turn.Sin * dy)),
            TruncCoordinate(std::abs(dx * turn.Sin) + std::abs(dy * turn.Cos))};
}

TDPoint AffineTransformDPoint(TDPoint p, const TAffineMatrix& m) {
    return {m.M11 * p.X + m.M21 * p.Y + m.Dx, m.M12 * p.X + m.M22 * p.Y + m.Dy};
}

TAffineParts DecomposeAffineMatrix(const TAffineMatrix& m) {
    TAffineParts parts{m.Dx, m.Dy, std::hypot(m.M11, m.M12), std::hypot(m.M21, m.M22)};
    // Either axis can count as the mirrored one. This picks the one that leaves the smaller rotation.
    if (m.M11 * m.M22 < m.M12 * m.M21)
        (m.M11 < m.M22 ? parts.ScaleX : parts.ScaleY) *= -1;
    const double sign = parts.ScaleX < 0 ? -1 : 1;
    parts.Rotation = NormalizeAngleDeg(RadiansToDegrees(std::atan2(sign * m.M12, sign * m.M11)));
    return parts;
}

}
