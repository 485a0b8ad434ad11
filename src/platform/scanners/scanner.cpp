/*
 * Lets one thread of its own do the work on scanners, and shares open devices between TScanner
 * objects. Callers queue functions through RunBriefly, RunAtLength or RunStoppable and wait for
 * the result, which also brings errors back to them. Objects with the same scanner id use one
 * THandle that counts them, and the last one either closes the device or leaves it open for its
 * keeper. A scan goes from Start through Read to End, and no option can be set in between. The
 * list of found scanners is shared by all threads and has its own lock.
 */
#include "platform/scanners/scanner.h"

#include <condition_variable>
#include <csignal>
#include <deque>
#include <future>
#include <map>

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QScopeGuard>

#include "platform/controls/cursors.h"
#include "platform/controls/messages.h"
#include "platform/scanners/scan_settings.h"
#include "platform/text/distinct_names.h"

namespace pixolan {

using namespace std::chrono_literals;

namespace {

// Drivers don't support more than one thread. This one starts on first need and lives, like the engine, until
// the program ends.
class TScannerThread {
public:
    static bool IsCurrent() { return fIsCurrent; }

    static std::future<void> Post(std::function<void()> work) {
        // Created at the first call and never deleted, as the detached thread uses the queue and
        // the lock to the end.
        static auto* const thread = new TScannerThread;
        const std::lock_guard lock(thread->fLock);
        // Notifying before the work is in the queue does no harm: the lock is held until the
        // function returns, and the woken thread needs it to look.
        thread->fArrived.notify_one();
        return thread->fQueue.emplace_back(std::move(work)).get_future();
    }

private:
    TScannerThread() {
        std::thread([this] { Serve(); }).detach();
    }

    [[noreturn]] void Serve() {
        constexpr auto KeepingTime = 3s;
        fIsCurrent = true;
        // Drivers write to pipes and sockets whose other end may be closed when a scan is cancelled.
        sigset_t brokenPipe;
        sigemptyset(&brokenPipe);
        sigaddset(&brokenPipe, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);
        for (;;) {
            std::unique_lock lock(fLock);
            const auto hasWork = [this] { return !fQueue.empty(); };
            // After three idle seconds the kept scanners are closed once, then the thread waits
            // without a limit. The lock is released meanwhile so that others can post, and the
            // second wait looks at the queue before it sleeps, so work that came during the
            // closing isn't missed.
            if (!fArrived.wait_for(lock, KeepingTime, hasWork)) {
                lock.unlock();
                TScanner::CloseKept();
                lock.lock();
                fArrived.wait(lock, hasWork);
            }
            // Taken out of the queue before the lock is released, so that others can post while it
            // runs. An exception of the work ends up in its future and doesn't end this loop.
            std::packaged_task<void()> work = std::move(fQueue.front());
            fQueue.pop_front();
            lock.unlock();
            work();
        }
    }

