// Names for new files.
#pragma once

#include <QString>

namespace pixolan {

// `fileName` when nothing has that name, else "name (2).ext" or the first such that is free.
QString FreeFileName(const QString& fileName);

}
