// TPixolanProc: begin and end of operations.

#include "bitmap/mask/mask.h"
#include "foundation/pxwords.h"
#include "processing/component/processed_view.h"
#include "processing/component/selection_box.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"

namespace pixolan {

TPixolanProc::TOperation::TOperation(TOperation&& other) noexcept
    : fProc(std::exchange(other.fProc, nullptr)), fBitmap(std::exchange(other.fBitmap, nullptr)),
      fCopy(std::move(other.fCopy)), fRegion(other.fRegion), fMask(other.fMask), fAnalysis(other.fAnalysis) {}

TPixolanProc::TOperation::~TOperation() {
    if (fProc)
        fProc->SetProgressTask(pxtUnknown);
}

void TPixolanProc::TOperation::WorkOn(std::unique_ptr<TPXBitmap> copy) {
    fCopy = std::move(copy);
    fBitmap = fCopy.get();
}

void TPixolanProc::TOperation::Commit() {
    TPixolanProc* proc = std::exchange(fProc, nullptr);
    if (!proc)
        return;
    if (!fAnalysis) {
        if (fCopy)
            proc->PutBack(*fCopy, *fMask);
        proc->Update();
    }
    fBitmap = nullptr;
    fCopy.reset();
    proc->DoFinishWork();
}

TPixolanProc::TCaption::TCaption(TMsgLanguageWords word) : Text(LookupMsgWord(word)) {}

void TPixolanProc::Open(TOperation& operation, TPXTask task) {
    operation.fProc = this;
    operation.fBitmap = fPXBitmap;
    operation.fRegion = WholeBitmap(*fPXBitmap);
    SetProgressTask(task);
}

void TPixolanProc::NarrowToSelection(TOperation& operation, TExtract extract) {
    const TSelection selection = GetReSel();
    operation.fRegion = selection.Rect;
    if (!selection.Mask || selection.Mask->IsEmpty())
        return;
    const TPXMask& mask = *(operation.fMask = selection.Mask);
    if (extract != TExtract::SelectionBox)
        return;
    const TRect box{mask.X1, mask.Y1, mask.X2 + 1, mask.Y2 + 1};
    operation.WorkOn(operation.fAnalysis ? CopyOfBox(*fPXBitmap, box) : TakeOutBox(*fPXBitmap, box));
    operation.fRegion = WholeBitmap(operation.Bitmap());
}

// ---- Changing ----

// The snapshot is taken when the format is known to be accepted, and before the image is converted to it.
TPixolanProc::TOperation TPixolanProc::BeginWholeImageProcessing(TPXPixelFormats allowed,
                                                                 const TCaption& caption, int operation,
                                                                 TPXTask task) {
    CheckActiveLayerBitmap();
    TOperation begun;
    if (!AcceptsFormat(allowed))
        return begun;
    if (operation != pxopNoUndo)
        SaveImageUndo(caption.Text, operation);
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
    work(begun.Bitmap(), begun.Region());
    begun.Commit();
    return true;
}

bool TPixolanProc::ProcessWholeImage(TPXPixelFormats allowed, const TCaption& caption, int operation,
                                     const std::function<void(TPXBitmap&)>& work, TPXTask task) {
    TOperation begun = BeginWholeImageProcessing(allowed, caption, operation, task);
    if (!begun)
        return false;
    work(begun.Bitmap());
    begun.Commit();
    return true;
}

// ---- Measuring ----

TPixolanProc::TAnalysis TPixolanProc::BeginAnalysis(TPXPixelFormats allowed, TPXTask task, bool ofSelection) {
    CheckActiveLayerBitmap();
    TAnalysis begun;
    if (!AcceptsFormat(allowed))
        return begun;
    Open(begun, task);
    begun.fAnalysis = true;
    if (ofSelection)
        NarrowToSelection(begun, TExtract::SelectionBox);
    if (!allowed.IsEmpty() && !allowed.Has(fPXBitmap->PixelFormat())) {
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
    if (const TPXMask* mask = GetReSel().Mask; mask && !mask->IsEmpty())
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
    return allowed.IsEmpty() || allowed.Has(fPXBitmap->PixelFormat()) || fAutoConvertFormat;
}

bool TPixolanProc::PrepareProcBitmap(TPXPixelFormats allowed, bool checkLayer) {
    if (checkLayer)
        CheckActiveLayerBitmap();
    return CurrentBitmap() && fPXBitmap->CheckFormat(allowed, fAutoConvertFormat);
}

void TPixolanProc::CheckLegacyBitmap(TPXPixelFormat newFormat) {
    constexpr TPXPixelFormats ownFormats{px8p, px16g, px32f, pxCMYK, px48RGB, pxCIELab};
    if (fView && ownFormats.Has(newFormat))
        fView->LeaveLegacyBitmap();
}

void TPixolanProc::DoFinishWork() {
    if (OnProgress)
        OnProgress(this, 100);
    if (OnFinishWork)
        OnFinishWork(*this);
    SetProgressTask(pxtUnknown);
}

void TPixolanProc::SetProgressTask(TPXTask task) {
    fProgressTask = task;
    if (fView)
        fView->SetProgressTask(task);
}

TPXProgressEvent TPixolanProc::OwnProgress() {
    if (!OnProgress)
        return {};
    return [this](void*, int percent) { OnProgress(this, percent); };
}

TPercentEvent TPixolanProc::OnPercent() {
    if (!OnProgress)
        return {};
    return [this](int percent) { OnProgress(this, percent); };
}

}
