// Runs every operation of the component, and determines its outcome and its notices.
#include "io/component/operation.h"

#include <QScopeGuard>
#include <QThread>

#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "foundation/tasks/progress.h"
#include "foundation/tasks/questions.h"
#include "io/background/async_queue.h"
#include "io/background/hand_over.h"
#include "io/picture/image_index.h"
#include "io/pixolanio.h"
#include "platform/controls/messages.h"

namespace pixolan {

void TPXIOOperation::Begin(bool stopped) {
    std::lock_guard lock(fMutex);
    ++fNumber;
    fThread = std::this_thread::get_id();
    fFailed = fStopRequested = stopped;
    Run = {};
    fFailureText.clear();
}

TPXIOOutcome TPXIOOperation::End() {
    std::lock_guard lock(fMutex);
    fThread = std::thread::id();
    fWasCalledOff = fStopRequested.exchange(false);
    return {fFailed, fFailureText, fWasCalledOff};
}

TPXIOOutcome TPXIOOperation::Outcome() const {
    if (IsGuiThread() && Reported && Reported->Outcome)
        return *Reported->Outcome;
    std::lock_guard lock(fMutex);
    return {fFailed, fFailureText, fWasCalledOff};
}

void TPXIOOperation::RestoreOutcome(const TPXIOOutcome& outcome) {
    std::lock_guard lock(fMutex);
    if (fThread != std::thread::id()) // the next one is running
        return;
    fFailed = outcome.HasFailed;
    fFailureText = outcome.FailureText;
    fWasCalledOff = outcome.WasCalledOff;
}

TPXIOOperation::TInterlude::TInterlude(TPXIOOperation& operation)
    : fOperation(operation), fOuter(operation.fInterlude) {
    std::lock_guard lock(operation.fMutex);
    operation.fInterlude = this;
    fRun = std::exchange(operation.Run, {});
    fFailed = operation.fFailed;
    fStopRequested = operation.fStopRequested;
    operation.fThread = std::thread::id();
}

TPXIOOperation::TInterlude::~TInterlude() {
    std::lock_guard lock(fOperation.fMutex);
    fOperation.fInterlude = fOuter;
    fRun.HandlersFailure = fOperation.fFailed;
    fOperation.Run = std::move(fRun);
    fOperation.fFailed = fFailed;
    fOperation.fStopRequested = fStopRequested;
    fOperation.fThread = std::this_thread::get_id();
}

bool TPXIOOperation::Aborting() const {
    if (RunsOnThisThread())
        return HasCalledHandler() ? Run.HandlersFailure.value_or(fFailed) : fFailed.load();
    if (IsGuiThread() && Reported && Reported->Outcome)
        return Reported->Outcome->HasFailed;
    std::lock_guard lock(fMutex);
    return fThread == std::thread::id() ? fFailed : fStopRequested;
}

bool TPXIOOperation::HearsOfReported() const {
    return IsGuiThread() && Reported && ReportedAtLoop == QThread::currentThread()->loopLevel();
}

bool TPXIOOperation::SetAborting(bool value) {
    std::lock_guard lock(fMutex);
    // A handler that is told of a job after its end doesn't mean the next job.
    if (HearsOfReported() && (Reported->Number != fNumber || fThread == std::thread::id()))
        return false;
    if (RunsOnThisThread())
        Run.HandlersFailure.reset();
    if (fThread == std::thread::id() || RunsOnThisThread()) {
        fFailed = value;
        if (!value)
            fFailureText.clear();
    }
    if (!value && RunsOnThisThread() && !HasCalledHandler()) {
        fStopRequested = false;
        Run.IsDone = true;
    }
    if (value)
        StopOthers();
    return true;
}

void TPXIOOperation::GoOn() {
    std::lock_guard lock(fMutex);
    Run.IsDone = false;
}

void TPXIOOperation::Stop() {
    std::lock_guard lock(fMutex);
    StopOthers();
}

// A request from another thread stops everything that runs, not only what a handler is doing.
void TPXIOOperation::StopOthers() {
    if (fThread != std::thread::id() && !RunsOnThisThread() && !Run.IsDone)
        fFailed = fStopRequested = true;
    for (TInterlude* each = fInterlude; each; each = each->fOuter)
        if (each->fThread != std::this_thread::get_id() && !each->fRun.IsDone)
            each->fFailed = each->fStopRequested = true;
}

void TPXIOOperation::SetFailureText(const QString& text) {
    std::lock_guard lock(fMutex);
    fFailureText = text;
}

void TPXIOOperation::ForgetFailure() {
    std::lock_guard lock(fMutex);
    fFailed = fStopRequested.load();
    fFailureText.clear();
    Run.IsDone = false;
}

QString TPixolanIO::FailureText() const {
    return fOperation->Outcome().FailureText;
}

// Writes each reason to the log, with the file's name. The last one becomes the failure text.
static void TellReasons(TPXIOOperation& operation, QStringList reasons) {
    if (operation.StopRequested()) // the caller who has cancelled it knows why
        return operation.SetFailureText({});
    reasons.removeDuplicates(); // a writer and the stream below it may give the same reason
    const QString name = WithoutLogin(operation.Run.FileName);
    if (operation.Aborting() && !PXGlobalSettings().FileFormats())
        reasons += QStringLiteral("No file format is known before the program has made a TPXLibrary object");
    if (operation.Aborting() && reasons.isEmpty() && !name.isEmpty())
        reasons += QStringLiteral("It contains no picture that can be read");
    for (QString& reason : reasons) {
        if (!reason.contains(name))
            reason = name + QStringLiteral(": ") + TranslateText(reason);
        ReportFailureReason(reason);
    }
    operation.SetFailureText(operation.Aborting() && !reasons.isEmpty() ? reasons.last() : QString());
}

bool TPixolanIO::Aborting() const {
    return fOperation->Aborting();
}

void TPixolanIO::SetAborting(bool value) {
    const auto set = [&] {
        if (fOperation->SetAborting(value))
            fAcquisition.SetAborting(value);
    };
    if (!value || fOperation->HearsOfReported() || IsInsideWork())
        return set();
    // The job that the user sees may have ended by now. The request isn't meant for the next job, unless that
    // is asking the user something.
    fQueue->StopFirst([&] {
        const bool isMeant = !IsGuiThread() || !IsFree(this) || !fHandOver || fHandOver->EndsAreKnown();
        if (isMeant)
            set();
        return isMeant;
    });
}

void TPixolanIO::ClearAborting() {
    fOperation->ForgetFailure();
}

// A handler may destroy the component, or the view that owns it. The operation then ends without a notice.
bool TPixolanIO::RunOperation(const std::function<void()>& body) {
    const std::shared_ptr<TPXIOOperation> operation = fOperation;
    CheckFree(this);
    // A handler is called while a loaded picture is being put in.
    if (!CalledFromWorkerThread() && fTakingOver)
        throw EPXException("Another operation is still working on this image");
    if (operation->RunsOnThisThread()) {
        if (operation->HasCalledHandler()) {
            const TPXIOOperation::TInterlude interlude(*operation);
            return RunOperation(body);
        }
        body();
        return !Aborting();
    }
    WaitThreads(false);
    if (IsGuiThread())
        operation->Reported.reset();
    const std::weak_ptr<const void> life = Life();
    const TPXUse kept = Keep(this);
    const std::shared_ptr<TIOParams> params = fParams; // kept alive: a reader still uses them at its end
    const TFileStamp holder = CalledFromWorkerThread() ? TFileStamp() : PictureSource.Holder;
    fQueue->Begin([&](bool stopped) { operation->Begin(stopped); });
    std::exception_ptr error;
    QStringList reasons;
    try {
        const TQuestionsFor questions(*this);
        TFailureReasons collected;
        const QScopeGuard keep([&] { reasons = collected.Texts; });
        body();
    } catch (const EControlDestroyed&) {
        if (life.expired())
            return false;
        SetAborting(true);
    } catch (const EPlatformError& raised) {
        if (!reasons.contains(raised.Text())) // a part of the operation may have reported it
            reasons += raised.Text();
        error = std::current_exception();
    } catch (const std::bad_alloc&) {
        reasons += QStringLiteral("Out of memory");
        error = std::current_exception();
    } catch (const std::exception& raised) {
        reasons += QString::fromUtf8(raised.what());
        error = std::current_exception();
    } catch (...) {
        error = std::current_exception();
    }
    if (error)
        SetAborting(true);
    else
        error = std::exchange(operation->Run.RaisedAfterLoad, {});
    TellReasons(*operation, reasons);
    LetGoOfPicture();
    // The code that has queued the work waits for its notice, however early the work has ended.
    if (CalledFromWorkerThread() && !operation->Run.Finish && !operation->Run.FinishSent)
        operation->Run.Finish = Aborting() ? pxftAborted : pxftAfterOther;
    const std::optional<TPXIOWorkType> finish = operation->Run.Finish;
    const TPXIOOutcome outcome = operation->End();
    if (!outcome.HasFailed)
        AwaitsSave = false;
    // Undoing can lead back to the saved state only as long as the file holds it. After a save the file may
    // hold another picture, or an incomplete one. Layers may also have been saved into a file that isn't
    // theirs.
    if (fPixolanView && !CalledFromWorkerThread()) {
        const bool wasToSave = std::exchange(operation->SaveIsNext, false) ||
                               (finish == pxftAfterSave && !(PictureSource.Holder == holder));
        if ((wasToSave && !outcome.HasFailed) ||
            ((wasToSave || finish == pxftAfterSave) && HasChanged(PictureSource.Holder)))
            fPixolanView->FileMayHaveChanged();
    }
    const QScopeGuard restore([&] { operation->RestoreOutcome(outcome); });
    try {
        if (finish)
            DoFinishWork(*finish);
    } catch (const EControlDestroyed&) {
        if (life.expired())
            return false;
    }
    if (error)
        std::rethrow_exception(error);
    return !outcome.HasFailed;
}

bool TPixolanIO::RunWork(TPXIOWorkType workType, const std::function<void()>& body) {
    return RunOperation([&] {
        FinishWith(TPXIOWorkType(workType + 1));
        ClearAborting();
        if (Aborting() || !PrepareBitmap(workType == pxftBeforeSave, {}, false)) {
            SetAborting(true);
            return;
        }
        if (!std::exchange(fOperation->Run.StartSent, true))
            DoStartWork(workType);
        // A handler may have removed or emptied the bitmap.
        if (!PXBitmap() || (workType == pxftBeforeLoad && fOperation->RefusesLoads) ||
            (workType == pxftBeforeSave && PXBitmap()->IsEmpty())) {
            SetAborting(true);
            return;
        }
        // The worker thread has a bitmap of its own.
        if (!CalledFromWorkerThread()) {
            fOperation->ComponentUse = Occupy(this);
            fOperation->PictureUse = workType == pxftBeforeLoad ? nullptr : Occupy(PXBitmap());
        }
        body();
    });
}

bool TPixolanIO::SaveView(const std::function<void()>& save) {
    AwaitsSave = true;
    return RunOperation([&] {
        FinishWith(pxftAfterSave);
        ClearAborting();
        if (!std::exchange(fOperation->Run.StartSent, true))
            DoStartWork(pxftBeforeSave);
        fOperation->ComponentUse = Occupy(this);
        save();
    });
}

// Follows the view if its current layer has changed meanwhile.
void TPixolanIO::LetGoOfPicture() {
    fOperation->LetGo();
    if (std::exchange(fOperation->HasMissedChange, false) && fPixolanView)
        ViewBitmapChanged(false);
}

void TPixolanIO::FinishWith(TPXIOWorkType workType) {
    fOperation->Run.Finish = workType;
}

bool TPixolanIO::RefuseWork(const QString& reason) {
    return RunOperation([&] {
        if (!reason.isEmpty())
            ReportFailureReason(reason);
        SetAborting(true);
        FinishWith(pxftAborted);
    });
}

TProgressRec TPixolanIO::ProgressRecord() {
    const auto report = [this, life = Life(), operation = fOperation](void* sender, int percent) {
        if (life.expired())
            return;
        fQueue->Pause();
        const bool failed = Aborting();
        try {
            DoProgress(sender, percent);
        } catch (const EControlDestroyed&) {
            operation->CallOff();
            throw;
        }
        if (!failed && Aborting())
            operation->CallOff();
    };
    return InitProgressRec(this, fOperation->Flag(), report);
}

TProgressRec TPixolanIO::ProgressOnView() {
    TProgressRec progress = ProgressRecord();
    progress.OnProgress = [this, life = Life(), report = progress.OnProgress](void* sender, int percent) {
        report(sender, percent);
        if (life.expired() || !fPixolanView)
            throw EControlDestroyed();
    };
    return progress;
}

TPXProgressEvent ProgressOfPart(TPixolanIO& whole, TPixolanIO& part) {
    return [&, report = whole.ProgressRecord().OnProgress](void*, int percent) {
        report(&whole, percent);
        if (whole.Aborting())
            part.SetAborting(true);
    };
}

}
