#include "viewer/tools/rotate_tool.h"

#include <algorithm>

#include "foundation/geometry/fitting.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/text/numbers.h"
#include "layers/model/layer_look.h"
#include "processing/component/processed_view.h"
#include "processing/geometry/rotation.h"
#include "processing/pixolanproc.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "viewer/layers/layers_undo.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Milliseconds that the mouse must rest before the preview follows.
constexpr int PreviewDelay = 10;
constexpr double LargestZoomOfSmallPreview = 50;

}

TPXRotateToolInteraction::TPXRotateToolInteraction(TPixolanView& parent) : TPXUserInteraction(parent) {
    fUpdateTimer.SetInterval(PreviewDelay);
    fUpdateTimer.OnTimer = [this] {
        if (!MustWait())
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

// Turns the picture in the direction in which the mouse goes around the middle of the view.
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
        fHaveRotated = true;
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
    if (MustWait())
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

// Whether an earlier turn, or another operation, must end first.
bool TPXRotateToolInteraction::MustWait() const {
    return fOwnDepth >= 0 || IsRefused(fParent.PXBitmap());
}

// Restores the picture when the turn fails or is called off.
void TPXRotateToolInteraction::UpdateImage(TQuality quality) {
    CheckFree(fParent.PXBitmap());
    const std::weak_ptr<const void> life = fParent.Life();
    try {
        Outlive(fParent, [&] { TurnImage(quality); });
    } catch (const std::exception&) {
        if (!life.expired())
            Cancel();
        throw;
    }
}

// Turns the original picture and layers in one operation. Handlers of its progress find the originals, and
// can't change the picture. The turn is reported once, when everything is in its place.
void TPXRotateToolInteraction::TurnImage(TQuality quality) {
    fUpdateTimer.SetEnabled(false);
    if (!fEnabled || (fOriginalBitmap && !fLayer.IsCurrent()))
        return LeaveLayer();
    if (!fParent.IsPXBitmapValid(true) || fParent.PXBitmap()->IsEmpty())
        return Forget();
    const TControlScope hourglass = WithHourglass();
    const TControlScope own = OwnChanges();
    const auto isTurned = [this] { return fCurrentRotation != 0 || fFlipped; };
    if (!fOriginalBitmap && !isTurned())
        return;                        // the mouse came back before anything was shown
    fShownRotation = fCurrentRotation; // before an undo step is saved, which ends a drag
    const bool isFirst = !fOriginalBitmap;
    if (isFirst)
        KeepOriginal();
    if (!fEnabled || (isFirst && !isTurned()))
        return Cancel(); // a handler has called it off
    PutSourceIntoView(quality);
    const bool isRough = quality == TQuality::Preview && !UseAntialiasOnPreview && AntialiasMode != pxrNone;
    fIsDraft = isRough || fActualZoom || !isTurned();
    if (!isTurned())
        return quality == TQuality::Full ? TakeBackAndTell() : fParent.UpdateChanged(pxicPixels);

    const TPXTurn turn{.Angle = double(fFlipped ? -fCurrentRotation : fCurrentRotation),
                       .FlipVertical = fFlipped};
    const auto change = [&](TPXBitmap& picture) {
        const TControlScope silence = fParent.HeldNotices();
        Turn(picture, turn, isRough ? pxrNone : AntialiasMode);
        if (fParent.Selected())
            fParent.Deselect();
    };
    const auto place = [&](TPXProcessedView& view, const std::function<void()>& turnPixels) {
        const TControlScope silence = view.HeldNotices();
        if (AutoCrop && NeedsSquareToCrop(turn.Angle, CropAlgorithm))
            view.MakePixelsSquare();
        TPixolanProc::TurnedBy(turn)(view, turnPixels);
    };
    fParent.Proc().ProcessAmongLayers({}, pxopNoUndo, change, place, pxtRotating);
}

void TPXRotateToolInteraction::Turn(TPXBitmap& picture, const TPXTurn& turn, TPXAntialiasMode smoothing) {
    const auto progress = [tell = fParent.Proc().OnPercent()](void*, int percent) {
        if (tell)
            tell(percent);
    };
    if (turn.FlipVertical)
        FlipBitmap(picture, fdVertical);
    const auto inDocument = [this](TColor color) { return InDocument(fParent.GetLayer(0), color); };
    const TColor view = inDocument(fParent.Background());
    if (AutoCrop)
        RotateAndCropBitmap(picture, turn.Angle, smoothing, view, CropAlgorithm,
                            double(picture.Height()) / picture.Width(), progress);
    else
        picture.RotateEx(turn.Angle, smoothing,
                         BackgroundColor == pxBackgroundColor ? view : inDocument(BackgroundColor), progress);
}

void TPXRotateToolInteraction::KeepOriginal() {
    fParent.RememberSaved(); // an undo step would do that, but there may be none
    const TPXOperation operation = AutoCrop ? pxopRotateAndCrop : pxopRotate;
    const bool savesUndo = fParent.WantsLayersUndo(loAutoUndoChangesByUser);
    fParent.SaveLayersUndo(loAutoUndoChangesByUser, AutoCrop ? PXMsg_RotateAndCrop : PXMsg_Rotate,
                           fParent.CurrentLayer()->LiesAmongLayers() ? pxuFullLayer : pxuImage, operation);
    fUndoStep = savesUndo ? std::optional(operation) : std::nullopt;
    RequireImageLayer(fParent, "Rotate"); // a handler may have chosen another layer
    fSelected = fParent.SaveSelected();
    if (fParent.LayersCurrent() > 0)
        // A fax below the layer gets square pixels with the first turn, and keeps them.
        fParent.MakePixelsSquare(&fFax);
    fLayer = {fParent, fParent.LayersCurrent()};
    fOriginalBitmap = std::make_unique<TPXBitmap>(*fParent.PXBitmap());
    fLayers = SaveLayerRecords(fParent);
}

void TPXRotateToolInteraction::PutOriginalBack() {
    const TControlScope silence = fParent.HeldNotices();
    fLayer.Bitmap()->AssignEx(*fOriginalBitmap, false);
    LoadLayerRecords(fParent, fLayers);
}

// The small copy is shown at 100 %, which isn't possible with other layers beside it.
void TPXRotateToolInteraction::PutSourceIntoView(TQuality quality) {
    const TControlScope silence = fParent.HeldNotices();
    const double zoom = fActualZoom.value_or(fParent.Zoom());
    if (quality == TQuality::Full || !FastPreview || zoom >= LargestZoomOfSmallPreview ||
        fParent.IsLayerEditingMode()) {
        PutOriginalBack();
        return RestoreZoom();
    }
    const auto reduced = [&](int side) { return std::max(RoundCoordinate(side * zoom / 100), 2); };
    const int width = reduced(fOriginalBitmap->Width()), height = reduced(fOriginalBitmap->Height());
    if (!fPreviewBitmap || !fPreviewBitmap->IsSize(width, height)) {
        fPreviewBitmap = NewBitmap(width, height, fOriginalBitmap->PixelFormat());
        ResampleBitmap(*fOriginalBitmap, *fPreviewBitmap, rfFastLinear);
        TPXTurns turns = fOriginalBitmap->Turns(); // the resolution and the metadata follow these
        turns.Place *= QTransform::fromScale(double(width) / fOriginalBitmap->Width(),
                                             double(height) / fOriginalBitmap->Height());
        fPreviewBitmap->SetTurns(turns);
    }
    fParent.PXBitmap()->AssignEx(*fPreviewBitmap, false);
    // The zoom is set only once: a view that fits its picture adapts it by itself.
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
    if (HasDraft())
        UpdateImage(TQuality::Full);
}

void TPXRotateToolInteraction::MakeWay() {
    if (HasDraft() && !IsOwnChange() && !IsRefused(fParent.PXBitmap()))
        Reset();
}

// When another layer has become current, the next turn begins again with it. A draft of the old layer is
// taken back.
void TPXRotateToolInteraction::LeaveLayer() {
    if (!fOriginalBitmap || fLayer.IsCurrent())
        return;
    HasDraft() ? TakeBack() : Forget();
    fParent.Update();
}

// Restores everything as it was before the first turn.
void TPXRotateToolInteraction::TakeBack() {
    const TControlScope silence = fParent.HeldNotices();
    if (fOriginalBitmap && fLayer.Bitmap())
        PutOriginalBack();
    fParent.TakeBackSquarePixels(fFax);
    if (fUndoStep)
        TakeBackUndoStep(fParent, *fUndoStep);
    Forget();
}

void TPXRotateToolInteraction::TakeBackAndTell() {
    const QByteArray selected = fSelected;
    TakeBack();
    fParent.LoadSelected(selected);
    fParent.UpdateChanged(pxicUndone);
}

void TPXRotateToolInteraction::Forget() {
    if (fActive)
        fParent.SetInteractionHint({}, {});
    fUpdateTimer.SetEnabled(false);
    fOriginalBitmap.reset();
    fPreviewBitmap.reset();
    fFax = {};
    fUndoStep.reset();
    fSelected.clear();
    fCurrentRotationRaw = fCurrentRotation = fShownRotation = 0;
    fFlipped = fIsDraft = fActive = fHaveRotated = false;
    RestoreZoom();
}

void TPXRotateToolInteraction::Reset() {
    FinishDraft();
    Forget();
}

void TPXRotateToolInteraction::ImageChanged(int changeSource) {
    if (IsOwnChange(changeSource))
        return;
    LeaveLayer();
    if (changeSource == pxicLayers && fOriginalBitmap && fIsDraft) {
        // A layer was moved on top of the draft. It is where it should be, so it must not turn with the
        // picture.
        const QByteArray layers = SaveLayerRecords(fParent);
        fCurrentRotation = fShownRotation;
        FinishDraft();
        LoadLayerRecords(fParent, layers);
    }
    Forget();
}

void TPXRotateToolInteraction::Cancel() {
    LeaveLayer();
    // A drag is reported at once but shown a little later, so it may have to be cancelled before any change.
    const bool changed = fOriginalBitmap != nullptr, wasTurning = changed || fHaveRotated;
    changed ? TakeBackAndTell() : TakeBack();
    if (wasTurning)
        DoUserInteraction(pxiRotateCanceled, 0);
}

}
