// What the platform asks its user. Whoever has these texts in his language puts them in.
#pragma once

#include <QString>

namespace pixolan {

enum TQuestion : uint8_t {
    quReplaceFile,
    quMoveToWastebasket,
    quDeleteForGood,
    quManyFiles, // what the two before this one name in place of a single file; so do the next ones
    quManyFolders,
    quManyFilesAndFolders,
    quCount
};

// In English; %s and %d stand for what is asked about.
constexpr const char16_t* EnglishQuestions[quCount] = {
    u"\"%s\" exists already. Replace it?", u"Move %s to the wastebasket?",
    u"Delete %s? This can't be undone.",   u"%d files",
    u"%d folders with all that they hold", u"%d files and folders with all that they hold"};

using TQuestionTexts = QString (*)(TQuestion question);
// nullptr: English again.
void SetQuestionTexts(TQuestionTexts texts);
QString QuestionText(TQuestion question);

}
