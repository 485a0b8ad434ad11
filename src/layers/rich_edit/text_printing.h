// Prints text with the current printer.
#pragma once

#include <functional>

#include <QRectF>
#include <QString>

class QPainter;
class QTextDocument;

namespace pixolan {

// Changes the layout of `text` to that of the paper, so it should be a copy. `draw` paints the part of it
// that lies in `area`.
void PrintTextPages(QTextDocument& text, const QString& title,
                    const std::function<void(QPainter&, const QRectF& area)>& draw);

}
