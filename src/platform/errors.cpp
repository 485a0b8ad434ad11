#include "platform/errors.h"

#include <system_error>

#include "platform/text/questions.h"
#include "platform/text/text.h"

namespace pixolan {

EFileError::EFileError(const char* action, const QString& fileName, int reason)
    : EStreamError(FormatText(ErrorText(QLatin1String(action) + QLatin1String(" \"%s\"")), fileName) +
                   QLatin1String(": ") + QString::fromStdString(std::generic_category().message(reason))) {}
}
