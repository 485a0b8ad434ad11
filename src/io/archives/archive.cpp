// Opens archives, and unpacks single members.
#include <algorithm>
#include <array>
#include <mutex>

#include <QSet>
#include <QStringList>

#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "foundation/desktop/file_names.h"
#include "foundation/desktop/passwords.h"
#include "foundation/pxsettings.h"
#include "foundation/pxvision.h"
#include "io/pxxSevenZip.h"
#include "params/shifted_stream.h"
#include "platform/memory.h"

namespace pixolan {

// ---- The engine ----

bool LoadSevenZipLibrary(const QString& folder, bool raiseError) {
    return LoadPlugIn(pxpiSevenZip, folder, raiseError);
}

bool LoadSevenZipFromAppFolder(bool fromAppFolder, bool raiseError) {
    return LoadSevenZipLibrary(PlugInFolder(fromAppFolder), raiseError);
}

QString Get7ZipDLLVersion() {
    return PXGlobalSettings().PixolanVersion().GetPlugInVersion(pxpiSevenZip);
}

// Looks for the signature of a member, or for that of the end of an empty archive.
bool IsZipStream(TStream& stream) {
    const QByteArray mark = PeekStream(stream, QByteArray(), [&] { return stream.ReadBytes(4); });
    return mark == "PK\3\4" || mark == "PK\5\6";
}

int GetArchiveItemCount(const QString& fileName) {
    try {
        return T7zInArchive(fileName).ItemCount();
    } catch (const EPlatformError&) {
        return 0;
    }
}

static std::mutex gPasswordLock;
static QStringList gPasswords; // the most recent one first

static QStringList RememberedPasswords() {
    std::lock_guard lock(gPasswordLock);
    return gPasswords;
}

QString LastArchivePassword() {
    return RememberedPasswords().value(0);
}

void SetLastArchivePassword(const QString& password) {
    constexpr qsizetype MostRemembered = 8;
    std::lock_guard lock(gPasswordLock);
    if (password.isEmpty())
        return gPasswords.clear();
    gPasswords.removeAll(password);
    gPasswords.prepend(password);
    gPasswords.resize(std::min(gPasswords.size(), MostRemembered));
}

// ---- Opening ----

T7zInArchive::T7zInArchive(const QString& fileName, const QString& password)
    : fFileName(fileName), fStream(std::make_unique<TFileStream>(fileName, fmOpenRead)), fPassword(password) {
    List();
}

T7zInArchive::T7zInArchive(TStream& stream, const QString& password)
    : fStream(std::make_unique<TShiftedStream>(stream, stream.Position())), fPassword(password) {
    List();
}

T7zInArchive::T7zInArchive(std::unique_ptr<TStream> stream, const QString& fileName, const QString& password)
    : fFileName(fileName), fStream(std::move(stream)), fPassword(password) {
    List();
}

T7zInArchive::~T7zInArchive() = default;

void T7zInArchive::List() {
    constexpr size_t MostItems = 1 << 20;
    LoadSevenZipFromAppFolder(true, true);
    const std::unique_ptr<IArchiveReader> reader = Engine<IArchiveEngine>().Open(*fStream, {});
    while (std::optional<TArchiveMember> item = reader->Next()) {
        if (fItems.size() == MostItems)
            throw EPX7zException("The archive has too many members");
        if (item->Path.isEmpty())
            item->Path = fFileName.isEmpty() ? "data" : ExtractFileNameNoExt(fFileName);
        if (const QString path = PathWithinArchive(item->Path); !fIndexes.contains(path))
            fIndexes.insert(path, ItemCount());
        fItems.push_back(std::move(*item));
    }
    fIsComplete = reader->Failure().isEmpty();
    if (!fIsComplete && fItems.empty())
        throw EPX7zException(reader->Failure());
}

bool T7zInArchive::HasEncryptedItems() const {
    return std::ranges::any_of(fItems, &TArchiveMember::IsEncrypted);
}

int T7zInArchive::FindItemByPath(const QString& path) const {
    const QString wanted = PathWithinArchive(path);
    if (wanted.isEmpty())
        return -1;
    if (const auto found = fIndexes.constFind(wanted); found != fIndexes.cend())
        return *found;
    for (int index = 0; index < ItemCount(); ++index)
        if (PathWithinArchive(Item(index).Path).compare(wanted, Qt::CaseInsensitive) == 0)
            return index;
    return -1;
}

// ---- Unpacking ----

void T7zInArchive::SetPassword(const QString& password) {
    fPassword = password;
    fReader.reset();
}

void T7zInArchive::MoveTo(int index) {
    if (!fReader || fNextItem > index || !fReader->Failure().isEmpty()) {
        fReader = Engine<IArchiveEngine>().Open(*fStream, fPassword);
        fNextItem = 0;
    }
    for (; fNextItem <= index; ++fNextItem)
        if (!fReader->Next())
            throw EPX7zException("The archive is damaged");
}

namespace {

struct ETooLarge : EPX7zException {
    ETooLarge() : EPX7zException("A member of the archive is too large") {}
};

}

// Returns False when the receiver has stopped it.
bool T7zInArchive::Unpack(int index, const TReceiver& receive) {
    const int64_t declared = Item(index).Size;
    MoveTo(index);
    // On the stack, as the heap would return it to the system after each member.
    std::array<char, 1 << 16> buffer;
    for (int64_t position = 0;;) {
        const int64_t count = fReader->Read(buffer.data(), int64_t(buffer.size()));
        if (count < 0)
            throw EPX7zException(fReader->Failure());
        if (declared >= 0 && (count == 0 ? position != declared : count > declared - position))
            throw EPX7zException("A member of the archive is not of the size that it declares");
        if (count == 0 || !receive(position, {buffer.data(), count}))
            return count == 0;
        position += count;
        // The memory is checked after the first piece, which may be all that the caller wants. If the size
        // isn't declared, it is checked again as the member grows.
        constexpr int64_t Step = 64 << 20;
        const bool isDue =
            position == count || (declared < 0 && position / Step != (position - count) / Step);
        if (isDue && !IsMemoryAvailable(std::max(declared, position)))
            throw ETooLarge();
    }
}

// A wrong password may pass the short check of the format, and only lead to damaged data.
void T7zInArchive::ExtractItem(int index, const TReceiver& receive, bool prompt) {
    if (index < 0 || index >= ItemCount() || Item(index).Kind != TArchiveMember::File)
        throw EPX7zException("The archive has no such file");
    if (!Item(index).IsEncrypted)
        return void(Unpack(index, receive));
    if (!Item(index).CanDecrypt)
        throw EPX7zException("Only ZIP archives can be opened with a password");

    QSet<QString> tried = {QString()};
    const auto opensWith = [&](const QString& password) {
        if (tried.contains(password))
            return false;
        tried += password;
        if (password != fPassword)
            SetPassword(password);
        try {
            if (Unpack(index, receive))
                SetLastArchivePassword(password);
            return true;
        } catch (const ETooLarge&) {
            throw;
        } catch (const EPX7zException&) {
            return false;
        }
    };
    if (opensWith(QString(fPassword)) || std::ranges::any_of(RememberedPasswords(), opensWith))
        return;
    for (bool wasWrong = false; prompt; wasWrong = true) {
        const auto given = AskForPassword(this, fFileName, ioPlugInArchive, wasWrong);
        // A handler that always returns the same password would keep this loop running forever.
        if (!given || tried.contains(*given))
            break;
        if (opensWith(*given))
            return;
    }
    throw EPX7zException("Password is required");
}

void T7zInArchive::ExtractItemToStream(int index, TStream& stream, bool prompt) {
    const int64_t start = stream.Position();
    ExtractItem(
        index,
        [&](int64_t position, QByteArrayView piece) {
            stream.SetPosition(start + position);
            stream.WriteBuffer(piece.data(), piece.size());
            return true;
        },
        prompt);
}

static bool Succeeds(const std::function<bool()>& extract) {
    try {
        return extract();
    } catch (const EPX7zException& error) {
        ReportFailureReason(error.Text());
        return false;
    }
}

bool T7zInArchive::ExtractItemWithPassword(int index, TStream& stream, bool prompt) {
    return Succeeds([&] {
        ExtractItemToStream(index, stream, prompt);
        return true;
    });
}

bool T7zInArchive::ExtractToFolderWithPassword(std::optional<std::vector<uint32_t>> indexes,
                                               const QString& folder, bool fullPath, bool prompt,
                                               const std::function<bool(int percent)>& onProgress) {
    return Succeeds(
        [&] { return ExtractToFolder(std::move(indexes), folder, fullPath, prompt, onProgress); });
}

}
