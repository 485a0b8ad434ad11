// Folders that lie in each other.
#pragma once

#include <QStringList>

namespace pixolan {

// Makes those that aren't there yet, the first in `folder`. The result is the number of those that are there
// now: it ends before a name that a link or a file has. Each is reached from the one around it, so that
// thousands take no longer than they are many, and no link leads out of `folder`.
qsizetype MakeNestedFolders(const QString& folder, const QStringList& names);

}
