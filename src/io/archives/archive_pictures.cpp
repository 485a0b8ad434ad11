#include "io/archives/archive_pictures.h"

#include "codecs/failure_reasons.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "foundation/pxvision.h"
#include "foundation/storage/file_buffer.h"
#include "io/formats/detection.h"
#include "io/formats/format_methods.h"
#include "io/multi/multi_formats.h"
#include "io/pxmio.h"

namespace pixolan {

TArchiveSource::TArchiveSource(const QString& path, const QString& password)
    : Path(path), File(GetArchiveFileOfPath(path, true)), Member(path.mid(File.size() + 1)),
      Password(password) {}

// Archives hardly shrink when they are packed again, so a member that grows beyond this limit isn't one.
static std::unique_ptr<TStream> UnpackArchive(T7zInArchive& outer, int index, int64_t sizeOfFile) {
    const int64_t mostBytes = (64 << 20) + 20 * sizeOfFile;
    auto unpacked = std::make_unique<TTemporaryFile>(TemporaryFolder());
    const auto write = [&](int64_t position, QByteArrayView piece) {
        if (position + piece.size() > mostBytes)
            throw EPXException("An archive within the archive is too large");
        unpacked->SetPosition(position);
        unpacked->WriteBuffer(piece.data(), piece.size());
        return true;
    };
    outer.ExtractItem(index, write, true);
    return unpacked;
}

int64_t TArchiveSource::Size() const {
    return Stream ? Stream->Size() : GetFileSizeByName(File);
}

TOpenArchive TArchiveSource::Open() const {
    constexpr int MostNested = 8;
    TOpenArchive opened{Stream ? std::make_unique<T7zInArchive>(*Stream, Password)
                               : std::make_unique<T7zInArchive>(File, Password),
                        Member};
    QString name = File;
    for (int depth = 0; depth < MostNested; ++depth) {
        int index = -1;
        const auto inner = SplitPathAtArchive(opened.Member, [&](const QString& file) {
            index = opened.Archive->FindItemByPath(file);
            return index >= 0 && opened.Archive->Item(index).Kind == TArchiveMember::File;
        });
        if (!inner || inner->InnerPath.isEmpty())
            break;
        name += '/' + inner->ArchiveFile;
        opened = {
            std::make_unique<T7zInArchive>(UnpackArchive(*opened.Archive, index, Size()), name, Password),
            inner->InnerPath.mid(1)};
    }
    return opened;
}

bool TArchiveSource::Extract(std::optional<std::vector<uint32_t>> indexes, const QString& folder,
                             bool fullPath, const std::function<bool(int percent)>& onProgress) const {
    const TOpenArchive opened = Open();
    if (!Member.isEmpty() && (!indexes || indexes->size() == 1)) {
        indexes = OneOrAllMembers(opened.Archive->FindItemByPath(opened.Member));
        if (!indexes)
            return false;
    }
    return opened.Archive->ExtractToFolderWithPassword(std::move(indexes), folder, fullPath, true,
                                                       onProgress);
}

std::optional<std::vector<uint32_t>> OneOrAllMembers(int index) {
    return index == -1 ? std::nullopt : std::optional(std::vector{uint32_t(index)});
}

static TIOFileType IfPicture(TIOFileType fileType) {
    return fileType != ioPlugInArchive && MethodsOf(fileType).LoadFromStream ? fileType : 0;
}

static TIOFileType PictureTypeOf(const QByteArray& bytes) {
    TMemoryStream stream(bytes);
    return IfPicture(DetectStreamFormat(stream));
}

// No format has that many zeros before its header.
static bool IsPadding(const QByteArray& beginning) {
    return beginning.size() >= 4096 && beginning.count('\0') == beginning.size();
}

static TIOFileType NamedPictureType(const T7zInArchive& archive, int index) {
    return IfPicture(GetBuiltinFileTypeByExtension(archive.Item(index).Path, elWithRegistry));
}

// The name alone is no reason to unpack gigabytes of zeros.
static bool MayBePicture(TIOFileType named, const QByteArray& beginning) {
    return (named != 0 && !IsPadding(beginning)) || PictureTypeOf(beginning) != 0;
}

int FindArchivedPicture(const QString& archiveFile, int index, int step) {
    T7zInArchive archive(archiveFile, {});
    for (; index >= 0 && index < archive.ItemCount(); index += step) {
        const TArchiveMember& member = archive.Item(index);
        if (member.Kind != TArchiveMember::File)
            continue;
        // macOS stores "._a.jpg" beside "a.jpg", which isn't a picture. The content is only checked if the
        // name isn't that of a picture, as this may take a pass over all members before it.
        bool isPicture =
            NamedPictureType(archive, index) != 0 && !ExtractFileName(member.Path).startsWith("._");
        const auto lookAtBeginning = [&](int64_t, QByteArrayView piece) {
            isPicture = PictureTypeOf(piece.toByteArray()) != 0;
            return false;
        };
        if (!isPicture)
            archive.ExtractItem(index, lookAtBeginning, false);
        if (isPicture)
            return index;
    }
    return -1;
}

// Many cameras write TIFF files that only differ from ordinary ones by their name.
static TIOFileType TypeOfMember(TIOFileType named, TIOFileType found) {
    return found == 0 || (named == ioRAW && found == ioTIFF) ? named : found;
}

TArchivedPicture ExtractPicture(T7zInArchive& archive, int index, const std::function<bool()>& goesOn) {
    if (index < 0 || index >= archive.ItemCount() || archive.Item(index).Kind != TArchiveMember::File)
        return {};
    const TIOFileType named = NamedPictureType(archive, index);
    QByteArray bytes;
    bool isWanted = true;
    const auto collect = [&](int64_t position, QByteArrayView piece) {
        bytes.truncate(position);
        bytes += piece;
        return isWanted = (!goesOn || goesOn()) && (position > 0 || MayBePicture(named, bytes));
    };
    archive.ExtractItem(index, collect, true);
    if (!isWanted)
        return {};
    const TIOFileType found = PictureTypeOf(bytes);
    return {bytes, TypeOfMember(named, found), named != 0 && found != 0};
}

bool ReadHeaderOfMember(T7zInArchive& archive, int index, TIOParams& params) {
    if (index < 0)
        return false;
    const TIOFileType named = NamedPictureType(archive, index);
    QByteArray bytes;
    const auto read = [&] {
        const TIOFileType type = TypeOfMember(named, PictureTypeOf(bytes));
        return type != 0 && params.Read(bytes.constData(), bytes.size(), type);
    };
    bool isRead = false;
    const auto collect = [&](int64_t position, QByteArrayView piece) {
        bytes.truncate(position);
        bytes += piece;
        if (position == 0) {
            const TFailureReasons unheard; // the header may be longer, or at the end
            isRead = read();
        }
        // Whether a password is right is only certain at the end of the member.
        return isRead ? archive.Item(index).IsEncrypted : position > 0 || MayBePicture(named, bytes);
    };
    archive.ExtractItem(index, collect, true);
    return isRead || read();
}

static bool LoadEngine(const QString& folder, bool raiseError) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    if (settings.ActivePlugIns().Has(pxpiSevenZip))
        return true;
    settings.AppendDLLLoadingLog("SEVENZIP INITIALIZATION...", true);
    try {
        EngineLoader<IArchiveEngine>().Load(folder);
    } catch (const EEngineMissing& error) {
        settings.AppendDLLLoadingLog("Error loading DLL: " + error.Text());
        if (raiseError)
            throw EPXException("A required library file (archive engine) was not found. " + error.Text());
        return false;
    }
    settings.AppendDLLLoadingLog("SevenZip Loaded successfully...");
    return true;
}

void RegisterArchiveFormat() {
    SetPlugInLoader(pxpiSevenZip, {LoadEngine, [] { return Engine<IArchiveEngine>().Version(); }, {}});
    RegisterFormatMethods(ioPlugInArchive, ArchiveMethods());
    RegisterMultiFormatMethods(
        ioPlugInArchive, {[](TPixolanMIO& io, const QString& fileName) { io.LoadFromFileZIP(fileName); },
                          [](TPixolanMIO& io, TStream& stream) { io.LoadFromStreamZIP(stream); }});
}

}
