#include "io/archives/archive_folders.h"

#include <QSet>

namespace pixolan {

static TOpenArchive OpenFolder(const QString& folder) {
    return TArchiveSource(AddTrailingPathDelimiter(folder), {}).Open();
}

// Whether the password is right is only certain at the end of a member, so the smallest one is unpacked.
static void Unlock(T7zInArchive& archive) try {
    int smallest = -1;
    for (int index = 0; index < archive.ItemCount(); ++index) {
        const TArchiveMember& member = archive.Item(index);
        if (member.Kind == TArchiveMember::File && member.IsEncrypted &&
            (smallest < 0 || member.Size < archive.Item(smallest).Size))
            smallest = index;
    }
    if (smallest >= 0)
        archive.ExtractItem(
            smallest, [](int64_t, QByteArrayView) { return true; }, true);
} catch (const EPlatformError&) {
    // The names can be listed without a password.
}

std::vector<TArchiveMember> ListArchiveFolder(const QString& folder, bool unlocks) {
    const TOpenArchive opened = OpenFolder(folder);
    if (unlocks)
        Unlock(*opened.Archive);
    const QString root = AddTrailingPathDelimiter(PathWithinArchive(opened.Member));
    std::vector<TArchiveMember> entries;
    QSet<QString> names;
    for (int index = 0; index < opened.Archive->ItemCount(); ++index) {
        const TArchiveMember& member = opened.Archive->Item(index);
        const QString path = PathWithinArchive(member.Path);
        if (member.Kind == TArchiveMember::Other || !path.startsWith(root) || path.size() == root.size())
            continue;
        const QString name = path.mid(root.size()).section('/', 0, 0);
        if (names.contains(name))
            continue;
        names += name;
        const bool isItself = path.size() == root.size() + name.size();
        entries.push_back(isItself ? member : TArchiveMember{.Kind = TArchiveMember::Folder});
        entries.back().Path = name;
    }
    return entries;
}

std::pair<std::shared_ptr<T7zInArchive>, int> TMemberReader::Find(const QString& path) {
    const QString folder = ExtractFilePath(path);
    const TFileStamp file = StampOf(GetArchiveFileOfPath(path, true));
    if (!fOpened.Archive || fFolder != folder || fFile != file) {
        fOpened = OpenFolder(folder);
        fFolder = folder;
        fFile = file;
    }
    return {fOpened.Archive, fOpened.Archive->FindItemByPath(fOpened.Member + ExtractFileName(path))};
}

// `Read` and `ReadHeader` hold the archive, as the handler that is asked for the password may close it.
TArchivedPicture TMemberReader::Read(const QString& path) {
    const auto [archive, index] = Find(path);
    return ExtractPicture(*archive, index);
}

bool TMemberReader::ReadHeader(const QString& path, TIOParams& params) {
    const auto [archive, index] = Find(path);
    return ReadHeaderOfMember(*archive, index, params);
}

}
