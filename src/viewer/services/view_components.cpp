// The IO and processing components of the view, and files that are dropped on it.
#include "foundation/definitions/errors.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxwords.h"
#include "foundation/text/texts.h"
#include "io/editing/tiff_handler.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "processing/pixolanproc.h"
#include "viewer/input/file_drag_drop.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/layer_creation.h"

namespace pixolan {

// The component is made on first use. The view keeps its own copies of the handlers, so they can
// be set earlier without creating it, and are handed over here. A handler added to the view has to
// be passed on both here and in its setter.
TPixolanIO& TPixolanView::IO() {
    if (!fPixolanIO) {
        fPixolanIO = std::make_shared<TPixolanIO>();
        fPixolanIO->SetAttachedPixolan(this);
        fPixolanIO->OnProgress = fOnProgress;
        fPixolanIO->OnFinishWork = fOnFinishWork;
        fPixolanIO->OnAcquireBitmap = fOnAcquireBitmap;
        fPixolanIO->OnPrintPage = fOnPrintPage;
    }
    return *fPixolanIO;
}

TPixolanProc& TPixolanView::Proc() {
    if (!fPixolanProc) {
        fPixolanProc = std::make_shared<TPixolanProc>(this);
        fPixolanProc->SetAttachedPixolan(this);
        fPixolanProc->OnProgress = fOnProgress;
        // This handler takes a TPixolanProc&, unlike the view's own, so it is wrapped first.
        fPixolanProc->OnFinishWork = ProcFinished();
        fPixolanProc->OnSaveUndo = fOnSaveUndo;
        fPixolanProc->OnUndoRedo = fOnUndoRedo;
    }
    return *fPixolanProc;
}

void TPixolanView::SetOnProgress(TPXProgressEvent handler) {
    fOnProgress = std::move(handler);
    if (fPixolanIO)
        fPixolanIO->OnProgress = fOnProgress;
    if (fPixolanProc)
        fPixolanProc->OnProgress = fOnProgress;
}

void TPixolanView::SetOnFinishWork(TNotifyEvent handler) {
    fOnFinishWork = std::move(handler);
    if (fPixolanIO)
        fPixolanIO->OnFinishWork = fOnFinishWork;
    if (fPixolanProc)
        fPixolanProc->OnFinishWork = ProcFinished();
}

std::function<void(TPixolanProc&)> TPixolanView::ProcFinished() const {
    // An empty handler must stay empty. Wrapped in a lambda it would look like a real one, and
    // calling it would throw std::bad_function_call. The lambda holds a copy of the handler, which
    // is why SetOnFinishWork makes a new one each time.
    if (!fOnFinishWork)
        return {};
    return [handler = fOnFinishWork](TPixolanProc& sender) { handler(&sender); };
}

void TPixolanView::SetOnAcquireBitmap(TPXAcquireBitmapEvent handler) {
    fOnAcquireBitmap = std::move(handler);
    if (fPixolanIO)
        fPixolanIO->OnAcquireBitmap = fOnAcquireBitmap;
}

void TPixolanView::SetOnPrintPage(TPXPrintPageEvent handler) {
    fOnPrintPage = std::move(handler);
    if (fPixolanIO)
        fPixolanIO->OnPrintPage = fOnPrintPage;
}

void TPixolanView::SetOnSaveUndo(TSaveUndoEvent handler) {
    fOnSaveUndo = std::move(handler);
    if (fPixolanProc)
        fPixolanProc->OnSaveUndo = fOnSaveUndo;
}

void TPixolanView::SetOnUndoRedo(TUndoRedoEvent handler) {
    fOnUndoRedo = std::move(handler);
    if (fPixolanProc)
        fPixolanProc->OnUndoRedo = fOnUndoRedo;
}

// Questions and notifications of the IO component

TControlNumber TPixolanView::MessageNumber() {
    // Number() is asked only when the handle exists, and 0 stands for a view without one.
    return HandleAllocated() ? Number() : 0;
}

void* TPixolanView::SubscribeBitmapChange(std::function<void(bool destroying)> handler) {
    // Changes of other types are dropped. The handler gets true for the destruction and false for
    // the other two. The returned pointer is what UnsubscribeBitmapChange needs.
    return RegisterBitmapChangeEvent([handler = std::move(handler)](TPXView&, TPXChangeType change) {
        if (change == pxctDestroying || change == pxctGeneral || change == pxctImageChange)
            handler(change == pxctDestroying);
    });
}

void TPixolanView::UnsubscribeBitmapChange(void* subscription) {
    RemoveBitmapChangeEvent(subscription);
}

void TPixolanView::MoveFileLayer(int x, int y) {
    TPXLayer& layer = fPXBitmapValid ? *CurrentLayer() : LayerAt(0);
    // Read before the layer is moved and put back afterwards, so that the move leaves the flag as
    // it was.
    const bool modified = Modified();
    layer.SetPosX(x);
    layer.SetPosY(y);
    SetModified(modified); // the file has the layer there
}

// The component outlives a view that a handler destroys, and ends its work by itself.
void TPixolanView::DoIONotify(TPXIOWorkType workType) {
    // Any of these handlers may destroy the view. EControlDestroyed then leaves the block at once,
    // so the later steps don't touch the view's members.
    try {
        if (workType == pxftBeforeLoad) {
            LayerCreateTool().MakeWay(); // or the picture would be read into a draft that is removed later
            Fire(OnBeforeLoadImage, *this);
        }
        if (workType == pxftAfterLoad)
            Fire(OnImageLoaded, *this);
        if (fPixolanIO)
            Fire(OnIONotify, *fPixolanIO, workType);
        if (workType == pxftAfterSave) // also for others that show the file
            CallBitmapChangeEvents(pxctGeneral);
        FollowLoadWithTransition(workType);
    } catch (const EControlDestroyed&) {
    }
}

void TPixolanView::UpdateAfterIO() {
    // The user has chosen the zoom for the previous picture.
    if (!fPlaying)
        fTempDisableAutoFit = false;
    // The reason is set first, so that it is in place when the update runs.
    SetUpdateReason(pxurIO);
    Update();
}

void TPixolanView::DoImageSeek(TPXIOSeekDestination destination, const QString& fileName, int& newIndex) {
    Fire(OnImageSeek, *this, destination, fileName, newIndex);
}

// Loading on another thread

bool TPixolanView::AsyncLoading() {
    // The setting alone isn't enough: it has no effect with a legacy bitmap, a first layer that
    // isn't an image, playback, a running transition or the PDF viewer.
    return fAsyncLoading && !fLegacyBitmap && fLayers.front()->Kind() == pxlkImage && !fPlaying &&
           !TransitionRunning() && !IsPdfViewerEnabled();
}

void TPixolanView::SetAsyncLoading(bool async) {
    if (fAsyncLoading == async)
        return;
    // The waiting comes before the assignment because WaitForImageReady looks at AsyncLoading()
    // itself. With the flag already false, it would skip the threads that are still loading.
    WaitForImageReady();
    fAsyncLoading = async;
}

void TPixolanView::WaitForImageReady() {
    // Painting shows the current picture and doesn't wait for the next one, which is read separately and
    // painted when it is ready.
    if (fPixolanIO && AsyncLoading() && !IsPainting())
        fPixolanIO->WaitThreads(false);
    fInteractionList.WaitForImageReady();
}

// Dropped files

void TPixolanView::SetAllowDrop(bool allow) {
    fAllowDrop = allow;
    // The helper is made once, even if the first call forbids dropping. Later calls only switch it
    // on or off.
    if (!fDragDrop) {
        fDragDrop = std::make_unique<TPXFileDragDrop>();
        fDragDrop->DropActions = {pxdaCopy};
        fDragDrop->AllowURLs = true;
        fDragDrop->SetDropControl(this);
        fDragDrop->OnFileDrop = [this](int, int, const QStringList& files, TPXDropEffect& effect) {
            // The proposed effect decides the starting value, and OnDropFile may change it. Of
            // several files, only the first is offered and loaded. If it is refused, the effect
            // becomes pxdeNone.
            bool load = effect != pxdeNone;
            Fire(OnDropFile, *this, files.front(), load);
            // Files from the network may take long, so they are loaded in the background.
            const bool isFetched = GetURLProtocol(files.front()) != pxurlNone;
            // The mode is raised for this drop only and goes back when the handler returns. It is
            // never lowered: a local file keeps the mode that was set.
            const TTemporarily async(IO().AsyncMode, IO().AsyncMode || isFetched);
            if (load)
                OpenPicture(*this, {files.front()}, [this](TPXWorkOutcome outcome) {
                    // Only Failed raises an exception. Other outcomes end without a message from
                    // here.
                    if (outcome == TPXWorkOutcome::Failed)
                        throw EPXException(NotLoadedText(IO().FailureText()));
                });
            else
                effect = pxdeNone;
        };
    }
    fDragDrop->SetEnableDropping(allow);
}

bool TPXTIFFHandler::InsertPageAsImage(TPixolanView& view, int pageIndex) {
    // IO() creates the component if the view has none yet.
    return InsertPageAsImage(view.IO(), pageIndex);
}

}
