// Links and tables.
#include <QTextBlock>
#include <QTextDocument>
#include <QTextTable>

#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/text_ranges.h"
#include "layers/rich_text/rich_text.h"

namespace pixolan {

namespace {

// Inserts links and tables, and reads or changes the table around the caret. Callers give lengths
// in pixels while the document keeps twips, so Apply multiplies by TwipsPerPixel and
// GetTableProperties divides again. InsertTable and SetTableProperties check the request with
// IsValid, then let Apply format the whole table within a single Edit. A link either restyles the
// selected text or goes in as new text through Replace.
constexpr int MostRows = 255;

bool IsValid(const TPXTableProperties& table) {
    // The limit is divided here, so that a valid length still stays within LongestTwips when Apply
    // multiplies it.
    const auto isLength = [](int pixels) { return pixels >= 0 && pixels <= LongestTwips / TwipsPerPixel; };
    return table.ColCount >= 1 && table.ColCount <= MostColumns && table.RowCount >= 1 &&
           table.RowCount <= MostRows && table.ColWidth > 0 && isLength(table.ColWidth) &&
           isLength(table.RowHeight) && isLength(table.BorderSize) && isLength(table.CellMargin) &&
           isLength(table.Indent);
}

int DepthAt(const QTextCursor& cursor) {
    int depth = 0;
    // The root frame has no parent and isn't counted. Text outside any table has depth 0, and text
    // in a table within a cell has depth 2.
    for (const QTextFrame* frame = cursor.currentFrame(); frame->parentFrame(); frame = frame->parentFrame())
        ++depth;
    return depth;
}

void GiveTypingStyle(QTextCursor paragraph, const TPXCharStyle& typed) {
    // TypingStyle takes a format without pxtpSize as unstyled and falls back to the default style.
    // So such paragraphs get the style in use here, and those that have one keep it.
    if (!paragraph.blockCharFormat().hasProperty(pxtpSize))
        paragraph.setBlockCharFormat(Restyled(paragraph.blockCharFormat(), typed));
}

void Apply(QTextTable& table, const TPXTableProperties& wanted, const TPXCharStyle& typed) {
    const TPXCellStyle::TBorder border{wanted.BorderSize * TwipsPerPixel, ColorToRGB(wanted.BorderColor)};
    const TPXCellStyle look{.VertAlign = wanted.CellVertAlign == taAlignTop      ? TPXCellStyle::Top
                                         : wanted.CellVertAlign == taAlignBottom ? TPXCellStyle::Bottom
                                                                                 : TPXCellStyle::Center,
                            .Background = wanted.BackgroundColor,
                            .Borders = {border, border, border, border}};
    const TPXRowStyle row{.Alignment = TPXParaAlignment(wanted.TableAlignment),
                          .Left = wanted.Indent * TwipsPerPixel};
    std::vector<int> edges;
    // Each entry is the right edge of a column, measured with the indent. An indent of 10 pixels
    // and columns of 100 give edges at 110, 210 and 310 pixels, in twips.
    for (int x = 1; x <= table.columns(); ++x)
        edges.push_back(row.Left + x * wanted.ColWidth * TwipsPerPixel);
    table.setFormat(TableFormat(row, edges));
    for (int y = 0; y < table.rows(); ++y) {
        for (int x = 0; x < table.columns(); ++x) {
            GiveTypingStyle(table.cellAt(y, x).firstCursorPosition(), typed);
            SetCellStyle(table.cellAt(y, x), look, wanted.CellMargin * TwipsPerPixel);
        }
        // The height of a row is kept in the style of the first paragraph of its first cell.
        QTextCursor first = table.cellAt(y, 0).firstCursorPosition();
        TPXParaStyle style = ParaStyleOf(first.block());
        style.RowHeight = wanted.RowHeight * TwipsPerPixel;
        first.setBlockFormat(ToFormat(style));
    }
    // The position behind the table belongs to the paragraph that follows it. It gets the style
    // too, so that typing goes on there as before.
    GiveTypingStyle(QTextCursor(table.document()->findBlock(table.lastPosition() + 1)), typed);
}

}

void TPXRichEdit::InsertLink(QString linkURL, QString linkText) {
    // One pair of quotes is removed. A single quote would be its own start and end, hence the test
    // for two characters. An address of just "" becomes empty and is refused below.
    if (linkURL.size() >= 2 && linkURL.startsWith(u'"') && linkURL.endsWith(u'"'))
        linkURL = linkURL.mid(1, linkURL.size() - 2);
    if (linkURL.isEmpty())
        throw EPXException("URL not specified");
    const auto link = [&](TPXCharStyle& style) {
        style.Link = true;
        style.URL = linkURL;
    };
    // Without a text for the link, the selected words stay and become the link. With neither, the
    // address itself is inserted as the text.
    if (linkText.isEmpty() && SelLength() > 0)
        return fSelAttributes.Change(link);
    Replace(unUnknown, [&](QTextCursor& cursor) {
        TPXCharStyle style = TypingStyle(cursor);
        link(style);
        cursor.insertText(WithoutStructure(linkText.isEmpty() ? linkURL : linkText), ToFormat(style));
    });
}

void TPXRichEdit::SetSelectionAsLink(const QString& linkURL) {
    // Without an address the selection is only marked as a link. InsertLink would throw for it.
    linkURL.isEmpty() ? fSelAttributes.SetLink(true) : InsertLink(linkURL);
}

bool TPXRichEdit::InsertTable(const TPXTableProperties& table) {
    if (!IsValid(table) || ReadOnly() || fPlainText || DepthAt(Selection()) >= DeepestTable)
        return false;
    Edit(unUnknown, [&](QTextCursor& cursor) {
        // The style is read while the text is still selected, as TypingStyle takes it from the
        // first selected character.
        const TPXCharStyle typed = TypingStyle(cursor);
        cursor.removeSelectedText();
        Apply(*cursor.insertTable(table.RowCount, table.ColCount), table, typed);
    });
    return true;
}

bool TPXRichEdit::SetTableProperties(const TPXTableProperties& wanted) {
    QTextTable* table = Selection().currentTable();
    if (!table || !IsValid(wanted) || ReadOnly())
        return false;
    Edit(unUnknown, [&](QTextCursor& cursor) {
        // Without a selection, TypingStyle takes the format at the caret.
        cursor.clearSelection();
        const TPXCharStyle typed = TypingStyle(cursor);
        // The size changes at the right and the bottom, so the other cells keep their content.
        // Apply follows, as it has to reach the new cells too.
        table->resize(wanted.RowCount, wanted.ColCount);
        Apply(*table, wanted, typed);
    });
    return true;
}

bool TPXRichEdit::GetTableProperties(TPXTableProperties& answer) const {
    const QTextTable* table = Selection().currentTable();
    if (!table)
        return false;
    // The first row and its first cell speak for the whole table. For one whose cells differ, the
    // answer describes only these.
    const TPXRowStyle row = RowStyleOf(*table, 0);
    const TPXCellStyle& cell = row.Cells.front();
    const auto pixels = [](int twips) { return RoundCoordinate(double(twips) / TwipsPerPixel); };
    // The array is indexed by the alignment of the cell, so its order has to be that of Top,
    // Center and Bottom in TPXCellStyle.
    constexpr TVerticalAlignment alignments[] = {taAlignTop, taVerticalCenter, taAlignBottom};
    answer = {.ColCount = table->columns(),
              .RowCount = table->rows(),
              .ColWidth = pixels(cell.Right - row.Left),
              .RowHeight = pixels(row.Height),
              .BorderSize = pixels(cell.Borders[1].Width),
              .BorderColor = cell.Borders[1].Color,
              .TableAlignment = TAlignment(row.Alignment),
              .CellVertAlign = alignments[cell.VertAlign],
              .CellMargin = pixels(row.CellMargin),
              .BackgroundColor = cell.Background,
              .Indent = pixels(row.Left)};
    return true;
}

}
