// Which bitmap the component works on.
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/occupancy.h"
#include "io/background/async_queue.h"
#include "io/background/hand_over.h"
#include "io/component/operation.h"
#include "io/doors/gif_composition.h"
#include "io/pixolanio.h"
#include "platform/controls/image_control.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

TPixolanIO::TPixolanIO()
    : fOperation(std::make_shared<TPXIOOperation>()),
      fQueue(std::make_shared<TPXIOQueue>(
          [this] {
              // A scan has an abort flag outside the operation, so stopping the running job has to
              // reach both.
              fOperation->Stop();
              fAcquisition.SetAborting(true);
          },
          [this](const TPXQuestion& question) { return AskForWork(question); }, [this] { RefuseLoads(); })) {
    OwnNewBitmap();
    fParams = std::make_shared<TIOParams>(this);
}

TPixolanIO::TPixolanIO(TPXBitmap& bitmap) : TPixolanIO() {
    SetAttachedPXBitmap(&bitmap);
}

TPixolanIO::TPixolanIO(TBitmap& bitmap) : TPixolanIO() {
    SetAttachedBitmap(&bitmap);
}

// The order matters. If a question's handler destroys the component, `Wait` would return at once
// with the job still running, so the question is given up first. Waiting without aborting lets
// queued saves reach their files before the view and the bitmap are let go.
TPixolanIO::~TPixolanIO() {
    fPDFOutput.reset();
    fQueue->LeaveQuestion();
    fQueue->Wait(false);
    StopFollowingView();
    ForgetTImage();
    // An operation that ends with the component may still have threads working on its picture.
    FreeAfterUse(std::shared_ptr<TPXBitmap>(std::move(fOwnBitmap)));
}

void TPixolanIO::OwnNewBitmap() {
    fOwnBitmap = std::make_unique<TPXBitmap>();
    fPXBitmap = fOwnBitmap.get();
}

void TPixolanIO::WrapBitmap() {
    if (fPXBitmap)
        fPXBitmap->EncapsulateTBitmap(fBitmap, true);
}

void TPixolanIO::StopFollowingView() {
    // Queued work must reach the bitmap that it was meant for.
    WaitThreads(false);
    // These notices will no longer be delivered by the component, so messages meant for the view
    // are posted straight to it. Progress and finish messages are dropped, since the component
    // handles those itself, and so are notices that carry a function to call.
    if (fPixolanView && fHandOver)
        for (const auto& [message, report, then] : fHandOver->TakeNotices())
            if (!then && message.Msg != PXM_IO_FINISHED && message.Msg != PXM_IO_PROGRESS)
                PostControlMessage(fPixolanView->MessageNumber(), message);
    if (fPixolanView && fViewSubscription)
        fPixolanView->UnsubscribeBitmapChange(fViewSubscription);
    fViewSubscription = nullptr;
}

// The new view's bitmap is fetched and checked before anything changes, so the exception leaves
// the old attachment in place.
void TPixolanIO::SetAttachedPixolan(TPXAttachedView* view) {
    TPXBitmap* bitmap = view ? view->FileBitmap() : nullptr;
    if (view && !bitmap)
        throw EPXException("PXBitmap invalid!");
    CheckFree(this);
    StopFollowingView();
    fPixolanView = view;
    if (!view) {
        OwnNewBitmap();
        return;
    }
    ForgetTImage();
    fOwnBitmap.reset();
    fPXBitmap = bitmap;
    fViewSubscription =
        view->SubscribeBitmapChange([this](bool destroying) { ViewBitmapChanged(destroying); });
}

// Queued saves must still reach their files. Loads have nowhere to go, and are refused unless a save needs
// their picture.
void TPixolanIO::RefuseLoads() {
    // Each queued save holds a copy of `SaveInLine`. A count of 1 means that only the operation
    // holds it and no save is in line; with one save queued it is at least 2, and loads go on.
    fOperation->RefusesLoads = fOperation->SaveInLine.use_count() == 1;
    if (fOperation->RefusesLoads && fProgressTask == pxtLoading && !fOperation->RunsOnThisThread())
        fOperation->Stop();
}

