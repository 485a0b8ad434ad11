// Inserts plain values into a document.
#include <algorithm>
#include <set>

#include <QTextBlock>
#include <QTextTable>

#include "layers/rich_text/list_markers.h"
#include "layers/rich_text/text_content.h"
#include "platform/budget.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

// Limits for one text. Whenever two cells are joined, Qt needs time for each cell of the table.
constexpr int64_t MostCells = 50'000;
// Each join costs the cells of the table times the cells joined. In a table of 1000 cells, joining
// two costs 2000, so 1000 such joins are possible.
constexpr int64_t MostJoiningWork = 2'000'000;
// The time for the layout of a paragraph grows with the square of these numbers. A paragraph that has more is
// divided.
constexpr qsizetype MostLetters = 100'000, MostTabs = 400;
constexpr int MostRuns = 4000;
// To end a line within a word, Qt looks through all the rest of the word. The first few long words of a text
// take little time and stay whole. Later ones are divided into several paragraphs.
constexpr int64_t ShortWord = 10'000; // letters
// Each letter beyond ShortWord costs the length the word has reached. A word of 30,000 letters
// costs about 400 million, so a second one of that length is divided.
constexpr int64_t MostWordWork = 500'000'000;
constexpr int RunAsLetters = 50;
// The system takes some milliseconds to find each font in each size.
constexpr size_t MostFonts = 1000;
// Qt's editor never finishes the layout of a text that is 8 million pixels high. Pictures that would make a
// text that high are shown small.
constexpr int64_t MostPictureHeight = 6'000'000;
constexpr int SmallPicture = 32 * TwipsPerPixel;
constexpr int NarrowestColumn = 2 * TwipsPerPixel;

// Rows have their own cell edges. This returns the columns of a grid that contains all of them.
std::vector<int> ColumnEdges(const std::vector<TPXTableRow>& rows) {
    // The set sorts the edges and removes duplicates. `rows` must not be empty.
    std::set<int> all;
    const TPXRowStyle* longest = &rows.front().Style;
    for (const TPXTableRow& row : rows) {
        for (const TPXCellStyle& cell : row.Style.Cells)
            all.insert(cell.Right);
        if (row.Style.Cells.size() > longest->Cells.size())
            longest = &row.Style;
    }
    std::vector<int> edges;
    // Edges less than two pixels after the last one kept would make a column too narrow to show,
    // so they are dropped: of 100, 101 and 150 pixels, 100 and 150 remain.
    for (const int edge : all)
        if (edges.empty() || edge - edges.back() >= NarrowestColumn)
            edges.push_back(edge);
    // Each cell needs a column of its own. If the grid has too many columns, or dropping edges
    // left fewer than the longest row has cells, the edges of that row alone are used.
    if (edges.size() > MostColumns || edges.size() < longest->Cells.size()) {
        edges.clear();
        for (const TPXCellStyle& cell : longest->Cells)
            edges.push_back(cell.Right);
    }
    return edges;
}

// Lines can end after any Chinese, Japanese or Korean letter.
bool MayEndLine(QChar letter) {
    constexpr char16_t First = 0x2E80, Last = 0xFAFF;
    // The category leaves out the punctuation and symbols in this range, which count as part of
    // the word.
    return letter.isSpace() ||
           (letter >= First && letter <= Last && letter.category() == QChar::Letter_Other);
}

// Returns an upper limit for the height in pixels, however narrow the lines are.
double MostHeight(const TPXTextBlocks& blocks) {
    double twips = 0;
    for (const TPXTextBlock& block : blocks) {
        const auto line = [&](const TPXCharStyle& style) {
            return std::max(1.5 * style.Size, double(block.Style.LineSpacing));
        };
        // The line for the mark gives an empty paragraph its height.
        twips += block.Style.SpaceBefore + block.Style.SpaceAfter + line(block.MarkStyle);
        // The worst case is one letter on each line, so a run of 100 letters counts as 100 lines.
        for (const TPXTextRun& run : block.Runs)
            twips += run.Object ? LongestTwips : line(run.Style) * double(run.Text.size());
        for (const TPXTableRow& row : block.Rows)
            for (const TPXTextBlocks& cell : row.Cells)
                twips += MostHeight(cell) * TwipsPerPixel;
    }
    return twips / TwipsPerPixel;
}

// One object serves a whole insertion, including nested tables: Insert, InsertTable and FillCell
// call each other in turn. So the budgets and the known formats are shared by all cells. The
// cursor belongs to the caller and moves along with the content.
class TInserter {
public:
    explicit TInserter(QTextCursor& cursor) : fCursor(cursor) {}

