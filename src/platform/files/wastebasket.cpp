#include "platform/files/wastebasket.h"

#include <array>
#include <optional>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDateTime>
#include <QStandardPaths>

#include "platform/errors.h"
#include "platform/files/native_names.h"

namespace pixolan {

namespace {

namespace fs = std::filesystem;

struct TWastebasket {
    fs::path Folder;
    fs::path Base;  // what the recorded names are relative to; empty: the root
    int Reason = 0; // the error when it can't be made
};

// Identifies a mount, within which files can be moved. The disk alone doesn't suffice, as a part of it may be
// mounted in a second place.
std::optional<std::array<uint64_t, 3>> MountOf(const fs::path& path) {
    struct statx status {};
    if (statx(AT_FDCWD, path.c_str(), 0, STATX_BASIC_STATS | STATX_MNT_ID, &status) != 0)
        return std::nullopt;
    return {{status.stx_dev_major, status.stx_dev_minor, status.stx_mnt_id}};
}

// Returns 0, or the error when there is no such folder.
int MakeFolder(const fs::path& folder) {
    if (mkdir(folder.c_str(), 0700) == 0)
        return 0;
    const int reason = errno;
    std::error_code error;
    return fs::is_directory(folder, error) ? 0 : reason;
}

int MakeShelves(const fs::path& basket) {
    int reason = 0;
    for (const fs::path& folder : {basket, basket / "files", basket / "info"})
        if (reason == 0)
            reason = MakeFolder(folder);
    return reason;
}

// Fails when the folder doesn't belong to the user: on a shared disk, somebody else may have put a link or
// another folder there.
int MakeOwnBasket(const fs::path& basket) {
    if (const int reason = MakeFolder(basket))
        return reason;
    struct stat status;
    const bool isOwn =
        lstat(basket.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == getuid();
    return isOwn ? MakeShelves(basket) : EPERM;
}

TWastebasket FindWastebasket(const fs::path& folder) {
    const auto mount = MountOf(folder);
    const fs::path data = NativeName(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation))
                              .constData(),
                   home = data / "Trash";
    std::error_code error;
    fs::create_directories(data, error);
    fs::path existing = home;
    while (!MountOf(existing) && existing.has_relative_path())
        existing = existing.parent_path();
    if (MountOf(existing) == mount)
        return {home, {}, MakeShelves(home)};

    fs::path top = folder;
    while (top.has_relative_path() && MountOf(top.parent_path()) == mount)
        top = top.parent_path();
    const std::string user = std::to_string(getuid());
    struct stat shared;
    if (lstat((top / ".Trash").c_str(), &shared) == 0 && S_ISDIR(shared.st_mode) &&
        (shared.st_mode & S_ISVTX) && MakeOwnBasket(top / ".Trash" / user) == 0)
        return {top / ".Trash" / user, top};
    const fs::path own = top / (".Trash-" + user);
    return {own, top, MakeOwnBasket(own)};
}

QByteArray InfoText(const fs::path& recorded) {
    return "[Trash Info]\nPath=" + QByteArray(recorded.c_str()).toPercentEncoding("/") +
           "\nDeletionDate=" + QDateTime::currentDateTime().toString("yyyy-MM-ddTHH:mm:ss").toLatin1() + '\n';
}

}

// Creating the info file reserves the name.
void MoveToWastebasket(const fs::path& path) {
    auto failure = [&](int reason) {
        return EFileError("Cannot move \"%s\" to the wastebasket", NameFromNative(path.c_str()), reason);
    };
    const fs::path original = fs::canonical(path.parent_path()) / path.filename();
    const TWastebasket basket = FindWastebasket(original.parent_path());
    if (basket.Reason != 0)
        throw failure(basket.Reason);
    const QByteArray text =
        InfoText(basket.Base.empty() ? original : original.lexically_relative(basket.Base));
    // Leaves room for the number and ".trashinfo".
    const std::string stem = path.filename().string().substr(0, 230);
    for (int number = 1;; ++number) {
        const std::string name = number == 1 ? stem : stem + "." + std::to_string(number);
        const fs::path info = basket.Folder / "info" / (name + ".trashinfo"),
                       target = basket.Folder / "files" / name;
        if (std::error_code error; fs::exists(fs::symlink_status(target, error)))
            continue;
        const int file = open(info.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (file < 0 && errno == EEXIST)
            continue;
        if (file < 0)
            throw failure(errno);
        const bool written = write(file, text.constData(), size_t(text.size())) == text.size();
        if (close(file) == 0 && written && rename(original.c_str(), target.c_str()) == 0)
            return;
        const int reason = written ? errno : ENOSPC;
        unlink(info.c_str());
        throw failure(reason);
    }
}

}
