// Figures as files have them. The painter follows edges far beyond the picture, and long ones again and
// again: either takes seconds for one figure. These draw what is seen, part by part.
#pragma once

#include <QBrush>
#include <QPainter>
#include <QPainterPath>
#include <QPen>

namespace pixolan {

void FillFigure(QPainter& painter, const QPainterPath& figure, const QBrush& brush);
void StrokeFigure(QPainter& painter, const QPainterPath& figure, const QPen& pen);

}
