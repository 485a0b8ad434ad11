// Names for new files and folders.
#pragma once

#include <QString>

namespace pixolan {

// Returns a name such as "name (2).ext". The name of a folder has no extension, even if it contains a dot.
QString NumberedFileName(const QString& fileName, int number, bool isFolder = false);

// Returns `fileName` when nothing has that name, else the first free name with a number from 2 on.
QString FreeFileName(const QString& fileName, bool isFolder = false);

}
