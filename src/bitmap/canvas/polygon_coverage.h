// How much of each pixel lies inside polygons.
#pragma once

#include <QImage>
#include <QList>
#include <QPolygonF>
#include <QRect>

namespace pixolan {

// Returns the pixels of `area` as an 8-bit alpha mask. The polygons are closed and form a single figure.
QImage CoverageOf(const QList<QPolygonF>& polygons, Qt::FillRule rule, const QRect& area);

}
