// Arcs of ellipses whose angles are those of rays from the centre, clockwise from the right in degrees.
#pragma once

#include <QPainterPath>
#include <QRectF>

namespace pixolan {

// Where the ray meets the ellipse, as the path's next figure.
void MoveToEllipse(QPainterPath& path, const QRectF& ellipse, double angle);
// A line from the path's end to the arc's start, and the arc.
void AddEllipseArc(QPainterPath& path, const QRectF& ellipse, double startAngle, double sweepAngle);

}
