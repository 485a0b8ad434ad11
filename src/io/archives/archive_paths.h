// Names that run through an archive, such as "/home/me/album.zip/2020/a.jpg".
#pragma once

#include <functional>
#include <optional>

#include <QString>

namespace pixolan {

struct TArchivePath {
    QString ArchiveFile;
    QString InnerPath; // from its "/" on; empty when the name ends with the archive
};

// At the first part that has the extension of an archive and is one: a folder may be called "x.zip" too.
std::optional<TArchivePath> SplitPathAtArchive(const QString& path,
                                               const std::function<bool(const QString& file)>& isArchive);
// With `checkExists` a file that is there is an archive, else its extension is enough.
std::optional<TArchivePath> SplitArchivePath(const QString& path, bool checkExists);
// The path itself when it runs through no archive.
QString GetArchiveFileOfPath(const QString& path, bool checkExists);
bool IsArchivePath(const QString& path, bool needInnerPath, bool checkExists);

// Of a member, from the root of the archive on, whatever its maker has written: "/a.jpg", "./a.jpg",
// "..\\a.jpg" and "a.jpg" are one.
QString PathWithinArchive(const QString& storedPath);
// By its extension, a file that can be browsed as a folder.
bool IsArchiveName(const QString& fileName);

}
