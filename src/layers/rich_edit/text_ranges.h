// Stretches of a document by their positions.
#pragma once

#include <functional>
#include <vector>

#include <QTextCursor>

#include "layers/rich_edit/rich_edit_types.h"

namespace pixolan {

// What is changed while it lives is one step of undo, and is laid out once.
class TEditBlock {
public:
    explicit TEditBlock(const QTextCursor& cursor) : fCursor(cursor) { fCursor.beginEditBlock(); }
    ~TEditBlock() { fCursor.endEditBlock(); }
    TEditBlock(const TEditBlock&) = delete;
    TEditBlock& operator=(const TEditBlock&) = delete;

private:
    QTextCursor fCursor;
};

// Characters of one format within one paragraph.
struct TPXTextPiece {
    int From;
    int To;
    QTextCharFormat Format;
};

// The selection, or in a block of cells each of them.
std::vector<TCharRange> RangesOf(const QTextCursor& selection);
std::vector<TPXTextPiece> PiecesOf(const QTextDocument& document, int from, int to);
std::vector<TPXTextPiece> PiecesOf(const QTextCursor& selection);
// Of the character behind `position`; at a paragraph's end that of its last.
QTextCharFormat FormatAt(QTextDocument& document, int position);
// Also what will be typed into the paragraphs that lie in the range from their start.
void RestyleRange(QTextDocument& document, int from, int to,
                  const std::function<void(TPXCharStyle&)>& change);

}
