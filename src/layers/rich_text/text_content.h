// Formatted text as plain values: the RTF reader returns it, and the RTF writer takes it. It is put into a
// document only when it is complete.
#pragma once

#include <memory>
#include <vector>

#include "layers/rich_text/text_objects.h"

class QTextTable;
class QTextTableCell;

namespace pixolan {

inline constexpr int MostColumns = 64;
inline constexpr int DeepestTable = 8;
// The places of top, left, bottom and right among the properties of a cell's format.
inline constexpr int CellSideOrder[] = {0, 2, 1, 3};

struct TPXTextRun {
    TPXCharStyle Style;
    QString Text;                                // a line within the paragraph ends in QChar::LineSeparator
    std::shared_ptr<const TPXTextObject> Object; // instead of a text
};

struct TPXCellStyle {
    enum TVertAlign : uint8_t { Top, Center, Bottom };
    struct TBorder {
        int Width = 0;
        TColor Color = clBlack;
    };

    int Right = 0; // the right edge, from the left of the page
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

// A paragraph, or a table if it has rows.
struct TPXTextBlock {
    TPXParaStyle Style;
    TPXCharStyle MarkStyle; // for text that is typed into the empty paragraph
    std::vector<TPXTextRun> Runs;
    std::vector<TPXTableRow> Rows;
};

// Returns the letters of a paragraph.
QString TextOf(const TPXTextBlock& block);

struct TPXTextContent {
    TPXTextBlocks Blocks;
    bool EndsParagraph = false; // a paragraph mark follows the last block
    bool IsComplete = true;     // its source wasn't cut off
    bool IsShortened = false;   // its source has more than the caller wanted
};

// Returns the content between two positions. A table that isn't completely in the range becomes the
// paragraphs of its cells.
TPXTextContent ContentOf(const QTextDocument& document, int from, int to);
// Returns the content that the cursor has selected, which may be a block of cells.
TPXTextContent ContentOf(const QTextCursor& selection);
QRect SelectedCells(const QTextCursor& selection); // columns and rows
// Returns text for files and other programs: with list markers and a tab between cells, without hidden text
// and pictures.
QString ReadableTextOf(const TPXTextContent& content);
// Sets the width of the lines; below 0, they have any width. Also call it when Qt has set the width itself.
// It divides the document into pages, as without them each level of nested tables doubles the time for the
// layout. But a document that may be higher than 8 million pixels gets no pages, as Qt would never finish its
// layout.
void SetLineWidth(QTextDocument& document, double width);
bool MayBeHigherThanPages(const QTextDocument& document);
inline constexpr char MostHeightProperty[] = "mostHeight"; // a document's height in pixels, or more
// Inserts the content at the cursor, which is behind it afterwards. A first paragraph that joins other text
// keeps the format of that text, and so does a last one without a paragraph mark.
void InsertContent(QTextCursor& cursor, const TPXTextContent& content);

// These convert the look of a table and its cells. The first row gives the place and margin of the whole
// table.
void SetCellStyle(QTextTableCell cell, const TPXCellStyle& style, int margin);
QTextTableFormat TableFormat(const TPXRowStyle& firstRow, const std::vector<int>& columnEdges);
TPXRowStyle RowStyleOf(const QTextTable& table, int row);

}
