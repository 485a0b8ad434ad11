// Passwords of documents and archives.
#pragma once

#include <optional>

#include "foundation/pxsettings.h"

namespace pixolan {

// Works like RequestDocumentPassword of the settings. With `wasWrong` the user is told that the last password
// didn't open the file.
std::optional<QString> AskForPassword(void* sender, const QString& fileName, TIOFileType fileType,
                                      bool wasWrong);

}
