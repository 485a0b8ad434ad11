// Finding and opening scanners. Callable from any thread: the work is done on one thread of its own, and
// while the GUI thread waits for what may take long, its windows stay alive.
#pragma once

#include <functional>
#include <optional>

#include "platform/engines/scanner_engine.h"

namespace pixolan {

// The list of the last search. Nothing when the drivers are not installed or fail.
std::optional<std::vector<TScannerInfo>> ListScanners();
// The next list comes from a new search.
void ForgetScanners();
// Of the drivers.
QString ScannerDriverVersion();

// Asked some fifty times a second while a scan runs, on the thread that waits for it.
using TShouldStop = std::function<bool()>;

// An open scanner. All who have the same one open share its handle and so its settings; who opens it while
// others have it leaves it with the settings that he has found. Other programs can have it when the last of
// them is gone.
class TScanner {
public:
    // Raises EScanError. A scanner that has another id by now is found by its name: see `Info`. Who gives a
    // `keeper`, any address of his own, finds the scanner as he left it when he comes back within a few
    // seconds and nobody else has opened it meanwhile. Opening takes a second or more.
    explicit TScanner(const TScannerInfo& info, const void* keeper = nullptr);
    ~TScanner();
    TScanner(const TScanner&) = delete;
    TScanner& operator=(const TScanner&) = delete;

    // It is closed after its last user, as without a keeper.
    void DontKeep() { fKeeper = nullptr; }
    // Closes what is kept for him, or for all.
    static void CloseKept(const void* keeper = nullptr);

    const TScannerInfo& Info() const { return fInfo; }
    // As they were after the last change, which ends all references into them.
    const TScanOptions& Options() const { return fOptions; }
    // False when there is no such active option, the value is refused, or the scanner is scanning.
    bool SetOption(const QString& name, const QVariant& value);

    // For TScanJob. The first two raise EScanError, also for a stop.

    TScanFrame Start(const TShouldStop& shouldStop);
    // Fills the buffer, or as many whole `unit`s of it as have come after a tenth of a second or at the end
    // of the frame.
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

// Null unless it is active.
const TScanOption* FindOption(const TScanOptions& options, QStringView name);

}