    // `isWhole` means that the blocks fill the place alone, as in a cell, so that the last one
    // also brings its own paragraph style. `endsParagraph` means that the text behind the cursor
    // begins a new paragraph afterwards.
    void Insert(const TPXTextBlocks& blocks, bool endsParagraph, bool isWhole) {
        bool needsBreak = false;
        for (const TPXTextBlock& block : blocks) {
            if (!block.Rows.empty()) {
                InsertTable(block.Rows);
                // InsertTable leaves the cursor in a paragraph after the table, which the next
                // block can use without a break.
                needsBreak = false;
                continue;
            }
            // False just for the last block of content that ends within a paragraph.
            const bool hasMark = isWhole || endsParagraph || &block != &blocks.back();
            if (needsBreak && hasMark) {
                fCursor.insertBlock(BlockFormat(block.Style), CharFormat(block.MarkStyle));
            } else {
                // With "A" and "B" inserted between x and y without a final break, "A" joins x,
                // and "B" joins y in a new paragraph. That one holds the rest of the old paragraph
                // and therefore keeps its format.
                if (needsBreak)
                    fCursor.insertBlock(fTailFormat, CharFormat(block.MarkStyle));
                else if (&block == &blocks.front())
                    fTailFormat = fCursor.blockFormat();
                // Text in front of the cursor keeps its paragraph style, and so does text behind
                // it if the block has no mark.
                if (fCursor.atBlockStart() && (hasMark || fCursor.atBlockEnd()))
                    TakeOverParagraph(block);
            }
            InsertRuns(block.Runs);
            needsBreak = true;
        }
        if (needsBreak && endsParagraph && !isWhole)
            fCursor.insertBlock(fTailFormat);
    }

private:
    // A rectangle of grid cells that are to become one.
    struct TJoin {
        int Row, Column, Rows, Columns;
    };

    // The reference is valid until the next call, which can clear the list or move its elements.
    const QTextCharFormat& CharFormat(const TPXCharStyle& style) {
        const auto known =
            std::find_if(fFormats.begin(), fFormats.end(), [&](auto& f) { return f.first == style; });
        if (known != fFormats.end())
            return known->second;
        const std::pair font{style.Name, style.Size};
        // Once the limit is reached, text in a new font gets the complete format added last, not
        // just its font.
        if (fFonts.size() >= MostFonts && !fFonts.contains(font) && !fFormats.empty())
            return fFormats.back().second;
        fFonts.insert(font);
        // The list is searched from the start for each run, so it is kept short.
        if (fFormats.size() == 32)
            fFormats.clear();
        return fFormats.emplace_back(style, ToFormat(style)).second;
    }

    const QTextBlockFormat& BlockFormat(const TPXParaStyle& style) {
        // An empty optional differs from any style, so the first call builds the format.
        if (fLastParagraph != style)
            fLastBlockFormat = ToFormat(fLastParagraph.emplace(style));
        return fLastBlockFormat;
    }

    void TakeOverParagraph(const TPXTextBlock& block) {
        fCursor.setBlockFormat(BlockFormat(block.Style));
        // The mark of a paragraph can also be a mark of the table. Then its format is changed and
        // not replaced, or the table's own properties in it would be lost.
        const QTextCharFormat mark = fCursor.blockCharFormat();
        fCursor.setBlockCharFormat(IsTableMark(mark) ? Restyled(mark, block.MarkStyle)
                                                     : CharFormat(block.MarkStyle));
    }

    void InsertRuns(const std::vector<TPXTextRun>& runs) {
        TParagraph paragraph;
        for (const TPXTextRun& run : runs) {
            if (++paragraph.Runs > MostRuns)
                Divide(paragraph);
            // An object ends the word. A new run doesn't, as a word can go on in another format,
            // but it counts as 50 letters.
            paragraph.Word = run.Object ? 0 : paragraph.Word + RunAsLetters;
            if (!run.Object) {
                InsertText(WithComposedLetters(run.Text), CharFormat(run.Style), paragraph);
                continue;
            }
            QImage image =
                run.Object->Shown.isNull() ? DecodePicture(*run.Object, fPictures) : run.Object->Shown;
            TPXTextObject object = *run.Object;
            // An object without a size counts with the height of its image, and one without an
            // image as one pixel.
            const int height =
                object.Size.Height > 0 ? object.Size.Height / TwipsPerPixel : std::max(image.height(), 1);
            // When the budget is used up, the picture is still inserted, but small.
            if (!fPictureHeight.Take(std::min(height, LongestTwips / TwipsPerPixel)))
                object.Size = {SmallPicture, SmallPicture};
            InsertObjectAt(fCursor, object, std::move(image), run.Style);
        }
    }

    // Counts what the current paragraph already contains.
    struct TParagraph {
        qsizetype Letters = 0;
        qsizetype Tabs = 0;
        int64_t Word = 0; // letters of the last word, and RunAsLetters for each run and change of script
        int Runs = 0;
    };

