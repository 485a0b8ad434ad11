// Text on the pages of the current printer.
#pragma once

#include <functional>

#include <QRectF>
#include <QString>

class QPainter;
class QTextDocument;

namespace pixolan {

// Lays `text` out for the paper, so it should be a copy. `draw` paints that part of it which lies in `area`.
void PrintTextPages(QTextDocument& text, const QString& title,
                    const std::function<void(QPainter&, const QRectF& area)>& draw);

}
