/*
 * Presents a mounted folder as a device and finds the removable drives among the mounted volumes.
 * An object ID is split into names, the folders are opened one by one from the root's descriptor,
 * and the operation then acts on the last name relative to its open parent. Links are refused at
 * each of these steps. A system call that fails becomes an EDeviceError through its errno.
 * Transfers compare a shared counter before and after each block, so that another thread can end
 * them.
 */
#include "platform/portable/folder_device.h"

#include <atomic>
#include <cstdio>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QScopeGuard>

#include "platform/files/disk_answers.h"
#include "platform/files/files.h"
#include "platform/files/native_names.h"

namespace pixolan {

namespace {

// Must wrap the system call directly, as errno is read right here and another call in between
// could change it. A result that isn't negative passes through, so a byte count or a descriptor
// can be used at once.
template <typename T>
T Checked(T result) {
    if (result < 0)
        throw EDeviceError(errno);
    return result;
}

// Owns one descriptor and closes it once. Construction throws for a negative number, so only an
// object that was moved from holds -1.
class THandle {
public:
    explicit THandle(int number) : fNumber(Checked(number)) {}
    THandle(THandle&& other) noexcept : fNumber(std::exchange(other.fNumber, -1)) {}
    THandle& operator=(THandle&& other) noexcept {
        // The old descriptor goes to `other` and is closed with it. In OpenFolder that is the
        // temporary of the same statement, so a parent stays open until its subfolder has been
        // opened.
        std::swap(fNumber, other.fNumber);
        return *this;
    }
    ~THandle() {
        if (fNumber >= 0)
            close(fNumber);
    }
    operator int() const { return fNumber; }

private:
    int fNumber;
};

THandle OpenSubfolder(int folder, const QByteArray& name) {
    return THandle(openat(folder, name.constData(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

std::vector<QByteArray> NamesIn(int folder) {
    // closedir also closes the descriptor it was given, so the list gets a duplicate and the
    // caller's folder stays open.
    const std::unique_ptr<DIR, int (*)(DIR*)> list(fdopendir(Checked(fcntl(folder, F_DUPFD_CLOEXEC, 0))),
                                                   closedir);
    if (!list)
        throw EDeviceError(errno);
    std::vector<QByteArray> names;
    while (const dirent* entry = readdir(list.get()))
        if (const QByteArray name(entry->d_name); name != "." && name != "..")
            names.push_back(name);
    // The list is complete before the caller sees it, so Remove can delete entries without
    // disturbing a running readdir. Sorting by bytes makes the order independent of the file
    // system.
    std::ranges::sort(names);
    return names;
}

// Removes a link itself, never its target.
void Remove(int folder, const QByteArray& name, int levels) {
    struct stat facts {};
    Checked(fstatat(folder, name.constData(), &facts, AT_SYMLINK_NOFOLLOW));
    // At level 0 a folder goes straight to unlinkat, which fails if it still has contents. Delete
    // without contents starts at 0 and so removes empty folders only. Otherwise the children go
    // first, each with one level less, which bounds the recursion. What was deleted before a
    // failure stays deleted.
    if (S_ISDIR(facts.st_mode) && levels > 0) {
        const THandle inner = OpenSubfolder(folder, name);
        for (const QByteArray& child : NamesIn(inner))
            Remove(inner, child, levels - 1);
    }
    Checked(unlinkat(folder, name.constData(), S_ISDIR(facts.st_mode) ? AT_REMOVEDIR : 0));
}

void RenameToFreeName(int folder, const QByteArray& from, const QByteArray& to) {
    if (renameat2(folder, from.constData(), folder, to.constData(), RENAME_NOREPLACE) == 0)
        return;
    // File systems in user space may not support RENAME_NOREPLACE.
    if (errno != EINVAL)
        throw EDeviceError(errno);
    // Plain renameat would replace an existing target, so the fallback looks first. Without
    // AT_SYMLINK_NOFOLLOW a link with no target would count as a free name.
    struct stat facts {};
    if (fstatat(folder, to.constData(), &facts, AT_SYMLINK_NOFOLLOW) == 0)
        throw EDeviceError(EEXIST);
    Checked(renameat(folder, from.constData(), folder, to.constData()));
}

class TFolderDevice : public IPortableDevice {
public:
    // O_NOFOLLOW is absent here, so the given folder may itself be a link; links are refused from
    // there on down. The constructor throws when the folder can't be opened.
    TFolderDevice(const QString& folder, const QString& storageName)
        : fFolder(folder), fStorageName(storageName),
          fRoot(open(NativeName(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {}

    TDeviceAbilities Abilities() override {
        // Deleting an entry needs the same right to change the folder as creating one, so one
        // answer serves both. W_OK also fails on a card that is mounted read-only.
        const bool writable = faccessat(fRoot, ".", W_OK, 0) == 0;
        return {.Writes = writable, .Deletes = writable};
    }

    TDeviceObject Object(const QString& id) override {
        if (id == DeviceObjectId)
            return {.Id = id, .Name = fStorageName, .Kind = TDeviceObjectKind::Device};
        // The device and its storage have no name inside the folder, and PlaceOf would refuse "/",
        // so both are answered before it is called.
        if (id == u"/")
            return {id, DeviceObjectId.toString(), fStorageName, TDeviceObjectKind::Storage};
        const TPlace place = PlaceOf(id);
        const std::optional<TDeviceObject> object = Describe(place.Folder, ParentPathOf(id), place.Name);
        if (!object)
            throw EDeviceError(ENOENT);
        return *object;
    }

    std::vector<TDeviceObject> Children(const QString& id) override {
        if (id == DeviceObjectId)
            return {Object("/")};
        const THandle folder = OpenFolder(SplitObjectId(id));
        std::vector<TDeviceObject> children;
        // Links, pipes and entries that vanished since the listing have no description and are
        // left out, without failing the whole list.
        for (const QByteArray& name : NamesIn(folder))
            if (std::optional<TDeviceObject> child = Describe(folder, id, name))
                children.push_back(std::move(*child));
        return children;
    }

    void Read(const QString& id, const TSink& sink) override {
        // Cancel only raises the counter, and a transfer ends when the value differs from the one
        // at its start. If it began at 3, one Cancel makes it 4 and the next block raises
        // ECANCELED. No flag needs a reset, and later transfers begin with the new value.
        const int cancels = fCancels;
        const TPlace place = PlaceOf(id);
        // O_NONBLOCK is for pipes, whose opening would wait for a writer.
        const THandle file(
            openat(place.Folder, place.Name.constData(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        struct stat facts {};
        // Asks the open descriptor, not the name, so the answer holds for the very file that is
        // read. A folder can be opened this way too and is refused here.
        if (fstat(file, &facts) != 0 || !S_ISREG(facts.st_mode))
            throw EDeviceError(EINVAL);
        std::vector<uint8_t> block(DeviceBlockSize);
        while (const int64_t count = Checked(TEMP_FAILURE_RETRY(read(file, block.data(), block.size())))) {
            if (fCancels != cancels)
                throw EDeviceError(ECANCELED);
            sink(block.data(), count);
        }
    }

    QByteArray Thumbnail(const QString&) override { return {}; }

    void Write(const QString& folderId, const QString& name, TFileStream& source) override {
        const int cancels = fCancels;
        const TPlace place = PlaceOf(ChildObjectId(folderId, name));
        // The data goes to a temporary name in the same folder, since a rename can't cross file
        // systems. The final name appears only when the file is complete.
        const QByteArray unfinished = NativeName(RandomFileName(UnfinishedFilePrefix, ".tmp"));
        const THandle file(
            openat(place.Folder, unfinished.constData(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
        // Set up only after O_EXCL has succeeded, so it can't remove a file that somebody else
        // made. It is declared after `place` and therefore runs while the folder is still open.
        QScopeGuard remove([&] { unlinkat(place.Folder, unfinished.constData(), 0); });
        std::vector<uint8_t> block(DeviceBlockSize);
        // With full reads, 600 KiB go out as blocks of 256, 256 and 88 KiB. A source that ends
        // before its announced size raises EIO, so a shortened file never gets the final name.
        for (int64_t left = source.Size(); left > 0;) {
            const int64_t count = source.Read(block.data(), std::min(left, DeviceBlockSize));
            if (count == 0 || fCancels != cancels)
                throw EDeviceError(count == 0 ? EIO : ECANCELED);
            // The system may accept fewer bytes than offered, so the rest of the block is offered
            // again from `done`.
            for (int64_t done = 0; done < count;)
                done += Checked(TEMP_FAILURE_RETRY(write(file, block.data() + done, size_t(count - done))));
            left -= count;
        }
        // The card may be pulled, and the source deleted, as soon as this returns.
        Checked(fsync(file));
        RenameToFreeName(place.Folder, unfinished, place.Name);
        // Only after the rename, so that a name already in use still removes the temporary file.
        remove.dismiss();
        // Makes the new name itself durable. The result isn't checked, as raising now would report
        // a failure although the file is in place.
        fsync(place.Folder);
    }

    void MakeFolder(const QString& folderId, const QString& name) override {
        const TPlace place = PlaceOf(ChildObjectId(folderId, name));
        Checked(mkdirat(place.Folder, place.Name.constData(), 0777));
    }

    void Delete(const QString& id, bool withContents) override {
        const TPlace place = PlaceOf(id);
        Remove(place.Folder, place.Name, withContents ? MaxDeviceFolderDepth : 0);
    }

    void Cancel() override { ++fCancels; }
    QString TakePicture() override { throw EDeviceError(ENOTSUP); }
    QString WaitForNewFile(int) override { throw EDeviceError(ENOTSUP); }

private:
    // The parent stays open while the operation runs, so renaming a folder above it can't lead the
    // operation elsewhere.
    struct TPlace {
        THandle Folder;
        QByteArray Name;
    };

    // Opens one folder after the other, as the system would follow a link in the middle of a path.
    THandle OpenFolder(const QStringList& names) const {
        // Opens the root anew instead of duplicating fRoot: a duplicate shares the reading
        // position, so a second listing would start at the end of the first.
        THandle folder = OpenSubfolder(fRoot, ".");
        for (const QString& name : names)
            folder = OpenSubfolder(folder, NativeName(name));
        return folder;
    }

    // For "/DCIM/100/A.JPG" it opens DCIM and then 100, and keeps "A.JPG" as the name. "/" has no
    // parent here and raises EPERM, which also protects the root from Delete.
    TPlace PlaceOf(const QString& id) const {
        QStringList names = SplitObjectId(id);
        if (names.isEmpty())
            throw EDeviceError(EPERM);
        const QByteArray name = NativeName(names.takeLast());
        return {OpenFolder(names), name};
    }

    std::optional<TDeviceObject> Describe(int folder, const QString& folderId, const QByteArray& name) const {
        struct statx facts {};
        if (statx(folder, name.constData(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME, &facts) !=
            0)
            return std::nullopt;
        const bool isFile = S_ISREG(facts.stx_mode);
        if (!isFile && !S_ISDIR(facts.stx_mode))
            return std::nullopt;
        const QString id = ChildObjectId(folderId, NameFromNative(name));
        // Not every file system records the time of creation. The mask tells whether it was filled
        // in; if not, the time of the last change stands in for it.
        const auto& born = facts.stx_mask & STATX_BTIME ? facts.stx_btime : facts.stx_mtime;
        return TDeviceObject{.Id = id,
                             .ParentId = folderId,
                             .Name = NameFromNative(name),
                             .Kind = isFile ? TDeviceObjectKind::File : TDeviceObjectKind::Folder,
                             .Created = QDateTime::fromSecsSinceEpoch(born.tv_sec),
                             .Modified = QDateTime::fromSecsSinceEpoch(facts.stx_mtime.tv_sec),
                             .Size = isFile ? int64_t(facts.stx_size) : -1,
                             .LocalName = fFolder + id};
    }

    // Serves only to build LocalName: "/media/card" and the ID "/DCIM/A.JPG" give
    // "/media/card/DCIM/A.JPG". All access goes through fRoot.
    QString fFolder;
    QString fStorageName;
    THandle fRoot;
    std::atomic<int> fCancels = 0;
};

// A missing file gives an empty string, so callers can compare without asking whether the fact
// exists. Trimming removes the line end that the kernel appends.
QString KernelFact(const QString& fileName) {
    QFile file(fileName);
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.read(256)).trimmed() : QString();
}

// Two cards in the same reader differ only by this number.
QString VolumeSerial(const QString& deviceFile) {
    // QDir::System is needed because these links lead to device files, which the list would
    // otherwise omit. `deviceFile` must be canonical to match.
    for (const QFileInfo& link : QDir("/dev/disk/by-uuid").entryInfoList(QDir::System | QDir::Files))
        if (link.canonicalFilePath() == deviceFile)
            return link.fileName();
    return deviceFile;
}

}

std::vector<TDrive> ListRemovableDrives() {
    std::vector<TDrive> drives;
    for (const QStorageInfo& volume : MountedVolumes()) {
        if (!volume.device().startsWith("/dev/") || !volume.isReady() || volume.isRoot())
            continue;
        const QFileInfo device(QFileInfo(QFile::decodeName(volume.device())).canonicalFilePath());
        QString disk = QFileInfo("/sys/class/block/" + device.fileName()).canonicalFilePath();
        // The facts belong to the disk, not to its partition. For sdb1 the path ends in "sdb/sdb1"
        // and contains "partition", so its parent "sdb" is taken.
        if (QFile::exists(disk + "/partition"))
            disk = QFileInfo(disk).path();
        // A card in a built-in slot is not marked as removable, but has the type "SD".
        if (KernelFact(disk + "/removable") != u"1" && KernelFact(disk + "/device/type") != u"SD")
            continue;
        const QString vendor = KernelFact(disk + "/device/vendor");
        const QString model = KernelFact(disk + "/device/model");
        const QString name = volume.name().isEmpty() ? QDir(volume.rootPath()).dirName() : volume.name();
        const QString id = MakeDeviceId({"drive", vendor, model, VolumeSerial(device.filePath())});
        drives.push_back({{id, name, model, vendor, device.filePath()}, volume.rootPath()});
    }
    return drives;
}

std::unique_ptr<IPortableDevice> OpenFolderDevice(const QString& folder, const QString& storageName) {
    return std::make_unique<TFolderDevice>(folder, storageName);
}

}
