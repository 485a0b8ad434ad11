#include "codecs/failure_reasons.h"

#include <utility>

#include <QLoggingCategory>

namespace pixolan {

Q_LOGGING_CATEGORY(CodecLog, "pixolan.codecs")

static thread_local TFailureReasons* gCollector = nullptr;

TFailureReasons::TFailureReasons() : fOuter(std::exchange(gCollector, this)) {}

TFailureReasons::~TFailureReasons() {
    gCollector = fOuter;
}

void ReportFailureReason(const QString& reason) {
    if (gCollector)
        gCollector->Texts += reason;
    else
        qCWarning(CodecLog).noquote() << reason;
}

}
