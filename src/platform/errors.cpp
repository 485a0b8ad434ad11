#include "platform/errors.h"

#include <system_error>

namespace pixolan {

EFileError::EFileError(const char* action, const QString& fileName, int reason)
    : EStreamError(QStringLiteral("%1 \"%2\": %3")
                       .arg(QString::fromLatin1(action), fileName,
                            QString::fromStdString(std::generic_category().message(reason)))) {}

}
