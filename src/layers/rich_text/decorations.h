// What Qt's layout doesn't draw: list markers, tab leaders and bars, and four kinds of underline.
#pragma once

#include <vector>

#include <QPainter>
#include <QTextBlock>
#include <QTextDocument>

namespace pixolan {

// Returns all paragraphs that touch `area`, and a few next to it.
std::vector<QTextBlock> BlocksAround(const QTextDocument& document, const QRectF& area);

// To be called after drawing the text, with the same painter. `area` is in the document's coordinates, and
// `text` the colour of letters that have none of their own.
void DrawDecorations(QPainter& painter, const QTextDocument& document, const QRectF& area,
                     const QColor& text = Qt::black);

}
