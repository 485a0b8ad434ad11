/*
 * Sends a reason either to the thread's innermost collector or to the log. Collectors form a stack
 * through gCollector: each keeps the one before it and puts it back when it ends, so they must end
 * in reverse order.
 */
#include "codecs/failure_reasons.h"

#include <utility>

#include <QLoggingCategory>

#include "foundation/pxwords.h"
#include "platform/events.h"

namespace pixolan {

Q_LOGGING_CATEGORY(CodecLog, "pixolan.codecs")

static thread_local TFailureReasons* gCollector = nullptr;

TFailureReasons::TFailureReasons() : fOuter(std::exchange(gCollector, this)), fDepth(HandlerDepth()) {}

TFailureReasons::~TFailureReasons() {
    gCollector = fOuter;
}

void ReportFailureReason(const QString& reason) {
    if (gCollector && HandlerDepth() <= gCollector->fDepth)
        gCollector->Texts += TranslateText(reason);
    else
        qCWarning(CodecLog).noquote() << reason;
}

void ReportCodecError(const QString& english) {
    const auto isKnown = [](const QString& text) { return TranslateText(text) != text; };
    // The second test asks whether a sentence that is among the words gets translated. Where texts
    // stay English it fails, and the error is reported in full.
    if (!isKnown(english) && isKnown(QStringLiteral("It contains no picture that can be read")))
        qCWarning(CodecLog).noquote() << english;
    else
        ReportFailureReason(english);
}

void ReportFailureReason(const QString& fileName, const QString& reason) {
    ReportFailureReason(reason.contains(fileName) ? reason : fileName + ": " + TranslateText(reason));
}

}
