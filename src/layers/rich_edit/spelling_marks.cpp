/*
 * Finds a dictionary for the user's language and underlines the words of a document that it
 * doesn't know. Create looks for the two files, opens them with the spelling engine and marks the
 * text that is already there. From then on, Qt calls highlightBlock for changed paragraphs. It
 * marks the unknown words first and then puts back the fonts that FontsOfJoinedWords returns for
 * the paragraph.
 */
#include "layers/rich_edit/spelling_marks.h"

#include <QDir>
#include <QLocale>
#include <QRegularExpression>
#include <QStandardPaths>

#include "platform/graphics/joined_words.h"

namespace pixolan {

namespace {

constexpr int MostSuggestions = 6;

// Returns the path without the extension. A dictionary for the same language in another country is good
// enough.
QString DictionaryPath() {
    const QString name = QLocale().language() == QLocale::C ? QStringLiteral("en_US") : QLocale().name();
    const QStringList folders = QStandardPaths::locateAll(QStandardPaths::GenericDataLocation, "hunspell",
                                                          QStandardPaths::LocateDirectory);
    // The exact name is tried in all folders before another country is: for "de_AT", a "de_AT.dic"
    // in the last folder wins over a "de_DE.dic" in the first.
    for (const QString& mask : {name, QString(name.section(u'_', 0, 0) + "_*")})
        for (const QDir folder : folders)
            if (const QStringList files = folder.entryList({mask + ".dic"}); !files.isEmpty())
                return folder.filePath(files.first().chopped(4));
    return {};
}

}

std::unique_ptr<TPXSpellingMarks> TPXSpellingMarks::Create(QTextDocument& document) {
    const QString path = DictionaryPath();
    if (path.isEmpty() || !IsEngineAvailable<ISpellingEngine>())
        return nullptr;
    auto marks =
        std::make_unique<TPXSpellingMarks>(Engine<ISpellingEngine>().Open(path + ".aff", path + ".dic"));
    marks->setDocument(&document);
    marks->rehighlight();
    return marks;
}

TPXSpellingMarks::TPXSpellingMarks(std::unique_ptr<IDictionary> dictionary)
    : QSyntaxHighlighter(static_cast<QObject*>(nullptr)), fDictionary(std::move(dictionary)) {}

QStringList TPXSpellingMarks::Suggestions(const QString& word) {
    return word.isEmpty() || fDictionary->Knows(word)
               ? QStringList()
               : fDictionary->Suggestions(word).mid(0, MostSuggestions);
}

void TPXSpellingMarks::highlightBlock(const QString& text) {
    // Apostrophes join letters to one word, so "don't" is one match. Digits aren't word
    // boundaries, so "x86" has no match and isn't checked.
    static const QRegularExpression words(QStringLiteral(R"(\b[\p{L}\p{M}]+(?:['’][\p{L}\p{M}]+)*\b)"),
                                          QRegularExpression::UseUnicodePropertiesOption);
    QTextCharFormat mark;
    mark.setUnderlineStyle(QTextCharFormat::WaveUnderline);
    mark.setUnderlineColor(Qt::red);
    for (const QRegularExpressionMatch& word : words.globalMatch(text))
        if (!fDictionary->Knows(word.captured().replace(u'’', u'\'')))
            setFormat(int(word.capturedStart()), int(word.capturedLength()), mark);
    // The marks replace all formats that aren't part of the document.
    for (const QTextLayout::FormatRange& word : FontsOfJoinedWords(currentBlock()))
        for (int i = word.start; i < word.start + word.length; ++i) {
            // Merging keeps the wavy line where a joined word is also unknown; setting the font
            // alone would remove it.
            QTextCharFormat joined = format(i);
            joined.merge(word.format);
            setFormat(i, 1, joined);
        }
}

}
