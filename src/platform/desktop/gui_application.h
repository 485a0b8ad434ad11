// What Qt gives only to programs whose application object is a QGuiApplication or a QApplication. Any other
// application object would end the program here.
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

// Before a dialog opens that the program has asked for. `need` names it in the exception's text.
void CheckWidgets(const char* need);

}
