// Arcs, pies and curved lines.
#include <array>
#include <cmath>

#include "bitmap/canvas/ellipse_arc.h"
#include "bitmap/canvas/smooth_painting.h"
#include "bitmap/pxxCanvasUtils.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

// Works out centre, start angle and sweep from points, radii or a bend, and builds a path from
// them that the pen strokes and, for a pie, the brush fills as well. Where the plain canvas has a
// counterpart, fUseGDIPlus chooses between the two; other figures call RequireGDIPlus before they
// draw. ArcOfRadius and CurvePoints serve both drawing and measuring, so an ExtendBy method that
// gets the same arguments as its drawing method works from the same geometry.
constexpr int PointsOfCurve = 36;

struct TCircleArc {
    TDPoint Center;
    double Radius;
    double StartAngle; // clockwise from the right
    double SweepAngle;
};

// Finds the shorter of the two arcs that join the points, as half is at most 90 degrees. From (0,
// 0) to (6, 0) with radius 5, half is 36.87 degrees and height 4, so the centre is (3, 4), the
// start -126.87 and the sweep 73.74.
std::optional<TCircleArc> ArcOfRadius(double x1, double y1, double x2, double y2, double radius,
                                      bool invert) {
    // Swapping the ends moves the centre to the other side of the chord. A negative radius does
    // the same as invert, and both together cancel out.
    if (invert != (radius < 0)) {
        std::swap(x1, x2);
        std::swap(y1, y2);
    }
    double r = std::abs(radius);
    double dx = x2 - x1, dy = y2 - y1;
    double chord = std::hypot(dx, dy);
    // Points further apart than the diameter have no such circle. The negated comparison also
    // turns away NaN, which would otherwise reach asin.
    if (chord == 0 || !(chord <= 2 * r))
        return std::nullopt;
    double direction = std::atan2(dy, dx);
    double half = std::asin(chord / (2 * r));
    double height = r * std::cos(half);
    return TCircleArc{{x1 + dx / 2 - dy / chord * height, y1 + dy / 2 + dx / chord * height},
                      r,
                      RadiansToDegrees(direction - half) - 90,
                      RadiansToDegrees(2 * half)};
}

// Returns the points of a bent line, and none for a line without length or bend.
TPXDPointArray CurvePoints(TPoint from, TPoint to, double curve) {
    std::optional<TArc> arc = CalcArcThroughPoints(from, to, curve);
    if (!arc || arc->Radius < 1)
        return {};
    // The start angle points from the centre to the first point, so going one radius the opposite
    // way from there leads back to the centre.
    TDPoint center = DPointOnEllipse(from, arc->Radius, arc->Radius, arc->StartAngle - 180);
    TPXDPointArray points;
    // Dividing by one less than the count puts a point on both ends: a sweep of 70 degrees gives
    // 35 steps of 2 degrees.
    for (int i = 0; i < PointsOfCurve; ++i)
        points.push_back(DPointOnEllipse(center, arc->Radius, arc->Radius,
                                         arc->StartAngle + arc->SweepAngle * i / (PointsOfCurve - 1)));
    return points;
}

// Returns the sweep from one ray to the other; a half turn when they point in opposite directions.
double SweepBetween(TPoint center, TPoint from, TPoint to) {
    double sweep = RadiansToDegrees(AngleAtVertexXY(from, center, to));
    if (sweep > 0.001)
        return sweep;
    // An angle near zero can mean the same direction or opposite ones. Around (0, 0), the points
    // (-5, 0) and (5, 0) are 10 apart, more than either ray, so they are opposite; (5, 0) and (9,
    // 0) are only 4 apart.
    double between = PointDistance(from, to);
    bool isOpposite = between >= PointDistance(center, from) && between >= PointDistance(center, to);
    return isOpposite ? 180 : sweep;
}

}

void TPXCanvas::DrawEllipseArc(const TRect& box, TPoint from, TPoint to, bool isPie) {
    TPoint center{(box.Left + box.Right) / 2, (box.Top + box.Bottom) / 2};
    // The path begins on the ray through the second point and sweeps clockwise to the first. The
    // start is negated because the path helpers count angles clockwise.
    double start = RadiansToDegrees(CalcLineAngle(center, to));
    double sweep = SweepBetween(center, from, to);
    QRectF ellipse(box.Left, box.Top, box.Width() + 1, box.Height() + 1);
    if (isPie) {
        Pie(ellipse.x(), ellipse.y(), ellipse.width(), ellipse.height(), -start, sweep);
        return;
    }
    QPainterPath path;
    MoveToEllipse(path, ellipse, -start);
    AddEllipseArc(path, ellipse, -start, sweep);
    TSmoothPainting painting(*this, path.boundingRect());
    fPen.Stroke(*painting, path);
}

