// Archives as containers of pictures: ZIP, 7z, RAR, TAR, CAB, ISO, LZH, and files compressed with gzip or
// bzip2. Their engine is loaded on first use. Only ZIP archives can be opened with a password.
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

// Loads the engine now, from the folder if that isn't empty. With `raiseError` a missing engine raises.
bool LoadSevenZipLibrary(const QString& folder, bool raiseError);
bool LoadSevenZipFromAppFolder(bool fromAppFolder, bool raiseError);
QString Get7ZipDLLVersion(); // empty until the engine is loaded

bool IsZipStream(TStream& stream);
// Returns the number of members including folders, or 0 when the archive can't be read.
int GetArchiveItemCount(const QString& fileName);

// The last password that has opened a member. It and some earlier ones are tried before the user is asked, as
// an archive and those within it may have different passwords. Setting an empty one forgets them all.
QString LastArchivePassword();
void SetLastArchivePassword(const QString& password);

// An open archive, for one thread at a time. It is read sequentially: extracting members in ascending order
// takes one pass over it, and each step back begins again.
class T7zInArchive {
public:
    // All constructors raise EPX7zException when the data isn't an archive. A borrowed stream is read from
    // its position on, and must outlive the object.
    explicit T7zInArchive(const QString& fileName, const QString& password = {});
    explicit T7zInArchive(TStream& stream, const QString& password = {});
    // `fileName` is the name of an archive within another one, which is shown when its password is asked for.
    T7zInArchive(std::unique_ptr<TStream> stream, const QString& fileName, const QString& password);
    ~T7zInArchive();

    int ItemCount() const { return int(fItems.size()); }
    const TArchiveMember& Item(int index) const { return fItems.at(size_t(index)); }
    // Returns False when the archive is cut off, so that there may have been more members.
    bool IsComplete() const { return fIsComplete; }
    bool HasEncryptedItems() const;
    // Ignores upper and lower case if no member has exactly this path. Returns -1 when there is no such
    // member.
    int FindItemByPath(const QString& path) const;

    // Receives a member piece by piece, beginning with `position` 0. When another password is tried, it
    // begins again with 0. Returns False when no more is wanted.
    using TReceiver = std::function<bool(int64_t position, QByteArrayView piece)>;
    // Raise EPX7zException for damaged data, a size that the memory can't hold, and a missing or wrong
    // password. With `prompt`, `OnPassword` of the settings is called until it returns the right password or
    // none.
    void ExtractItem(int index, const TReceiver& receive, bool prompt);
    void ExtractItemToStream(int index, TStream& stream, bool prompt);
    // Extracts all members when `indexes` is nullopt. Only files are written, each completely or not at all,
    // and never outside the folder: a name that leads out of it raises before anything is written. Returns
    // False when it was stopped.
    bool ExtractToFolder(std::optional<std::vector<uint32_t>> indexes, const QString& folder, bool fullPath,
                         bool prompt, const std::function<bool(int percent)>& onProgress = {});

    // Do the same, but return False instead of raising EPX7zException, and report its text as the reason.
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
    // By PathWithinArchive; if several members have the same path, the first one
    QHash<QString, int> fIndexes;
    bool fIsComplete = true;
    std::unique_ptr<IArchiveReader> fReader;
    int fNextItem = 0; // index of the member that `fReader` reads next
};

}
