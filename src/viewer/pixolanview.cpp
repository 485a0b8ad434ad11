#include "viewer/pixolanview.h"

#include <algorithm>

#include "bitmap/mask/mask.h"
#include "foundation/definitions/temporarily.h"
#include "io/pixolanio.h"
#include "platform/graphics/bitmap.h"
#include "platform/not_built.h"
#include "processing/pixolanproc.h"
#include "viewer/input/file_drag_drop.h"

namespace pixolan {

TPixolanView::TPixolanView(QWidget* parent) : TPXView(parent) {
    fLockUpdate = 1;
    MouseWheelParams.Action = pxmwZoom;
    MouseWheelParamsAlt.Action = pxmwNone;
    // The view doesn't take part in the Tab order; a click gives it the focus.
    setFocusPolicy(Qt::ClickFocus);

    auto background = std::make_unique<TPXImageLayer>(this, 1, 1);
    background->SetVisibleBox(false);
    background->SetLocked(true);
    background->Bitmap()->SetModified(false);
    fLayers.push_back(std::move(background));
    fPendingLayersChange = false;
    UseCurrentLayerBitmap();

    fSelectionMask = std::make_unique<TPXMask>();
    fBackBuffer = std::make_unique<TPXBitmap>(10, 10, px24RGB);
    fBackBuffer->SetLocation(pxTBitmap);
    fUpdateBackBuffer = true;
    fLayerBoxPen.SetStyle(psDot);
    fLayerBoxPen.SetMode(pmNot);

    fSelectionTimer.SetInterval(210);
    fSelectionTimer.OnTimer = [this] { Tick(); };
    LoadCursors();
    ShowCursor(fCursor);
    UnlockUpdate();
    fModified = false;
    fImageHasContent = false;
}

TPixolanView::~TPixolanView() {
    fDestroying = true;
    // The components wait for what their threads are doing; nothing that they report then may reach a view
    // that is half gone.
    fPixolanProc.reset();
    fPixolanIO.reset();
    EndBitmapChangeEvents();
    if (fSavedScreenCursor)
        SetScreenCursor(*fSavedScreenCursor);
    FreeLayerWorkBitmap();
}

void TPixolanView::InitializeView() {
    if (fAllowDrop)
        setAcceptDrops(true);
}

// Image access

TPXBitmap* TPixolanView::PXBitmap() {
    WaitForImageReady();
    return fPXBitmap;
}

TPXBitmap* TPixolanView::GetPXBitmap() {
    return fPXBitmapValid ? fPXBitmap : nullptr;
}

bool TPixolanView::IsPXBitmapValid(bool forceImage) {
    if (forceImage)
        WaitForImageReady();
    return fPXBitmapValid;
}

TBitmap* TPixolanView::Bitmap() {
    WaitForImageReady();
    SetLegacyBitmap(true);
    return &fPXBitmap->VclBitmap();
}

void TPixolanView::SetLegacyBitmap(bool legacy) {
    if (fLegacyBitmap == legacy)
        return;
    WaitForImageReady();
    SetLayersCurrent(0);
    fLegacyBitmap = legacy;
    fPXBitmap->SetLocation(legacy ? pxTBitmap : pxFile);
    CallBitmapChangeEvents(pxctGeneral);
    Update();
}

int TPixolanView::PXBitmap_Width() {
    if (fPXBitmapValid)
        return fPXBitmap->Width();
    return CurrentLayer() ? CurrentLayer()->Width() : 0;
}

int TPixolanView::PXBitmap_Height() {
    if (fPXBitmapValid)
        return fPXBitmap->Height();
    return CurrentLayer() ? CurrentLayer()->Height() : 0;
}

void TPixolanView::Clear() {
    WaitForImageReady();
    if (fPXBitmapValid) {
        fPXBitmap->Fill(double(ColorToRGB(fBackground)));
        fPXBitmap->RemoveAlphaChannel();
    }
    Update();
    const bool hadContent = fImageHasContent;
    ImageChange(2);
    fImageHasContent = hadContent;
}

void TPixolanView::Blank() {
    WaitForImageReady();
    if (fPXBitmapValid)
        fPXBitmap->Allocate(1, 1, px24RGB);
    Clear();
    fImageHasContent = false;
}

void TPixolanView::ClearAll() {
    LockUpdate();
    LayersClear(false);
    Blank();
    UnlockUpdate();
}

bool TPixolanView::IsEmpty(bool quickCheck) {
    if (!IsPXBitmapValid(true))
        return true;
    const bool tiny = fPXBitmap->Width() < 2 && fPXBitmap->Height() < 2;
    if (quickCheck)
        return tiny;
    if (fImageHasContent && fLayersCurrent == 0)
        return false;
    if (fPXBitmap->Width() > 1 && fPXBitmap->Height() > 1 && fPXBitmap->Modified())
        return false;
    return fPXBitmap->IsBlank();
}

void TPixolanView::Assign(TPixolanView& source) {
    if (&source == this)
        return;
    WaitForImageReady();
    source.WaitForImageReady();
    {
        const TTemporarily lock(fLockUpdate, fLockUpdate + 1);
        fScaleX = source.fScaleX;
        fScaleY = source.fScaleY;
        SetBackground(source.Background());
        IO().AssignParams(source.IO());
        LayersClear(false);
        fLayers.front()->Assign(*source.fLayers.front());
        for (size_t i = 1; i < source.fLayers.size(); ++i) {
            TPXLayer& layer = *source.fLayers[i];
            if (layer.Kind() != pxlkImage)
                NotBuilt("TPixolanView::Assign");
            fLayers.push_back(std::make_unique<TPXImageLayer>(this));
            fLayers.back()->Assign(layer);
        }
    }
    Update();
    ImageChange(2);
}

void TPixolanView::Assign(const TPXBitmap& source) {
    WaitForImageReady();
    SetLayersCurrent(0);
    fPXBitmap->Assign(source);
    Update();
    ImageChange(2);
}

void TPixolanView::Assign(TBitmap& source) {
    WaitForImageReady();
    SetLayersCurrent(0);
    fPXBitmap->Assign(source);
    Update();
    ImageChange(2);
}

void TPixolanView::Assign(const QImage& source) {
    WaitForImageReady();
    SetLayersCurrent(0);
    fPXBitmap->Assign(source);
    Update();
    ImageChange(2);
}

void TPixolanView::ImageChange(int changeSource) {
    if (fDestroying || fInteractionList.ImageChangedExclusive(changeSource))
        return;
    SetModified(true);
    if (changeSource == 0 && !fPlaying)
        fTempDisableAutoFit = false;
    if (OnImageChange)
        OnImageChange(*this);
    if (OnImageChangeEx)
        OnImageChangeEx(*this, changeSource);
    fInteractionList.ImageChanged(changeSource);
    fNeedUpdateLiveBackground = true;
    if (fUpdateReason != pxurComponentStuffChanged && fLayersCurrent == 0)
        fImageHasContent = true;
    CallBitmapChangeEvents(pxctImageChange);
}

bool TPixolanView::Modified() {
    return fModified || (fPXBitmap && fPXBitmap->Modified());
}

void TPixolanView::SetModified(bool modified) {
    fModified = modified;
    if (!modified)
        fPXBitmap->SetModified(false);
}

void TPixolanView::SetBackground(TColor color) {
    if (fBackground == color)
        return;
    fBackground = color;
    fNeedUpdateLiveBackground = true;
    ComponentStuffChanged();
}

void TPixolanView::SetBackgroundOuter(TColor color) {
    if (fBackgroundOuter == color)
        return;
    fBackgroundOuter = color;
    Invalidate();
    ComponentStuffChanged();
}

// What layers and bitmaps tell the view

void TPixolanView::BitmapUpdated(TPXUpdateReason reason) {
    SetUpdateReason(reason);
    Update();
}

bool TPixolanView::NativePixelFormat() const {
    return fPixolanIO && fPixolanIO->NativePixelFormat();
}

int TPixolanView::ImageDpi() const {
    return fPixolanIO ? fPixolanIO->Params().DpiX() : 0;
}

void TPixolanView::DoBeforeDrawLayer(TPXBitmap& rendering, int layerIndex) {
    if (OnBeforeDrawLayer)
        OnBeforeDrawLayer(*this, rendering, layerIndex);
}

// Messages and window

void TPixolanView::WndProc(const TMessage& message) {
    if (message.Msg == MsgToolbar || HandleIOMessage(*this, message))
        return;
    TPXView::WndProc(message);
}

void TPixolanView::Resized() {
    if (fUpdating)
        return;
    fNeedUpdateLiveBackground = true;
    ComponentStuffChanged();
}

void TPixolanView::FocusChanged(bool focused) {
    TPXView::FocusChanged(focused);
    Invalidate();
}

QStringList TPixolanView::DebugLines(bool forOverlay) {
    QStringList lines;
    lines << QStringLiteral("Zoom: %1% (%2)")
                 .arg(RoundCoordinate(fZoomX))
                 .arg(fZoomFilter == rfNone ? QStringLiteral("Unfiltered") : QStringLiteral("Filtered"));
    if (fPXBitmapValid) {
        lines << QStringLiteral("PXBitmap: %1 x %2 x %3bit%4")
                     .arg(fPXBitmap->Width())
                     .arg(fPXBitmap->Height())
                     .arg(fPXBitmap->BitCount())
                     .arg(fPXBitmap->HasAlphaChannel() ? QStringLiteral(" ( + Alpha)") : QString());
        if (!fPXBitmap->Filename().isEmpty())
            lines << QStringLiteral("Filename: %1").arg(fPXBitmap->Filename());
    }
    if (IsLayerEditingMode())
        lines << QStringLiteral("%1: %2")
                     .arg(forOverlay ? QStringLiteral("Layer Count") : QStringLiteral("LayerCount"))
                     .arg(LayersCount());
    if (forOverlay)
        lines << QString();
    return lines;
}

}
