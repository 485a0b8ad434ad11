/*
 * Paints a note in two steps: its line with the shapes at both ends, then its text through
 * PaintFormText. The shapes are small outlines that TakeEnd scales, turns and moves to the ends of
 * the line. The opacity of the note stays set on the painter afterwards.
 */
#include "pdf/document/note_painting.h"

#include <algorithm>
#include <utility>

#include <QLineF>
#include <QPainter>
#include <QPainterPath>

#include "pdf/document/form_text.h"
#include "platform/engines/pdf_engine.h"

namespace pixolan {

namespace {

// Returns a shape of size 1 for a line that comes from the left and ends at the origin.
QPainterPath EndShape(const QByteArray& name) {
    const std::pair<const char*, QPolygonF> outlines[] = {
        {"/OpenArrow", {{{-1, -0.5}, {0, 0}, {-1, 0.5}}}},
        {"/ClosedArrow", {{{-1, -0.5}, {0, 0}, {-1, 0.5}, {-1, -0.5}}}},
        {"/ROpenArrow", {{{1, -0.5}, {0, 0}, {1, 0.5}}}},
        {"/RClosedArrow", {{{1, -0.5}, {0, 0}, {1, 0.5}, {1, -0.5}}}},
        {"/Square", QRectF(-0.5, -0.5, 1, 1)},
        {"/Diamond", {{{-0.5, 0}, {0, -0.5}, {0.5, 0}, {0, 0.5}, {-0.5, 0}}}},
        {"/Butt", {{{0, -0.5}, {0, 0.5}}}},
        {"/Slash", {{{-0.3, -0.5}, {0.3, 0.5}}}}};
    QPainterPath shape;
    if (name == "/Circle")
        shape.addEllipse(QPointF(), 0.5, 0.5);
    for (const auto& [known, outline] : outlines)
        if (name == known)
            shape.addPolygon(outline);
    // An unknown name gives an empty path, so the line simply ends there.
    return shape;
}

bool IsClosed(const QPainterPath& path) {
    return !path.isEmpty() && QPointF(path.elementAt(0)) == path.currentPosition();
}

// Returns the shape at `tip`. A closed shape replaces the end of the line, which becomes shorter.
QPainterPath TakeEnd(QPointF& tip, QPointF before, const QByteArray& name, double lineWidth) {
    const QPainterPath shape = EndShape(name);
    const QLineF line(before, tip);
    const double size = std::min(6 * lineWidth, line.length() / 2);
    const QPointF along = size > 0 ? (tip - before) / line.length() * size : QPointF();
    const QTransform place(along.x(), along.y(), -along.y(), along.x(), tip.x(), tip.y());
    // The line now ends at the back of the shape: with a size of 12, 12 before the tip for
    // "/ClosedArrow" and 6 for "/Square".
    if (IsClosed(shape))
        tip = place.map(QPointF(shape.boundingRect().left(), 0));
    return place.map(shape);
}

void PaintLine(QPainter& painter, const TPdfUnseenNote& note) {
    const QBrush filling = note.BackColor ? QBrush(QColor(*note.BackColor)) : QBrush();
    painter.setPen(note.LineColor && note.LineWidth > 0
                       ? QPen(QColor(*note.LineColor), note.LineWidth,
                              note.IsDashed ? Qt::DashLine : Qt::SolidLine, Qt::FlatCap, Qt::MiterJoin)
                       : QPen(Qt::NoPen));
    painter.setBrush(filling);
    QPolygonF line = note.Line;
    if (note.IsClosed) {
        painter.drawPolygon(line);
        return;
    }
    // Both calls move points of `line`, so they come before it is drawn. They run in this order,
    // and with only two points the second one measures the line already shortened by the first.
    const QPainterPath ends[] = {TakeEnd(line.front(), line[1], note.StartShape, note.LineWidth),
                                 TakeEnd(line.back(), line[line.size() - 2], note.EndShape, note.LineWidth)};
    painter.drawPolyline(line);
    for (const QPainterPath& end : ends) {
        painter.setBrush(IsClosed(end) ? filling : QBrush());
        painter.drawPath(end);
    }
}

}

void PaintNote(QPainter& painter, const TPdfUnseenNote& note) {
    painter.setOpacity(note.Opacity);
    // PaintLine reads the second point and the last but one, so it needs at least two.
    if (note.Line.size() > 1)
        PaintLine(painter, note);
    // The border of the text is drawn with the painter's current brush, so the one left by the
    // line would fill the box.
    painter.setBrush(Qt::NoBrush);
    if (!note.Text.Box.isEmpty())
        PaintFormText(painter, note.Text);
}

}
