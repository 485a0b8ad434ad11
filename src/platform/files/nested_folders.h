// Folders that lie in each other.
#pragma once

#include <QStringList>

namespace pixolan {

// Creates the folders that don't exist yet, the first in `folder` and each other one in the one before.
// Returns how many of them exist now, as a link or a file with one of the names ends the work. Each folder is
// opened relative to the one before, so that thousands of them take no longer than necessary, and no link
// leads out of `folder`.
qsizetype MakeNestedFolders(const QString& folder, const QStringList& names);

}
