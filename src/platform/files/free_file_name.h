// Names for new files and folders.
#pragma once

#include <QString>

namespace pixolan {

// "name (2).ext". What follows a dot in the name of a folder is no extension.
QString NumberedFileName(const QString& fileName, int number, bool isFolder = false);

// `fileName` when nothing has that name, else the first of 2, 3 and so on that is free.
QString FreeFileName(const QString& fileName, bool isFolder = false);

}
