// Converts the content of a document to plain values.
#include <QTextBlock>
#include <QTextDocument>
#include <QTextTable>
#include <QUrl>

#include "layers/rich_text/list_markers.h"
#include "layers/rich_text/text_content.h"

namespace pixolan {

namespace {

constexpr int UsualTableWidth = 9000; // for columns that have no width of their own

// Right, JoinsAbove and IsJoinedFromBelow stay unset here, as they depend on the cell's place in
// the grid; RowStyleOf fills them in.
TPXCellStyle CellStyleOf(const QTextTableCell& cell, const QTextTableFormat& table) {
    const QTextCharFormat format = cell.format();
    TPXCellStyle style;
    style.VertAlign = format.verticalAlignment() == QTextCharFormat::AlignMiddle   ? TPXCellStyle::Center
                      : format.verticalAlignment() == QTextCharFormat::AlignBottom ? TPXCellStyle::Bottom
                                                                                   : TPXCellStyle::Top;
    // A brush without a style still reports black as its color, so it must not be read as a
    // background.
    if (format.background().style() != Qt::NoBrush)
        style.Background = FromQRgb(format.background().color().rgb());
    for (int side = 0; side < 4; ++side) {
        // Qt numbers the four widths one after another, and the four brushes too, so one offset
        // from CellSideOrder finds both. A side without a width of its own takes the border of the
        // table.
        const int width = QTextFormat::TableCellTopBorder + CellSideOrder[side];
        style.Borders[side] = {
            LayoutToTwips(format.hasProperty(width) ? format.doubleProperty(width) : table.border()),
            FromQRgb(format.brushProperty(QTextFormat::TableCellTopBorderBrush + CellSideOrder[side])
                         .color()
                         .rgb())};
    }
    return style;
}

// Add goes through one frame, AddFrame decides what becomes of a frame inside it, and Table calls
// Add again for each cell. fFrom and fTo are positions in the document and hold at every depth.
// The document is kept by reference and must outlive the extractor.
class TExtractor {
public:
    TExtractor(const QTextDocument& document, int from, int to) : fDocument(document), fFrom(from), fTo(to) {}

    void Add(QTextFrame::iterator item, TPXTextBlocks& blocks, int depth) {
        for (bool isFirst = true; !item.atEnd(); isFirst = false) {
            QTextFrame* frame = item.currentFrame();
            const QTextBlock block = item.currentBlock();
            // The iterator moves on before the block is used, because the last condition below
            // looks at the item that follows.
            ++item;
            if (frame)
                AddFrame(*frame, blocks, depth);
            else if (block.position() > fTo)
                return;
            // Qt keeps a paragraph before each table, which it doesn't show while it is empty.
            else if (block.position() + block.length() > fFrom &&
                     !(isFirst && block.length() == 1 && !item.atEnd() && item.currentFrame()))
                blocks.push_back(Paragraph(block));
        }
    }

