// Watches a folder and reports its changes as events on the GUI thread.
#pragma once

#include <functional>
#include <memory>

#include <QString>

#include "platform/controls/messages.h"
#include "platform/events.h"
#include "platform/files/folder_monitor.h"
#include "platform/set.h"

namespace pixolan {

enum TWatchOption : uint8_t {
    woFileName,
    woFolderName,
    woAttributes,
    woSize,
    woLastWrite,
    woLastAccess, // never reported: a handler that reads the file would cause the next event
    woCreation,
    woSecurity
};
using TWatchOptions = TSet<TWatchOption, uint8_t>;

enum TWatchAction : uint8_t { waAdded, waRemoved, waModified, waRenamedOld, waRenamedNew };
using TWatchActions = TSet<TWatchAction, uint8_t>;

class TPXFolderWatch : public TEventSource {
public:
    TPXFolderWatch();
    ~TPXFolderWatch();

    // Watches `path`, or `Path` when it is empty; raises EPXException "No Path!" when both are empty. Does
    // nothing when there is no such folder.
    void Start(const QString& path = {});
    void Stop();
    bool Running() const { return fMonitor != nullptr; }

    // Changing any of these restarts a running watch.
    const QString& Path() const { return fPath; }
    void SetPath(const QString& path);
    bool WatchSubTree() const { return fWatchSubTree; }
    void SetWatchSubTree(bool watch) { Change(fWatchSubTree, watch); }
    TWatchOptions WatchOptions() const { return fWatchOptions; }
    void SetWatchOptions(TWatchOptions options) { Change(fWatchOptions, options); }
    TWatchActions WatchActions() const { return fWatchActions; }
    void SetWatchActions(TWatchActions actions) { Change(fWatchActions, actions); }
    // Whether the watch starts as soon as there is a path.
    bool AutoStart() const { return fAutoStart; }
    void SetAutoStart(bool autoStart);

    // Called when a file or folder has changed, except for temporary files with a tilde in their names.
    std::function<void(void* Sender, TWatchAction action, const QString& fileName)> OnNotify;
    // Called when the watch has started, stopped or changed what it watches.
    std::function<void(void* Sender)> OnChange;
    // `code` 1022 means that changes were lost, so the folder has to be read again.
    std::function<void(void* Sender, int code, const QString& message)> OnError;

private:
    struct TQueue;

    template <typename T>
    void Change(T& field, T value) {
        if (field == value)
            return;
        field = value;
        Restart();
    }
    void Restart();
    void Changed();
    bool IsWanted(const TFolderEventInfo& event) const;
    void Deliver();
    void TellNext();

    QString fPath;
    bool fWatchSubTree = false;
    bool fAutoStart = false;
    TWatchOptions fWatchOptions = TWatchOptions::FromBits(0xFF);
    TWatchActions fWatchActions = TWatchActions::FromBits(0x1F);
    TMessageReceiver fReceiver;
    std::shared_ptr<TQueue> fQueue; // filled by the running monitor
    int fTellings = 0;              // how deep Deliver is nested, as handlers may process events
    int fPutOff = 0;                // messages put off because the nesting was too deep
    std::unique_ptr<TFolderMonitor> fMonitor;
};

}
