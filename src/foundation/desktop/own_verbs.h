// Printing files and showing their properties. Desktops have no common way to ask for this, so the library's
// dialogs do it.
#pragma once

#include <QString>

namespace pixolan {

// Used by ShellExecuteFile and set at the start of `dialogs/`. The functions raise when they fail.
struct TOwnVerbs {
    void (*Print)(const QString& fileName) = nullptr;
    void (*ShowProperties)(const QString& fileName) = nullptr;
};
TOwnVerbs& OwnVerbs();

}
