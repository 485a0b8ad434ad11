#include "foundation/geometry/curves.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "foundation/geometry/geometry.h"

namespace pixolan {

namespace {

// 2^16 pieces are enough for any curve that a screen or a printer can show.
constexpr int DeepestSplit = 16;

TDPoint Middle(TDPoint a, TDPoint b) {
    return {(a.X + b.X) / 2, (a.Y + b.Y) / 2};
}

// How far the control point `c` lies from the middle of its neighbours.
double Bend(TDPoint a, TDPoint c, TDPoint b) {
    return std::max(std::abs(a.X + b.X - 2 * c.X), std::abs(a.Y + b.Y - 2 * c.Y));
}

// Appends the curve without its start.
void SubdivideCubicBezier(TPXDPointArray& points, TDPoint p0, TDPoint c1, TDPoint c2, TDPoint p3,
                          double tolerance, int depth) {
    if (depth == DeepestSplit || (Bend(p0, c1, c2) < tolerance && Bend(c1, c2, p3) < tolerance)) {
        points.push_back(p3);
        return;
    }
    TDPoint p01 = Middle(p0, c1), p12 = Middle(c1, c2), p23 = Middle(c2, p3);
    TDPoint p012 = Middle(p01, p12), p123 = Middle(p12, p23), half = Middle(p012, p123);
    SubdivideCubicBezier(points, p0, p01, p012, half, tolerance, depth + 1);
    SubdivideCubicBezier(points, half, p123, p23, p3, tolerance, depth + 1);
}

}

TPXArrayOfTPoint BezierPoints(TPoint p0, TPoint c1, TPoint c2, TPoint p3, int steps) {
    if (steps == 0)
        throw EPXException(QStringLiteral("Invalid steps range"));
    TPXArrayOfTPoint points;
    points.reserve(size_t(std::max(steps, 0)));
    double t = 0;
    for (int k = 0; k < steps; ++k) {
        t += 1.0 / steps;
        double u = 1 - t;
        auto at = [&](int a, int b, int c, int d) {
            return RoundCoordinate(u * u * u * a + 3 * t * u * u * b + 3 * t * t * u * c + t * t * t * d);
        };
        points.push_back({at(p0.X, c1.X, c2.X, p3.X), at(p0.Y, c1.Y, c2.Y, p3.Y)});
    }
    return points;
}

TPXDPointArray SmoothPolylineToBezier(std::span<const TDPoint> points, bool closed, double maxDistance,
                                      double smoothing) {
    size_t n = points.size();
    if (closed && n > 1 && points.back() == points.front())
        --n;
    if (n <= 2)
        return {};
    double reach = std::clamp(smoothing, 0.0, 100.0) / 200;
    double limit = maxDistance > 0 ? maxDistance : std::numeric_limits<double>::max();

    TPXDPointArray bezier(3 * n + 1);
    for (size_t i = 0; i < n; ++i) {
        TDPoint previous = points[(i + n - 1) % n], point = points[i], next = points[(i + 1) % n];
        TDPoint tangent = UnitVectorOfSum(UnitVectorBetween(previous, point), UnitVectorBetween(point, next));
        double in = std::min(reach * DPointDistance(previous, point), limit);
        double out = std::min(reach * DPointDistance(point, next), limit);
        bezier[3 * i] = point;
        bezier[3 * i + 1] = DAdd(point, DScale(tangent, out));
        bezier[(3 * i + 3 * n - 1) % (3 * n)] = DSub(point, DScale(tangent, in));
    }
    bezier[3 * n] = points[0];
    if (!closed) {
        // Both ends have a neighbour on one side only.
        bezier[1] = points[0];
        bezier[3 * (n - 1) - 1] = points[n - 1];
        bezier.resize(3 * (n - 1) + 1);
    }
    return bezier;
}

TPXDPointArray FlattenBezierPath(std::span<const TDPoint> bezier, double tolerance) {
    if (bezier.empty())
        return {};
    if (bezier.size() < 4 || (bezier.size() - 1) % 3 != 0)
        throw EPXException(QStringLiteral("rsInvalidCBezier"));
    TPXDPointArray poly{bezier[0]};
    for (size_t i = 0; i + 3 < bezier.size(); i += 3) {
        TDPoint p0 = bezier[i], c1 = bezier[i + 1], c2 = bezier[i + 2], p3 = bezier[i + 3];
        if (c1 == p0 && c2 == p3) {
            AppendDPoint(poly, p0);
            AppendDPoint(poly, p3);
        } else {
            TPXDPointArray curve = FlattenCubicBezier(p0, c1, c2, p3, tolerance);
            AppendDPointsJoined(poly, std::span(curve).subspan(1));
        }
    }
    return poly;
}

TPXDPointArray FlattenCubicBezier(TDPoint p0, TDPoint c1, TDPoint c2, TDPoint p3, double tolerance) {
    TPXDPointArray points{p0};
    auto coincide = [](TDPoint a, TDPoint b) {
        return std::abs(a.X - b.X) < 0.001 && std::abs(a.Y - b.Y) < 0.001;
    };
    bool finite = true;
    for (TDPoint p : {p0, c1, c2, p3})
        finite = finite && std::isfinite(p.X) && std::isfinite(p.Y);
    if (!finite || (coincide(p0, c1) && coincide(c2, p3)))
        points.push_back(p3);
    else
        SubdivideCubicBezier(points, p0, c1, c2, p3, tolerance > 0 ? tolerance : FlatteningTolerance, 0);
    return points;
}

void AppendDPoint(TPXDPointArray& points, TDPoint p) {
    points.push_back(p);
}

void AppendDPointsJoined(TPXDPointArray& points, std::span<const TDPoint> more) {
    if (!points.empty() && !more.empty() && points.back() == more.front())
        points.pop_back();
    points.insert(points.end(), more.begin(), more.end());
}

TDPoint UnitVectorBetween(TDPoint a, TDPoint b) {
    double length = DPointDistance(a, b);
    return length == 0 ? TDPoint{} : DScale(DSub(b, a), 1 / length);
}

TDPoint UnitVectorOfSum(TDPoint u, TDPoint v) {
    TDPoint sum = DAdd(u, v);
    double length = std::sqrt(DLengthSqr(sum));
    return length < 0.001 ? TDPoint{} : DScale(sum, 1 / length);
}

TDPoint DSub(TDPoint a, TDPoint b) {
    return {a.X - b.X, a.Y - b.Y};
}
TDPoint DAdd(TDPoint a, TDPoint b) {
    return {a.X + b.X, a.Y + b.Y};
}
TDPoint DScale(TDPoint a, double factor) {
    return {a.X * factor, a.Y * factor};
}
double DDot(TDPoint a, TDPoint b) {
    return a.X * b.X + a.Y * b.Y;
}
double DLengthSqr(TDPoint a) {
    return DDot(a, a);
}
double DistanceSqr(TDPoint a, TDPoint b) {
    return DLengthSqr(DSub(a, b));
}

}
