// Reports what happens in a folder.
#pragma once

#include <functional>
#include <memory>
#include <thread>

#include <QString>

namespace pixolan {

enum class TFolderEvent { Added, Removed, Modified, RenamedOld, RenamedNew };

struct TFolderEventInfo {
    TFolderEvent Event = TFolderEvent::Added;
    QString Name; // relative to the folder
    bool IsFolder = false;
    bool IsAttribute = false; // a modification of permissions, owner or dates only
};

// Watches a folder, and its subfolders if wanted, as long as the object lives. The handlers are called in a
// separate thread, the one for errors also by the constructor. Symbolic links inside the folder are not
// followed.
class TFolderMonitor {
public:
    // The code for too many changes at once, of which some are lost.
    static constexpr int EventsLost = 1022;

    using TEventHandler = std::function<void(const TFolderEventInfo&)>;
    // `code` is EventsLost or the system's error number. With ENOENT the watch has ended, as the folder is
    // gone or another one has taken its place.
    using TErrorHandler = std::function<void(int code, const QString& text)>;

    // Raises EFileError when the folder can't be watched.
    TFolderMonitor(const QString& folder, bool subFolders, TEventHandler onEvent, TErrorHandler onError);
    ~TFolderMonitor();
    TFolderMonitor(const TFolderMonitor&) = delete;
    TFolderMonitor& operator=(const TFolderMonitor&) = delete;

private:
    class TWorker;
    std::unique_ptr<TWorker> fWorker;
    std::thread fThread;
};

}
