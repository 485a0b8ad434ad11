// What the component tells its view and the program.
#include "bitmap/pxxBitmaps.h"
#include "foundation/work/progress.h"
#include "io/component/async_queue.h"
#include "io/pixolanio.h"

namespace pixolan {

bool HandleIOMessage(TPXAttachedView& view, const TMessage& message) {
    switch (message.Msg) {
    case PXM_IO_UPDATE:
        view.UpdateAfterIO();
        view.ImageChange();
        return true;
    case PXM_IO_NOTIFY:
        view.DoIONotify(TPXIOWorkType(message.WParam));
        return true;
    case PXM_IO_UNMODIFIED:
        if (message.WParam || view.LayersCount() == 1)
            view.SetModified(false);
        return true;
    case PXM_IO_BACKGROUND:
        view.SetBackground(TColor(message.WParam));
        return true;
    case PXM_IO_MOVELAYER:
        view.MoveCurrentLayer(int(message.WParam), int(message.LParam));
        return true;
    case PXM_IO_PROGRESS:
        view.DoIOProgress(int(message.WParam));
        return true;
    case PXM_IO_FINISHED:
        view.DoIOFinished();
        view.SetProgressTask(pxtUnknown);
        return true;
    default:
        return false;
    }
}

void TPixolanIO::TellView(uint32_t message, intptr_t wParam, intptr_t lParam) {
    if (!CalledFromWorkerThread())
        HandleIOMessage(*fPixolanView, {message, wParam, lParam});
    else if (TControlNumber number = fPixolanView->MessageNumber())
        PostControlMessage(number, {message, wParam, lParam});
}

// The view's handlers take the place of the component's own.
bool TPixolanIO::WorksForView() {
    return CalledFromWorkerThread() && fPixolanView && fPixolanView->MessageNumber() != 0;
}

void TPixolanIO::SetProgressTask(TPXTask task) {
    fProgressTask = task;
    if (fPixolanView)
        fPixolanView->SetProgressTask(task);
}

void TPixolanIO::DoStartWork(TPXIOWorkType workType) {
    switch (workType) {
    case pxftBeforeLoad:
        SetProgressTask(pxtLoading);
        break;
    case pxftBeforeSave:
        SetProgressTask(pxtSaving);
        break;
    case pxftBeforeAcquire:
        SetProgressTask(pxtAcquisition);
        break;
    case pxftBeforeOther:
        SetProgressTask(pxtOtherIO);
        break;
    default:
        throw EPXException(FormatPXError(pxerUnexpected, 11021));
    }
    if (fPixolanView && fPixolanView->MessageNumber())
        TellView(PXM_IO_NOTIFY, workType);
}

void TPixolanIO::DoFinishWork(TPXIOWorkType workType) {
    if (fPixolanView && fPixolanView->MessageNumber())
        TellView(PXM_IO_NOTIFY, workType);
    DoProgress(this, 100);
    if (OnFinishWork) {
        if (WorksForView())
            TellView(PXM_IO_FINISHED);
        else
            OnFinishWork(this);
    }
    SetProgressTask(pxtUnknown);
}

void TPixolanIO::DoProgress(void* sender, int percent) {
    if (!OnProgress)
        return;
    if (WorksForView())
        TellView(PXM_IO_PROGRESS, percent);
    else
        OnProgress(sender, percent);
}

void TPixolanIO::RunWork(TPXIOWorkType workType, const std::function<void()>& body) {
    const auto finished = TPXIOWorkType(workType + 1);
    ClearAborting();
    try {
        if (!fAborting && PrepareBitmap(workType == pxftBeforeSave, {}, false)) {
            DoStartWork(workType);
            body();
        } else {
            fAborting = true;
        }
    } catch (...) {
        fAborting = true;
        DoFinishWork(finished);
        throw;
    }
    DoFinishWork(finished);
}

TProgressRec TPixolanIO::ProgressRecord() {
    return InitProgressRec(this, fAborting, [this](void* sender, int percent) {
        fQueue->Pause();
        DoProgress(sender, percent);
    });
}

void TPixolanIO::Update() {
    if (fBitmap && fPXBitmap)
        fPXBitmap->RemoveAlphaChannel();
    if (fPixolanView)
        TellView(PXM_IO_UPDATE);
}

void TPixolanIO::ClearModified(bool allLayers) {
    if (fPXBitmap)
        fPXBitmap->SetModified(false);
    if (fPixolanView)
        TellView(PXM_IO_UNMODIFIED, allLayers);
}

// Working on another thread

// Who works on a bitmap of its own has nobody who waits for the screen.
bool TPixolanIO::Queued(std::function<void()> work) {
    if (CalledFromWorkerThread())
        return false;
    if (!AsyncMode || fOwnBitmap) {
        // What runs now must not meet what is still in line on the same bitmap.
        WaitThreads(false);
        return false;
    }
    if (fPixolanView)
        fViewBackground = fPixolanView->Background();
    fQueue->Add(
        [this, work = std::move(work)] {
            try {
                work();
            } catch (const std::exception&) {
                fAborting = true;
            }
        },
        [this] {
            fAborting = true;
            DoFinishWork(pxftAborted);
        });
    return true;
}

void TPixolanIO::ClearAborting() {
    fQueue->ClearAborting();
}

void TPixolanIO::WaitThreads(bool abortAll) {
    if (!CalledFromWorkerThread())
        fQueue->Wait(abortAll);
}

void TPixolanIO::SuspendThreads() {
    fQueue->Suspend();
}

void TPixolanIO::ResumeThreads() {
    fQueue->Resume();
}

int TPixolanIO::ThreadsCount() const {
    return fQueue->Count();
}

bool TPixolanIO::CalledFromWorkerThread() const {
    return fQueue->IsWorker();
}

}