    static inline thread_local bool fIsCurrent = false;
    std::mutex fLock;
    std::condition_variable fArrived;
    std::deque<std::packaged_task<void()>> fQueue;
};

constexpr auto Heartbeat = 20ms;

// Runs the work directly when already in the scanners' thread, as CloseKept does from Serve.
// Waiting there for the own queue would never end. Other callers block without handling events.
void RunBriefly(std::function<void()> work) {
    if (TScannerThread::IsCurrent())
        work();
    else
        TScannerThread::Post(std::move(work)).get();
}

// While the GUI thread waits, windows are painted and timers tick, but clicks are held back, as the caller is
// in the middle of something.
void RunAtLength(std::function<void()> work) {
    // Must not be called in the scanners' thread, which would wait for itself. The first wait of
    // 20 ms lets quick work finish without a change of the cursor.
    std::future<void> done = TScannerThread::Post(std::move(work));
    if (IsGuiThread() && done.wait_for(Heartbeat) != std::future_status::ready) {
        const QScopeGuard restore([before = ScreenCursor()] { SetScreenCursor(before); });
        SetScreenCursor(crHourGlass);
        while (done.wait_for(Heartbeat) != std::future_status::ready)
            QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
    }
    done.get();
}

std::mutex ListLock;
// Nothing means that no search has succeeded since the start or since ForgetScanners. An empty
// list means that a search found no scanner.
std::optional<std::vector<TScannerInfo>> FoundScanners;

// Runs in the scanners' thread. A scanner keeps its name when another of the same kind is disconnected.
std::vector<TScannerInfo> Search() {
    // The result of the previous search, needed to keep names. It has no lock because only the
    // scanners' thread uses it.
    static auto* const last = new std::vector<TScannerInfo>;
    std::vector<TScannerInfo> scanners = Engine<IScannerEngine>().Search();
    TDistinctNames names;
    // Known scanners take their names in a first round, so that a new one of the same model,
    // listed earlier, can't get them. The model is compared too, as an id may have passed to
    // another scanner.
    for (TScannerInfo& scanner : scanners) {
        const auto known = std::ranges::find(*last, scanner.Id, &TScannerInfo::Id);
        if (known != last->end() && known->Model == scanner.Model)
            scanner.Name = names.Take(known->Name);
    }
    for (TScannerInfo& scanner : scanners) {
        // Avoids doubling the vendor: "Maker" with "Maker 100" gives "Maker 100", and so does
        // "Maker" with "100". When both are empty, the id serves as the name.
        const bool hasVendor = scanner.Model.startsWith(scanner.Vendor, Qt::CaseInsensitive);
        const QString name = (hasVendor ? scanner.Model : scanner.Vendor + u' ' + scanner.Model).simplified();
        if (scanner.Name.isEmpty())
            scanner.Name = names.Take(name.isEmpty() ? scanner.Id : name);
    }
    return *last = scanners;
}

// Runs in the scanners' thread, for a scanner that can't be opened. After it was switched off, a scanner has
// another id on the USB.
std::optional<TScannerInfo> FindAgain(const TScannerInfo& lost) {
    // The name is what connects the old and the new id.
    const auto isFound = [&](const TScannerInfo& scanner) {
        return scanner.Name == lost.Name && scanner.Id != lost.Id;
    };
    // Works on a copy, so that the lock isn't held during a search. ListScanners can then still
    // return the known list.
    std::vector<TScannerInfo> scanners;
    if (const std::lock_guard lock(ListLock); FoundScanners)
        scanners = *FoundScanners;
    auto found = std::ranges::find_if(scanners, isFound);
    // A program may ask for a dozen properties of a scanner that stays off, and must not wait for a search
    // each time.
    static QDeadlineTimer pause;
    // A fresh timer counts as expired, so the first call may search. Only a search without success
    // starts the pause.
    if (found == scanners.end() && pause.hasExpired()) {
        scanners = Search();
        found = std::ranges::find_if(scanners, isFound);
        if (found == scanners.end()) {
            pause.setRemainingTime(2s);
        } else {
            const std::lock_guard lock(ListLock);
            FoundScanners = scanners;
        }
    }
    return found == scanners.end() ? std::nullopt : std::optional(*found);
}

}

std::optional<std::vector<TScannerInfo>> ListScanners() {
    if (const std::lock_guard lock(ListLock); FoundScanners)
        return FoundScanners;
    std::vector<TScannerInfo> scanners;
    try {
        // The lock is not held here, since FindAgain takes it in the thread that does the search.
        // After a failure nothing is stored, and the next call tries again.
        RunAtLength([&] { scanners = Search(); });
    } catch (const EPlatformError&) {
        return std::nullopt;
    }
    const std::lock_guard lock(ListLock);
    return FoundScanners = scanners;
}

void ForgetScanners() {
    const std::lock_guard lock(ListLock);
    FoundScanners.reset();
}

QString ScannerDriverVersion() {
    // The list comes first because it catches the error of an engine that fails. An empty list is
    // enough to ask for the version.
    return ListScanners() ? Engine<IScannerEngine>().Version() : QString();
}

// Only for the scanners' thread.
struct TScanner::THandle {
    // A map keeps its entries in place, so the pointers in TScanner stay valid while other
    // scanners come and go.
    static std::map<QString, THandle>& All() {
        static auto* const handles = new std::map<QString, THandle>;
        return *handles;
    }

