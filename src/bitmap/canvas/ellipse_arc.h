// Arcs of ellipses: by the angles of rays from the centre, clockwise from the right in degrees, and as parts
// of formatted paths.
#pragma once

#include <QPainterPath>
#include <QRectF>
#include <QTransform>

#include "foundation/pxxDefs.h"

namespace pixolan {

// Begins the path's next figure where the ray meets the ellipse.
void MoveToEllipse(QPainterPath& path, const QRectF& ellipse, double angle);
// Adds a line from the path's end to the arc's start, and the arc.
void AddEllipseArc(QPainterPath& path, const QRectF& ellipse, double startAngle, double sweepAngle);

// Changes the radii, the tilt and the direction of an arc whose end points are moved by `transform`.
void TransformArc(TPXPointFormat& arc, const QTransform& transform);

}
