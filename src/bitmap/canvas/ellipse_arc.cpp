/*
 * Converts between the angles of rays and the parameters by which Qt draws ellipses, and carries
 * arcs through transforms. Angles are negated for Qt, which counts them anticlockwise.
 */
#include "bitmap/canvas/ellipse_arc.h"

#include <cmath>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

// Returns the ellipse's parameter, which painters use, for the angle of a ray.
double Parameter(const QRectF& ellipse, double angle) {
    double ray = angle * M_PI / 180;
    double parameter =
        std::atan2(ellipse.width() * std::sin(ray), ellipse.height() * std::cos(ray)) * 180 / M_PI;
    // atan2 loses whole turns. Adding them back keeps long sweeps intact: on a circle, 450 gives
    // 90 and then 450 again.
    return parameter + 360 * std::nearbyint((angle - parameter) / 360);
}

}

void MoveToEllipse(QPainterPath& path, const QRectF& ellipse, double angle) {
    path.arcMoveTo(ellipse, -Parameter(ellipse, angle));
}

void AddEllipseArc(QPainterPath& path, const QRectF& ellipse, double startAngle, double sweepAngle) {
    double start = Parameter(ellipse, startAngle);
    path.arcTo(ellipse, -start, start - Parameter(ellipse, startAngle + sweepAngle));
}

// The image of an ellipse is an ellipse, whose axes need not be the images of the old ones.
void TransformArc(TPXPointFormat& arc, const QTransform& transform) {
    // Maps the unit circle onto the transformed ellipse; the axes follow from this matrix alone.
    const QTransform m =
        QTransform().rotate(arc.CurveX2).scale(std::abs(arc.CurveX1), std::abs(arc.CurveY1)) * transform;
    const double xx = m.m11() * m.m11() + m.m21() * m.m21(), yy = m.m12() * m.m12() + m.m22() * m.m22(),
                 xy = m.m11() * m.m12() + m.m21() * m.m22();
    const double major = std::sqrt((xx + yy + std::hypot(xx - yy, 2 * xy)) / 2);
    const double minor = major > 0 ? std::abs(m.m11() * m.m22() - m.m12() * m.m21()) / major : 0;
    arc.CurveX1 = major;
    arc.CurveY1 = minor;
    arc.CurveX2 = RadiansToDegrees(std::atan2(2 * xy, xx - yy)) / 2;
    // Keeps the tilt within 45 degrees by exchanging the axes. Untilted radii 2 and 5 under the
    // identity give major 5, minor 2 and tilt 90, which become 2, 5 and 0 again.
    if (std::abs(arc.CurveX2) > 45) {
        std::swap(arc.CurveX1, arc.CurveY1);
        arc.CurveX2 -= std::copysign(90, arc.CurveX2);
    }
    // A mirroring transform has a negative determinant and reverses the direction of the arc.
    arc.ArcSweepCW ^= transform.determinant() < 0;
}

}