    std::unique_ptr<IScannerDevice> Device;
    int Users = 0;
    const void* Keeper = nullptr; // for whom it stays open without users
    const TScanner* Scanning = nullptr;
};

TScanner::TScanner(const TScannerInfo& info, const void* keeper) : fInfo(info), fKeeper(keeper) {
    RunAtLength([this] {
        try {
            Open();
        } catch (const EScanError& error) {
            const bool mayBeElsewhere =
                error.Fault == TScanFault::Invalid || error.Fault == TScanFault::DeviceError;
            // Only these two faults suggest a changed id. For others, or when no scanner of that
            // name turns up, the caller gets the first error.
            const std::optional<TScannerInfo> found = mayBeElsewhere ? FindAgain(fInfo) : std::nullopt;
            if (!found)
                throw;
            // Must be set before the second attempt, as Open and Release look up the handle by
            // this id.
            fInfo = *found;
            Open();
        }
    });
}

void TScanner::Open() {
    fHandle = &THandle::All()[fInfo.Id];
    // A scanner that was kept open for another caller still has that caller's settings, so it is opened
    // again.
    if (fHandle->Users == 0 && fHandle->Keeper != fKeeper)
        fHandle->Device.reset();
    fHandle->Keeper = nullptr;
    // Counted before the opening, so that Release in the error path has something to take back.
    ++fHandle->Users;
    try {
        if (!fHandle->Device)
            fHandle->Device = Engine<IScannerEngine>().Open(fInfo.Id);
        fOptions = fHandle->Device->Options();
        // Somebody else already uses the device, so the destructor must put these values back.
        if (fHandle->Users > 1)
            fSettingsOfOthers = SaveScanSettings(fOptions);
    } catch (...) {
        // A device that failed for its only user is dropped, so Release doesn't keep it for the
        // keeper. Release has to be called here because no destructor runs after a failed
        // constructor.
        if (fHandle->Users == 1)
            fHandle->Device.reset();
        Release();
        throw;
    }
}

TScanner::~TScanner() {
    // The order matters: SetOption refuses values during a scan, so the scan ends before the
    // settings are restored, and both need the handle that Release may delete.
    End();
    if (!fSettingsOfOthers.isEmpty())
        RestoreScanSettings(*this, fSettingsOfOthers);
    RunBriefly([this] { Release(); });
}

void TScanner::Release() {
    if (--fHandle->Users > 0)
        return;
    // Erasing the entry also destroys the device. A kept one stays in the map with no users until
    // Open finds it or CloseKept removes it.
    fHandle->Keeper = fHandle->Device ? fKeeper : nullptr;
    if (!fHandle->Keeper)
        THandle::All().erase(fInfo.Id);
}

void TScanner::CloseKept(const void* keeper) {
    RunBriefly([=] {
        // Handles with users are never erased, as their TScanner objects point to them. A null
        // keeper matches every idle handle.
        std::erase_if(THandle::All(), [=](const auto& entry) {
            const THandle& handle = entry.second;
            return handle.Users == 0 && (!keeper || handle.Keeper == keeper);
        });
    });
}

bool TScanner::SetOption(const QString& name, const QVariant& value) {
    const TScanOption* option = FindOption(fOptions, name);
    bool isTaken = false;
    try {
        if (option)
            RunBriefly([&] {
                // The scan of any object on this handle blocks the change, not just that of this
                // one. After a success all options are read again, as one value may change others,
                // and `option` is then no longer valid.
                isTaken = !fHandle->Scanning && fHandle->Device->SetOption(option->Index, value);
                if (isTaken)
                    fOptions = fHandle->Device->Options();
            });
    } catch (const EScanError&) {
        return false;
    }
    return isTaken;
}

void TScanner::RunStoppable(const std::function<void(TStopFlag)>& work, const TShouldStop& shouldStop) {
    // The work uses these two by reference, so this function can't leave before the work is done.
    // That is why an error of the caller is stored and only thrown after the loop.
    std::atomic<bool> stopped = false;
    std::atomic<bool> isRunning = false;
    std::future<void> done = TScannerThread::Post([&] {
        isRunning = true;
        work(stopped);
    });
    // Not every driver can be cancelled from another thread, so each first gets a moment to return by itself.
    QDeadlineTimer patience(QDeadlineTimer::Forever);
    std::exception_ptr callersError;
    for (bool isDone = false; !isDone;) {
        isDone = done.wait_for(Heartbeat) == std::future_status::ready;
        // Stays true when processEvents or shouldStop throws, so an exception stops the work like
        // a request.
        bool stops = true;
        try {
            if (IsGuiThread())
                QCoreApplication::processEvents();
            stops = !stopped && shouldStop && shouldStop();
        } catch (...) {
            callersError = std::current_exception();
        }
        // Starts the 250 ms only at the first request. When shouldStop returns true after 40 ms, a
        // driver that hasn't returned is cancelled after about 290.
        if (stops && !stopped.exchange(true))
            patience.setRemainingTime(250ms);
        // Work that still waits in the queue must not be cancelled, as the device may be busy for
        // another object. The timer is then set to forever, so Cancel is called once at most.
        if (patience.hasExpired() && isRunning && done.wait_for(0ms) != std::future_status::ready) {
            fHandle->Device->Cancel();
            patience = QDeadlineTimer(QDeadlineTimer::Forever);
        }
    }
    // The caller's own error goes first, then the cancellation, even if the work has finished or
    // failed meanwhile. Errors of the work itself only come out when nobody stopped it.
    if (callersError)
        std::rethrow_exception(callersError);
    if (stopped)
        throw EScanError(TScanFault::Cancelled, "The scan was cancelled");
    done.get();
}

TScanFrame TScanner::Start(const TShouldStop& shouldStop) {
    TScanFrame frame;
    const auto start = [&](TStopFlag) {
        // The same object may start again without End. The scan is marked before the driver starts
        // and stays marked after a failure, until End clears it.
        if (fHandle->Scanning && fHandle->Scanning != this)
            throw EScanError(TScanFault::Busy, "The scanner is busy");
        fHandle->Scanning = this;
        frame = fHandle->Device->Start();
    };
    RunStoppable(start, shouldStop);
    return frame;
}

TScanner::TRead TScanner::Read(std::span<uint8_t> buffer, int64_t unit, const TShouldStop& shouldStop) {
    TRead read;
    const auto fill = [&](TStopFlag stopped) {
        // The buffer must hold a whole number of units, and a unit at least one byte, or the
        // rounding below could pass the end of the buffer.
        const QDeadlineTimer enough(100ms);
        size_t end = buffer.size();
        while (size_t(read.Count) < end && !read.HasEnded && !stopped) {
            const int64_t count = fHandle->Device->Read(buffer.first(end).subspan(size_t(read.Count)));
            read.Count += count;
            read.HasEnded = count == 0;
            // From now on only the unit that has begun is completed. With 250 bytes read and units
            // of 100, (250 + 99) / 100 * 100 sets the end to 300.
            if (enough.hasExpired())
                end = size_t((read.Count + unit - 1) / unit * unit);
        }
    };
    RunStoppable(fill, shouldStop);
    // Cuts off an incomplete unit when the frame ends or the scan stops early: 250 bytes become
    // 200.
    read.Count -= read.Count % unit;
    return read;
}

void TScanner::End() {
    RunBriefly([this] {
        // Makes a second call harmless, and keeps an object that doesn't scan from cancelling the
        // scan of another.
        if (fHandle->Scanning != this)
            return;
        fHandle->Device->Cancel();
        fHandle->Scanning = nullptr;
    });
}

// The result points into the given list and is valid only as long as that list is unchanged.
const TScanOption* FindOption(const TScanOptions& options, QStringView name) {
    for (const TScanOption& option : options)
        if (option.IsActive && option.Name == name)
            return &option;
    return nullptr;
}

}
