// Formatted text on paper: its letters as letters, and coloured emoji as pictures.
#pragma once

#include <functional>

#include <QList>
#include <QPointF>

class QPainter;

namespace pixolan {

// `draw` gets a painter that passes all on to `paper`. Letters that begin at one of the `pictures`, points on
// their baselines, become pictures on the way.
void DrawOnPaper(QPainter& paper, const QList<QPointF>& pictures, const std::function<void(QPainter&)>& draw);

}
