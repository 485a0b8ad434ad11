#include "viewer/pixolanview.h"

#include <algorithm>

#include <QGuiApplication>
#include <QScrollBar>

#include "bitmap/mask/mask.h"
#include "foundation/definitions/pixel_formats.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/tasks/occupancy.h"
#include "io/picture/picture_facts.h"
#include "io/pixolanio.h"
#include "layers/model/layer_look.h"
#include "platform/graphics/bitmap.h"
#include "processing/pixolanproc.h"
#include "viewer/input/file_drag_drop.h"
#include "viewer/input/layer_mouse.h"
#include "viewer/input/selection_mouse.h"
#include "viewer/painting/background.h"
#include "viewer/rulers/ruler_params.h"
#include "viewer/selection/vectorized_selection.h"
#include "viewer/services/picture_files.h"
#include "viewer/services/view_document.h"
#include "viewer/tools/layer_points.h"

namespace pixolan {

TPixolanView::TPixolanView(QWidget* parent)
    : TPXView(parent), fLayerMouse(std::make_unique<TLayerMouse>(*this)),
      fVectorizedSelection(std::make_unique<TPXVectorizedSelection>()),
      fSelectionMouse(std::make_unique<TSelectionMouse>(*this)) {
    fLockUpdate = 1;
    fRulerParams = std::make_unique<TPXViewRulerParams>(*this);
    MouseWheelParams.Action = pxmwZoom;
    MouseWheelParamsAlt.Action = pxmwNone;
    // The view doesn't take part in the Tab order; a click gives it the focus.
    setFocusPolicy(Qt::ClickFocus);

    setAttribute(Qt::WA_TabletTracking);
    for (QScrollBar* bar : findChildren<QScrollBar*>())
        bar->setLayoutDirection(Qt::LeftToRight); // pictures are the same in every language
    resize(105, 105);

    fLayers.push_back(CreateBackgroundLayer());
    fPendingLayersChange = false;
    fSelectionLayer = fLayers.front();
    UseCurrentLayerBitmap();

    fSelectionMask = std::make_unique<TPXMask>();
    fBackBuffer = std::make_unique<TPXBitmap>(10, 10, px24RGB);
    fBackBuffer->SetLocation(pxTBitmap);
    fUpdateBackBuffer = true;
    fLayerBoxPen.SetStyle(psDot);
    fLayerBoxPen.SetMode(pmNot);

    // These two tools are the first in the list, so they are asked before all others.
    LayerCreateTool();
    LayerPointsTool();

    fSelectionTimer.SetInterval(210);
    fSelectionTimer.OnTimer = [this] { Tick(); };
    // A font that a text lacked may have been installed.
    connect(qGuiApp, &QGuiApplication::fontDatabaseChanged, this, [this] {
        for (const std::shared_ptr<TPXLayer>& layer : fLayers)
            layer->InvalidateCache();
        Update();
    });
    LoadCursors();
    ShowCursor(fCursor);
    UnlockUpdate();
    fModified = false;
    fImageHasContent = false;
}

TPixolanView::~TPixolanView() {
    fDestroying = true;
    fTypedText.reset();
    AbortTransition();
    SetNavigator(nullptr);
    if (fNavigatorSource)
        fNavigatorSource->fNavigator = nullptr;
    // A borrowed bitmap lives on.
    for (const std::shared_ptr<TPXLayer>& layer : fLayers)
        if (layer->Kind() == pxlkImage && layer->Bitmap()->Owner() == this)
            layer->Bitmap()->SetOwner(nullptr);
    // The components wait for their threads, and may live on in an operation whose handler destroys the view.
    // Nothing that they report then may reach a view that is partly destroyed.
    if (fPixolanProc)
        fPixolanProc->setParent(nullptr);
    SetOnProgress({});
    SetOnFinishWork({});
    SetOnAcquireBitmap({});
    SetOnPrintPage({});
    SetOnSaveUndo({});
    SetOnUndoRedo({});
    EndBitmapChangeEvents();
    FreeAfterUse(std::exchange(fPixolanProc, nullptr));
    FreeAfterUse(std::exchange(fPixolanIO, nullptr));
    if (fSavedScreenCursor)
        SetScreenCursor(*fSavedScreenCursor);
    FreeLayerWorkBitmap();
    // The view from which these layers came may still draw them.
    for (const std::shared_ptr<TPXLayer>& layer : fLayers)
        layer->SetOwner(nullptr);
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
    CheckNotWritten(fPixolanIO.get(), fPXBitmap);
    if (fPXBitmapValid) {
        fPXBitmap->Fill(double(ColorToRGB(InDocument(LayerAt(0), fBackground))));
        fPXBitmap->RemoveAlphaChannel();
        fPXBitmap->ResetSettings();
    }
    UpdateChanged(pxicPixels, /*bringsPicture=*/false);
}

// A new picture would lie behind the pages of a document, and below what is drawn over them.
static void CloseDocument(TPixolanView& view) {
    TPXAttachedPdfViewer* document = view.AttachedPdfViewer();
    if (!document)
        return;
    document->Close();
    view.LayersClear(false);
}

void TPixolanView::Blank(bool keepsFile) {
    AbortTransition();
    CloseDocument(*this);
    WaitForImageReady();
    if (fPXBitmapValid)
        fPXBitmap->Allocate(1, 1, px24RGB);
    // If there are more layers, only one of them is blank now, and the rest still belongs to the file.
    if (!keepsFile && fPixolanIO && LayersCount() == 1)
        ForgetFile(*fPixolanIO);
    fImageHasContent = false;
    fPlayTimer.SetEnabled(false);
    Clear();
}

void TPixolanView::ClearAll() {
    CheckFree(LayerAt(0).Bitmap()); // may raise, so it comes before the layers are removed
    const TControlScope lock = LockedUpdate();
    Deselect(); // or the next picture would be pasted into the selection
    LayersClear(false);
    Blank();
}

bool TPixolanView::IsEmpty(bool quickCheck) {
    if (ShownDocument())
        return false;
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
    CloseDocument(*this);
    {
        const TControlScope lock = LockedUpdate();
        SetNavigator(nullptr);
        fScaleX = source.fScaleX;
        fScaleY = source.fScaleY;
        SetBackground(source.Background());
        TPictureFacts(source.IO()).GiveTo(IO());
        LayersClear(false);
        fLayers.front()->Assign(*source.fLayers.front());
        for (size_t i = 1; i < source.fLayers.size(); ++i) {
            fLayers.push_back(CreateLayer(source.fLayers[i]->Kind(), this));
            fLayers.back()->Assign(*source.fLayers[i]);
        }
        StackChanged(source.fLayersCurrent, false);
        if (source.fNavigatorSource)
            source.fNavigatorSource->SetNavigator(this, source.fNavigatorOptions);
    }
    ImageChange(pxicPixels);
}

template <typename TPicture>
static void ShowInstead(TPixolanView& view, TPicture& picture) {
    view.WaitForImageReady();
    CloseDocument(view);
    view.SetLayersCurrent(0);
    const TPXTurns turns = view.PXBitmap()->Turns();
    bool bringsParams = false;
    if constexpr (std::is_same_v<TPicture, const TPXBitmap>)
        bringsParams = picture.ParamsEnabled();
    else
        view.PXBitmap()->ResetSettings(); // a TPXBitmap brings its own settings
    view.PXBitmap()->Assign(picture);
    // The view's parameters now describe the new picture as it lies.
    if (!bringsParams)
        view.PXBitmap()->SetTurns(turns);
    view.UpdateChanged(pxicPixels);
}

void TPixolanView::Assign(const TPXBitmap& source) {
    ShowInstead(*this, source);
}

void TPixolanView::Assign(TBitmap& source) {
    ShowInstead(*this, source);
}

void TPixolanView::Assign(const QImage& source) {
    ShowInstead(*this, source);
}

void TPixolanView::ImageChange(int changeSource) {
    if (NoteChange(changeSource, true))
        TellImageChange(changeSource);
}

void TPixolanView::UpdateChanged(int changeSource, bool bringsPicture) {
    const bool isHeard = NoteChange(changeSource, bringsPicture);
    Update();
    if (isHeard)
        TellImageChange(changeSource);
}

// Returns false when a tool keeps the change to itself.
bool TPixolanView::NoteChange(int changeSource, bool bringsPicture) {
    if (fDestroying || fInteractionList.ImageChangedExclusive(changeSource))
        return false;
    // Everything that belongs to the picture was replaced with it, and no undo step leads back from there.
    if (changeSource == pxicReplaced)
        fSavedContent.reset();
    if (changeSource == pxicUndone && fSavedContent && *fSavedContent == ContentHash())
        NoteSaved();
    else
        fModified = true;
    // A new view has one pixel, which isn't a picture, even when layers come and go above it.
    const bool isPicture =
        bringsPicture && (changeSource < pxicLayers || fPXBitmap->Width() > 1 || fPXBitmap->Height() > 1);
    if (fUpdateReason != pxurComponentStuffChanged && fLayersCurrent == 0 && isPicture)
        fImageHasContent = true;
    // What the tools have kept is out of date. The tools are told now, as handlers of the update may continue
    // to use them.
    if (changeSource == pxicUndone) {
        fLayerMouse->EndWhenUndone();
        fInteractionList.ImageChanged(changeSource);
    }
    return true;
}

void TPixolanView::PictureLoaded() {
    fImageHasContent |= fLayersCurrent == 0;
    PictureGone();
}

void TPixolanView::PictureGone() {
    if (!fDestroying && !fInteractionList.ImageChangedExclusive(pxicReplaced))
        TellImageChange(pxicReplaced);
}

void TPixolanView::TellImageChange(int changeSource) {
    if (IPXEffectsChain* chain = fPXBitmap->EnabledEffectsChain(); chain && changeSource != pxicLayers)
        chain->Reset(changeSource == pxicReplaced);
    if (changeSource == pxicReplaced && !fPlaying)
        fTempDisableAutoFit = false;
    if (changeSource != pxicUndone)                  // NoteChange has told them of that
        fInteractionList.ImageChanged(changeSource); // before handlers, which may raise or go on with a tool
    Fire(OnImageChange, *this);
    Fire(OnImageChangeEx, *this, changeSource);
    fNeedUpdateLiveBackground = true;
    if (fPlaying)
        StartFrameTimer();
    CallBitmapChangeEvents(pxctImageChange);
}

bool TPixolanView::Modified() {
    // A ruler, or a line that was only begun, will be removed again.
    const TPXInteractionState state = InteractionState();
    const bool isPassing = state == pxisMeasuring || state == pxisCreatingLineLayer;
    return fModified || IsDocumentTextTyped() || (ShownDocument() && ShownDocument()->DocModified()) ||
           LayerPointsTool().HasFigure() || (fPendingLayersChange && !fPendingChangeIsSaved && !isPassing) ||
           std::any_of(fLayers.begin(), fLayers.end(), [](const std::shared_ptr<TPXLayer>& layer) {
               return layer->Kind() == pxlkImage && layer->Bitmap()->Modified();
           });
}

// Undo can't take back the owner's reason for calling the view modified.
void TPixolanView::SetModified(bool modified) {
    fSavedContent.reset();
    if (modified) {
        fModified = true;
        return;
    }
    NoteSaved();
    if (TPXViewDocument* document = ShownDocument())
        document->NotePagesSaved();
}

// Layers only notice at an `Update` that their pictures have changed. That must not look like a change after
// the save.
void TPixolanView::NoteSaved() {
    for (const std::shared_ptr<TPXLayer>& layer : fLayers) {
        layer->Update(false);
        if (layer->Kind() == pxlkImage)
            layer->Bitmap()->SetModified(false);
    }
    fModified = false;
    fPendingChangeIsSaved = true;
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

// Questions and notifications of layers and bitmaps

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
    // A layer that the handler removes must stay usable, as the code that draws or writes it goes on with it.
    const TControlScope kept = AtEnd([this, stack = fLayers] {
        if (stack == fLayers)
            return;
        for (const std::shared_ptr<TPXLayer>& layer : stack)
            if (!layer->Owner())
                layer->SetOwner(this);
        auto* keeper = new QObject(this);
        connect(keeper, &QObject::destroyed, [stack] {});
        keeper->deleteLater();
    });
    Fire(OnBeforeDrawLayer, *this, rendering, layerIndex);
}

// Messages and window

void TPixolanView::WndProc(const TMessage& message) {
    if (message.Msg == MsgToolbar)
        UpdateAutoToolbar();
    else if (!HandleIOMessage(*this, message) && !HandleVideoMessage(message))
        TPXView::WndProc(message);
}

void TPixolanView::Resized() {
    if (fUpdating)
        return;
    AbortTransition();
    fNeedUpdateLiveBackground = true;
    ComponentStuffChanged();
    PositionTextEditor(false);
}

void TPixolanView::FocusChanged(bool focused) {
    TPXView::FocusChanged(focused);
    if (!focused)
        EndSpaceBarScrolling(); // another control will get the release of the key
    AskForToolbarUpdate();
    Invalidate();
}

QStringList TPixolanView::DebugLines(bool forOverlay) {
    QStringList lines;
    lines << QStringLiteral("Zoom: %1% (%2)")
                 .arg(RoundCoordinate(Zoom()))
                 .arg(fZoomFilter == rfNone ? QStringLiteral("Unfiltered") : QStringLiteral("Filtered"));
    if (fPXBitmapValid) {
        lines << QStringLiteral("PXBitmap: %1 x %2 x %3bit (%4%5)")
                     .arg(fPXBitmap->Width())
                     .arg(fPXBitmap->Height())
                     .arg(fPXBitmap->BitCount())
                     .arg(PixelFormatToStr(fPXBitmap->PixelFormat()),
                          fPXBitmap->HasAlphaChannel() ? QStringLiteral(" + Alpha") : QString());
        if (!fPXBitmap->Filename().isEmpty())
            lines << QStringLiteral("Filename: %1").arg(fPXBitmap->Filename());
    }
    if (IsLayerEditingMode()) {
        const QString layer =
            CurrentLayer()->KindStr() + QStringLiteral(", ") + RectToStr(CurrentLayer()->LayerRect());
        if (forOverlay)
            lines << QStringLiteral("Current Layer[%1]: ").arg(fLayersCurrent) + layer
                  << QStringLiteral("Layer Count: %1").arg(LayersCount());
        else
            lines << QStringLiteral("LayerInfo: ") + layer
                  << QStringLiteral("LayersCurrent: %1").arg(fLayersCurrent)
                  << QStringLiteral("LayerCount: %1").arg(LayersCount());
    }
    if (fSelected || !IsLayerEditingMode())
        lines << (forOverlay ? QStringLiteral("Selection: ") : QStringLiteral("SelectionInfo: ")) +
                     (fSelected ? RectToStr(RectangleToRect(SelectedRect())) : QStringLiteral("None"));
    if (forOverlay)
        lines << QString();
    return lines;
}

}