    void Divide(TParagraph& paragraph) {
        // Without arguments, the new paragraph gets the formats of the current one, so the parts
        // look alike.
        fCursor.insertBlock();
        paragraph = {};
    }

    void InsertText(const QString& text, const QTextCharFormat& format, TParagraph& paragraph) {
        qsizetype from = 0;
        for (qsizetype at = 0; at < text.size(); ++at) {
            // insertText begins a new paragraph at each line feed, so the counts start again.
            if (text[at] == u'\n')
                paragraph = {};
            ++paragraph.Letters;
            paragraph.Tabs += text[at] == u'\t';
            const bool isOtherScript = at > from && text[at].script() != text[at - 1].script();
            paragraph.Word = MayEndLine(text[at]) ? 0 : paragraph.Word + (isOtherScript ? RunAsLetters : 1);
            // Words up to ShortWord don't reach the budget, so ordinary text costs nothing.
            const bool isWordTooLong = paragraph.Word > ShortWord && !fWordWork.Take(paragraph.Word);
            // The letter that exceeds a limit begins the next paragraph: the 100,001st is no
            // longer in the first. Between the halves of a surrogate pair there is no cut; the
            // limit is still exceeded at the following letter, which is then the place.
            if ((paragraph.Letters > MostLetters || paragraph.Tabs > MostTabs || isWordTooLong) &&
                !text[at].isLowSurrogate()) {
                fCursor.insertText(text.mid(from, at - from), format);
                Divide(paragraph);
                from = at;
            }
        }
        fCursor.insertText(text.mid(from), format);
    }

    void InsertTable(const std::vector<TPXTableRow>& rows) {
        const std::vector<int> edges = ColumnEdges(rows);
        const int columns = int(edges.size());
        const int64_t cells = int64_t(rows.size()) * columns;
        // The cells of all tables in the content share one limit, nested ones included.
        if (cells > fCellsLeft)
            return InsertWithoutGrid(rows);
        fCellsLeft -= cells;
        QTextTable& table =
            *fCursor.insertTable(int(rows.size()), columns, TableFormat(rows.front().Style, edges));
        std::vector<TJoin> joins;
        std::vector<int> joinAbove(columns, -1); // for each column, the join that a cell below can continue
        for (int y = 0; y < int(rows.size()); ++y) {
            const TPXTableRow& row = rows[y];
            const int count = int(row.Cells.size());
            for (int i = 0, x = 0; i < count; ++i) {
                const TPXCellStyle& style = row.Style.Cells[i];
                const auto edge = std::upper_bound(edges.begin(), edges.end(), style.Right);
                // The cell ends at the last grid edge that isn't beyond its own: with edges 100,
                // 200 and 300 and Right = 200, `end` is 2. It gets at least one column and leaves
                // one for each cell still to come, so the first of three cells in four columns
                // ends at 2 at the latest.
                const int end = std::clamp(int(edge - edges.begin()), x + 1, columns - (count - 1 - i));
                FillCell(table.cellAt(y, x), row, i);
                TJoin* above = joinAbove[x] < 0 ? nullptr : &joins[joinAbove[x]];
                if (style.JoinsLeft && x > 0 && joins.back().Row == y &&
                    joins.back().Column + joins.back().Columns == x) {
                    joins.back().Columns += end - x;
                } else if (style.JoinsAbove && above && above->Row + above->Rows == y &&
                           above->Columns == end - x) {
                    ++above->Rows;
                } else {
                    // Single cells are recorded too, because a cell below may continue them.
                    // Indexes are stored because the vector moves its elements when it grows.
                    joinAbove[x] = int(joins.size());
                    joins.push_back({y, x, 1, end - x});
                }
                x = end;
            }
        }
        // Joining comes after all cells are filled, as FillCell is given places in the undivided
        // grid. Once the remaining work is negative it stays so, and all further cells remain
        // unjoined.
        for (const TJoin& join : joins)
            if (join.Rows * join.Columns > 1 && (fJoiningWorkLeft -= cells * join.Rows * join.Columns) >= 0)
                table.mergeCells(join.Row, join.Column, join.Rows, join.Columns);
        // The first position behind the table, where Insert continues.
        fCursor.setPosition(table.lastPosition() + 1);
    }

    void FillCell(const QTextTableCell& cell, const TPXTableRow& row, int index) {
        SetCellStyle(cell, row.Style.Cells[index], row.Style.CellMargin);
        fCursor.setPosition(cell.firstPosition());
        Insert(row.Cells[index], false, true);
        // This must follow Insert, which replaces the format of the cell's first paragraph.
        // RowStyleOf reads the height from there.
        if (index == 0 && row.Style.Height > 0) {
            QTextCursor first = cell.firstCursorPosition();
            TPXParaStyle style = ParaStyleOf(first.block());
            style.RowHeight = row.Style.Height;
            first.setBlockFormat(ToFormat(style));
        }
    }

