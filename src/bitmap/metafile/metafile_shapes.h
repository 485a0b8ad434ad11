// Outlines of the figures that records describe, in logical coordinates.
#pragma once

#include <cmath>

#include <QPainterPath>

#include "bitmap/metafile/metafile_record.h"

namespace pixolan {

template <typename T>
QPainterPath PathThroughPoints(const std::vector<TStoredPoint<T>>& points, bool closed) {
    QPainterPath path;
    if (points.empty())
        return path;
    path.moveTo(points[0]);
    for (size_t i = 1; i < points.size(); ++i)
        path.lineTo(points[i]);
    if (closed)
        path.closeSubpath();
    return path;
}

inline QPainterPath RectanglePath(const QRectF& rect) {
    QPainterPath path;
    path.addRect(rect.normalized());
    return path;
}

inline QPainterPath EllipsePath(const QRectF& rect) {
    QPainterPath path;
    path.addEllipse(rect.normalized());
    return path;
}

inline QPainterPath RoundRectPath(const QRectF& rect, const QPointF& corner) {
    QPainterPath path;
    path.addRoundedRect(rect.normalized(), std::abs(corner.x()) / 2, std::abs(corner.y()) / 2);
    return path;
}

// Returns `path`, a line from its end to the beginning of `more`, and `more`. QPainterPath's connectPath
// alone would drop a path that is still a single point.
inline QPainterPath Joined(QPainterPath path, const QPainterPath& more) {
    if (more.elementCount() > 0) {
        path.lineTo(more.elementAt(0));
        path.connectPath(more);
    }
    return path;
}

enum class TArcKind : uint8_t { Open, Pie, Chord };

// Returns the part of the ellipse in `rect` between the rays through `start` and `end`.
inline QPainterPath ArcPath(QRectF rect, QPointF start, QPointF end, bool counterClockwise, TArcKind kind) {
    rect = rect.normalized();
    QPainterPath path;
    if (rect.isEmpty())
        return path;
    // The painter counts angles on a circle that is stretched to the ellipse.
    const auto angle = [&](QPointF p) {
        return std::atan2((rect.center().y() - p.y()) / rect.height(),
                          (p.x() - rect.center().x()) / rect.width()) *
               180 / M_PI;
    };
    const double from = angle(start);
    double sweep = angle(end) - from;
    if (counterClockwise && sweep <= 0)
        sweep += 360;
    if (!counterClockwise && sweep >= 0)
        sweep -= 360;
    if (kind == TArcKind::Pie)
        path.moveTo(rect.center());
    else
        path.arcMoveTo(rect, from);
    path.arcTo(rect, from, sweep);
    if (kind != TArcKind::Open)
        path.closeSubpath();
    return path;
}

}