void TPixolanIO::ViewBitmapChanged(bool destroying) {
    if (destroying) {
        RefuseLoads();
        fQueue->LeaveQuestion();
        // A handler that runs during the wait may destroy the component, so its members are
        // touched again only if it still lives.
        const std::weak_ptr<const void> life = Life();
        fQueue->Wait(false);
        if (life.expired())
            return;
        // The component outlives the view and can be attached again, so loads are allowed once
        // more. Dropping the hand-over discards notices and pictures that no view can receive now;
        // the next use creates a new one.
        fOperation->RefusesLoads = false;
        fHandOver.reset();
        fPixolanView = nullptr;
        fViewSubscription = nullptr;
        OwnNewBitmap();
        return;
    }
    if (IsRefused(this)) {
        fOperation->HasMissedChange = true;
        // The view may delete its old bitmap, which the component uses until the operation ends.
        if (!fOperation->PictureUse)
            fOperation->PictureUse = Keep(fPXBitmap);
        return;
    }
    TPXBitmap* bitmap = fPixolanView->FileBitmap();
    // The program holds on to its own TBitmap, so that one gets a copy of the new picture instead
    // of being exchanged.
    if (fBitmap) {
        if (bitmap)
            bitmap->CopyToTBitmap(*fBitmap);
    } else if (bitmap != fPXBitmap) {
        WaitThreads(false);
        fPXBitmap = bitmap;
    }
}

void TPixolanIO::SetAttachedPXBitmap(TPXBitmap* bitmap) {
    CheckFree(this);
    StopFollowingView();
    if (!bitmap && (fPixolanView || fTImage))
        return;
    SetPXBitmap(bitmap);
    fPixolanView = nullptr;
    ForgetTImage();
}

// During a job with a view, the worker gets the bitmap set aside for that job, or the picture
// booked for a save, so it stays off the one being painted. Without such a bitmap it gets the
// attached one.
TPXBitmap* TPixolanIO::PXBitmap() const {
    return CalledFromWorkerThread() && fWorkerBitmap ? fWorkerBitmap : fPXBitmap;
}

void TPixolanIO::SetPXBitmap(TPXBitmap* bitmap) {
    CheckFree(this);
    // Jobs in line may still use the current bitmap, so they finish before it is released or
    // exchanged.
    WaitThreads(false);
    fBitmap = nullptr;
    fOwnBitmap.reset();
    fPXBitmap = bitmap;
}

void TPixolanIO::SetAttachedBitmap(TBitmap* bitmap) {
    CheckFree(this);
    StopFollowingView();
    if (!bitmap && (fPixolanView || fTImage))
        return;
    if (bitmap) {
        ForgetTImage();
        if (bitmap->PixelFormat() == pfDevice)
            bitmap->SetPixelFormat(pf24bit);
        // A TBitmap is reached through a TPXBitmap that encapsulates it, so the component needs
        // one of its own for `WrapBitmap`.
        if (!fOwnBitmap)
            OwnNewBitmap();
        fPixolanView = nullptr;
    }
    SetBitmap(bitmap);
}

void TPixolanIO::SetAttachedTImage(TImage* image) {
    if (image) {
        // This must come before `fTImage` is set, because it forgets the previous image and would
        // clear the new one too.
        SetAttachedBitmap(&image->Bitmap());
        fTImage = image;
        image->WhenDestroyed(this, [this] { SetAttachedTImage(nullptr); });
    } else if (fTImage) {
        WaitThreads(false);
        ForgetTImage();
        OwnNewBitmap();
    }
}

void TPixolanIO::ForgetTImage() {
    if (!fTImage)
        return;
    fTImage->WhenDestroyed(this, nullptr);
    // The program may have set another TBitmap since, which must stay attached.
    if (fBitmap == &fTImage->Bitmap())
        fBitmap = nullptr;
    fTImage = nullptr;
}

// The picture may live in a TBitmap without one having been attached, so its current location
// decides first.
TBitmap* TPixolanIO::GetBitmap() {
    return fPXBitmap && fPXBitmap->Location() == pxTBitmap ? &fPXBitmap->VclBitmap() : fBitmap;
}

void TPixolanIO::SetBitmap(TBitmap* bitmap) {
    CheckFree(this);
    WaitThreads(false);
    fBitmap = bitmap;
    WrapBitmap();
}

// Outside the worker, queued jobs finish first, as they may still change the parameters; the
// loaded picture isn't put in here. A job for a view uses the parameters noted when it was queued.
// Otherwise the bitmap's own parameters take precedence over those of the component.
TIOParams& TPixolanIO::GetCurrentParams() {
    if (!CalledFromWorkerThread())
        FinishLine(false);
    else if (fPixolanView)
        return fOperation->ViewThen.Params ? *fOperation->ViewThen.Params : *fParams;
    if (fPXBitmap && fPXBitmap->ParamsEnabled())
        return fPXBitmap->Params();
    if (fPXBitmap && !fPixolanView)
        fParams->FollowTurns(*fPXBitmap);
    return *fParams;
}

