// Stretches of a document by their positions.
#pragma once

#include <functional>
#include <vector>

#include <QTextCursor>

#include "layers/rich_text/text_styles.h"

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

std::vector<TPXTextPiece> PiecesOf(const QTextDocument& document, int from, int to);
// Of the character behind `position`; at a paragraph's end that of its last.
QTextCharFormat FormatAt(QTextDocument& document, int position);
// Also what will be typed into the paragraphs that lie in the range from their start.
void RestyleRange(QTextDocument& document, int from, int to,
                  const std::function<void(TPXCharStyle&)>& change);

}
