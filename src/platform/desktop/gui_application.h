// What Qt gives only to programs whose application object is a QGuiApplication, or one of its kinds. With a
// QCoreApplication it would end them.
#pragma once

#include "platform/errors.h"

class QClipboard;

namespace pixolan {

// A wrong use of the library, and no fault of the file that is read: readers let it pass.
class ENoGuiApplication : public EPlatformError {
public:
    using EPlatformError::EPlatformError;
};

// Before the first use of a font.
void CheckFonts();

QClipboard* SystemClipboard();

}
