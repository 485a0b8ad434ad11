// How both IO components read archives.
#pragma once

#include <functional>

#include "io/formats/format_methods.h"
#include "io/pxxSevenZip.h"

namespace pixolan {

class TIOParams;

struct TOpenArchive {
    std::shared_ptr<T7zInArchive> Archive;
    QString Member; // path of the member in this archive; empty for the archive itself
};

// An archive as the caller names it: a stream, or a path that may lead to a member, even in an archive within
// the archive: "a.zip/b.7z/c.jpg"
struct TArchiveSource {
    TArchiveSource(const QString& path, const QString& password);
    TArchiveSource(TStream& stream, const QString& password) : Stream(&stream), Password(password) {}

    int64_t Size() const; // of the outermost archive, in bytes
    // Opens the innermost archive on the path. An archive that is a member itself is unpacked into a
    // temporary file.
    TOpenArchive Open() const;
    // If the path names a member, that one is extracted instead of a single index or all members.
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
    TIOFileType FileType = 0; // 0: the member isn't a picture
    // Both the name and the content say that the member is a picture. If it can't be read, it is damaged.
    bool IsCertain = false;
};

// Unpacks a picture. Of other members, little more than the beginning is unpacked. `goesOn` is called between
// the pieces of a member; when it returns False, there is no picture. Raises like ExtractItem.
TArchivedPicture ExtractPicture(T7zInArchive& archive, int index, const std::function<bool()>& goesOn = {});

// Reads the parameters of a picture without its pixels. Usually only its beginning is unpacked. Raises like
// ExtractItem.
bool ReadHeaderOfMember(T7zInArchive& archive, int index, TIOParams& params);

// Searches from `index` on, in steps of 1 or -1, for the first member that looks like a picture. Returns -1
// when there is none.
int FindArchivedPicture(const QString& archiveFile, int index, int step);

TPXFormatMethods ArchiveMethods();
// Adds archives to the formats of both components.
void RegisterArchiveFormat();

}
