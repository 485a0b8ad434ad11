#include "viewer/tools/rotate_tool.h"

#include <algorithm>

#include "foundation/geometry/fitting.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/text/numbers.h"
#include "layers/records/layer_record.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Milliseconds of rest after which the preview follows.
constexpr int PreviewDelay = 10;
constexpr double LargestZoomOfSmallPreview = 50;

}

TPXRotateToolInteraction::TPXRotateToolInteraction(TPixolanView& parent) : TPXUserInteraction(parent) {
    fUpdateTimer.SetInterval(PreviewDelay);
    fUpdateTimer.OnTimer = [this] {
        if (!IsRefused(fParent.PXBitmap())) // else when the turn before has ended
            UpdateImage(fActive ? TQuality::Preview : TQuality::Full);
    };
}

TPXRotateToolInteraction::~TPXRotateToolInteraction() = default;

void TPXRotateToolInteraction::SetRotation(int angle) {
    LeaveLayer();
    angle = NormalizeAngleIntSigned(angle);
    if (fCurrentRotation == angle)
        return;
    CheckFree(fParent.PXBitmap());
    fCurrentRotationRaw = fCurrentRotation = angle;
    UpdateImage(TQuality::Full);
}

void TPXRotateToolInteraction::SetFlipped(bool flipped) {
    LeaveLayer();
    if (fFlipped == flipped)
        return;
    CheckFree(fParent.PXBitmap());
    fFlipped = flipped;
    UpdateImage(TQuality::Full);
}

void TPXRotateToolInteraction::SetEnabled(bool enabled) {
    if (fEnabled == enabled)
        return;
    Reset();
    fEnabled = enabled;
    if (!enabled)
        RestoreCursor();
}

// Mouse and keys

bool TPXRotateToolInteraction::MouseDownExclusive(TMouseButton button, TShiftState, int x, int y) {
    if (button != mbLeft)
        return false;
    RequireImageLayer(fParent, "Rotate");
    LeaveLayer();
    fMouseDownPos = {x, y};
    fHaveRotated = false;
    fActive = true;
    DoUserInteraction(pxiRotateStart, 0);
    return true;
}

bool TPXRotateToolInteraction::MouseMoveExclusive(TShiftState shift, int x, int y, bool captured) {
    const TDPoint middle = fParent.CurrentLayer()->ExactBitmapToScreen(
        {fParent.PXBitmap_Width() / 2.0, fParent.PXBitmap_Height() / 2.0});
    fParent.SetTempCursor_Rotation(x, y, RoundCoordinate(middle.X), RoundCoordinate(middle.Y));
    if (!captured || !fActive || MouseRotateStep < 1)
        return false;
    Drag(shift, {x, y});
    return true;
}

// The picture turns the way that the mouse goes around the middle of the view.
void TPXRotateToolInteraction::Drag(TShiftState shift, TPoint point) {
    const TPoint last = std::exchange(fMouseDownPos, point);
    const int across = point.Y < fParent.Height() / 2 ? last.X - point.X : point.X - last.X;
    const int down = point.X > fParent.Width() / 2 ? last.Y - point.Y : point.Y - last.Y;
    fCurrentRotationRaw += (across + down) * MouseSensitivity;
    const bool coarse = MouseRotateShiftStep > 1 && IsHeldFor(fParent, shift, pxssShift_RotateLock);
    const int step = coarse ? MouseRotateShiftStep : MouseRotateStep;
    const int angle = NormalizeAngleIntSigned(step > 1 ? SnapToStep(fCurrentRotationRaw, step, 0, 0)
                                                       : TruncCoordinate(fCurrentRotationRaw));
    const bool turned = std::exchange(fCurrentRotation, angle) != angle;
    if (turned) {
        fHaveRotated = fImageIsPreview = true;
        fUpdateTimer.SetEnabled(false);
        fUpdateTimer.SetEnabled(true);
    }
    fParent.SetInteractionHintEx(
        pxopRotate, FormatFloatPlaces(angle, PXGlobalSettings().MeasureDecimalPlaces(), true) + u'°',
        {point.X, point.Y, QStringLiteral("0000°")});
    if (turned)
        DoUserInteraction(pxiRotating, angle);
}

