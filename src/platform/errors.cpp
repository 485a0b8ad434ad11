#include "platform/errors.h"

#include <system_error>

#include "platform/text/questions.h"
#include "platform/text/text.h"

namespace pixolan {

// The name of the file stands at the end, unless the text has another place for it.
static QString WithPlaceOfName(const QString& action) {
    return action.contains("%s") ? action : action + " \"%s\"";
}

EFileError::EFileError(const char* action, const QString& fileName, int reason)
    : EStreamError(FormatText(ErrorText(WithPlaceOfName(action)), fileName) + QLatin1String(": ") +
                   QString::fromStdString(std::generic_category().message(reason))) {}
}
