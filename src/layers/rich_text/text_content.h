// Formatted text as plain values: what the RTF reader makes and the writer takes. It goes into a document
// only when it is complete.
#pragma once

#include <memory>
#include <vector>

#include "layers/rich_text/text_objects.h"

class QTextTable;
class QTextTableCell;

namespace pixolan {

inline constexpr int MostColumns = 64;
inline constexpr int DeepestTable = 8;
// Of the sides top, left, bottom, right among the properties of a cell's format.
inline constexpr int CellSideOrder[] = {0, 2, 1, 3};

struct TPXTextRun {
    TPXCharStyle Style;
    QString Text;                                // a line within the paragraph ends in QChar::LineSeparator
    std::shared_ptr<const TPXTextObject> Object; // in place of a text
};

struct TPXCellStyle {
    enum TVertAlign : uint8_t { Top, Center, Bottom };
    struct TBorder {
        int Width = 0;
        TColor Color = clBlack;
    };

    int Right = 0; // the edge, from that of the page
    TVertAlign VertAlign = Top;
    TColor Background = clNone;
    TBorder Borders[4]; // top, left, bottom, right
    bool JoinsLeft = false;
    bool JoinsAbove = false;
    bool IsJoinedFromBelow = false;
};

struct TPXRowStyle {
    TPXParaAlignment Alignment = paLeftJustify;
    int Left = 0;
    int Height = 0;
    int CellMargin = 0;
    std::vector<TPXCellStyle> Cells;
};

struct TPXTextBlock;
using TPXTextBlocks = std::vector<TPXTextBlock>;

struct TPXTableRow {
    TPXRowStyle Style;
    std::vector<TPXTextBlocks> Cells;
};

// A paragraph, or with rows a table.
struct TPXTextBlock {
    TPXParaStyle Style;
    TPXCharStyle MarkStyle; // what is typed into it while it is empty
    std::vector<TPXTextRun> Runs;
    std::vector<TPXTableRow> Rows;
};

struct TPXTextContent {
    TPXTextBlocks Blocks;
    bool EndsParagraph = false; // a paragraph mark stands behind the last block
    bool IsComplete = true;     // its source wasn't cut off
};

// Tables that the range only begins or ends in give the paragraphs of their cells.
TPXTextContent ContentOf(const QTextDocument& document, int from, int to);
// What the cursor has selected, which may be a block of cells.
TPXTextContent ContentOf(const QTextCursor& selection);
QRect SelectedCells(const QTextCursor& selection); // columns and rows
// For files and other programs: with the markers of lists and a tab between cells, without hidden text and
// pictures.
QString ReadableTextOf(const TPXTextContent& content);
// Where Qt has a document in pages, it never ends laying out one that is higher than 8 million pixels.
// Without them, tables within tables take twice the time on each level. So a document has none only when it
// may be that high. Also for whoever has left the width to Qt. Below 0: lines of any width.
void SetLineWidth(QTextDocument& document, double width);
bool MayBeHigherThanPages(const QTextDocument& document);
inline constexpr char MostHeightProperty[] = "mostHeight"; // of a document: pixels, no less than it has
// At the cursor, which stands behind it afterwards. A first paragraph that joins other text keeps that text's
// format, and so does a last one that has no mark.
void InsertContent(QTextCursor& cursor, const TPXTextContent& content);

// The look of a table's cells and of the table as a whole, whose first row gives place and margin.
void SetCellStyle(QTextTableCell cell, const TPXCellStyle& style, int margin);
QTextTableFormat TableFormat(const TPXRowStyle& firstRow, const std::vector<int>& columnEdges);
TPXRowStyle RowStyleOf(const QTextTable& table, int row);

}
