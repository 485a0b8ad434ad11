// A folder whose changes come as events on the GUI thread.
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
    woLastAccess, // never reported: whoever reads a file because of an event would cause the next one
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

    // Watches `path`, or `Path` when it is empty; without either it raises EPXException "No Path!". A folder
    // that does not exist starts nothing.
    void Start(const QString& path = {});
    void Stop();
    bool Running() const { return fMonitor != nullptr; }

    // A change of any of these starts a running watch anew.
    const QString& Path() const { return fPath; }
    void SetPath(const QString& path);
    bool WatchSubTree() const { return fWatchSubTree; }
    void SetWatchSubTree(bool watch) { Change(fWatchSubTree, watch); }
    TWatchOptions WatchOptions() const { return fWatchOptions; }
    void SetWatchOptions(TWatchOptions options) { Change(fWatchOptions, options); }
    TWatchActions WatchActions() const { return fWatchActions; }
    void SetWatchActions(TWatchActions actions) { Change(fWatchActions, actions); }
    // Start as soon as there is a path.
    bool AutoStart() const { return fAutoStart; }
    void SetAutoStart(bool autoStart);

    // A file or folder changed. Temporary files whose names hold a tilde are left out.
    std::function<void(void* Sender, TWatchAction action, const QString& fileName)> OnNotify;
    // The watch started, stopped or changed what it looks at.
    std::function<void(void* Sender)> OnChange;
    // `code` 1022: changes were lost, so the folder has to be read again.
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
    std::shared_ptr<TQueue> fQueue; // of the running monitor
    int fTellings = 0;              // one inside the other, where handlers let events in
    int fPutOff = 0;                // messages that came too deep in them
    std::unique_ptr<TFolderMonitor> fMonitor;
};

}
