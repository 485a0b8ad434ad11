#include "bitmap/canvas/ellipse_arc.h"

#include <cmath>

namespace pixolan {

namespace {

// A painter's angle is the ellipse's parameter, the ray's one on a circle that was flattened.
double Parameter(const QRectF& ellipse, double angle) {
    double ray = angle * M_PI / 180;
    double parameter =
        std::atan2(ellipse.width() * std::sin(ray), ellipse.height() * std::cos(ray)) * 180 / M_PI;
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

}