    // `cells` counts columns and rows.
    TPXTextBlock Table(const QTextTable& table, const QRect& cells, int depth) {
        // QRect includes its bottom and right, so a rectangle of 3 rows from 0 runs from y = 0 to
        // y = 2.
        TPXTextBlock result;
        for (int y = cells.top(); y <= cells.bottom(); ++y) {
            TPXTableRow& row = result.Rows.emplace_back(TPXTableRow{RowStyleOf(table, y), {}});
            // The row style arrives with all cells of the table row. They are taken out, and those
            // within `cells` are put back one by one.
            const std::vector<TPXCellStyle> all = std::exchange(row.Style.Cells, {});
            int leftOut = 0; // the width of the skipped columns
            // `x` goes from cell to cell and `i` counts them. RowStyleOf makes one style for each
            // cell, not for each column, so `all[i]` belongs to the cell at `x`.
            for (int x = 0, i = 0; x <= cells.right(); x += table.cellAt(y, x).columnSpan(), ++i) {
                if (x < cells.left()) {
                    // The remaining cells move left by this width. With Left = 200 and columns
                    // 1000 wide, skipping the first cell gives 1200 - 200 = 1000, and the right
                    // edge of the second goes from 2200 to 1200.
                    leftOut = all[i].Right - row.Style.Left;
                    continue;
                }
                row.Style.Cells.emplace_back(all[i]).Right -= leftOut;
                row.Cells.emplace_back();
                // A cell that spans several rows gives its content to its top row. In the rows
                // below it stays empty, and its style has JoinsAbove.
                if (const QTextTableCell cell = table.cellAt(y, x); cell.row() == y)
                    Add(cell.begin(), row.Cells.back(), depth + 1);
            }
            // This happens when a cell that begins left of the rectangle spans all of its columns.
            if (row.Cells.empty())
                result.Rows.pop_back();
        }
        return result;
    }

private:
    void AddFrame(QTextFrame& frame, TPXTextBlocks& blocks, int depth) {
        constexpr int deepestFrame = 100;
        // The limit on the depth ends the recursion; what lies deeper is left out.
        if (frame.lastPosition() < fFrom || frame.firstPosition() > fTo || depth > deepestFrame)
            return;
        const auto* table = qobject_cast<const QTextTable*>(&frame);
        // A table is kept as a table only if the range begins before it and ends after it.
        // Otherwise, or if it is nested too deeply or too wide, the paragraphs of its cells go
        // straight into `blocks`.
        if (!table || depth >= DeepestTable || table->columns() > MostColumns ||
            frame.firstPosition() <= fFrom || frame.lastPosition() >= fTo)
            return Add(frame.begin(), blocks, depth + 1);
        blocks.push_back(Table(*table, {0, 0, table->columns(), table->rows()}, depth));
    }

    // The styles of the paragraph and its mark are taken whole, even if the range covers just a
    // part of the text.
    TPXTextBlock Paragraph(const QTextBlock& block) const {
        TPXTextBlock result{.Style = Undirected(ParaStyleOf(block), block.text()),
                            .MarkStyle = CharStyleOf(block.charFormat())};
        for (auto part = block.begin(); !part.atEnd(); ++part) {
            const QTextFragment fragment = part.fragment();
            // The range is converted to offsets in the fragment. For a fragment at 10 with 8
            // letters and the range 12 to 15, they are 2 and 5. A fragment outside the range gets
            // from >= to.
            const int from = std::max(fFrom - fragment.position(), 0);
            const int to = std::min(fTo - fragment.position(), fragment.length());
            if (from >= to)
                continue;
            const QTextCharFormat format = fragment.charFormat();
            // Qt puts neighboring characters of equal format into one fragment, so the same
            // picture twice in a row is one fragment of length 2. Therefore the object is added
            // once for each character. A picture that can't be used leaves no run.
            if (!format.isImageFormat())
                result.Runs.push_back({CharStyleOf(format), fragment.text().mid(from, to - from), nullptr});
            else if (const auto object = Picture(format.toImageFormat()))
                result.Runs.insert(result.Runs.end(), to - from, {CharStyleOf(format), {}, object});
        }
        return result;
    }

    std::shared_ptr<const TPXTextObject> Picture(const QTextImageFormat& format) const {
        // Objects that ObjectOf recognizes carry their data in the format; just the image to show
        // comes from the resources of the document.
        if (std::optional<TPXTextObject> own = ObjectOf(format)) {
            own->Shown = fDocument.resource(QTextDocument::ImageResource, format.name()).value<QImage>();
            return std::make_shared<TPXTextObject>(std::move(*own));
        }
        // Pictures from HTML are used only if they are embedded in it: no file is opened, and no server is
        // asked.
        const QString name = format.name();
        const bool isPNG = name.startsWith(u"data:image/png;base64,");
        if (!isPNG && !name.startsWith(u"data:image/jpeg;base64,"))
            return nullptr;
        // The bytes are decoded from base64 here but not yet read as a picture.
        return std::make_shared<TPXTextObject>(
            TPXTextObject{.PictureKind = isPNG ? TPXPictureKind::PNG : TPXPictureKind::JPEG,
                          .Picture = QByteArray::fromBase64(name.mid(name.indexOf(u',') + 1).toLatin1()),
                          .Size = {LayoutToTwips(format.width()), LayoutToTwips(format.height())}});
    }

