// Archives as containers of pictures: ZIP, 7z, RAR, TAR, CAB, ISO, LZH, and files compressed with gzip or
// bzip2. Their engine is loaded on first use. Passwords open ZIP archives only.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <QHash>

#include "foundation/definitions/errors.h"
#include "io/archives/archive_paths.h"
#include "platform/engines/archive_engine.h"
#include "platform/files/streams.h"

namespace pixolan {

class EPX7zException : public EPXException {
    using EPXException::EPXException;
};

// Loads the engine now, from the folder if that is not empty. With `raiseError` a missing one raises.
bool LoadSevenZipLibrary(const QString& folder, bool raiseError);
bool LoadSevenZipFromAppFolder(bool fromAppFolder, bool raiseError);
QString Get7ZipDLLVersion(); // empty while it is not loaded

bool IsZipStream(TStream& stream);
// Folders count too. 0 when it can't be read.
int GetArchiveItemCount(const QString& fileName);

// The last one that has opened a member. It is tried before anybody is asked, and so are some before it: an
// archive and those within it may have several. An empty one forgets them all.
QString LastArchivePassword();
void SetLastArchivePassword(const QString& password);

// An open archive, for one thread at a time. It is read in sequence: members taken in rising order cost one
// pass over it, and each step back a new beginning.
class T7zInArchive {
public:
    // All raise EPX7zException for what is no archive. A borrowed stream is read from its position on, and
    // must outlive the object.
    explicit T7zInArchive(const QString& fileName, const QString& password = {});
    explicit T7zInArchive(TStream& stream, const QString& password = {});
    // `fileName` is that of an archive within another one, for whoever is asked for its password.
    T7zInArchive(std::unique_ptr<TStream> stream, const QString& fileName, const QString& password);
    ~T7zInArchive();

    int ItemCount() const { return int(fItems.size()); }
    const TArchiveMember& Item(int index) const { return fItems.at(size_t(index)); }
    // False when the archive breaks off, so that there may have been more members.
    bool IsComplete() const { return fIsComplete; }
    bool HasEncryptedItems() const;
    // In any case of its letters where no member has just this one; -1 when there is none.
    int FindItemByPath(const QString& path) const;

    // Gets the member piece by piece, the first time with `position` 0, and again from 0 when another
    // password is tried. False: no more of it is wanted.
    using TReceiver = std::function<bool(int64_t position, QByteArrayView piece)>;
    // These raise EPX7zException for damaged data, a size that the machine has no room for, and a missing or
    // wrong password. With `prompt` the settings are asked for one until it fits or none is given.
    void ExtractItem(int index, const TReceiver& receive, bool prompt);
    void ExtractItemToStream(int index, TStream& stream, bool prompt);
    // All members without `indexes`. Only files come out, each whole or not at all, and never outside the
    // folder: a name that leads out of it raises before anything is written. False when it was stopped.
    bool ExtractToFolder(std::optional<std::vector<uint32_t>> indexes, const QString& folder, bool fullPath,
                         bool prompt, const std::function<bool(int percent)>& onProgress = {});

    // The same with False in place of EPX7zException, whose text is reported as the reason.
    bool ExtractItemWithPassword(int index, TStream& stream, bool prompt);
    bool ExtractToFolderWithPassword(std::optional<std::vector<uint32_t>> indexes, const QString& folder,
                                     bool fullPath, bool prompt,
                                     const std::function<bool(int percent)>& onProgress = {});

    const QString& GetPassword() const { return fPassword; }
    void SetPassword(const QString& password);

private:
    void List();
    void MoveTo(int index);
    bool Unpack(int index, const TReceiver& receive);

    QString fFileName;
    std::unique_ptr<TStream> fStream;
    QString fPassword;
    std::vector<TArchiveMember> fItems;
    QHash<QString, int> fIndexes; // by PathWithinArchive; of several with one path the first
    bool fIsComplete = true;
    std::unique_ptr<IArchiveReader> fReader;
    int fNextItem = 0; // of the reader
};

}
