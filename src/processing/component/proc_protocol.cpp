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

// The one opening of all operations. The snapshot is taken when the format is known to be accepted, and
// before the image is converted to it.
TPixolanProc::TOperation TPixolanProc::BeginOperation(TPXPixelFormats allowed, const QString& caption,
                                                      int operation, TPXTask task) {
    CheckActiveLayerBitmap();
    TOperation begun;
    if (!AcceptsFormat(allowed))
        return begun;
    if (operation != pxopNoUndo)
        SaveImageUndo(caption, operation);
    if (!PrepareProcBitmap(allowed))
        return begun;
    begun.fProc = this;
    begun.fBitmap = fPXBitmap;
    begun.fRegion = WholeBitmap(*fPXBitmap);
    SetProgressTask(task);
    return begun;
}

TPixolanProc::TOperation TPixolanProc::BeginWholeImageProcessing(TPXPixelFormats allowed,
                                                                 const QString& caption, int operation,
                                                                 TPXTask task) {
    return BeginOperation(allowed, caption, operation, task);
}

TPixolanProc::TOperation TPixolanProc::BeginWholeImageAnalysis(TPXPixelFormats allowed, TPXTask task) {
    TOperation begun = BeginOperation(allowed, {}, pxopNoUndo, task);
    begun.fAnalysis = true;
    return begun;
}

TPixolanProc::TOperation TPixolanProc::BeginImageProcessing(TPXPixelFormats allowed, const QString& caption,
                                                            int operation, TExtract extract) {
    TOperation begun = BeginWholeImageProcessing(allowed, caption, operation);
    if (begun)
        NarrowToSelection(begun, extract);
    return begun;
}

TPixolanProc::TOperation TPixolanProc::BeginImageAnalysis(TPXPixelFormats allowed) {
    TOperation begun = BeginWholeImageAnalysis(allowed);
    if (begun)
        NarrowToSelection(begun, TExtract::SelectionBox);
    return begun;
}

void TPixolanProc::Process(TPXPixelFormats allowed, TMsgLanguageWords caption, int operation,
                           const std::function<void(TPXBitmap&, const TRect&)>& work, TExtract extract) {
    TOperation begun = BeginImageProcessing(allowed, LookupMsgWord(caption), operation, extract);
    if (!begun)
        return;
    work(begun.Bitmap(), begun.Region());
    begun.Commit();
}

void TPixolanProc::NarrowToSelection(TOperation& operation, TExtract extract) {
    const TSelection selection = GetReSel();
    operation.fRegion = selection.Rect;
    operation.fMask = selection.Mask;
    if (extract != TExtract::SelectionBox || !selection.Mask || selection.Mask->IsEmpty())
        return;
    const TPXMask& mask = *selection.Mask;
    const auto [width, height] = WorkingSize();
    operation.fCopy = CopyOfBox(*fPXBitmap, Bounds(mask.X1, mask.Y1, width, height), !operation.fAnalysis);
    operation.fBitmap = operation.fCopy.get();
    operation.fRegion = {0, 0, width, height};
}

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
