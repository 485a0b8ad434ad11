/*
 * Paints list markers, special underlines, tab leaders and vertical tab lines of a document that
 * already has its layout. DrawDecorations asks BlocksAround for the paragraphs near the area,
 * counts list items through all of them, and creates a TBlockDecorator for each one that is
 * visible. The decorator turns ranges of characters into strokes, one for each line of text they
 * touch, and the free functions at the top paint these. All sizes follow from the letter size in
 * the stroke. The document isn't changed, and the painter gets its state back.
 */
#include "layers/rich_text/decorations.h"

#include <QAbstractTextDocumentLayout>
#include <QPainterPath>
#include <QTextLayout>

#include "layers/rich_text/list_markers.h"

namespace pixolan {

namespace {

// A line along a baseline, for letters of one size.
struct TStroke {
    double Left;
    double Right;
    double Baseline;
    // The letter size in pixels.
    double Em;
    QColor Color;

    // One pixel up to about 20 pixels of letter size, two at 28.
    double Thickness() const { return std::max(std::round(Em / 14), 1.0); }
    QRectF Bar(double below, double thickness) const {
        // The top is rounded to a whole pixel, so that a thin line isn't blurred over two rows.
        return {Left, std::round(Baseline + below), Right - Left, thickness};
    }
};

void DrawWave(QPainter& painter, const TStroke& stroke, double y) {
    const double step = 2 * stroke.Thickness();
    QPainterPath wave({stroke.Left, y});
    int turn = 0;
    // The corners alternate between y and y + 0.75 * step. With a thickness of 1, there is one
    // every 2 pixels, and the wave is 1.5 pixels high. It ends at the last full step before Right.
    for (double x = stroke.Left + step; x <= stroke.Right; x += step)
        wave.lineTo(x, ++turn % 2 ? y + step * 0.75 : y);
    // Filled: a pen that is scaled below one pixel draws differently on a widget and on a bitmap.
    painter.fillPath(QPainterPathStroker(QPen(stroke.Color, stroke.Thickness())).createStroke(wave),
                     stroke.Color);
}

void DrawUnderline(QPainter& painter, const TStroke& stroke, TPXUnderlineType type) {
    const double thickness = stroke.Thickness(), below = std::max(stroke.Em / 14, 1.0);
    if (type == utWave)
        return DrawWave(painter, stroke, stroke.Baseline + below);
    // Types without a case of their own, such as utWord and utSolid, get one plain line.
    painter.fillRect(stroke.Bar(below, type == utThick ? 2 * thickness : thickness), stroke.Color);
    // The gap is as wide as a line. For letters of 28 pixels, the lines lie 2 to 4 and 6 to 8
    // pixels below the baseline.
    if (type == utDouble)
        painter.fillRect(stroke.Bar(below + 2 * thickness, thickness), stroke.Color);
}

void DrawLeader(QPainter& painter, const TStroke& stroke, TPXTabLeader leader) {
    // This relies on the order of the enumeration: the leaders that are drawn as underlines come
    // last.
    if (leader >= tlUnderlined)
        return DrawUnderline(painter, stroke,
                             leader == tlThick    ? utThick
                             : leader == tlDouble ? utDouble
                                                  : utSolid);
    // Dots lie on a grid, so that they are below each other in successive lines.
    const double thickness = stroke.Thickness(), step = (leader == tlDotted ? 4 : 6) * thickness;
    const double length = leader == tlDotted ? thickness : 4 * thickness;
    // Dots stand on the baseline, dashes a quarter of the letter size above it.
    const double y = std::round(stroke.Baseline - (leader == tlDotted ? thickness : stroke.Em / 4));
    // Starts at the first multiple of `step` that isn't left of the stroke: with a step of 4 and
    // Left = 10, at 12. A mark that would reach the right end is left out.
    for (double x = std::ceil(stroke.Left / step) * step; x + length < stroke.Right; x += step)
        painter.fillRect(QRectF(x, y, length, thickness), stroke.Color);
}

// Lives for the drawing of one paragraph. Block, layout and color are references and must outlive
// it. `origin` is the top left corner of the paragraph in the painter's coordinates.
class TBlockDecorator {
public:
    TBlockDecorator(QPainter& painter, const QTextBlock& block, QPointF origin, const QColor& text)
        : fPainter(painter), fBlock(block), fLayout(*block.layout()), fOrigin(origin), fText(text) {}

