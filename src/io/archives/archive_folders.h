// Archives as folders: lists their entries, and reads their pictures one after another.
#pragma once

#include "foundation/desktop/file_stamp.h"
#include "io/archives/archive_pictures.h"

namespace pixolan {

// Returns the entries of "album.zip" or "album.zip/2020", each once, with their names as used in paths.
// Folders are included even if the archive only implies them; links and devices are not. Raises
// EPX7zException or EFileError when the archive can't be read.
//
// With `unlocks` the user is asked for the password of a protected archive, unless the last one opens it. The
// password is then remembered for worker threads, which can't ask.
std::vector<TArchiveMember> ListArchiveFolder(const QString& folder, bool unlocks);

// Keeps the archive open that was read last, so that reading all pictures of a folder in the order of the
// archive takes only one pass over it.
class TMemberReader {
public:
    // Returns the same as ExtractPicture.
    TArchivedPicture Read(const QString& path);
    // Does the same as ReadHeaderOfMember.
    bool ReadHeader(const QString& path, TIOParams& params);
    void Close() { fOpened = {}; }

    // Returns the archive and the index of the member.
    std::pair<std::shared_ptr<T7zInArchive>, int> Find(const QString& path);

private:
    TOpenArchive fOpened;
    QString fFolder;
    TFileStamp fFile{};
};

}
