#include "platform/files/folder_monitor.h"

#include <cerrno>
#include <cstring>
#include <map>
#include <optional>
#include <set>

#include <QDir>
#include <QFileInfo>
#include <fcntl.h>
#include <mntent.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include "platform/errors.h"
#include "platform/files/native_names.h"
#include <sys/stat.h>

namespace pixolan {

namespace {

constexpr uint32_t Events = IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_MODIFY | IN_CLOSE_WRITE |
                            IN_ATTRIB | IN_DELETE_SELF | IN_MOVE_SELF | IN_ONLYDIR;

// The second half of a rename follows the first at once; without it the file has left the folder.
constexpr int RenameWait = 20; // ms

QString SystemText(int code) {
    return QString::fromLocal8Bit(std::strerror(code));
}

constexpr char MountTable[] = "/proc/self/mounts";

// Returns what is mounted at the folder and at those that contain it.
QByteArrayList MountsAround(const QByteArray& folder) {
    QByteArrayList mounts;
    FILE* const table = setmntent(MountTable, "r");
    mntent mount;
    char texts[4096];
    while (table && getmntent_r(table, &mount, texts, sizeof texts))
        if (const QByteArray place = mount.mnt_dir; place == "/" || (folder + '/').startsWith(place + '/'))
            mounts << mount.mnt_fsname + (' ' + place);
    if (table)
        endmntent(table);
    return mounts;
}

}

class TFolderMonitor::TWorker {
public:
    TWorker(const QString& folder, bool subFolders, TEventHandler onEvent, TErrorHandler onError)
        : fFolder(folder), fSubFolders(subFolders), fTellEvent(std::move(onEvent)),
          fTellError(std::move(onError)), fNotify(inotify_init1(IN_CLOEXEC | IN_NONBLOCK)),
          fStop(eventfd(0, EFD_CLOEXEC)), fMountTable(open(MountTable, O_RDONLY | O_CLOEXEC)) {
        WatchWay();
        // Looked up before the folder is watched, so that no change in between is missed.
        fPlace = NativeName(QFileInfo(folder).canonicalFilePath());
        fMounts = MountsAround(fPlace);
        fRoot = fNotify < 0 || fStop < 0 ? -1 : inotify_add_watch(fNotify, NativeName(folder), Events);
        if (fRoot < 0) {
            const int error = errno;
            Close();
            throw EFileError(QStringLiteral("%1: %2").arg(folder, SystemText(error)));
        }
        fNames[fRoot] = QString();
        if (fSubFolders)
            WatchInside(QString(), false);
    }
    ~TWorker() { Close(); }

    void Stop() {
        const uint64_t one = 1;
        [[maybe_unused]] const ssize_t written = write(fStop, &one, sizeof one);
    }

    void Run() {
        while (!fEnded) {
            // The table of mounts reports a change as an error.
            pollfd files[] = {{fStop, POLLIN, 0}, {fNotify, POLLIN, 0}, {fMountTable, 0, 0}};
            const int ready = poll(files, std::size(files), fMovedAway ? RenameWait : -1);
            if (files[0].revents || (ready < 0 && errno != EINTR))
                return;
            if (ready == 0)
                MovedOut();
            if (files[1].revents)
                ReadEvents();
            if (files[2].revents && !fEnded && MountsAround(fPlace) != fMounts)
                End();
        }
    }

private:
    void Close() {
        if (fNotify >= 0)
            close(fNotify);
        if (fStop >= 0)
            close(fStop);
        if (fMountTable >= 0)
            close(fMountTable);
    }

    // Another folder may have taken the place of this one.
    void End() {
        fEnded = true;
        fTellError(ENOENT, QStringLiteral("%1: %2").arg(fFolder, SystemText(ENOENT)));
    }

    // Watches all names on the way to the folder. The folder itself doesn't report that it was deleted while
    // a program, such as a terminal, works in it, or that a link on the way leads elsewhere. Must be called
    // before the folder is watched, as a link may lead to one of those on the way.
    void WatchWay() {
        constexpr uint32_t changes = IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_ONLYDIR;
        QByteArray way = NativeName(QDir::cleanPath(AbsoluteName(fFolder)));
        for (qsizetype end; (end = way.lastIndexOf('/')) >= 0 && way.size() > 1; way.truncate(end)) {
            const int watch = inotify_add_watch(fNotify, way.left(std::max<qsizetype>(end, 1)), changes);
            fWay.emplace(watch, way.mid(end + 1));
        }
    }

    void Report(TFolderEvent event, const QString& name, bool isFolder, bool isAttribute = false) {
        fTellEvent({event, name, isFolder, isAttribute});
    }

    // Watches the folders inside `name`. Entries that were made before the watch existed never cause an
    // event, so the content of a new folder is reported here.
    void WatchInside(const QString& name, bool isNew) {
        for (const QString& entry : ListFolder(fFolder + '/' + name)) {
            const QString inner = name.isEmpty() ? entry : name + '/' + entry;
            struct stat status;
            const bool isFolder =
                lstat(NativeName(fFolder + '/' + inner), &status) == 0 && S_ISDIR(status.st_mode);
            if (isNew && fReported.insert(inner).second)
                Report(TFolderEvent::Added, inner, isFolder);
            if (isFolder)
                WatchFolder(inner, isNew);
        }
    }