    void DrawMarker(const TPXParaStyle& style, int number) const {
        // The paragraph must have at least one line; DrawDecorations skips those that have none.
        const QTextLine line = fLayout.lineAt(0);
        const QFont font = ListMarkerFont(fBlock);
        const QString marker = ListMarker(style, number);
        const double indent = fBlock.blockFormat().textIndent();
        const QRectF text = line.naturalTextRect();
        // drawText takes the left end of the text. So when reading from the right, where the
        // marker's right end is known, its width is subtracted.
        const double x = fBlock.textDirection() == Qt::RightToLeft
                             ? text.right() + indent - QFontMetricsF(font).horizontalAdvance(marker)
                             : text.left() - indent - TwipsToIndent(style.LeftIndent);
        // Characters without a direction, such as a period after a number, are placed by this.
        fPainter.setLayoutDirection(fBlock.textDirection());
        fPainter.setFont(font);
        fPainter.setPen(ColorOf(ListMarkerFormat(fBlock)));
        fPainter.drawText(fOrigin + QPointF(x, line.y() + line.ascent()), marker);
    }

    void DrawUnderlines() const {
        for (auto part = fBlock.begin(); !part.atEnd(); ++part) {
            const QTextFragment fragment = part.fragment();
            const QTextCharFormat format = fragment.charFormat();
            const auto type = TPXUnderlineType(format.intProperty(pxtpUnderlineType));
            if (type != utWord && type != utDouble && type != utWave && type != utThick)
                continue;
            // The layout counts from the start of the paragraph, fragments from the start of the
            // document.
            const int start = fragment.position() - fBlock.position();
            const QString text = fragment.text();
            for (int from = 0, to = 0; from < text.size(); from = to + 1) {
                // For utWord, `to` stops at each space: "ab cd" gives 0 to 2 and 3 to 5. Two
                // spaces in a row give an empty range, for which there are no strokes. For the
                // other types, the whole fragment is one range.
                for (to = from; to < text.size() && !(type == utWord && text[to].isSpace());)
                    ++to;
                for (const TStroke& stroke : Strokes(start + from, start + to, format))
                    DrawUnderline(fPainter, stroke, type);
            }
        }
    }

    void DrawTabs(const std::vector<TPXTabStop>& stops) const {
        const auto placeOf = [&](const TPXTabStop& stop) {
            return fOrigin.x() + double(stop.Position) / TwipsPerPixel;
        };
        const QRectF box = fLayout.boundingRect().translated(fOrigin);
        // A vertical stop is a line through the full height of the paragraph, whether or not the
        // text contains a tab.
        for (const TPXTabStop& stop : stops)
            if (stop.Alignment == tbVertical)
                fPainter.fillRect(QRectF(placeOf(stop), box.top(), 1, box.height()), fText);
        for (auto part = fBlock.begin(); !part.atEnd(); ++part) {
            const QString text = part.fragment().text();
            const int start = part.fragment().position() - fBlock.position();
            for (qsizetype at = text.indexOf(u'\t'); at >= 0; at = text.indexOf(u'\t', at + 1))
                for (const TStroke& stroke :
                     Strokes(start + at, start + at + 1, part.fragment().charFormat())) {
                    // The stop that the tab leads to is the nearest one to the right of where it
                    // begins. With stops at 100 and 200 pixels, a tab from 120 reaches 200. The
                    // stops needn't be sorted. Behind the last one there is no leader.
                    const TPXTabStop* reached = nullptr;
                    for (const TPXTabStop& stop : stops)
                        if (stop.Alignment != tbVertical && placeOf(stop) > stroke.Left &&
                            (!reached || stop.Position < reached->Position))
                            reached = &stop;
                    if (reached && reached->Leader != tlNone)
                        DrawLeader(fPainter, stroke, reached->Leader);
                }
        }
    }

private:
    QColor ColorOf(const QTextCharFormat& format) const {
        // Text without a color of its own takes the one given by the caller.
        return format.hasProperty(QTextFormat::ForegroundBrush) ? format.foreground().color() : fText;
    }

