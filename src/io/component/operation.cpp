// What every operation of the component goes through: its outcome, and one notice at each end.
#include "io/component/operation.h"

#include "foundation/tasks/progress.h"
#include "io/background/async_queue.h"
#include "io/pixolanio.h"
#include "platform/controls/messages.h"

namespace pixolan {

void TPXIOOperation::Begin(bool stopped) {
    std::lock_guard lock(fMutex);
    fThread = std::this_thread::get_id();
    fFailed = fStopRequested = stopped;
    StartSent = FinishSent = false;
    Finish.reset();
}

bool TPXIOOperation::End() {
    std::lock_guard lock(fMutex);
    fThread = std::thread::id();
    fStopRequested = false;
    return fFailed;
}

bool TPXIOOperation::Aborting() const {
    if (RunsOnThisThread())
        return fFailed;
    if (IsGuiThread() && ReportedFailure)
        return *ReportedFailure;
    std::lock_guard lock(fMutex);
    return fThread == std::thread::id() ? fFailed : fStopRequested;
}

void TPXIOOperation::SetAborting(bool value) {
    std::lock_guard lock(fMutex);
    if (fThread == std::thread::id() || RunsOnThisThread())
        fFailed = value;
    else if (value)
        fFailed = fStopRequested = true;
}

void TPXIOOperation::ForgetFailure() {
    std::lock_guard lock(fMutex);
    fFailed = fStopRequested.load();
}

bool TPixolanIO::Aborting() const {
    return fOperation->Aborting();
}

void TPixolanIO::SetAborting(bool value) {
    fOperation->SetAborting(value);
    fAcquisition.SetAborting(value);
}

void TPixolanIO::ClearAborting() {
    fOperation->ForgetFailure();
}

bool TPixolanIO::RunOperation(const std::function<void()>& body) {
    TPXIOOperation& operation = *fOperation;
    if (operation.RunsOnThisThread()) {
        body();
        return !Aborting();
    }
    WaitThreads(false);
    if (IsGuiThread())
        operation.ReportedFailure.reset();
    fQueue->Begin([&](bool stopped) { operation.Begin(stopped); });
    std::exception_ptr error;
    try {
        body();
    } catch (...) {
        SetAborting(true);
        error = std::current_exception();
    }
    // Whoever put the work in line waits for its notice, however early it has ended.
    if (CalledFromWorkerThread() && !operation.Finish && !operation.FinishSent)
        operation.Finish = Aborting() ? pxftAborted : pxftAfterOther;
    const std::optional<TPXIOWorkType> finish = operation.Finish;
    const bool failed = operation.End();
    if (finish)
        DoFinishWork(*finish);
    if (error)
        std::rethrow_exception(error);
    return !failed;
}

bool TPixolanIO::RunWork(TPXIOWorkType workType, const std::function<void()>& body) {
    return RunOperation([&] {
        FinishWith(TPXIOWorkType(workType + 1));
        ClearAborting();
        if (Aborting() || !PrepareBitmap(workType == pxftBeforeSave, {}, false)) {
            SetAborting(true);
            return;
        }
        if (!std::exchange(fOperation->StartSent, true))
            DoStartWork(workType);
        body();
    });
}

void TPixolanIO::FinishWith(TPXIOWorkType workType) {
    fOperation->Finish = workType;
}

bool TPixolanIO::RefuseWork() {
    return RunOperation([this] {
        SetAborting(true);
        FinishWith(pxftAborted);
    });
}

TProgressRec TPixolanIO::ProgressRecord() {
    return InitProgressRec(this, fOperation->Flag(), [this](void* sender, int percent) {
        fQueue->Pause();
        DoProgress(sender, percent);
    });
}

}
