// What the component tells its view and the program.
#include <QThread>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/tasks/occupancy.h"
#include "io/background/async_queue.h"
#include "io/background/hand_over.h"
#include "io/component/operation.h"
#include "io/pixolanio.h"
#include "platform/controls/image_control.h"

namespace pixolan {

// Runs the view's method for a message. False means that the message is unknown here; progress and
// finish messages are dealt with in DeliverNotice.
bool HandleIOMessage(TPXAttachedView& view, const TMessage& message) {
    switch (message.Msg) {
    case PXM_IO_UPDATE:
        view.UpdateAfterIO();
        message.WParam ? view.PictureLoaded() : view.ImageChange();
        return true;
    case PXM_IO_NOTIFY:
        view.DoIONotify(TPXIOWorkType(message.WParam));
        return true;
    case PXM_IO_BACKGROUND:
        view.SetBackground(TColor(message.WParam));
        return true;
    case PXM_IO_MOVELAYER:
        view.MoveFileLayer(int(message.WParam), int(message.LParam));
        return true;
    default:
        return false;
    }
}

// Once a handler returns, the outcome of its own operations no longer counts.
TControlScope TPixolanIO::CallingHandlers() {
    // The effect comes when the returned scope is destroyed, so callers must hold it in a variable
    // while the handlers run.
    return AtEnd([this] {
        if (fOperation->RunsOnThisThread())
            fOperation->Run.HandlersFailure.reset();
    });
}

// On a worker thread the message is posted with the operation's number and handled later;
// otherwise the view is called at once. A notification is skipped for a view whose MessageNumber()
// is 0.
void TPixolanIO::TellView(uint32_t message, intptr_t wParam, intptr_t lParam) {
    const TControlScope handlers = CallingHandlers();
    if (CalledFromWorkerThread())
        fHandOver->PostNotice({{message, wParam, lParam}, {fOperation->Number()}});
    else if (message != PXM_IO_NOTIFY || fPixolanView->MessageNumber())
        HandleIOMessage(*fPixolanView, {message, wParam, lParam});
}

// Receives what a worker thread has posted. Notices for a view that is gone are dropped.
void TPixolanIO::DeliverNotice(const TPXIONotice& notice) {
    const TPXUse kept = Keep(this);
    if (!fPixolanView)
        return;
    const auto& [message, wParam, lParam] = notice.Message;
    // The view's methods for these two messages work with the new picture, so it must be taken
    // over first.
    if (message == PXM_IO_UPDATE || message == PXM_IO_MOVELAYER)
        TakeLoadedPicture();
    // The last handler may destroy the component.
    const std::shared_ptr<TPXIOOperation> operation = fOperation;
    const TTemporarily reported(operation->Reported, std::optional(notice.Report));
    const TTemporarily atLoop(operation->ReportedAtLoop, QThread::currentThread()->loopLevel());
    // A notice with its own function runs that in place of the message.
    if (notice.Then)
        notice.Then();
    else if (message == PXM_IO_FINISHED)
        DeliverFinish(TPXIOWorkType(wParam));
    else if (message == PXM_IO_PROGRESS)
        Fire(OnProgress, this, int(wParam));
    else
        TellView(message, wParam, lParam);
    // A request to cancel the work has come too late.
    if (notice.Report.Outcome && notice.Report.Number == operation->Number())
        operation->RestoreOutcome(*notice.Report.Outcome);
}

// A handler of the first two calls may remove the view, hence the test before the last step.
void TPixolanIO::DeliverFinish(TPXIOWorkType workType) {
    if (fQueue->Count() == 0)
        fLoadInLine.reset();
    TellView(PXM_IO_NOTIFY, workType);
    Fire(OnFinishWork, this);
    if (fPixolanView)
        fPixolanView->SetProgressTask(pxtUnknown);
}

void TPixolanIO::SetProgressTask(TPXTask task) {
    fProgressTask = task;
    if (fPixolanView)
        fPixolanView->SetProgressTask(task);
}

// Accepts just the four "before" types; another one is an error in the calling code.
void TPixolanIO::DoStartWork(TPXIOWorkType workType) {
    fOperation->GoOn();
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
    if (!fPixolanView)
        return;
    TellView(PXM_IO_NOTIFY, workType);
    if (!fPixolanView) // the view that the work was for is gone
        throw EControlDestroyed();
}

void TPixolanIO::DoFinishWork(TPXIOWorkType workType) {
    fOperation->Run.FinishSent = true;
    // Taken before handlers run, since one of them may still ask to cancel.
    const TPXIOOutcome outcome = fOperation->Outcome();
    const auto tellEnd = [this] {
        if (fOperation->Run.Percent < 100)
            DoProgress(this, 100);
    };
    // From a worker thread, the final 100 percent is posted before the finish, whose notice
    // carries the outcome so that DeliverNotice can restore it.
    if (fPixolanView && CalledFromWorkerThread()) {
        tellEnd();
        fHandOver->PostNotice({{PXM_IO_FINISHED, workType}, {fOperation->Number(), outcome}});
    } else {
        if (fPixolanView)
            TellView(PXM_IO_NOTIFY, workType);
        tellEnd();
        fOperation->RestoreOutcome(outcome); // it is too late to cancel
        Fire(OnFinishWork, this);
    }
    SetProgressTask(pxtUnknown);
}

void TPixolanIO::DoProgress(void* sender, int percent) {
    // Recorded even if nobody listens, because DoFinishWork checks it to decide whether 100 is
    // still to be sent.
    if (fOperation->RunsOnThisThread())
        fOperation->Run.Percent = percent;
    // A worker thread consults what the operation noted about the view's listeners, not the
    // handler itself. Without a listener nothing is posted.
    const bool hadView = fPixolanView, isInLine = hadView && CalledFromWorkerThread();
    if (!(isInLine ? fOperation->ViewThen.HearsProgress : bool(OnProgress)))
        return;
    const TControlScope handlers = CallingHandlers();
    if (isInLine)
        TellView(PXM_IO_PROGRESS, percent);
    else
        Fire(OnProgress, sender, percent);
    // Without its view a load has nowhere to go, while a save still has its file.
    if (hadView && !fPixolanView && fProgressTask != pxtSaving)
        SetAborting(true);
}

void TPixolanIO::Update() {
    Refresh(false);
}

// The picture is already loaded here, so an exception from a handler is kept in the operation
// instead of making the load fail, and the aborting state is cleared at the end.
void TPixolanIO::ShowLoaded() {
    try {
        Refresh(true);
    } catch (const EControlDestroyed&) {
        throw;
    } catch (...) {
        if (!fOperation->RunsOnThisThread())
            throw;
        fOperation->Run.RaisedAfterLoad = std::current_exception();
    }
    fOperation->SetAborting(false);
}

void TPixolanIO::Refresh(bool isLoaded) {
    if (fBitmap && fPXBitmap && !(fPixolanView && CalledFromWorkerThread()))
        fPXBitmap->RemoveAlphaChannel();
    // Qt runs the update on the widget's own thread, queued if this is another one.
    if (fTImage)
        QMetaObject::invokeMethod(fTImage, qOverload<>(&QWidget::update));
    if (fPixolanView)
        TellView(PXM_IO_UPDATE, isLoaded);
}

void TPixolanIO::ClearModified(bool allLayers) {
    if (fPXBitmap)
        fPXBitmap->SetModified(false);
    // With three layers and `allLayers` false, the view stays modified, as the other layers may
    // have unsaved changes.
    if (fPixolanView && (allLayers || fPixolanView->LayersCount() == 1))
        fPixolanView->SetModified(false);
}

void TPixolanIO::SetLoadedModified(bool modified) {
    fPXBitmap->SetModified(modified);
    // An unmodified picture loaded into a stack of two layers still leaves the view modified;
    // alone, it doesn't.
    if (fPixolanView)
        fPixolanView->SetModified(modified || fPixolanView->LayersCount() > 1);
}

}
