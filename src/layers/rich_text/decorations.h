// What Qt's layout doesn't draw: list markers, tab leaders and bars, and four kinds of underline.
#pragma once

#include <QPainter>
#include <QTextDocument>

namespace pixolan {

// After the text, with the same painter. `area` is in the document's coordinates.
void DrawDecorations(QPainter& painter, const QTextDocument& document, const QRectF& area);

}