    void WatchFolder(const QString& name, bool isNew) {
        const QByteArray path = NativeName(fFolder + '/' + name);
        const int watch = inotify_add_watch(fNotify, path, Events | IN_DONT_FOLLOW);
        if (watch >= 0) {
            fNames[watch] = name;
            WatchInside(name, isNew);
        } else if (errno == ENOSPC && !fLimitReported) {
            fLimitReported = true;
            fTellError(ENOSPC, QStringLiteral("Too many folders to watch"));
        }
    }

    void RenameFolder(const QString& from, const QString& to) {
        for (auto& [watch, name] : fNames)
            if (name == from || name.startsWith(from + '/'))
                name = to + name.mid(from.size());
    }

    // Ends a rename without a second half: the entry has left the watched folder.
    void MovedOut() {
        const TMove move = *std::exchange(fMovedAway, std::nullopt);
        if (move.IsFolder)
            for (const auto& [watch, name] : fNames)
                if (name == move.Name || name.startsWith(move.Name + '/'))
                    inotify_rm_watch(fNotify, watch);
        Report(TFolderEvent::Removed, move.Name, move.IsFolder);
    }

    void ReadEvents() {
        alignas(inotify_event) char buffer[64 * 1024];
        const ssize_t length = read(fNotify, buffer, sizeof buffer);
        for (ssize_t at = 0; at < length && !fEnded;) {
            const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
            at += ssize_t(sizeof(inotify_event) + event->len);
            Handle(*event);
        }
        // Once no event is waiting, the events of all entries that were found early have arrived.
        int waiting = 0;
        if (ioctl(fNotify, FIONREAD, &waiting) == 0 && waiting == 0)
            fReported.clear();
    }

    void Handle(const inotify_event& event) {
        if (event.mask & IN_Q_OVERFLOW) {
            fTellError(EventsLost, QStringLiteral("Too many changes at once: some are lost"));
            if (fSubFolders)
                WatchInside(QString(), false);
            return;
        }
        if (event.mask & IN_IGNORED) {
            fNames.erase(event.wd);
            return;
        }
        const bool isRootGone =
            event.wd == fRoot && (event.mask & (IN_DELETE_SELF | IN_MOVE_SELF | IN_UNMOUNT));
        if (isRootGone || (event.len > 0 && fWay.contains({event.wd, &event.name[0]})))
            return End();
        const auto watch = fNames.find(event.wd);
        if (event.len == 0 || watch == fNames.end())
            return;
        const QString leaf = NameFromNative(&event.name[0]);
        const QString name = watch->second.isEmpty() ? leaf : watch->second + '/' + leaf;
        const bool isFolder = event.mask & IN_ISDIR;

        if (event.mask & IN_MOVED_TO) {
            MovedIn(event.cookie, name, isFolder);
            return;
        }
        if (fMovedAway)
            MovedOut();
        if (event.mask & IN_MOVED_FROM) {
            fReported.erase(name);
            fMovedAway = TMove{event.cookie, name, isFolder};
        } else if (event.mask & IN_CREATE) {
            if (fReported.erase(name) > 0)
                return;
            Report(TFolderEvent::Added, name, isFolder);
            if (isFolder && fSubFolders)
                WatchFolder(name, true);
        } else if (event.mask & IN_DELETE) {
            fReported.erase(name);
            Report(TFolderEvent::Removed, name, isFolder);
        } else if (event.mask & (IN_MODIFY | IN_CLOSE_WRITE | IN_ATTRIB)) {
            Report(TFolderEvent::Modified, name, isFolder, event.mask & IN_ATTRIB);
        }
    }

    void MovedIn(uint32_t cookie, const QString& name, bool isFolder) {
        if (fMovedAway && fMovedAway->Cookie == cookie) {
            const TMove move = *std::exchange(fMovedAway, std::nullopt);
            if (isFolder)
                RenameFolder(move.Name, name);
            Report(TFolderEvent::RenamedOld, move.Name, isFolder);
            Report(TFolderEvent::RenamedNew, name, isFolder);
            return;
        }
        if (fMovedAway)
            MovedOut();
        Report(TFolderEvent::Added, name, isFolder);
        if (isFolder && fSubFolders)
            WatchFolder(name, false);
    }

    struct TMove {
        uint32_t Cookie;
        QString Name;
        bool IsFolder;
    };

    const QString fFolder;
    const bool fSubFolders;
    const TEventHandler fTellEvent;
    const TErrorHandler fTellError;
    const int fNotify;
    const int fStop;
    const int fMountTable;
    int fRoot = -1;
    QByteArray fPlace;                         // the folder's own path, without links
    QByteArrayList fMounts;                    // around it
    std::set<std::pair<int, QByteArray>> fWay; // the folders that lead to it, and the next name in each
    std::map<int, QString> fNames;             // watched folders
    std::set<QString> fReported;               // new entries that were found before their event came
    std::optional<TMove> fMovedAway;           // the first half of a rename
    bool fLimitReported = false;
    bool fEnded = false;
};

TFolderMonitor::TFolderMonitor(const QString& folder, bool subFolders, TEventHandler onEvent,
                               TErrorHandler onError)
    : fWorker(std::make_unique<TWorker>(folder, subFolders, std::move(onEvent), std::move(onError))),
      fThread([worker = fWorker.get()] { worker->Run(); }) {}

TFolderMonitor::~TFolderMonitor() {
    fWorker->Stop();
    fThread.join();
}

}