TIOParams* TPixolanIO::ParamsOf(TPXBitmap& picture) {
    // Null tells the caller that jobs may be using the parameters; unlike `GetCurrentParams`, this
    // doesn't wait.
    if (fQueue->Count() > 0)
        return nullptr;
    if (picture.ParamsEnabled())
        return &picture.Params();
    fParams->FollowTurns(picture);
    return fParams.get();
}

void TPixolanIO::AssignParams(TPixolanIO& source) {
    AssignParams(source.Params());
}

void TPixolanIO::AssignParams(const TIOParams& source) {
    if (&source != &Params())
        Params().Assign(source);
}

TColor TPixolanIO::Background() {
    if (!fPixolanView)
        return fBackground;
    // The view may only be asked on the GUI thread, so a job reads the colour that was stored when
    // work was last queued.
    return CalledFromWorkerThread() ? fViewBackground.load() : fPixolanView->Background();
}

void TPixolanIO::SetBackground(TColor color) {
    if (!fPixolanView)
        fBackground = color;
    else if (ChangeBackground)
        TellView(PXM_IO_BACKGROUND, color);
}

bool TPixolanIO::NativePixelFormat() {
    return Params().NativePixelFormat;
}

void TPixolanIO::SetNativePixelFormat(bool value) {
    Params().NativePixelFormat = value;
}

void TPixolanIO::SetDefaultDitherMethod(TPXDitherMethod method) {
    fDefaultDitherMethod = method;
    if (fPXBitmap)
        fPXBitmap->SetDefaultDitherMethod(method);
}

QString TPixolanIO::PixolanVersion() {
    return PXGlobalSettings().PixolanVersion().VersionStr();
}

TPXDialogsMeasureUnit TPixolanIO::DialogsMeasureUnit() {
    return PXGlobalSettings().DialogMeasureUnit();
}

void TPixolanIO::SetDialogsMeasureUnit(TPXDialogsMeasureUnit unit) {
    PXGlobalSettings().SetDialogMeasureUnit(unit);
}

void TPixolanIO::CheckBitmapAvailable(bool forSave) {
    if (!fPixolanView) {
        // While work is queued, a save checks the bitmap when its turn comes.
        const bool later = !IsInsideWork() && WorksInBackground() && fQueue->Count() > 0;
        if (forSave && !later && !CalledFromWorkerThread())
            FinishLine(false);
        // A missing bitmap is an error for loads too, but an empty one only for a save that runs
        // now: a load ahead in the queue may still fill it.
        if (!fPXBitmap || (forSave && !later && fPXBitmap->IsEmpty()))
            throw EPXException("Bitmap is not valid");
        return;
    }
    // The view was already checked when the work was queued.
    if (CalledFromWorkerThread())
        return;
    // With `AsyncMode` the new work waits in the queue instead.
    if (fPixolanView->AsyncLoading() && !AsyncMode) {
        // A save must still be able to see whether the load before it has failed.
        const auto load = fLoadInLine;
        fPixolanView->WaitForImageReady();
        fLoadInLine = load;
    }
    if (TPXAttachedPdfViewer* document = fPixolanView->AttachedPdfViewer();
        document && forSave && document->NeedSync())
        document->SyncToBitmap();
}

// Returns False for a missing bitmap or a format that can't be used, but `CheckBitmapAvailable`
// may throw first. It is called without `forSave`, so an empty bitmap isn't rejected here. An
// empty `allowedFormats` accepts every format.
bool TPixolanIO::PrepareBitmap(bool forSave, TPXPixelFormats allowedFormats, bool syncAlpha) {
    CheckBitmapAvailable(false);
    if (!PXBitmap())
        return false;
    // The program may have changed the bitmap directly.
    if (fBitmap && !fPixolanView)
        WrapBitmap();
    TPXBitmap& bitmap = *PXBitmap();
    if (!allowedFormats.IsEmpty() && !bitmap.CheckFormat(allowedFormats, true))
        return false;
    if (forSave && syncAlpha && bitmap.HasAlphaChannel() && PXGlobalSettings().AutoOptimizeOnSave())
        bitmap.SyncAlphaChannel();
    return true;
}

}