    // Each cell begins a paragraph of its own. The last break leaves the cursor in a new
    // paragraph, as InsertTable does, because Insert adds none after a table.
    void InsertWithoutGrid(const std::vector<TPXTableRow>& rows) {
        for (const TPXTableRow& row : rows)
            for (const TPXTextBlocks& cell : row.Cells) {
                if (!fCursor.atBlockStart())
                    fCursor.insertBlock();
                Insert(cell, false, true);
            }
        fCursor.insertBlock();
    }

    QTextCursor& fCursor;
    QTextBlockFormat fTailFormat; // of the paragraph that the cursor stood in
    std::vector<std::pair<TPXCharStyle, QTextCharFormat>> fFormats;
    std::set<std::pair<QString, int>> fFonts; // by name and size
    std::optional<TPXParaStyle> fLastParagraph;
    QTextBlockFormat fLastBlockFormat;
    TPictureBudget fPictures;
    TBudget fPictureHeight{MostPictureHeight};
    TBudget fWordWork{MostWordWork};
    int64_t fCellsLeft = MostCells;
    int64_t fJoiningWorkLeft = MostJoiningWork;
};

}

void SetCellStyle(QTextTableCell cell, const TPXCellStyle& style, int margin) {
    QTextTableCellFormat format = cell.format().toTableCellFormat();
    // Indexed by VertAlign, so the order must be that of the enumeration: top, center, bottom.
    constexpr QTextCharFormat::VerticalAlignment alignments[] = {
        QTextCharFormat::AlignTop, QTextCharFormat::AlignMiddle, QTextCharFormat::AlignBottom};
    format.setVerticalAlignment(alignments[style.VertAlign]);
    format.clearBackground();
    if (style.Background != clNone)
        format.setBackground(ToQColor(style.Background));
    format.setLeftPadding(TwipsToLayout(margin));
    format.setRightPadding(TwipsToLayout(margin));
    for (int side = 0; side < 4; ++side) {
        const TPXCellStyle::TBorder& border = style.Borders[side];
        const int place = CellSideOrder[side];
        // Thin borders are widened to one pixel to stay visible. The width is stored even if it is
        // 0; without it, CellStyleOf would take the border of the table.
        format.setProperty(QTextFormat::TableCellTopBorder + place,
                           TwipsToLayout(border.Width > 0 ? std::max(border.Width, TwipsPerPixel) : 0));
        format.setProperty(
            QTextFormat::TableCellTopBorderStyle + place,
            int(border.Width > 0 ? QTextFrameFormat::BorderStyle_Solid : QTextFrameFormat::BorderStyle_None));
        format.setProperty(QTextFormat::TableCellTopBorderBrush + place, QBrush(ToQColor(border.Color)));
    }
    cell.setFormat(format);
}

QTextTableFormat TableFormat(const TPXRowStyle& firstRow, const std::vector<int>& columnEdges) {
    QTextTableFormat format;
    format.setBorder(0);
    format.setBorderCollapse(true);
    format.setCellSpacing(0);
    format.setCellPadding(0);
    // Qt gets no negative margin, but the widths below are still measured from the true Left: with
    // Left = -100 and a first edge at 900, the column is 1000 wide.
    format.setLeftMargin(TwipsToLayout(std::max(firstRow.Left, 0)));
    format.setAlignment(firstRow.Alignment == paCenter         ? Qt::AlignHCenter
                        : firstRow.Alignment == paRightJustify ? Qt::AlignRight
                                                               : Qt::AlignLeft);
    QList<QTextLength> widths;
    int left = firstRow.Left;
    for (const int edge : columnEdges)
        widths << QTextLength(QTextLength::FixedLength,
                              TwipsToLayout(std::max(edge - std::exchange(left, edge), NarrowestColumn)));
    format.setColumnWidthConstraints(widths);
    return format;
}

void InsertContent(QTextCursor& cursor, const TPXTextContent& content) {
    QTextDocument& document = *cursor.document();
    // The limits of all insertions add up, since earlier content may still be in the document.
    document.setProperty(MostHeightProperty,
                         document.property(MostHeightProperty).toDouble() + MostHeight(content.Blocks));
    SetLineWidth(document, document.textWidth());
    cursor.beginEditBlock();
    cursor.removeSelectedText();
    // Taken after the removal, which can move the cursor. From here to the final position lies
    // what was inserted.
    const int start = cursor.position();
    TInserter(cursor).Insert(content.Blocks, content.EndsParagraph, false);
    FitListMarkers(document, start, cursor.position());
    cursor.endEditBlock();
}

}
