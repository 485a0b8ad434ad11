// Paints figures from files. QPainter follows edges far beyond the picture, and processes long ones again and
// again; either can take seconds for one figure. These functions paint only what is visible, part by part.
#pragma once

#include <QBrush>
#include <QPainter>
#include <QPainterPath>
#include <QPen>

namespace pixolan {

void FillFigure(QPainter& painter, const QPainterPath& figure, const QBrush& brush);
void StrokeFigure(QPainter& painter, const QPainterPath& figure, const QPen& pen);

}
