/*
 * Breaks a selection into ranges of positions and these into pieces of one format each, so that a
 * style change can be applied piece by piece and keep what differs between them. The functions at
 * the end decide how long a paragraph keeps a preset right-to-left direction.
 */
#include "layers/rich_edit/text_ranges.h"

#include <QTextBlock>
#include <QTextDocument>
#include <QTextTable>

#include "layers/rich_text/text_content.h"

namespace pixolan {

std::vector<TCharRange> RangesOf(const QTextCursor& selection) {
    if (!selection.hasComplexSelection())
        return {{selection.selectionStart(), selection.selectionEnd()}};
    std::vector<TCharRange> ranges;
    // cellAt() returns a merged cell for each grid position it covers, four times for 2 by 2.
    // Comparing row and column takes it just at its top left corner, so no range appears twice.
    const QRect cells = SelectedCells(selection);
    for (int y = cells.top(); y <= cells.bottom(); ++y)
        for (int x = cells.left(); x <= cells.right(); ++x)
            if (const QTextTableCell cell = selection.currentTable()->cellAt(y, x);
                cell.row() == y && cell.column() == x)
                ranges.push_back({cell.firstPosition(), cell.lastPosition()});
    return ranges;
}

std::vector<TPXTextPiece> PiecesOf(const QTextDocument& document, int from, int to) {
    std::vector<TPXTextPiece> pieces;
    if (from >= to)
        return pieces;
    for (QTextBlock block = document.findBlock(from); block.isValid() && block.position() < to;
         block = block.next())
        for (auto part = block.begin(); !part.atEnd(); ++part) {
            const QTextFragment fragment = part.fragment();
            // Cuts the fragment to the range: for 5 to 12, a fragment at 3 with length 4 gives the
            // piece 5 to 7.
            const int start = std::max(fragment.position(), from);
            const int end = std::min(fragment.position() + fragment.length(), to);
            if (start < end)
                pieces.push_back({start, end, fragment.charFormat()});
        }
    return pieces;
}

std::vector<TPXTextPiece> PiecesOf(const QTextCursor& selection) {
    std::vector<TPXTextPiece> pieces;
    for (const TCharRange& range : RangesOf(selection))
        for (TPXTextPiece& piece : PiecesOf(*selection.document(), range.cpMin, range.cpMax))
            pieces.push_back(std::move(piece));
    return pieces;
}

QTextCharFormat FormatAt(QTextDocument& document, int position) {
    QTextCursor cursor(&document);
    cursor.setPosition(position);
    // charFormat() looks at the letter before the cursor, so the cursor steps behind the wanted
    // one. At the end of a block that step would leave the paragraph.
    if (!cursor.atBlockEnd())
        cursor.setPosition(position + 1);
    return cursor.charFormat();
}

void RestyleRange(QTextDocument& document, int from, int to,
                  const std::function<void(TPXCharStyle&)>& change) {
    const auto changed = [&](const QTextCharFormat& format) {
        TPXCharStyle style = CharStyleOf(format);
        change(style);
        return Restyled(format, style);
    };
    QTextCursor cursor(&document);
    // The pieces are collected before the first change, which may split or join fragments. Their
    // positions stay valid, because formats don't move text.
    for (const TPXTextPiece& piece : PiecesOf(document, from, to))
        if (const QTextCharFormat format = changed(piece.Format); format != piece.Format) {
            cursor.setPosition(piece.From);
            cursor.setPosition(piece.To, QTextCursor::KeepAnchor);
            cursor.setCharFormat(format);
        }
    // A paragraph's own letter format changes when the range covers all its letters. One at 10
    // with length 6, mark included, needs a range that reaches 15. An empty paragraph matches even
    // an empty range at its position.
    for (QTextBlock block = document.findBlock(from); block.isValid() && block.position() <= to;
         block = block.next())
        if (block.position() >= from && block.position() + block.length() - 1 <= to)
            if (const QTextCharFormat format = changed(block.charFormat()); format != block.charFormat())
                QTextCursor(block).setBlockCharFormat(format);
}

bool HasLetters(const QString& text) {
    const QChar alef(0x5D0);
    // The first letter with a direction decides isRightToLeft(). If an appended alef can turn the
    // result, as after "123", the text had no such letter.
    return text.isRightToLeft() || !(text + alef).isRightToLeft();
}

bool AwaitsLetter(const QTextBlock& paragraph) {
    return paragraph.blockFormat().layoutDirection() == Qt::RightToLeft && !HasLetters(paragraph.text());
}

void FollowFirstLetter(QTextDocument& document, int position) {
    QTextCursor cursor(&document);
    cursor.setPosition(position);
    // Until such a letter arrives, the preset direction stays. Afterwards it is cleared, and Qt
    // takes the direction from the text.
    if (AwaitsLetter(cursor.block()))
        return;
    QTextBlockFormat format = cursor.blockFormat();
    format.clearProperty(QTextFormat::LayoutDirection);
    cursor.setBlockFormat(format);
}

}
