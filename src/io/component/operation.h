// The state of the one operation that an IO component is doing, and the outcome of the last.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include <QString>

#include "foundation/definitions/records.h"
#include "foundation/tasks/occupancy.h"
#include "io/component/attached_view.h"
#include "io/component/io_types.h"
#include "platform/events.h"

namespace pixolan {

class TPixolanIO;
class TPXBitmap;
class TPXICC;
class TIOParams;

struct TPXIOOutcome {
    bool HasFailed = false;
    QString FailureText = {}; // why, with the file's name; empty when that isn't known
    bool WasCalledOff = false;

    TPXWorkOutcome Kind() const {
        return !HasFailed     ? TPXWorkOutcome::Done
               : WasCalledOff ? TPXWorkOutcome::Stopped
                              : TPXWorkOutcome::Failed;
    }
};

// Three things are kept apart: that somebody wants the operation to stop, that it has failed so far, and how
// it ended. While it runs, other threads see only the first.
class TPXIOOperation {
public:
    // The calling thread begins one. `stopped`: it is over before its first step.
    void Begin(bool stopped);
    TPXIOOutcome End();
    // For the last one again, after the handlers of its end: what they have done meanwhile has an outcome of
    // its own.
    void RestoreOutcome(const TPXIOOutcome& outcome);
    // Names the one that runs, or ran last.
    uint64_t Number() const { return fNumber; }
    bool RunsOnThisThread() const { return fThread == std::this_thread::get_id(); }

    bool Aborting() const;
    // The operation itself says whether it has failed; with False all is done, and whoever calls it off from
    // now on is too late. Any other thread asks it to stop. While none runs, it sets the outcome. False from
    // one who means a work that has ended.
    bool SetAborting(bool value);
    // One more work within the operation, which can be called off again.
    void GoOn();
    // Of whatever runs on other threads.
    void Stop();
    // Another try within the operation; a request to stop stays.
    void ForgetFailure();
    bool StopRequested() const { return fStopRequested; }
    // What readers and writers watch and raise.
    std::atomic<bool>& Flag() { return fFailed; }
    // A handler that the operation itself has called wants it to stop.
    void CallOff() { fFailed = fStopRequested = true; }

    // Of the last one; without a text while one runs.
    TPXIOOutcome Outcome() const;
    void SetFailureText(const QString& text);

    // What the operation doesn't share with its handlers: the component with its parameters, and the picture.
    TPXUse ComponentUse;
    TPXUse PictureUse;
    void LetGo() {
        ComponentUse.reset();
        PictureUse.reset();
    }
    // The view's current layer has changed since.
    bool HasMissedChange = false;
    // What the GUI thread does next writes the picture.
    bool SaveIsNext = false;
    // Shared by the saves in line: they may need what the loads before them bring.
    const std::shared_ptr<const void> SaveInLine = std::make_shared<char>();
    // The view is going: what is loaded now has nowhere to go.
    std::atomic<bool> RefusesLoads = false;

    // What the work in line that runs knows of the view, beside the background: as it was when the work was
    // put there. The GUI thread goes on changing the view, and never looks here.
    struct TViewThen {
        bool HearsProgress = false;
        // Of the picture, when it has its own.
        TIOParams* Params = nullptr;
        // Of the background that a loaded picture lies over; null where there is none, and an empty one where
        // it has no profile.
        std::shared_ptr<const TPXICC> ProfileBelow = {};
    } ViewThen;

    // What only the running operation's thread looks at.
    struct TRun {
        int Depth = HandlerDepth();
        // Its notices.
        bool StartSent = false;
        bool FinishSent = false;
        std::optional<TPXIOWorkType> Finish;
        int Percent = 0;
        // What it loads takes the place of all that the view shows.
        bool OpensDocument = false;
        // Nobody can call it off any more. Guarded as the requests to stop are.
        bool IsDone = false;
        // The file that it reads, for the log.
        QString FileName;
        // For the handler that it is calling: whether that one's own last operation has failed.
        std::optional<bool> HandlersFailure;
        // By a handler that heard of the loaded picture: its caller gets that, and the picture stays.
        std::exception_ptr RaisedAfterLoad;
    } Run;
    // What a handler of the running operation does with the component is no part of that operation.
    bool HasCalledHandler() const { return HandlerDepth() > Run.Depth; }
    // Sets the running operation aside while a handler has one of its own.
    class TInterlude {
    public:
        explicit TInterlude(TPXIOOperation& operation);
        ~TInterlude();
        TInterlude(const TInterlude&) = delete;
        TInterlude& operator=(const TInterlude&) = delete;

    private:
        friend TPXIOOperation;

        TPXIOOperation& fOperation;
        TInterlude* const fOuter;
        const std::thread::id fThread = std::this_thread::get_id();
        TRun fRun;
        bool fFailed, fStopRequested;
    };

    // While the GUI thread hears of work that was in line: of which one, and at its end how that has ended.
    // The next may have ended since.
    struct TReport {
        uint64_t Number = 0;
        std::optional<TPXIOOutcome> Outcome = {};
    };
    std::optional<TReport> Reported;
    int ReportedAtLoop = 0; // of the thread's event loops
    // Whoever calls now means that work. Not so in a dialog that its handler has opened.
    bool HearsOfReported() const;
    // Goes with the next work that is put in line.
    std::function<void(TPXWorkOutcome)> Follower;

private:
    void StopOthers();

    mutable std::mutex fMutex;
    std::atomic<uint64_t> fNumber = 0;
    std::atomic<std::thread::id> fThread;
    std::atomic<bool> fFailed = false;
    std::atomic<bool> fStopRequested = false;
    bool fWasCalledOff = false;       // the last one
    TInterlude* fInterlude = nullptr; // the innermost
    QString fFailureText;
};

// An empty bitmap to read into, whose memory the component's can take over.
std::unique_ptr<TPXBitmap> RoomForPicture(const TPixolanIO& io);

// For a component that does a part of the running operation of another. Who follows the whole, or calls it
// off, knows that other one alone.
TPXProgressEvent ProgressOfPart(TPixolanIO& whole, TPixolanIO& part);

}
