// Ranges of positions in a document.
#pragma once

#include <functional>
#include <vector>

#include <QTextCursor>

#include "layers/rich_edit/rich_edit_types.h"

namespace pixolan {

// All changes during its lifetime are one undo step and cause only one layout.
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

// Returns the selection, or the range of each cell if a block of cells is selected.
std::vector<TCharRange> RangesOf(const QTextCursor& selection);
std::vector<TPXTextPiece> PiecesOf(const QTextDocument& document, int from, int to);
std::vector<TPXTextPiece> PiecesOf(const QTextCursor& selection);
// Returns the format of the character after `position`; at the end of a paragraph, that of its last
// character.
QTextCharFormat FormatAt(QTextDocument& document, int position);
// Also changes the style for typing in paragraphs that begin in the range.
void RestyleRange(QTextDocument& document, int from, int to,
                  const std::function<void(TPXCharStyle&)>& change);

// Returns whether the text contains a letter that gives it a direction.
bool HasLetters(const QString& text);
// Returns whether the paragraph is only read from the right because the one before it is.
bool AwaitsLetter(const QTextBlock& paragraph);
// Must be called when such a paragraph has changed.
void FollowFirstLetter(QTextDocument& document, int position);

}
