// Which bitmap the component works on.
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "io/component/async_queue.h"
#include "io/doors/gif_composition.h"
#include "io/pixolanio.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

TPixolanIO::TPixolanIO() : fQueue(std::make_unique<TPXIOQueue>(fAborting)) {
    OwnNewBitmap();
    fParams = std::make_unique<TIOParams>(this);
}

TPixolanIO::TPixolanIO(TPXBitmap& bitmap) : TPixolanIO() {
    SetAttachedPXBitmap(&bitmap);
}

TPixolanIO::TPixolanIO(TBitmap& bitmap) : TPixolanIO() {
    SetAttachedBitmap(&bitmap);
}

TPixolanIO::~TPixolanIO() {
    WaitThreads(false);
    StopFollowingView();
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
    // Work in line goes to the bitmap that it was meant for.
    WaitThreads(false);
    if (fPixolanView && fViewSubscription)
        fPixolanView->UnsubscribeBitmapChange(fViewSubscription);
    fViewSubscription = nullptr;
}

void TPixolanIO::SetAttachedPixolan(TPXAttachedView* view) {
    TPXBitmap* bitmap = view ? view->GetPXBitmap() : nullptr;
    if (view && !bitmap)
        throw EPXException("PXBitmap invalid!");
    StopFollowingView();
    fPixolanView = view;
    if (!view) {
        OwnNewBitmap();
        return;
    }
    fOwnBitmap.reset();
    fPXBitmap = bitmap;
    fViewSubscription =
        view->SubscribeBitmapChange([this](bool destroying) { ViewBitmapChanged(destroying); });
}

void TPixolanIO::ViewBitmapChanged(bool destroying) {
    if (destroying) {
        WaitThreads(true);
        fPixolanView = nullptr;
        fViewSubscription = nullptr;
        OwnNewBitmap();
        return;
    }
    TPXBitmap* bitmap = fPixolanView->GetPXBitmap();
    if (fBitmap) {
        if (bitmap)
            bitmap->CopyToTBitmap(*fBitmap);
    } else if (bitmap != fPXBitmap) {
        WaitThreads(false);
        fPXBitmap = bitmap;
    }
}

void TPixolanIO::SetAttachedPXBitmap(TPXBitmap* bitmap) {
    StopFollowingView();
    if (!bitmap && fPixolanView)
        return;
    SetPXBitmap(bitmap);
    if (bitmap)
        fPixolanView = nullptr;
}

void TPixolanIO::SetPXBitmap(TPXBitmap* bitmap) {
    WaitThreads(false);
    fBitmap = nullptr;
    fOwnBitmap.reset();
    fPXBitmap = bitmap;
}

void TPixolanIO::SetAttachedBitmap(TBitmap* bitmap) {
    StopFollowingView();
    if (!bitmap && fPixolanView)
        return;
    if (bitmap) {
        if (bitmap->PixelFormat() == pfDevice)
            bitmap->SetPixelFormat(pf24bit);
        if (!fOwnBitmap)
            OwnNewBitmap();
        fPixolanView = nullptr;
    }
    SetBitmap(bitmap);
}

TBitmap* TPixolanIO::GetBitmap() {
    return fPXBitmap && fPXBitmap->Location() == pxTBitmap ? &fPXBitmap->VclBitmap() : fBitmap;
}

void TPixolanIO::SetBitmap(TBitmap* bitmap) {
    WaitThreads(false);
    fBitmap = bitmap;
    WrapBitmap();
}

TIOParams& TPixolanIO::GetCurrentParams() {
    return fPXBitmap && fPXBitmap->ParamsEnabled() ? fPXBitmap->Params() : *fParams;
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

void TPixolanIO::CheckBitmapAvailable(bool forSave) {
    if (!fPixolanView) {
        if (!fPXBitmap || (forSave && fPXBitmap->IsEmpty()))
            throw EPXException("Bitmap is not valid");
        return;
    }
    // Whoever put the work in line has looked at the view already.
    if (CalledFromWorkerThread())
        return;
    if (fPixolanView->AsyncLoading())
        fPixolanView->WaitForImageReady();
    if (TPXAttachedPdfViewer* document = fPixolanView->AttachedPdfViewer();
        document && forSave && document->NeedSync())
        document->SyncToBitmap();
    if (!fPixolanView->GetPXBitmap())
        fPixolanView->SetLayersCurrent(0);
    if (!fPixolanView->GetPXBitmap())
        throw EPXException("Active layer does not contain a bitmap");
}

bool TPixolanIO::PrepareBitmap(bool forSave, TPXPixelFormats allowedFormats, bool syncAlpha) {
    CheckBitmapAvailable(false);
    if (!fPXBitmap)
        return false;
    // The program may have changed the bitmap directly.
    if (fBitmap && !fPixolanView)
        WrapBitmap();
    if (!allowedFormats.IsEmpty() && !fPXBitmap->CheckFormat(allowedFormats, true))
        return false;
    if (forSave && syncAlpha && fPXBitmap->HasAlphaChannel() && PXGlobalSettings().AutoOptimizeOnSave())
        fPXBitmap->SyncAlphaChannel();
    return true;
}

}