bool TPXRotateToolInteraction::MouseUpExclusive(TMouseButton, TShiftState, int, int) {
    fActive = false;
    if (!std::exchange(fHaveRotated, false))
        return false;
    if (IsRefused(fParent.PXBitmap()))
        fUpdateTimer.SetEnabled(true);
    else
        FinishDraft();
    DoUserInteraction(pxiRotateEnd, 0);
    return true;
}

void TPXRotateToolInteraction::VirtualKey(uint32_t key, uint32_t keyData, bool keyDown, bool& handled) {
    TPXUserInteraction::VirtualKey(key, keyData, keyDown, handled);
    if (!keyDown || !fParent.KeyInteract().Has(vkiInteractiveTools) || KeyboardRotateStep < 1 ||
        !fParent.IsPXBitmapValid(true))
        return;
    LeaveLayer();
    if (key == VK_LEFT || key == VK_RIGHT) {
        handled = true;
        DoUserInteraction(pxiRotateStart, 0);
        SetRotation(fCurrentRotation + (key == VK_LEFT ? -1 : 1) * (KeyboardRotateStep % 360));
        DoUserInteraction(pxiRotating, fCurrentRotation);
        DoUserInteraction(pxiRotateEnd, 0);
    } else if (key == VK_UP || key == VK_DOWN) {
        handled = true;
        SetFlipped(!fFlipped);
        DoUserInteraction(pxiFlipped, 0);
    }
}

// The picture

// For the handler of an event while the picture turns without a step: what somebody else changes there is
// refused or can be undone, as ever.
template <typename... What>
static TControlScope WithAutoUndoAsItIs(TPixolanView& view, std::function<void(What...)>& event) {
    const std::function<void(What...)> own = event;
    const auto handler = [&view, savesUndo = view.Proc().AutoUndo(), own](What... what) {
        const TControlScope again = WithoutAutoUndo(view);
        view.Proc().SetAutoUndo(savesUndo);
        view.Fire(own, what...);
    };
    event = handler;
    return view.AtEnd([&event, own] {
        if (event.template target<std::remove_const_t<decltype(handler)>>()) // nobody has set another one
            event = own;
    });
}

// Where the turn is called off, the tool has never begun.
void TPXRotateToolInteraction::UpdateImage(TQuality quality) {
    const std::weak_ptr<const void> life = fParent.Life();
    try {
        Outlive(fParent, [&] { TurnImage(quality); });
    } catch (const std::exception&) {
        if (!life.expired())
            Cancel();
        throw;
    }
}

