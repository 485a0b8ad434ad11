// Paths that lead into an archive, such as "/home/me/album.zip/2020/a.jpg"
#pragma once

#include <functional>
#include <optional>

#include <QString>

namespace pixolan {

struct TArchivePath {
    QString ArchiveFile;
    QString InnerPath; // from its "/" on; empty when the path ends with the archive
};

// Splits the path at its first part that has the extension of an archive and is one: a folder may be called
// "x.zip", too.
std::optional<TArchivePath> SplitPathAtArchive(const QString& path,
                                               const std::function<bool(const QString& file)>& isArchive);
// With `checkExists` the archive must exist as a file, otherwise its extension is enough.
std::optional<TArchivePath> SplitArchivePath(const QString& path, bool checkExists);
// Returns the path itself when it doesn't lead into an archive.
QString GetArchiveFileOfPath(const QString& path, bool checkExists);
bool IsArchivePath(const QString& path, bool needInnerPath, bool checkExists);

// Returns the path of a member from the root of the archive on. All ways of storing it give the same result:
// "/a.jpg", "./a.jpg", "..\\a.jpg" and "a.jpg".
QString PathWithinArchive(const QString& storedPath);
// Whether the extension is that of an archive, which can be browsed as a folder
bool IsArchiveName(const QString& fileName);

}
