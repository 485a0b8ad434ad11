/*
 * Gives out the English texts unless the program has installed functions that translate them.
 */
#include "platform/text/questions.h"

#include <atomic>

namespace pixolan {

static std::atomic<TQuestionTexts> gTexts = nullptr;
static std::atomic<TErrorTranslation> gErrors = nullptr;

void SetQuestionTexts(TQuestionTexts texts, TErrorTranslation errors) {
    gTexts = texts;
    gErrors = errors;
}

QString QuestionText(TQuestion question) {
    // Reads the pointer once, so that it can't become null between the test and the call.
    const TQuestionTexts texts = gTexts;
    return texts ? texts(question) : QString::fromUtf16(EnglishQuestions[question]);
}

QString ErrorText(const QString& english) {
    const TErrorTranslation translation = gErrors;
    return translation ? translation(english) : english;
}

}
