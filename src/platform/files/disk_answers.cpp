/*
 * Tells whether a file lies on a network mount and whether the server of that mount still reacts.
 * Find picks the mount from a copy of the mount table and keeps one TShare for each share folder.
 * TShare lets a detached thread call statvfs, and the caller waits for it for about three seconds
 * at most. While that call is pending, later questions get false at once, so a silent server
 * doesn't delay the GUI thread again for each file.
 */
#include "platform/files/disk_answers.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include <QDir>
#include <QFileInfo>
#include <mntent.h>
#include <sys/statvfs.h>

#include "platform/desktop/dialogs.h"
#include "platform/files/native_names.h"

namespace pixolan {

namespace {

using namespace std::chrono_literals;
using TClock = std::chrono::steady_clock;

// Asks the server of a share in a separate thread, which may be blocked for ever.
class TShare : public std::enable_shared_from_this<TShare> {
public:
    explicit TShare(QByteArray folder) : fFolder(std::move(folder)) {}

    bool Answers() {
        constexpr auto patience = 3s; // disks at rest need a moment
        std::unique_lock lock(fLock);
        // An answer holds for one second before the server is asked again.
        if (!fIsAsked && TClock::now() - fAnswered < 1s)
            return true;
        if (fIsAsked) // an earlier call has waited for the answer already
            return false;
        try {
            fIsAsked = true;
            // The thread owns a reference, as it may outlive this call by any time.
            std::thread([share = shared_from_this()] { share->Ask(); }).detach();
        } catch (const std::system_error&) {
            fIsAsked = false;
        }
        // Waiting releases the lock, which Ask needs to report. After a timeout fIsAsked stays
        // true until the server reacts; if no thread could start, it is false and the result is
        // true at once.
        return fChanged.wait_for(lock, patience, [this] { return !fIsAsked; });
    }

private:
    void Ask() {
        struct statvfs facts; // not cached, so the server must answer
        // The result is ignored, since an error is an answer too. The lock isn't held here, or
        // Answers would block as well.
        statvfs(fFolder.constData(), &facts);
        const std::lock_guard lock(fLock);
        fAnswered = TClock::now();
        fIsAsked = false;
        fChanged.notify_all();
    }

    const QByteArray fFolder;
    std::mutex fLock;
    std::condition_variable fChanged;
    bool fIsAsked = false;
    TClock::time_point fAnswered;
};

bool IsRemote(const mntent& mount) {
    const QByteArrayView type(mount.mnt_type);
    // These are prefixes: "nfs" also covers "nfs4", and "fuse." covers "fuse.sshfs".
    constexpr const char* remote[] = {"nfs", "cifs", "smb", "fuse.", "9p", "ceph", "afs", "ncp", "coda"};
    return std::ranges::any_of(remote, [&](const char* kind) { return type.startsWith(kind); });
}

// Only for the GUI thread.
class TShares {
public:
    TShare* Find(const QByteArray& fileName) {
        if (TClock::now() - fRead > 1s)
            ReadMounts();
        for (const TMount& mount : fMounts)
            if ((fileName + '/').startsWith(mount.Folder + '/')) {
                // With many shares the key includes the next folder: for a mount at "/m",
                // "/m/photos/a.jpg" belongs to "/m/photos".
                const qsizetype end = mount.HasManyShares ? fileName.indexOf('/', mount.Folder.size() + 1)
                                                          : mount.Folder.size();
                std::shared_ptr<TShare>& share = fShares[fileName.left(end)];
                if (!share)
                    share = std::make_shared<TShare>(fileName.left(end));
                // Stays valid, as no entry is ever removed from the map.
                return share.get();
            }
        return nullptr;
    }

private:
    struct TMount {
        QByteArray Folder;
        bool HasManyShares; // one folder for each share that the desktop has opened
    };

    void ReadMounts() {
        fMounts.clear();
        FILE* const table = setmntent("/proc/self/mounts", "r");
        while (const mntent* mount = table ? getmntent(table) : nullptr)
            if (IsRemote(*mount))
                fMounts.push_back({mount->mnt_dir, QByteArrayView(mount->mnt_type) == "fuse.gvfsd-fuse"});
        if (table)
            endmntent(table);
        fRead = TClock::now();
    }

    TClock::time_point fRead;
    std::vector<TMount> fMounts;
    std::map<QByteArray, std::shared_ptr<TShare>> fShares; // by their folders
};

}

static TShare* ShareOf(const QString& fileName) {
    static auto* const shares = new TShares;
    return shares->Find(NativeName(fileName));
}

bool DiskAnswers(const QString& fileName) {
    TShare* const share = CanShowDialogs() ? ShareOf(fileName) : nullptr;
    return !share || share->Answers();
}

bool IsOnShare(const QString& fileName) {
    return ShareOf(fileName);
}

std::vector<QStorageInfo> MountedVolumes() {
    std::vector<QStorageInfo> volumes;
    FILE* const table = setmntent("/proc/self/mounts", "r");
    mntent mount;
    char texts[4096];
    // getmntent_r fills buffers of this call, so DiskAnswers can read the table with getmntent
    // during the loop.
    while (table && getmntent_r(table, &mount, texts, sizeof texts)) {
        const QString folder = QFile::decodeName(mount.mnt_dir);
        // A look at an automatic mount point would mount it.
        if (QByteArrayView(mount.mnt_type) != "autofs" && (!IsRemote(mount) || DiskAnswers(folder)))
            volumes.emplace_back(folder);
    }
    if (table)
        endmntent(table);
    return volumes;
}

bool IsSameFile(const QString& fileName, const QString& other) {
    // Both shares are asked first, since QFileInfo would block on a silent one.
    return DiskAnswers(fileName) && DiskAnswers(other) && QFileInfo::exists(fileName) &&
           QFileInfo(fileName) == QFileInfo(other);
}

}
