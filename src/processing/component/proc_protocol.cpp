// TPixolanProc: start and end of operations.

#include "bitmap/mask/mask.h"
#include "foundation/pxwords.h"
#include "processing/component/processed_view.h"
#include "processing/component/selection_box.h"
#include "processing/convert/color_reduction.h"
#include "processing/geometry/turning.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"

namespace pixolan {

// Carries an operation on the image from its checks to its commit or its withdrawal. A Begin
// method tests the format, takes the undo snapshot, occupies component and image, and may narrow
// the work to a copy of the selection's box. Process and its relatives run the caller's work on it
// and then call Commit, which writes the copy back, releases both uses and only then fires the
// closing events. An operation destroyed without Commit calls its change off. Analyses take the
// same path without a snapshot or writing back, and may also run inside handlers.
TPixolanProc::TOperation::TOperation(TOperation&& other) noexcept
    : fProc(std::exchange(other.fProc, nullptr)), fProcLife(std::move(other.fProcLife)),
      fKeptProc(std::move(other.fKeptProc)), fProcUse(std::move(other.fProcUse)),
      fImageUse(std::move(other.fImageUse)), fBitmap(std::exchange(other.fBitmap, nullptr)),
      fCopy(std::move(other.fCopy)), fRegion(other.fRegion), fMask(std::move(other.fMask)),
      fChange(std::move(other.fChange)), fAnalysis(other.fAnalysis) {}

TPixolanProc::TOperation::~TOperation() {
    // Commit clears fProc, so a finished operation has nothing left to do here. If the component
    // itself is gone, it must not be touched.
    if (!fProc || fProcLife.expired())
        return;
    if (IsAbandoned(fProc->fPXBitmap)) // the image is gone, and there is nothing to restore
        fChange = {};
    // Holds the image in memory while the uses are given up and the old state is restored.
    const TPXUse image = Keep(fProc->fPXBitmap);
    // Released before FollowView, which does nothing while the component is in use.
    fProcUse.reset();
    fImageUse.reset();
    fChange.CallOff();
    fProc->FollowView();
    // Resets the task without DoFinishWork, so a failed operation doesn't fire OnFinishWork.
    fProc->SetProgressTask(pxtUnknown);
}

// Makes the operation own the copy and directs the work to it. The pixels reach the image only
// when Commit calls PutBack.
void TPixolanProc::TOperation::WorkOn(std::unique_ptr<TPXBitmap> copy) {
    fCopy = std::move(copy);
    fBitmap = fCopy.get();
}

void TPixolanProc::TOperation::Commit() {
    // fProc is null for a measurement made inside a handler, which Open never registered. There is
    // nothing to end then.
    if (!fProc)
        return;
    if (fProcLife.expired())
        throw EControlDestroyed();
    // NarrowToSelection makes a copy for a changing operation only if there is a mask, so fMask
    // can be dereferenced. The copies of an analysis are dropped.
    if (fCopy && !fAnalysis)
        fProc->PutBack(*fCopy, *fMask);
    fChange.Commit(); // exceptions of listeners don't undo the change any more
    fBitmap = nullptr;
    fCopy.reset();
    // The handlers that are notified of the end may load a picture or start an operation.
    const TPXUse image = Keep(fProc->fPXBitmap);
    fImageUse.reset();
    fProcUse.reset();
    // If a listener destroys the view but not the component, the exception is swallowed, so that
    // OnFinishWork is still fired below.
    try {
        if (!fAnalysis)
            fProc->TellEdited();
    } catch (const EControlDestroyed&) {
        // The view was destroyed, but the component may still exist.
        if (fProcLife.expired())
            throw;
    }
    fProc->FollowView();
    // fProc is cleared before the handlers run. If one of them throws, the destructor therefore
    // doesn't treat the committed operation as a failed one.
    std::exchange(fProc, nullptr)->DoFinishWork();
}

// Lets callers pass either a message word or a finished text, such as the one that Merge puts
// together.
TPixolanProc::TCaption::TCaption(TMsgLanguageWords word) : Text(LookupMsgWord(word)) {}

// Whether this is called in a handler of an operation that uses the component or its image. Only measuring is
// allowed there. It reports nothing, as the handlers expect the progress and the end of that operation.
static bool IsBesideWork(const TPixolanProc* proc, const TPXBitmap* image) {
    return IsRefused(proc) || IsRefused(image);
}

void TPixolanProc::Open(TOperation& operation, TPXTask task) {
    operation.fBitmap = fPXBitmap;
    operation.fRegion = WholeBitmap(*fPXBitmap);
    // Bitmap and region are already set, so a measurement in a handler can read the image. It
    // leaves before Occupy, as the outer operation holds both, and before SetProgressTask, so that
    // operation's task stays shown.
    if (operation.fAnalysis && IsBesideWork(this, fPXBitmap))
        return;
    operation.fProc = this;
    operation.fProcLife = Life();
    operation.fKeptProc = Keep(this);
    operation.fProcUse = Occupy(this);
    operation.fImageUse = Occupy(fPXBitmap);
    SetProgressTask(task);
}

void TPixolanProc::NarrowToSelection(TOperation& operation, TExtract extract) {
    const TSelection selection = GetReSel();
    operation.fRegion = selection.Rect;
    operation.fMask = selection.Mask;
    // Without a mask, or with another way of extraction, the work goes on in the image itself and
    // the region keeps the image's coordinates.
    if (!selection.Mask || extract != TExtract::SelectionBox)
        return;
    const TPXMask& mask = *operation.fMask;
    // The mask's last column and row are inclusive, those of the rectangle are not: X1 10 and X2
    // 19 give a box from 10 to 20.
    const TRect box{mask.X1, mask.Y1, mask.X2 + 1, mask.Y2 + 1};
    // An analysis has to leave the image as it is, so it gets a plain copy.
    operation.WorkOn(operation.fAnalysis ? CopyOfBox(*fPXBitmap, box) : TakeOutBox(*fPXBitmap, box));
    // The copy starts at 0, 0, so a box from 10 to 20 becomes a region from 0 to 10.
    operation.fRegion = WholeBitmap(operation.Bitmap());
}

// ---- Changing ----

// The snapshot is taken after the pixel format was accepted, and before the image is converted.
TPixolanProc::TOperation TPixolanProc::BeginWholeImageProcessing(TPXPixelFormats allowed,
                                                                 const TCaption& caption, int operation,
                                                                 TPXTask task, TPXUndoSource source) {
    CheckFree(this);
    // Makes sure that fPXBitmap is set before CheckFree and AcceptsFormat use it.
    CheckActiveLayerBitmap();
    CheckFree(fPXBitmap);
    TOperation begun;
    if (!AcceptsFormat(allowed))
        return begun;
    begun.fChange = BeginImageChange(caption, operation, source);
    if (PrepareProcBitmap(allowed))
        Open(begun, task);
    return begun;
}

TPixolanProc::TOperation TPixolanProc::BeginImageProcessing(TPXPixelFormats allowed, const TCaption& caption,
                                                            int operation, TExtract extract) {
    TOperation begun = BeginWholeImageProcessing(allowed, caption, operation);
    if (begun)
        NarrowToSelection(begun, extract);
    return begun;
}

bool TPixolanProc::Process(TPXPixelFormats allowed, const TCaption& caption, int operation,
                           const std::function<void(TPXBitmap&, const TRect&)>& work, TExtract extract) {
    TOperation begun = BeginImageProcessing(allowed, caption, operation, extract);
    if (!begun)
        return false;
    // Lives until Commit is over, so it covers the work as well as putting the copy back.
    const TKeptPalettes kept(!fAutoConvertFormat);
    work(begun.Bitmap(), begun.Region());
    begun.Commit();
    return true;
}

bool TPixolanProc::ProcessLevels(TPXPixelFormats allowed, const TCaption& caption, int operation,
                                 const std::function<void(TPXBitmap&, const TRect&)>& work) {
    CheckFree(this);
    // The image is asked for its window and format before Process makes its own checks, so its
    // presence has to be checked here too.
    CheckActiveLayerBitmap();
    // If measured values are shown through a window, the window spreads them.
    const bool hasWindow = fPXBitmap->BlackValue() != fPXBitmap->WhiteValue();
    const TPXPixelFormat format = fPXBitmap->PixelFormat();
    // A px16g image whose black and white values are both 0 takes the deep path, one with 100 and
    // 4000 doesn't. Without automatic conversion the image goes to Process, which refuses formats
    // that are not allowed.
    const bool isDeep = fAutoConvertFormat && (format == px48RGB || (format == px16g && !hasWindow));
    if (!isDeep)
        return Process(allowed, caption, operation, work);
    return Process({px48RGB}, caption, operation, [&](TPXBitmap& bitmap, const TRect& region) {
        work(bitmap, region);
        // Converting after the work lets the levels be spread with 16 bits per channel and rounded
        // to 8 only at the end. Converting first would leave gaps in a stretched histogram.
        bitmap.CheckFormat(allowed, true);
    });
}

bool TPixolanProc::ProcessWholeImage(TPXPixelFormats allowed, const TCaption& caption, int operation,
                                     const std::function<void(TPXBitmap&)>& work, TPXTask task,
                                     TPXUndoSource source) {
    TOperation begun = BeginWholeImageProcessing(allowed, caption, operation, task, source);
    if (!begun)
        return false;
    const TKeptPalettes kept(!fAutoConvertFormat);
    work(begun.Bitmap());
    begun.Commit();
    return true;
}

TPixolanProc::TPlacing TPixolanProc::FramedAt(TDPoint corner, double rotation) {
    // Captures by value, as the function is called after FramedAt has returned.
    return [corner, rotation](TPXProcessedView& view, const std::function<void()>& change) {
        view.FramePicture(corner, rotation, change);
    };
}

TPixolanProc::TPlacing TPixolanProc::TurnedBy(const TPXTurn& turn) {
    return [turn](TPXProcessedView& view, const std::function<void()>& change) {
        // Held across both steps below, so making the pixels square and turning count as one
        // change.
        const TControlScope silence = view.HeldNotices();
        // A quarter turn only swaps rows and columns. Other angles mix both axes, and pixels that
        // are not square would distort the picture.
        if (QuarterTurnsOf(turn.Angle) < 0)
            view.MakePixelsSquare();
        view.TurnPicture(turn, change);
    };
}

TPixolanProc::TPlacing TPixolanProc::Resized() {
    return [](TPXProcessedView& view, const std::function<void()>& change) { view.ResizePicture(change); };
}

bool TPixolanProc::ProcessAmongLayers(const TCaption& caption, int operation,
                                      const std::function<void(TPXBitmap&)>& work, const TPlacing& place,
                                      TPXTask task) {
    if (fView)
        fView->EndEditing(); // text that is being typed stays in its old box
    CheckActiveLayerBitmap();
    if (!fView || !fView->LiesAmongLayers())
        return ProcessWholeImage({}, caption, operation, work, task);
    // All layers are in place before listeners are notified of the change.
    const auto change = [&](TPXBitmap& bitmap) {
        const auto workOnIt = [&] { work(bitmap); };
        // The view is tested again, because a handler may have destroyed it since the operation
        // was called for. The pixels are then changed without placing them.
        fView ? place(*fView, workOnIt) : workOnIt();
    };
    return ProcessWholeImage({}, caption, operation, change, task,
                             fView->HasLayers() ? pxuFullLayer : pxuImage);
}

// ---- Measuring ----

TPixolanProc::TAnalysis TPixolanProc::BeginAnalysis(TPXPixelFormats allowed, TPXTask task, bool ofSelection) {
    // There is no CheckFree as in the changing methods, because measuring is allowed while an
    // operation is running.
    CheckActiveLayerBitmap();
    TAnalysis begun;
    if (!AcceptsFormat(allowed))
        return begun;
    // Has to be set before Open and NarrowToSelection, which both decide by it.
    begun.fAnalysis = true;
    Open(begun, task);
    if (ofSelection)
        NarrowToSelection(begun, TExtract::SelectionBox);
    if (!allowed.IsEmpty() && !allowed.Has(fPXBitmap->PixelFormat())) {
        // The conversion is made on a copy, so that measuring never changes the image's format. A
        // copy of the selection's box is reused, and otherwise the whole image is copied.
        if (!begun.fCopy)
            begun.WorkOn(CopyOfBox(*fPXBitmap, WholeBitmap(*fPXBitmap)));
        begun.fCopy->CheckFormat(allowed, true);
    }
    return begun;
}

TPixolanProc::TAnalysis TPixolanProc::BeginImageAnalysis(TPXPixelFormats allowed) {
    return BeginAnalysis(allowed, pxtAnalysis, true);
}

TPixolanProc::TAnalysis TPixolanProc::BeginWholeImageAnalysis(TPXPixelFormats allowed, TPXTask task) {
    return BeginAnalysis(allowed, task, false);
}

// ---- The image ----

TSize TPixolanProc::WorkingSize() {
    CheckActiveLayerBitmap();
    // X2 and Y2 are inclusive, so a mask from 10 to 19 is 10 wide. Methods that take a point check
    // it against this size.
    if (const TPXMask* mask = ViewMask())
        return {mask->X2 - mask->X1 + 1, mask->Y2 - mask->Y1 + 1};
    return {fPXBitmap->Width(), fPXBitmap->Height()};
}

void TPixolanProc::PutBack(TPXBitmap& copy, const TPXMask& mask) {
    PutBoxBack(copy, *fPXBitmap, mask, fAutoConvertFormat);
}

void TPixolanProc::CheckActiveLayerBitmap() {
    if (!CurrentBitmap())
        throw EPXException(QStringLiteral("Active layer does not contain bitmap"));
}

bool TPixolanProc::AcceptsFormat(TPXPixelFormats allowed) {
    if (fPXBitmap->IsEmpty() && fPXBitmap->Width() > 0)
        return false; // a size without pixels
    // An empty list allows every format. Otherwise a format that is not listed passes only if it
    // may be converted.
    return allowed.IsEmpty() || allowed.Has(fPXBitmap->PixelFormat()) || fAutoConvertFormat;
}

bool TPixolanProc::PrepareProcBitmap(TPXPixelFormats allowed, bool checkLayer) {
    if (fView)
        fView->EndSelecting();
    if (checkLayer)
        CheckActiveLayerBitmap();
    // This converts the image itself and not a copy. With checkLayer off, a missing bitmap gives
    // false instead of an exception.
    return CurrentBitmap() && fPXBitmap->CheckFormat(allowed, fAutoConvertFormat);
}

void TPixolanProc::CheckLegacyBitmap(TPXPixelFormat newFormat) {
    constexpr TPXPixelFormats ownFormats{px8p, px16g, px32f, pxCMYK, px48RGB, pxCIELab};
    if (fView && ownFormats.Has(newFormat))
        fView->LeaveLegacyBitmap();
}

void TPixolanProc::DoFinishWork() {
    // Set up before the events, so that the task is reset after both, even if a handler throws.
    const TControlScope task = TEventSource::AtEnd([this] { SetProgressTask(pxtUnknown); });
    Fire(OnProgress, this, 100);
    Fire(OnFinishWork, *this);
}

void TPixolanProc::SetProgressTask(TPXTask task) {
    fProgressTask = task;
    if (fView)
        fView->SetProgressTask(task);
}

// Catches up with a change of the view's current layer during an operation.
void TPixolanProc::FollowView() {
    // The flag is read and cleared last. While there is no view or the component is in use, it
    // stays set for a later call.
    if (!fView || !IsFree(this) || !std::exchange(fHasMissedChange, false))
        return;
    // The destructor of an operation calls this, and an exception that left a destructor would end
    // the program.
    try {
        fPXBitmap = fView->GetPXBitmap();
    } catch (const std::exception&) {
        fPXBitmap = nullptr; // the next operation looks for it again
    }
}

// Ends the operation if a handler has removed the layer that is being changed, or destroyed the view.
void TPixolanProc::ReportProgress(int percent) {
    // Image and view are noted before the handler runs, since it may replace or remove either of
    // them.
    const TPXBitmap* image = fPXBitmap;
    const bool hadView = fView != nullptr;
    Fire(OnProgress, this, percent);
    if (hadView && !fView)
        throw EControlDestroyed(); // the user has closed the window, which is no error
    if (IsAbandoned(image))
        throw EPXException("Bitmap is not valid");
}

TPXProgressEvent TPixolanProc::OwnProgress() {
    if (!OnProgress || IsBesideWork(this, fPXBitmap))
        return {};
    return [this](void*, int percent) { ReportProgress(percent); };
}

TPercentEvent TPixolanProc::OnPercent() {
    // Decided once, when the work asks for the function. The empty function means that no progress
    // is reported, as in a measurement made by a handler.
    if (!OnProgress || IsBesideWork(this, fPXBitmap))
        return {};
    return [this](int percent) { ReportProgress(percent); };
}

}
