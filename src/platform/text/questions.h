// The questions that the platform layer asks the user, and its texts for errors. A program may replace the
// English texts by translations.
#pragma once

#include <QString>

namespace pixolan {

enum TQuestion : uint8_t {
    quReplaceFile,
    quMoveToWastebasket,
    quDeleteForGood,
    quManyFiles, // this and the next two replace the name of a file in the two questions above
    quManyFolders,
    quManyFilesAndFolders,
    quPrintSetup, // the title of a dialog
    quCount
};

// %s and %d stand for the files that the question is about.
constexpr const char16_t* EnglishQuestions[quCount] = {u"\"%s\" already exists. Replace it?",
                                                       u"Move %s to the wastebasket?",
                                                       u"Delete %s? This can't be undone.",
                                                       u"%d files",
                                                       u"%d folders with all their contents",
                                                       u"%d files and folders with all their contents",
                                                       u"Print Setup"};

using TQuestionTexts = QString (*)(TQuestion question);
// Translates an English text of an error, such as `Cannot open "%s"`.
using TErrorTranslation = QString (*)(const QString& english);
// nullptr restores the English texts.
void SetQuestionTexts(TQuestionTexts texts, TErrorTranslation errors = nullptr);
QString QuestionText(TQuestion question);
QString ErrorText(const QString& english);

}
