// Archives as folders: what stands in one, and its pictures one after another.
#pragma once

#include "foundation/desktop/file_stamp.h"
#include "io/archives/archive_pictures.h"

namespace pixolan {

// The entries of "album.zip" or "album.zip/2020", each once, with their names for paths. Folders are there
// also where the archive only implies them; links and devices aren't. Raises EPX7zException or EFileError for
// what can't be read.
//
// With `unlocks` the user is asked for the password of a protected archive, unless the last one opens it. It
// is then remembered for workers, which can ask nobody.
std::vector<TArchiveMember> ListArchiveFolder(const QString& folder, bool unlocks);

// Keeps the archive open from which it has read last: all pictures of a folder cost one pass over it when
// they are read in the order of the archive.
class TMemberReader {
public:
    // As ExtractPicture.
    TArchivedPicture Read(const QString& path);
    void Close() { fOpened = {}; }

private:
    TOpenArchive fOpened;
    QString fFolder;
    TFileStamp fFile{};
};

}
