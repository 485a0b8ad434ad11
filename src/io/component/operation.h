// The state of the operation that an IO component is running, and the outcome of the last one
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
struct TPXShownFilm;

struct TPXIOOutcome {
    bool HasFailed = false;
    QString FailureText = {}; // with the file's name; empty when the reason isn't known
    bool WasCalledOff = false;

    TPXWorkOutcome Kind() const {
        return !HasFailed     ? TPXWorkOutcome::Done
               : WasCalledOff ? TPXWorkOutcome::Stopped
                              : TPXWorkOutcome::Failed;
    }
};

// Distinguishes a request to stop the operation, the fact that it has failed so far, and its outcome. While
// it runs, other threads see only the first.
class TPXIOOperation {
public:
    // Begins an operation of the calling thread. With `stopped` it is cancelled before its first step.
    void Begin(bool stopped);
    TPXIOOutcome End();
    // Restores the outcome of the last operation after the handlers of its end, which may have run operations
    // with outcomes of their own.
    void RestoreOutcome(const TPXIOOutcome& outcome);
    // Identifies the operation that is running, or ran last.
    uint64_t Number() const { return fNumber; }
    bool RunsOnThisThread() const { return fThread == std::this_thread::get_id(); }

    bool Aborting() const;
    // When the operation itself calls this, `value` tells whether it has failed. After False it counts as
    // done, and can no longer be cancelled. On another thread, True asks the operation to stop. While none
    // runs, this sets the outcome. Returns False when the caller means a job that has ended.
    bool SetAborting(bool value);
    // Begins another step of the operation, which can be cancelled again.
    void GoOn();
    // Asks whatever runs on other threads to stop.
    void Stop();
    // Clears the failure before another try within the operation. A request to stop stays.
    void ForgetFailure();
    bool StopRequested() const { return fStopRequested; }
    // The flag that readers and writers watch and set
    std::atomic<bool>& Flag() { return fFailed; }
    // Called when a handler of the operation wants it to stop.
    void CallOff() { fFailed = fStopRequested = true; }

    // Returns the outcome of the last operation. While one runs, the failure text is empty.
    TPXIOOutcome Outcome() const;
    void SetFailureText(const QString& text);

    // Keep handlers from using the component with its parameters, and the picture, while the operation works
    // on them
    TPXUse ComponentUse;
    TPXUse PictureUse;
    void LetGo() {
        ComponentUse.reset();
        PictureUse.reset();
    }
    // The view's current layer has changed while the component was in use.
    bool HasMissedChange = false;
    // The next operation of the GUI thread writes the picture.
    bool SaveIsNext = false;
    // Shared by the queued saves, which may need the pictures of the loads before them
    const std::shared_ptr<const void> SaveInLine = std::make_shared<char>();
    // The view is being destroyed, so there is no place for a loaded picture.
    std::atomic<bool> RefusesLoads = false;

    // What the running queued work knows of the view, apart from the background, as it was when the work was
    // queued. The GUI thread goes on changing the view, and never reads this.
    struct TViewThen {
        bool HearsProgress = false;
        // The picture's own parameters, if it has them
        TIOParams* Params = nullptr;
        // Colour profile of the background that a loaded picture lies over. Null when there is no background;
        // an empty profile when the background has none.
        std::shared_ptr<const TPXICC> ProfileBelow = {};
    } ViewThen;

    // Only used by the thread of the running operation
    struct TRun {
        int Depth = HandlerDepth();
        // Notices of the operation
        bool StartSent = false;
        bool FinishSent = false;
        std::optional<TPXIOWorkType> Finish;
        int Percent = 0;
        // The loaded picture replaces everything that the view shows.
        bool OpensDocument = false;
        // The operation can no longer be cancelled. Guarded by `fMutex`, like the requests to stop.
        bool IsDone = false;
        // Name of the file being read, for the log
        QString FileName;
        // For the handler that is being called: whether the last operation of its own has failed
        std::optional<bool> HandlersFailure;
        // Exception of a handler that was told of the loaded picture. It is passed on to the caller, but the
        // picture stays.
        std::exception_ptr RaisedAfterLoad;
    } Run;
    // The film of the last picture that was loaded, if it comes from one. Only used by the thread of the
    // running operation
    std::shared_ptr<TPXShownFilm> ShownFilm;
    // Whether the caller is a handler of the running operation. What a handler does with the component isn't
    // part of that operation.
    bool HasCalledHandler() const { return HandlerDepth() > Run.Depth; }
    // Sets the running operation aside while a handler runs one of its own.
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

    // The queued job whose notice is being delivered to the GUI thread, and its outcome if it has ended. The
    // next job may have ended since.
    struct TReport {
        uint64_t Number = 0;
        std::optional<TPXIOOutcome> Outcome = {};
    };
    std::optional<TReport> Reported;
    int ReportedAtLoop = 0; // nesting level of the thread's event loops
    // Whether the caller is a handler of the reported work, and so refers to that work. False in a dialog
    // that the handler has opened.
    bool HearsOfReported() const;
    // Attached to the next work that is queued
    std::function<void(TPXWorkOutcome)> Follower;

private:
    void StopOthers();

    mutable std::mutex fMutex;
    std::atomic<uint64_t> fNumber = 0;
    std::atomic<std::thread::id> fThread;
    std::atomic<bool> fFailed = false;
    std::atomic<bool> fStopRequested = false;
    bool fWasCalledOff = false;       // of the last operation
    TInterlude* fInterlude = nullptr; // the innermost
    QString fFailureText;
};

// Creates an empty bitmap to read into, whose memory the component's bitmap can take over.
std::unique_ptr<TPXBitmap> RoomForPicture(const TPixolanIO& io);

// Returns the progress event for `part`, a component that does a part of the running operation of `whole`.
// Progress is reported, and the operation cancelled, through `whole` alone.
TPXProgressEvent ProgressOfPart(TPixolanIO& whole, TPixolanIO& part);

}
