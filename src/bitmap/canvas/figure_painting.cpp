#include "bitmap/canvas/figure_painting.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <QPaintEngine>
#include <QPolygonF>

#include "bitmap/canvas/polygon_coverage.h"

namespace pixolan {

namespace {

// Returns the part of the polygon where `distance` is not negative.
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

// The painter is quick if all edges of a figure together cross no more rows than this.
constexpr double QuickRows = 1000;

// For each crossing, the painter searches all others in the same row.
bool IsCrowded(const QPainterPath& figure) {
    double crossings = 0;
    for (int i = 1; i < figure.elementCount(); ++i)
        crossings += std::abs(figure.elementAt(i).y - figure.elementAt(i - 1).y);
    const double rows = std::max(figure.controlPointRect().height(), 1.0);
    return crossings * (crossings / rows) > QuickRows * QuickRows;
}

// Figures are cut in pixel coordinates, but painted in the painter's own coordinates, to which the brush
// belongs.
class TFilling {
public:
    TFilling(QPainter& painter, Qt::FillRule rule, const QBrush& brush)
        : fPainter(painter), fRule(rule), fBrush(brush), fFromPixels(painter.transform().inverted()) {}

    // Halves the figure until its parts can be painted quickly. The parts meet between two pixels, so the
    // cuts are invisible.
    void Fill(const QList<QPolygonF>& polygons, const QRect& area) {
        constexpr double mostPixels = 1 << 18, crowded = 1.0 / 16; // rows that edges cross, for each pixel
        const int right = area.x() + area.width(), bottom = area.y() + area.height();
        double rows = 0;
        for (const QPolygonF& polygon : polygons)
            for (qsizetype i = 1; i < polygon.size(); ++i) {
                const QPointF from = polygon[i - 1], to = polygon[i];
                const bool isCut = from.x() == to.x() && (to.x() == area.x() || to.x() == right);
                rows += isCut ? 0 : std::abs(to.y() - from.y());
            }
        if (!(rows > QuickRows)) // also when a coordinate is NaN
            return FillPath(polygons);
        const double pixels = double(area.width()) * area.height();
        if (pixels <= mostPixels && rows > crowded * pixels)
            return FillPixels(polygons, area);
        const auto fillPart = [&](const QRect& part, auto distance) {
            QList<QPolygonF> kept;
            for (const QPolygonF& polygon : polygons)
                if (QPolygonF piece = CutOff(polygon, distance); !piece.isEmpty())
                    kept << std::move(piece);
            Fill(kept, part);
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

private:
    void FillPath(const QList<QPolygonF>& polygons) {
        QPainterPath figure;
        figure.setFillRule(fRule);
        for (const QPolygonF& polygon : polygons)
            figure.addPolygon(polygon);
        fPainter.fillPath(fFromPixels.map(figure), fBrush);
    }

    void FillPixels(const QList<QPolygonF>& polygons, const QRect& area) {
        const QTransform toPixels = fPainter.transform();
        QImage colors(area.size(), QImage::Format_ARGB32_Premultiplied);
        colors.fill(Qt::transparent);
        QPainter aside(&colors);
        aside.setTransform(toPixels * QTransform::fromTranslate(-area.x(), -area.y()));
        QPainterPath all;
        all.addRect(area.adjusted(-1, -1, 1, 1));
        aside.fillPath(fFromPixels.map(all), fBrush);
        aside.setTransform({});
        aside.setCompositionMode(QPainter::CompositionMode_DestinationIn);
        aside.drawImage(0, 0, CoverageOf(polygons, fRule, area));
        aside.end();
        fPainter.setTransform({});
        fPainter.drawImage(area.topLeft(), colors);
        fPainter.setTransform(toPixels);
    }

    QPainter& fPainter;
    const Qt::FillRule fRule;
    const QBrush fBrush;
    const QTransform fFromPixels;
};

// Only smooth edges are slow, and only when they are painted in pixels: for paper they are just written.
bool IsSlow(const QPainter& painter, const QPainterPath& inPixels, double penWidth) {
    return painter.testRenderHint(QPainter::Antialiasing) &&
           painter.paintEngine()->type() == QPaintEngine::Raster &&
           painter.compositionMode() != QPainter::CompositionMode_Source &&
           (ReachesFar(inPixels, penWidth, painter.window()) || IsCrowded(inPixels));
}

void FillPartByPart(QPainter& painter, const QPainterPath& figure, const QBrush& brush) {
    const QPainterPath inPixels = painter.transform().map(figure);
    const QRect window = painter.window().adjusted(-1, -1, 1, 1);
    if (!inPixels.controlPointRect().intersects(window))
        return;
    const int right = window.x() + window.width(), bottom = window.y() + window.height();
    QList<QPolygonF> visible;
    constexpr double finer = 4; // a flattened curve may lie half a unit beside the real one
    for (QPolygonF polygon : inPixels.toSubpathPolygons(QTransform::fromScale(finer, finer))) {
        polygon = QTransform::fromScale(1 / finer, 1 / finer).map(polygon);
        polygon = CutOff(polygon, [&](QPointF p) { return p.x() - window.x(); });
        polygon = CutOff(polygon, [&](QPointF p) { return right - p.x(); });
        polygon = CutOff(polygon, [&](QPointF p) { return p.y() - window.y(); });
        visible << CutOff(polygon, [&](QPointF p) { return bottom - p.y(); });
    }
    TFilling(painter, figure.fillRule(), brush).Fill(visible, window);
}

}

// The painter divides patterns, shades and inverted areas among threads if they are higher than this. Waking
// the threads takes longer than painting.
static constexpr int MostUndividedRows = 64;

static bool IsHighRectangle(const QPainterPath& figure) {
    QPainterPath rectangle;
    rectangle.addRect(figure.controlPointRect());
    return figure.controlPointRect().height() > MostUndividedRows && figure == rectangle;
}

// The parts of the rectangle meet between two rows of pixels, so the cuts are invisible.
static void FillInBands(QPainter& painter, const QPainterPath& figure, const QBrush& brush) {
    const QRectF rectangle = figure.controlPointRect() & QRectF(painter.window()).adjusted(-1, -1, 1, 1);
    for (double top = rectangle.top(); top < rectangle.bottom();) {
        const double end = std::min(std::floor(top) + MostUndividedRows, rectangle.bottom());
        QPainterPath band;
        band.addRect(QRectF(QPointF(rectangle.left(), top), QPointF(rectangle.right(), end)));
        painter.fillPath(band, brush);
        top = end;
    }
}

void FillFigure(QPainter& painter, const QPainterPath& figure, const QBrush& brush) {
    const bool isPlain = brush.style() == Qt::SolidPattern &&
                         painter.compositionMode() == QPainter::CompositionMode_SourceOver;
    const bool isInPixels =
        painter.transform().isIdentity() && painter.paintEngine()->type() == QPaintEngine::Raster;
    if (IsSlow(painter, painter.transform().map(figure), 0))
        FillPartByPart(painter, figure, brush);
    else if (!isPlain && isInPixels && IsHighRectangle(figure))
        FillInBands(painter, figure, brush);
    else
        painter.fillPath(figure, brush);
}

void StrokeFigure(QPainter& painter, const QPainterPath& figure, const QPen& pen) {
    if (pen.widthF() <= 1) // drawn without an area to fill
        return painter.strokePath(figure, pen);
    const auto inPixels = [&](const QPainterPath& path) { return painter.transform().map(path); };
    const auto area = [&] { return QPainterPathStroker(pen).createStroke(figure); };
    const bool isDashed = pen.style() != Qt::SolidLine; // each dash has edges of its own
    if (IsSlow(painter, inPixels(figure), pen.widthF()) || (isDashed && IsSlow(painter, inPixels(area()), 0)))
        FillPartByPart(painter, area(), pen.brush());
    else
        painter.strokePath(figure, pen);
}

}
