// Arabic letters and the like join only within one font. Where a font lacks a letter, Qt takes just that
// letter from another one, and the word falls apart. So do emoji that consist of several letters, and letters
// with marks.
#pragma once

#include <QFont>
#include <QTextLayout>

class QTextBlock;
class QTextDocument;

namespace pixolan {

// Returns the fonts that the letters are taken from, in the order of their first letters.
QStringList FontsOfLetters(const QString& text, const QFont& font);

// Returns the words that need another font, with one that has all their letters. Bold letters of variable
// fonts need another weight.
QList<QTextLayout::FormatRange> FontsOfJoinedWords(const QString& text, const QFont& font);
QList<QTextLayout::FormatRange> FontsOfJoinedWords(const QTextBlock& paragraph);
// Lays out the paragraphs from `position` on with these fonts, which don't become part of the document. Call
// it when QTextDocument::contentsChange is emitted.
void JoinWords(QTextDocument& document, int position, int length);

}