void TPXRotateToolInteraction::TurnImage(TQuality quality) {
    fUpdateTimer.SetEnabled(false);
    if (!fEnabled || (fOriginalBitmap && !fLayer.IsCurrent()))
        return LeaveLayer();
    if (!fParent.IsPXBitmapValid(true) || fParent.PXBitmap()->IsEmpty())
        return Forget();
    const TControlScope hourglass = WithHourglass();
    const TControlScope own = OwnChanges();
    const TControlScope depth = fParent.Temporarily(fOwnDepth, HandlerDepth());
    const TControlScope paintLock = fParent.LockedPaint();
    const TControlScope updateLock = fParent.LockedUpdate();
    if (!fOriginalBitmap)
        KeepOriginal();
    TPixolanProc& proc = fParent.Proc();
    const TControlScope progress = WithAutoUndoAsItIs(fParent, proc.OnProgress);
    const TControlScope finish = WithAutoUndoAsItIs(fParent, proc.OnFinishWork);
    const TControlScope oneStep = WithoutAutoUndo(fParent);
    PutSourceIntoView(quality);
    const bool rough = quality == TQuality::Preview && !UseAntialiasOnPreview && AntialiasMode != pxrNone;
    fImageIsPreview = rough || fActualZoom;

    const unsigned turn = ++fTurn;
    const int angle = fFlipped ? -fCurrentRotation : fCurrentRotation;
    const TPXAntialiasMode smoothing = rough ? pxrNone : AntialiasMode;
    if (fFlipped)
        Outlive(fParent, [&] { proc.Flip(fdVertical); });
    if (!fOriginalBitmap || turn != fTurn) // somebody has gone on from there
        return;
    if (angle == 0) {
        fParent.ImageChange(pxicPixels);
    } else if (AutoCrop) {
        const TPXLayer& layer = *fParent.CurrentLayer();
        const double heightByWidth = layer.HeightD() * fParent.PixelHeight() / layer.WidthD();
        proc.RotateAndCrop(angle, smoothing, heightByWidth, CropAlgorithm);
    } else {
        proc.Rotate(angle, smoothing, BackgroundColor);
    }
}

void TPXRotateToolInteraction::KeepOriginal() {
    fParent.RememberSaved(); // also where no step does that
    const TPXOperation operation = AutoCrop ? pxopRotateAndCrop : pxopRotate;
    const bool savesUndo = fParent.WantsLayersUndo(loAutoUndoChangesByUser);
    fParent.SaveLayersUndo(loAutoUndoChangesByUser, AutoCrop ? PXMsg_RotateAndCrop : PXMsg_Rotate,
                           fParent.CurrentLayer()->LiesAmongLayers() ? pxuFullLayer : pxuImage, operation);
    fUndoStep = savesUndo ? std::optional(operation) : std::nullopt;
    fLayer = {fParent, fParent.LayersCurrent()};
    fOriginalBitmap = std::make_unique<TPXBitmap>(*fParent.PXBitmap());
    const TPXLayer& layer = *fParent.CurrentLayer();
    const TDPoint size = layer.IsOriginalSize() ? TDPoint() : TDPoint(layer.WidthD(), layer.HeightD());
    fOriginalBounds = {layer.PosXD(), layer.PosYD(), layer.PosXD() + size.X, layer.PosYD() + size.Y};
    fOriginalTurn = layer.Rotate();
    fOthers = RecordsOfOthers();
}

// Each turn of the background takes them along.
std::vector<TPXRotateToolInteraction::TOther> TPXRotateToolInteraction::RecordsOfOthers() {
    std::vector<TOther> others;
    for (int i = 1; fLayer.Index() == 0 && i < fParent.LayersCount(); ++i) {
        auto record = std::make_unique<TMemoryStream>();
        fParent.GetLayer(i).SaveToStream(*record, /*metaOnly=*/true, TIOFileType{}, MemoryLayerVersion);
        others.push_back({{fParent, i}, std::move(record)});
    }
    return others;
}

void TPXRotateToolInteraction::PutBack(const std::vector<TOther>& others) {
    for (const TOther& other : others)
        if (TPXLayer* each = other.Layer.Layer()) {
            other.Record->SetPosition(0);
            each->LoadFromStream(*other.Record);
        }
}

void TPXRotateToolInteraction::PutOriginalBack(TPXLayer& layer) {
    layer.Bitmap()->AssignEx(*fOriginalBitmap, false);
    layer.SetRotate(fOriginalTurn);
    layer.SetBounds(fOriginalBounds.Left, fOriginalBounds.Top, fOriginalBounds.Width(),
                    fOriginalBounds.Height());
    PutBack(fOthers);
}

