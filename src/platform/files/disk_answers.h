// Network shares whose servers don't answer any more.
#pragma once

#include <vector>

#include <QStorageInfo>

namespace pixolan {

// Returns false for a file on a share whose server doesn't answer at the moment. Any access to such a file
// blocks until the server is back, so the GUI thread must ask before it touches a file. Other threads always
// get true, as they can wait.
bool DiskAnswers(const QString& fileName);

// Lists the mounted file systems, without shares that don't answer. QStorageInfo::mountedVolumes would wait
// for their servers.
std::vector<QStorageInfo> MountedVolumes();

// Whether both names lead to the same existing file, also through a link or by another path. Returns false
// when one of them is on a share that doesn't answer.
bool IsSameFile(const QString& fileName, const QString& other);

// Whether the file is on a network share, also one that answers. Only for the GUI thread.
bool IsOnShare(const QString& fileName);

}
