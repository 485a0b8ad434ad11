#include "platform/files/files.h"

#include <cerrno>
#include <vector>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "platform/files/native_names.h"
#include <QDir>
#include <QRandomGenerator>

namespace pixolan {

QString RandomFileName(const QString& prefix, const QString& extension) {
    uint32_t number = QRandomGenerator::system()->generate();
    return prefix + '-' + QString::number(number, 16).toUpper().rightJustified(8, '0') + extension;
}

static TFileStream::TOpenFile CreateUnderNewName(const QString& folder, const QString& prefix,
                                                 const QString& extension, mode_t permissions,
                                                 const QString& shownName = {}) {
    for (;;) {
        QString name = QDir(folder).filePath(RandomFileName(prefix, extension));
        int handle = open(NativeName(name).constData(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, permissions);
        if (handle >= 0)
            return {handle, name};
        if (errno != EEXIST && errno != EINTR)
            throw EFileError("Cannot create", shownName.isEmpty() ? name : shownName);
    }
}

TTemporaryFile::TTemporaryFile(const QString& folder, const QString& prefix, const QString& extension)
    : TFileStream(CreateUnderNewName(folder.isEmpty() ? QDir::tempPath() : folder, prefix, extension, 0600)) {
}

TTemporaryFile::~TTemporaryFile() {
    Unlink();
}

void TTemporaryFile::Unlink() {
    if (fHasName)
        unlink(NativeName(FileName()).constData());
    fHasName = false;
}

// The file that a chain of links ends at, also when it doesn't exist yet.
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

// Tags of file managers and access lists are extended attributes.
static void CopyAttributes(const QByteArray& from, int to) {
    std::vector<char> names(64 * 1024);
    ssize_t length = listxattr(from.constData(), names.data(), names.size());
    for (ssize_t at = 0; at < length; at += ssize_t(strlen(&names[at])) + 1) {
        const char* name = &names[at];
        if (strncmp(name, "user.", 5) != 0 && strcmp(name, "system.posix_acl_access") != 0)
            continue;
        std::vector<char> value(64 * 1024);
        ssize_t size = getxattr(from.constData(), name, value.data(), value.size());
        if (size >= 0)
            fsetxattr(to, name, value.data(), size_t(size), 0);
    }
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
    QString folder = fTarget.left(fTarget.lastIndexOf('/') + 1);
    fStream = std::make_unique<TFileStream>(CreateUnderNewName(
        folder.isEmpty() ? "." : folder, UnfinishedFilePrefix, ".tmp", exists ? 0600 : 0666, fTarget));
}

TFileReplacement::~TFileReplacement() {
    if (fStream)
        unlink(NativeName(fStream->FileName()).constData());
}

void TFileReplacement::Commit() {
    QByteArray target = NativeName(fTarget);
    struct stat old;
    if (stat(target.constData(), &old) == 0) {
        // Who may not give the file to its old owner saves it as his own, in its old group where he is a
        // member.
        const bool isSameOwner = fchown(fStream->Handle(), old.st_uid, old.st_gid) == 0;
        [[maybe_unused]] const bool isSameGroup =
            isSameOwner || fchown(fStream->Handle(), uid_t(-1), old.st_gid) == 0;
        fchmod(fStream->Handle(), old.st_mode & (isSameOwner ? 07777 : 0777));
        CopyAttributes(target, fStream->Handle());
    }
    // Otherwise a power cut could leave the new name with an empty file.
    fStream->Sync();
    if (rename(NativeName(fStream->FileName()).constData(), target.constData()) != 0)
        throw EFileError("Cannot write", fTarget);
    fStream.reset();
}

}