    const QTextDocument& fDocument;
    int fFrom;
    int fTo;
};

void AppendReadable(const TPXTextBlocks& blocks, QString& text) {
    // Each call has its own counter, so the lists in a cell are counted apart from those around
    // the table.
    TPXListCounter counter;
    for (const TPXTextBlock& block : blocks) {
        if (&block != &blocks.front())
            text += u'\n';
        // The counter is given each block, also those without numbering, so that it knows what
        // stands between two list items.
        if (const int number = counter.Next(block.Style); block.Style.Numbering != nbNone)
            text += ListMarker(block.Style, number) + u' ';
        for (const TPXTextRun& run : block.Runs)
            if (!run.Style.Hidden)
                text += run.Text;
        for (const TPXTableRow& row : block.Rows)
            for (const TPXTextBlocks& cell : row.Cells) {
                // Nothing precedes the first cell of the table. A table of two by two becomes "a",
                // tab, "b", line break, "c", tab, "d".
                if (&cell != &row.Cells.front() || &row != &block.Rows.front())
                    text += &cell == &row.Cells.front() ? u'\n' : u'\t';
                AppendReadable(cell, text);
            }
    }
}

}

// Alignment and left margin belong to the whole table in Qt, so each row repeats them. The height
// is read from the first paragraph of the row's first cell, where FillCell stores it.
TPXRowStyle RowStyleOf(const QTextTable& table, int y) {
    const QTextTableFormat format = table.format();
    const QTextTableCell first = table.cellAt(y, 0);
    TPXRowStyle row{.Alignment = format.alignment() & Qt::AlignHCenter ? paCenter
                                 : format.alignment() & Qt::AlignRight ? paRightJustify
                                                                       : paLeftJustify,
                    .Left = LayoutToTwips(format.leftMargin()),
                    .Height = first.firstCursorPosition().blockFormat().intProperty(pxtpRowHeight),
                    .CellMargin = LayoutToTwips(first.format().toTableCellFormat().leftPadding())};
    const QList<QTextLength> widths = format.columnWidthConstraints();
    int edge = row.Left;
    for (int x = 0; x < table.columns(); ++x) {
        const bool isFixed = x < widths.size() && widths[x].type() == QTextLength::FixedLength;
        // A width of at least 1 keeps the edges rising. Without fixed widths, three columns and
        // Left = 200 give the edges 3200, 6200 and 9200.
        edge += isFixed ? std::clamp(LayoutToTwips(widths[x].rawValue()), 1, LongestTwips)
                        : UsualTableWidth / table.columns();
        const QTextTableCell cell = table.cellAt(y, x);
        // In the further columns of a wide cell, `cell.column()` is less than x. They add no cell
        // but move the right edge of the last one. Column 0 adds one, so `back()` is valid.
        if (cell.column() == x) {
            row.Cells.push_back(CellStyleOf(cell, format));
            row.Cells.back().JoinsAbove = cell.row() < y;
            row.Cells.back().IsJoinedFromBelow = cell.row() == y && cell.rowSpan() > 1;
        }
        row.Cells.back().Right = edge;
    }
    return row;
}

TPXTextContent ContentOf(const QTextDocument& document, int from, int to) {
    TPXTextContent content;
    TExtractor(document, from, to).Add(document.rootFrame()->begin(), content.Blocks, 0);
    return content;
}

TPXTextContent ContentOf(const QTextCursor& selection) {
    const QTextDocument& document = *selection.document();
    // In a block of cells, the positions between start and end would also take in cells beside it.
    // So the rectangle chooses the cells, and the range is opened to the whole document.
    if (!selection.hasComplexSelection())
        return ContentOf(document, selection.selectionStart(), selection.selectionEnd());
    return {.Blocks = {TExtractor(document, 0, document.characterCount())
                           .Table(*selection.currentTable(), SelectedCells(selection), 0)}};
}

QRect SelectedCells(const QTextCursor& selection) {
    int top = 0, rows = 0, left = 0, columns = 0;
    selection.selectedTableCells(&top, &rows, &left, &columns);
    return {left, top, columns, rows};
}

// Hidden text is included, unlike in ReadableTextOf. The text in table cells is not.
QString TextOf(const TPXTextBlock& block) {
    QString text;
    for (const TPXTextRun& run : block.Runs)
        text += run.Text;
    return text;
}

QString ReadableTextOf(const TPXTextContent& content) {
    QString text;
    AppendReadable(content.Blocks, text);
    // Qt marks a line break within a paragraph with this character.
    return text.replace(QChar::LineSeparator, u'\n');
}

}
