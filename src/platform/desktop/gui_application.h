// Checks for features of Qt that need a QGuiApplication or a QApplication. With any other application object,
// Qt would end the program.
#pragma once

#include "platform/errors.h"

class QClipboard;

namespace pixolan {

// The program uses the library wrongly. As the file that is being read is not at fault, readers don't catch
// this exception.
class ENoGuiApplication : public EPlatformError {
public:
    using EPlatformError::EPlatformError;
};

// Must be called before the first use of a font.
void CheckFonts();

QClipboard* SystemClipboard();

// Must be called before opening a dialog that the program has asked for. `need` names the dialog in the
// exception's text.
void CheckWidgets(const char* need);

}