    // Returns a stroke for each line that contains some of the characters.
    std::vector<TStroke> Strokes(int from, int to, const QTextCharFormat& format) const {
        std::vector<TStroke> strokes;
        const QColor color = format.underlineColor().isValid() ? format.underlineColor() : ColorOf(format);
        while (from < to) {
            const QTextLine line = fLayout.lineForTextPosition(from);
            // Without a valid line, `end` equals `from` and the loop ends, so each further round
            // makes progress.
            const int end = line.isValid() ? std::min(to, line.textStart() + line.textLength()) : from;
            if (end <= from)
                break;
            // In text that is read from the right, the end has the smaller x.
            const double a = line.cursorToX(from), b = line.cursorToX(end);
            strokes.push_back({fOrigin.x() + std::min(a, b), fOrigin.x() + std::max(a, b),
                               fOrigin.y() + line.y() + line.ascent(),
                               format.fontPointSize() * TwipsPerPoint / TwipsPerPixel, color});
            from = end;
        }
        return strokes;
    }

    QPainter& fPainter;
    const QTextBlock& fBlock;
    const QTextLayout& fLayout;
    QPointF fOrigin;
    const QColor& fText;
};

// Returns `block`, or the first or last paragraph of the outermost table around it. Only the table as a whole
// has an order from top to bottom, as its cells lie side by side.
QTextBlock OutsideTables(QTextBlock block, bool last) {
    // The outermost frame of the document has no parent, so the loop ends before it and the last
    // block assigned is that of the outermost table.
    QTextFrame* frame = QTextCursor(block).currentFrame();
    for (; frame && frame->parentFrame(); frame = frame->parentFrame())
        block = block.document()->findBlock(last ? frame->lastPosition() : frame->firstPosition());
    return block;
}

}

std::vector<QTextBlock> BlocksAround(const QTextDocument& document, const QRectF& area) {
    const auto blockAt = [&](double y) {
        // A fuzzy hit finds the nearest text even beside the lines. Without any, the result is -1,
        // which becomes the start of the document.
        const int position = document.documentLayout()->hitTest({area.left(), y}, Qt::FuzzyHit);
        return document.findBlock(std::max(position, 0));
    };
    QTextBlock block = OutsideTables(blockAt(area.top()), false);
    if (block.previous().isValid())
        block = block.previous();
    // The start of the paragraph after the last one, which is included as well. If there is none,
    // the invalid block has position 0, which no following paragraph can have, and the loop runs
    // to the end of the document.
    const int end = OutsideTables(blockAt(area.bottom()), true).next().position();
    std::vector<QTextBlock> blocks;
    for (; block.isValid() && (end == 0 || block.position() <= end); block = block.next())
        blocks.push_back(block);
    return blocks;
}

void DrawDecorations(QPainter& painter, const QTextDocument& document, const QRectF& area,
                     const QColor& text) {
    const QAbstractTextDocumentLayout& layout = *document.documentLayout();
    const std::vector<QTextBlock> blocks = BlocksAround(document, area);
    if (blocks.empty())
        return;
    // The counter starts from the first block, as its list may have begun above the area.
    TPXListCounter counter(blocks.front());
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    for (const QTextBlock& block : blocks) {
        // Paragraphs outside lists get a default style, which spares reading their own and draws
        // no marker.
        const TPXParaStyle style = IsListItem(block) ? ParaStyleOf(block) : TPXParaStyle{};
        // Must come before the check below: items that aren't drawn still count.
        const int number = counter.Next(style);
        const QRectF box = layout.blockBoundingRect(block);
        // Underlines can hang below the box of the paragraph, hence the 4 pixels more.
        if (block.layout()->lineCount() == 0 || box.top() > area.bottom() || box.bottom() + 4 < area.top())
            continue;
        const TBlockDecorator decorator(painter, block, box.topLeft(), text);
        if (style.Numbering != nbNone)
            decorator.DrawMarker(style, number);
        decorator.DrawUnderlines();
        if (block.blockFormat().hasProperty(pxtpTabs))
            decorator.DrawTabs(TabStopsOf(block.blockFormat()));
    }
    painter.restore();
}

}
