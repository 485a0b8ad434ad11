#include "bitmap/canvas/figure_painting.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <QPolygonF>

namespace pixolan {

namespace {

// The part of the polygon where `distance` is not negative.
template <typename F>
QPolygonF CutOff(const QPolygonF& polygon, F distance) {
    QPolygonF kept;
    for (qsizetype i = 0; i < polygon.size(); ++i) {
        const QPointF from = polygon[i], to = polygon[(i + 1) % polygon.size()];
        const double before = distance(from), after = distance(to);
        if (before >= 0)
            kept << from;
        if ((before >= 0) != (after >= 0))
            kept << from + (to - from) * (before / (before - after));
    }
    return kept;
}

bool ReachesFar(const QPainterPath& figure, double penWidth, const QRectF& window) {
    const double near = 1000 - penWidth;
    const QRectF bounds = figure.controlPointRect();
    return bounds.left() < window.left() - near || bounds.right() > window.right() + near ||
           bounds.top() < window.top() - near || bounds.bottom() > window.bottom() + near;
}

// The painter's time grows with the square of the rows that a figure's edges cross in all.
constexpr double kQuickRows = 1000;

bool HasLongEdges(const QPainterPath& figure) {
    double rows = 0;
    for (int i = 1; i < figure.elementCount(); ++i)
        rows += std::abs(figure.elementAt(i).y - figure.elementAt(i - 1).y);
    return rows > 10 * kQuickRows + 20.0 * figure.elementCount();
}

// Halves the figure until its parts are quickly painted. They meet between two pixels, so nothing is seen of
// it.
void FillInParts(QPainter& painter, const QList<QPolygonF>& polygons, Qt::FillRule rule, const QBrush& brush,
                 const QRect& area) {
    constexpr int Smallest = 8;
    const int right = area.x() + area.width(), bottom = area.y() + area.height();
    double rows = 0;
    for (const QPolygonF& polygon : polygons)
        for (qsizetype i = 1; i < polygon.size(); ++i) {
            const QPointF from = polygon[i - 1], to = polygon[i];
            const bool isCut = from.x() == to.x() && (to.x() == area.x() || to.x() == right);
            rows += isCut ? 0 : std::abs(to.y() - from.y());
        }
    if (rows <= kQuickRows || std::max(area.width(), area.height()) <= Smallest) {
        QPainterPath figure;
        figure.setFillRule(rule);
        for (const QPolygonF& polygon : polygons)
            figure.addPolygon(polygon);
        return painter.fillPath(figure, brush);
    }
    const auto fillPart = [&](const QRect& part, auto distance) {
        QList<QPolygonF> kept;
        for (const QPolygonF& polygon : polygons)
            if (QPolygonF piece = CutOff(polygon, distance); !piece.isEmpty())
                kept << std::move(piece);
        FillInParts(painter, kept, rule, brush, part);
    };
    if (area.width() > area.height()) {
        const int middle = area.x() + area.width() / 2;
        fillPart({area.x(), area.y(), middle - area.x(), area.height()},
                 [&](QPointF p) { return middle - p.x(); });
        fillPart({middle, area.y(), right - middle, area.height()},
                 [&](QPointF p) { return p.x() - middle; });
    } else {
        const int middle = area.y() + area.height() / 2;
        fillPart({area.x(), area.y(), area.width(), middle - area.y()},
                 [&](QPointF p) { return middle - p.y(); });
        fillPart({area.x(), middle, area.width(), bottom - middle},
                 [&](QPointF p) { return p.y() - middle; });
    }
}

}

void FillFigure(QPainter& painter, const QPainterPath& figure, const QBrush& brush) {
    const QRect window = painter.window().adjusted(-1, -1, 1, 1);
    if (!ReachesFar(figure, 0, window) && !HasLongEdges(figure))
        return painter.fillPath(figure, brush);
    if (!figure.controlPointRect().intersects(window))
        return;
    const int right = window.x() + window.width(), bottom = window.y() + window.height();
    QList<QPolygonF> visible;
    for (QPolygonF polygon : figure.toSubpathPolygons()) {
        polygon = CutOff(polygon, [&](QPointF p) { return p.x() - window.x(); });
        polygon = CutOff(polygon, [&](QPointF p) { return right - p.x(); });
        polygon = CutOff(polygon, [&](QPointF p) { return p.y() - window.y(); });
        visible << CutOff(polygon, [&](QPointF p) { return bottom - p.y(); });
    }
    FillInParts(painter, visible, figure.fillRule(), brush, window);
}

void StrokeFigure(QPainter& painter, const QPainterPath& figure, const QPen& pen) {
    const bool isHairline = pen.widthF() <= 1; // drawn without an area to fill
    if (!isHairline && (ReachesFar(figure, pen.widthF(), painter.window()) || HasLongEdges(figure)))
        FillFigure(painter, QPainterPathStroker(pen).createStroke(figure), pen.brush());
    else
        painter.strokePath(figure, pen);
}

}
