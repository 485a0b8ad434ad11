#include "platform/text/questions.h"

#include <atomic>

namespace pixolan {

static std::atomic<TQuestionTexts> gTexts = nullptr;

void SetQuestionTexts(TQuestionTexts texts) {
    gTexts = texts;
}

QString QuestionText(TQuestion question) {
    const TQuestionTexts texts = gTexts;
    return texts ? texts(question) : QString::fromUtf16(EnglishQuestions[question]);
}

}
