// What both IO components do with an archive.
#pragma once

#include <functional>

#include "io/formats/format_methods.h"
#include "io/pxxSevenZip.h"

namespace pixolan {

struct TOpenArchive {
    std::shared_ptr<T7zInArchive> Archive;
    QString Member; // what the path names in this one; empty for the archive itself
};

// An archive as a caller names it: a stream, or a path that may go on to a member, also of an archive within
// the archive: "a.zip/b.7z/c.jpg".
struct TArchiveSource {
    TArchiveSource(const QString& path, const QString& password);
    TArchiveSource(TStream& stream, const QString& password) : Stream(&stream), Password(password) {}

    // The innermost archive on the path. One that is a member itself is unpacked into a temporary file.
    TOpenArchive Open() const;
    // One index, or none for all, gives way to the member that the path names.
    bool Extract(std::optional<std::vector<uint32_t>> indexes, const QString& folder, bool fullPath,
                 const std::function<bool(int percent)>& onProgress) const;

    QString Path;
    QString File;
    QString Member;
    TStream* Stream = nullptr;
    QString Password;
};

// -1 stands for all members.
std::optional<std::vector<uint32_t>> OneOrAllMembers(int index);

struct TArchivedPicture {
    QByteArray Bytes;
    TIOFileType FileType = 0; // 0: the member is no picture
    // Name and content agree that it is one: if it can't be read, it is damaged.
    bool IsCertain = false;
};

// Of a member that is no picture little more than its beginning is unpacked. No picture comes when `goesOn`
// answers false, which is asked between the pieces of a member. Raises as ExtractItem does.
TArchivedPicture ExtractPicture(T7zInArchive& archive, int index, const std::function<bool()>& goesOn = {});

// The first member from `index` on that looks like a picture, in steps of 1 or -1; -1 when none does.
int FindArchivedPicture(const QString& archiveFile, int index, int step);

TPXFormatMethods ArchiveMethods();
// Enters archives among the formats of both components.
void RegisterArchiveFormat();

}
