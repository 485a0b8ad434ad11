// TPixolanProc: begin and end of operations.

#include "bitmap/mask/mask.h"
#include "processing/component/processed_view.h"
#include "processing/pixolanproc.h"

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

TPixolanProc::TOperation TPixolanProc::BeginImageProcessing(TPXPixelFormats allowed, const QString& caption,
                                                            int operation, TExtract extract) {
    CheckActiveLayerBitmap();
    TOperation begun;
    if (!AcceptsFormat(allowed))
        return begun;
    // Before the image is converted.
    if (fAutoUndo && operation != pxopNoUndo)
        SaveUndo(caption, pxuImage, true, operation);
    if (PrepareProcBitmap(allowed)) {
        StartOperation(begun, extract == TExtract::SelectionBox, true);
        SetProgressTask(pxtProcessing);
    }
    return begun;
}

TPixolanProc::TOperation TPixolanProc::BeginImageAnalysis(TPXPixelFormats allowed) {
    TOperation begun;
    begun.fAnalysis = true;
    if (PrepareProcBitmap(allowed)) {
        StartOperation(begun, true, false);
        SetProgressTask(pxtAnalysis);
    }
    return begun;
}

void TPixolanProc::StartOperation(TOperation& operation, bool extract, bool withAlpha) {
    TSelection selection = GetReSel();
    operation.fProc = this;
    operation.fBitmap = fPXBitmap;
    operation.fRegion = selection.Rect;
    operation.fMask = selection.Mask;
    if (!extract || !selection.Mask || selection.Mask->IsEmpty())
        return;
    const TPXMask& mask = *selection.Mask;
    int width = mask.X2 - mask.X1 + 1, height = mask.Y2 - mask.Y1 + 1;
    operation.fCopy = std::make_unique<TPXBitmap>();
    if (!operation.fCopy->Allocate(width, height, fPXBitmap->PixelFormat()))
        throw std::bad_alloc();
    fPXBitmap->CopyPaletteTo(*operation.fCopy);
    fPXBitmap->CopyRectTo(*operation.fCopy, mask.X1, mask.Y1, 0, 0, width, height,
                          withAlpha && fPXBitmap->HasAlphaChannel());
    operation.fBitmap = operation.fCopy.get();
    operation.fRegion = {0, 0, width, height};
}

void TPixolanProc::PutBack(TPXBitmap& copy, const TPXMask& mask) {
    copy.SetPixelFormat(fPXBitmap->PixelFormat());
    mask.CopyPXBitmap(*fPXBitmap, copy, false, true, false);
    const TPXBitmap* oldAlpha = fPXBitmap->AlphaChannelOpt();
    TPXBitmap* newAlpha = copy.AlphaChannelOpt();
    if (!newAlpha || (newAlpha->SyncFull() && (!oldAlpha || oldAlpha->Full())))
        return;
    TPXBitmap& alpha = *fPXBitmap->AlphaChannel();
    mask.CopyPXBitmap(alpha, *newAlpha, false, true, false);
    alpha.SyncFull();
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

void TPixolanProc::FinishImage() {
    Update();
    DoFinishWork();
}

void TPixolanProc::SetProgressTask(TPXTask task) {
    fProgressTask = task;
    if (fView)
        fView->SetProgressTask(task);
}

TPercentEvent TPixolanProc::OnPercent() {
    if (!OnProgress)
        return {};
    return [this](int percent) { OnProgress(this, percent); };
}

}
