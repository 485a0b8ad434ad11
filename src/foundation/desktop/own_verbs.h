// Desktops have no common way to ask for a file to be printed or described: the library's dialogs do it.
#pragma once

#include <QString>

namespace pixolan {

// For ShellExecuteFile. Filled at the start of `dialogs/`; they raise when they fail.
struct TOwnVerbs {
    void (*Print)(const QString& fileName) = nullptr;
    void (*ShowProperties)(const QString& fileName) = nullptr;
};
TOwnVerbs& OwnVerbs();

}