// The small copy is shown at 100 %, which other layers beside it could not be.
void TPXRotateToolInteraction::PutSourceIntoView(TQuality quality) {
    const double zoom = fActualZoom.value_or(fParent.Zoom());
    if (quality == TQuality::Full || !FastPreview || zoom >= LargestZoomOfSmallPreview ||
        fParent.IsLayerEditingMode() || fOriginalBounds.Width() > 0) {
        PutOriginalBack(*fParent.CurrentLayer());
        RestoreZoom();
        return;
    }
    const auto reduced = [&](int side) { return std::max(RoundCoordinate(side * zoom / 100), 2); };
    const int width = reduced(fOriginalBitmap->Width()), height = reduced(fOriginalBitmap->Height());
    if (!fPreviewBitmap || !fPreviewBitmap->IsSize(width, height)) {
        fPreviewBitmap = NewBitmap(width, height, fOriginalBitmap->PixelFormat());
        ResampleBitmap(*fOriginalBitmap, *fPreviewBitmap, rfFastLinear);
        fPreviewBitmap->SetTurns(fOriginalBitmap->Turns()); // which the resolution follows
    }
    fParent.PXBitmap()->AssignEx(*fPreviewBitmap, false);
    // A view that fits its picture goes on doing so by itself.
    if (!std::exchange(fActualZoom, zoom))
        fParent.StoreZoom(TPixolanView::TAxis::Both, 100);
}

void TPXRotateToolInteraction::RestoreZoom() {
    if (!fActualZoom)
        return;
    fParent.StoreZoom(TPixolanView::TAxis::Both, *std::exchange(fActualZoom, std::nullopt));
    fParent.Update();
}

void TPXRotateToolInteraction::FinishDraft() {
    if (fImageIsPreview)
        UpdateImage(TQuality::Full);
}

void TPXRotateToolInteraction::EndDrag() {
    if (fImageIsPreview && !fOwnChanges && !IsRefused(fParent.PXBitmap()))
        Reset();
}

// When another layer has become current, the next turn is that one's first. No draft stays behind.
void TPXRotateToolInteraction::LeaveLayer() {
    if (!fOriginalBitmap || fLayer.IsCurrent())
        return;
    if (fLayer.Bitmap() && fImageIsPreview)
        PutOriginalBack(*fLayer.Layer());
    Forget();
    fParent.Update();
}

void TPXRotateToolInteraction::Forget() {
    if (fActive)
        fParent.SetInteractionHint({}, {});
    fUpdateTimer.SetEnabled(false);
    fOriginalBitmap.reset();
    fPreviewBitmap.reset();
    fUndoStep.reset();
    fCurrentRotationRaw = fCurrentRotation = 0;
    fFlipped = fImageIsPreview = fActive = fHaveRotated = false;
    RestoreZoom();
}

void TPXRotateToolInteraction::Reset() {
    FinishDraft();
    Forget();
}

void TPXRotateToolInteraction::ImageChanged(int changeSource) {
    const bool isOwn = fOwnChanges && HandlerDepth() <= fOwnDepth;
    // Another picture has taken the place of the draft, and must not be painted over.
    if (!isOwn && changeSource != pxicLayers)
        Forget();
    else if (!fOwnChanges && fOriginalBitmap && fImageIsPreview) {
        // Somebody has moved a layer upon the draft: it lies where it is meant to be.
        const std::vector<TOther> others = RecordsOfOthers();
        FinishDraft();
        PutBack(others);
    }
    TPXUserInteraction::ImageChanged(changeSource);
}

void TPXRotateToolInteraction::Cancel() {
    LeaveLayer();
    // A drag is told at once, and shown a little later.
    const bool changed = fOriginalBitmap != nullptr, wasTurning = changed || fHaveRotated;
    if (changed)
        PutOriginalBack(*fParent.CurrentLayer());
    if (fUndoStep)
        TakeBackUndoStep(fParent, *fUndoStep);
    Forget();
    if (changed)
        fParent.UpdateChanged(pxicUndone);
    if (wasTurning)
        DoUserInteraction(pxiRotateCanceled, 0);
}

}