void TPXCanvas::Arc(const TRect& box, TPoint from, TPoint to) {
    if (fUseGDIPlus)
        DrawEllipseArc(box, from, to, false);
    else
        fCanvas.Arc(box, from, to);
}

void TPXCanvas::Pie(const TRect& box, TPoint from, TPoint to) {
    if (fUseGDIPlus)
        DrawEllipseArc(box, from, to, true);
    else
        fCanvas.Pie(box, from, to);
}

void TPXCanvas::Pie(double x, double y, double width, double height, double startAngle, double sweepAngle) {
    RequireGDIPlus();
    QRectF ellipse(x, y, width, height);
    QPainterPath path;
    // Starting at the centre gives the pie its first straight side; closing the path adds the
    // second.
    path.moveTo(ellipse.center());
    AddEllipseArc(path, ellipse, startAngle, sweepAngle);
    path.closeSubpath();
    DrawFigure(path);
}

void TPXCanvas::Arc(double x1, double y1, double x2, double y2, double radius, bool invert) {
    RequireGDIPlus();
    std::optional<TCircleArc> arc = ArcOfRadius(x1, y1, x2, y2, radius, invert);
    if (!arc)
        return;
    QRectF circle(arc->Center.X - arc->Radius, arc->Center.Y - arc->Radius, 2 * arc->Radius, 2 * arc->Radius);
    QPainterPath path;
    MoveToEllipse(path, circle, arc->StartAngle);
    AddEllipseArc(path, circle, arc->StartAngle, arc->SweepAngle);
    TSmoothPainting painting(*this, path.boundingRect());
    fPen.Stroke(*painting, path);
}

// Takes in the whole circle, not just the arc, so the bounds can be larger than what is drawn. The
// arc from (0, 0) to (6, 0) with radius 5 extends them to (-2, -1) and (8, 9).
void TPXCanvas::ExtendByArc(TRect& bounds, double x1, double y1, double x2, double y2, double radius,
                            bool invert) {
    std::optional<TCircleArc> arc = ArcOfRadius(x1, y1, x2, y2, radius, invert);
    if (!arc)
        return;
    ExtendBoundsRectDPt(bounds, {arc->Center.X - arc->Radius, arc->Center.Y - arc->Radius});
    ExtendBoundsRectDPt(bounds, {arc->Center.X + arc->Radius, arc->Center.Y + arc->Radius});
}

TPXDPointArray GetCurvedLinePoints(TPoint from, TPoint to, double curve) {
    return CurvePoints(from, to, curve);
}

void TPXCanvas::DrawCurvedLine(double x1, double y1, double x2, double y2, double curve) {
    if (curve == 0) {
        DrawLine(x1, y1, x2, y2);
        return;
    }
    // The ends become whole points before the bend is calculated; ExtendByCurvedLine does the
    // same, so that both get equal curves.
    const TPXDPointArray points = CurvePoints(TDPoint(x1, y1).ToPoint(), TDPoint(x2, y2).ToPoint(), curve);
    if (fUseGDIPlus)
        DrawSpline(points);
    else
        Polyline(DPointsToPoints(points));
}

void TPXCanvas::ExtendByCurvedLine(TRect& bounds, double x1, double y1, double x2, double y2, double curve) {
    if (curve == 0) {
        ExtendBoundsRectDPt(bounds, {x1, y1});
        ExtendBoundsRectDPt(bounds, {x2, y2});
        return;
    }
    for (TDPoint p : CurvePoints(TDPoint(x1, y1).ToPoint(), TDPoint(x2, y2).ToPoint(), curve))
        ExtendBoundsRectDPt(bounds, p);
}

void TPXCanvas::DrawCurvedLine(std::span<const TPoint> points) {
    RequireGDIPlus();
    DrawSpline(TPXDPointArray(points.begin(), points.end()));
}

// A cardinal spline: at each point the curve runs parallel to the line between its neighbours.
void TPXCanvas::DrawSpline(std::span<const TDPoint> points) {
    // The tangent at a point is half the way between its neighbours, and a Bézier control point
    // lies a third of the tangent away. Neighbours 12 apart thus put the control 2 from the point.
    constexpr double Tension = 0.5 / 3;
    if (points.size() < 2)
        return;
    auto at = [&](size_t i) { return QPointF(points[i].X, points[i].Y); };
    size_t last = points.size() - 1;
    QPainterPath path(at(0));
    for (size_t i = 0; i < last; ++i) {
        // The first and last points lack a neighbour and stand in for it themselves. With just two
        // points this gives a straight line.
        QPointF before = at(i == 0 ? 0 : i - 1), after = at(std::min(i + 2, last));
        path.cubicTo(at(i) + (at(i + 1) - before) * Tension, at(i + 1) - (after - at(i)) * Tension,
                     at(i + 1));
    }
    TSmoothPainting painting(*this, path.boundingRect());
    fPen.Stroke(*painting, path);
}

}
