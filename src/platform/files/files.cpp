#include "platform/files/files.h"

#include <cerrno>
#include <cstring>
#include <functional>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/attributes.h"
#include "platform/files/native_names.h"
#include "platform/files/sync_together.h"
#include <QDir>
#include <QRandomGenerator>

namespace pixolan {

QString RandomFileName(const QString& prefix, const QString& extension) {
    uint32_t number = QRandomGenerator::system()->generate();
    return prefix + '-' + QString::number(number, 16).toUpper().rightJustified(8, '0') + extension;
}

// Calls `take` with new names until one of them is free. `take` returns its result like functions of the
// system, and the last one is stored in `result`.
static QString TakeNewName(const QString& folder, const QString& prefix, const QString& extension,
                           int& result, const std::function<int(const char* name)>& take) {
    for (;;) {
        const QString name = QDir(folder).filePath(RandomFileName(prefix, extension));
        result = take(NativeName(name).constData());
        if (result >= 0 || (errno != EEXIST && errno != EINTR))
            return name;
    }
}

static TFileStream::TOpenFile CreateUnderNewName(const QString& folder, const QString& prefix,
                                                 const QString& extension, mode_t permissions) {
    int handle = -1;
    const QString name = TakeNewName(folder, prefix, extension, handle, [=](const char* name) {
        return open(name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, permissions);
    });
    return {handle, name};
}

// Qt returns an empty name for a folder that is gone, which would stand for the current one.
QString SystemTemporaryFolder() {
    const QString folder = QDir::tempPath();
    return folder.isEmpty() ? QStringLiteral("/tmp") : folder;
}

static TFileStream::TOpenFile CreateTemporary(const QString& folder, const QString& prefix,
                                              const QString& extension) {
    const TFileStream::TOpenFile file =
        CreateUnderNewName(folder.isEmpty() ? SystemTemporaryFolder() : folder, prefix, extension, 0600);
    if (file.Handle < 0)
        throw EFileError("Cannot create", file.Name);
    return file;
}

TTemporaryFile::TTemporaryFile(const QString& folder, const QString& prefix, const QString& extension)
    : TFileStream(CreateTemporary(folder, prefix, extension)) {}

TTemporaryFile::~TTemporaryFile() {
    Unlink();
}

void TTemporaryFile::Unlink() {
    if (fHasName)
        unlink(NativeName(FileName()).constData());
    fHasName = false;
}

// Returns the file at the end of a chain of links, even if it doesn't exist yet.
static QString FollowLinks(QString name) {
    for (int links = 0; links < 40; ++links) {
        char target[4096];
        ssize_t length = readlink(NativeName(name).constData(), target, sizeof target);
        if (length < 0)
            return name;
        QString link = NameFromNative(QByteArray(target, length));
        name = link.startsWith('/') ? link : name.left(name.lastIndexOf('/') + 1) + link;
    }
    throw EFileError("Cannot write", name, ELOOP);
}

static bool IsRefusal(int reason) {
    return reason == EACCES || reason == EPERM;
}

TFileReplacement::TFileReplacement(const QString& fileName, TWriteProtection protection)
    : fTarget(FollowLinks(fileName)) {
    QByteArray target = NativeName(fTarget);
    struct stat old;
    bool exists = stat(target.constData(), &old) == 0;
    if (exists && !S_ISREG(old.st_mode))
        throw EFileError("Cannot write", fTarget, S_ISDIR(old.st_mode) ? EISDIR : EINVAL);
    if (exists && protection == TWriteProtection::Obey &&
        faccessat(AT_FDCWD, target.constData(), W_OK, AT_EACCESS) != 0)
        throw EFileError("Cannot write", fTarget);
    const QString folder = fTarget.left(fTarget.lastIndexOf('/') + 1);
    if (CreateIn(folder.isEmpty() ? "." : folder, exists ? 0600 : 0666))
        return;
    if (!exists || !IsRefusal(errno))
        throw EFileError("Cannot create", fTarget);
    const TFileStream writable(fTarget, fmOpenReadWrite); // raises when the old file can't be changed either
    fKeepsOldFile = true;
    if (!CreateIn(SystemTemporaryFolder(), 0600))
        throw EFileError("Cannot create", fTarget);
}

// Returns the path by which a file without a name can be reached.
static QByteArray PathOfHandle(int handle) {
    return "/proc/self/fd/" + QByteArray::number(handle);
}

// Returns false with the reason in errno.
bool TFileReplacement::CreateIn(const QString& folder, mode_t permissions) {
    fFolder = folder;
    int handle = open(NativeName(folder).constData(), O_RDWR | O_TMPFILE | O_CLOEXEC, permissions);
    if (handle >= 0 && access(PathOfHandle(handle).constData(), F_OK) != 0)
        close(std::exchange(handle, -1));
    if (handle < 0) {
        const TFileStream::TOpenFile named =
            CreateUnderNewName(folder, UnfinishedFilePrefix, ".tmp", permissions);
        if (named.Handle < 0)
            return false;
        handle = named.Handle;
        fName = named.Name;
    }
    fStream = std::make_unique<TFileStream>(TFileStream::TOpenFile{handle, fTarget});
    return true;
}

TFileReplacement::~TFileReplacement() {
    if (!fName.isEmpty())
        unlink(NativeName(fName).constData());
}

const QString& TFileReplacement::Name() {
    if (!fName.isEmpty())
        return fName;
    int result = -1;
    const QByteArray file = PathOfHandle(fStream->Handle());
    const QString name = TakeNewName(fFolder, UnfinishedFilePrefix, ".tmp", result, [&](const char* name) {
        return linkat(AT_FDCWD, file.constData(), AT_FDCWD, name, AT_SYMLINK_FOLLOW);
    });
    if (result != 0)
        throw EFileError("Cannot write", fTarget);
    return fName = name;
}

// Reserves the space before it overwrites the first byte.
void TFileReplacement::WriteIntoOldFile() {
    TFileStream old(fTarget, fmOpenReadWrite);
    const int64_t size = fStream->Size();
    if (size > old.Size())
        old.SetSize(size);
    old.CopyFrom(*fStream);
    old.SetSize(size);
    old.Sync();
}

void TFileReplacement::Commit() {
    if (fKeepsOldFile)
        return WriteIntoOldFile();
    QByteArray target = NativeName(fTarget);
    struct stat old;
    const bool exists = stat(target.constData(), &old) == 0;
    if (exists) {
        // A user who may not give the file to its old owner becomes the owner. The file keeps its group if
        // the user is a member of it.
        const bool isSameOwner = fchown(fStream->Handle(), old.st_uid, old.st_gid) == 0;
        [[maybe_unused]] const bool isSameGroup =
            isSameOwner || fchown(fStream->Handle(), uid_t(-1), old.st_gid) == 0;
        fchmod(fStream->Handle(), old.st_mode & (isSameOwner ? 07777 : 0777));
        CopyAttributes(target, fStream->Handle());
    }
    // Without a sync, a power cut could leave the new name with an empty file.
    if (exists || !TSyncTogether::IsWaitedFor())
        fStream->Sync();
    if (rename(NativeName(Name()).constData(), target.constData()) == 0)
        fName.clear();
    // In a shared folder, such as /tmp, only the owner of a file may replace it.
    else if (exists && IsRefusal(errno))
        WriteIntoOldFile();
    else
        throw EFileError("Cannot write", fTarget);
}

}
