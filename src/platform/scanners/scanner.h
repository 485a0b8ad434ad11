// Finding and opening scanners, from any thread. The work is done in a thread of its own. While the GUI
// thread waits for slow operations, its windows stay alive.
#pragma once

#include <functional>
#include <optional>

#include "platform/engines/scanner_engine.h"

namespace pixolan {

// Searches at the first call, and returns the same list later. Returns nothing when the drivers are not
// installed or fail.
std::optional<std::vector<TScannerInfo>> ListScanners();
// Makes the next call of ListScanners search again.
void ForgetScanners();
QString ScannerDriverVersion();

// Called some fifty times a second while a scan runs, in the thread that waits for it.
using TShouldStop = std::function<bool()>;

// An open scanner. All objects for the same scanner share its handle and so its settings. An object that is
// created while there are others restores their settings at its end. Other programs can use the scanner when
// the last object is gone.
class TScanner {
public:
    // Opening takes a second or more, and raises EScanError. A scanner whose id has changed is found by its
    // name: see `Info`.
    //
    // With a `keeper`, any address that belongs to the caller, the scanner stays open for a few seconds after
    // its last user. The caller then finds it with the same settings, unless somebody else has opened it
    // meanwhile.
    explicit TScanner(const TScannerInfo& info, const void* keeper = nullptr);
    ~TScanner();
    TScanner(const TScanner&) = delete;
    TScanner& operator=(const TScanner&) = delete;

    // Makes the scanner close after its last user, as without a keeper.
    void DontKeep() { fKeeper = nullptr; }
    // Closes the scanners that are kept open for `keeper`, or for all keepers.
    static void CloseKept(const void* keeper = nullptr);

    const TScannerInfo& Info() const { return fInfo; }
    // The options as they were after the last change. Each change invalidates references to them.
    const TScanOptions& Options() const { return fOptions; }
    // Returns false when there is no such active option, the value is refused, or the scanner is scanning.
    bool SetOption(const QString& name, const QVariant& value);

    // For TScanJob. `Start` and `Read` raise EScanError, also when `shouldStop` ends them.

    TScanFrame Start(const TShouldStop& shouldStop);
    // Fills the buffer. After a tenth of a second, or at the end of the frame, it returns with as many whole
    // `unit`s of bytes as have arrived.
    struct TRead {
        int64_t Count = 0;
        bool HasEnded = false;
    };
    TRead Read(std::span<uint8_t> buffer, int64_t unit, const TShouldStop& shouldStop);
    void End();

private:
    struct THandle;
    using TStopFlag = const std::atomic<bool>&;
    void RunStoppable(const std::function<void(TStopFlag stopped)>& work, const TShouldStop& shouldStop);
    void Open();
    void Release();

    TScannerInfo fInfo;
    const void* fKeeper;
    THandle* fHandle = nullptr;
    TScanOptions fOptions;
    QByteArray fSettingsOfOthers;
};

// Returns null when there is no active option of this name.
const TScanOption* FindOption(const TScanOptions& options, QStringView name);

}
