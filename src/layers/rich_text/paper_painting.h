// Prints formatted text: letters as letters, and coloured emoji as pictures.
#pragma once

#include <functional>

#include <QList>
#include <QPointF>

class QPainter;

namespace pixolan {

// Calls `draw` with a painter that passes everything on to `paper`. Letters that begin at one of the points
// in `pictures`, which lie on their baselines, become pictures.
void DrawOnPaper(QPainter& paper, const QList<QPointF>& pictures, const std::function<void(QPainter&)>& draw);

}
