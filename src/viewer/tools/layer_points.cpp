// The mouse and the keys of the points tool, and the code that creating and editing share.
#include "viewer/tools/layer_points.h"

#include <algorithm>

#include <QApplication>

#include "foundation/geometry/fitting.h"
#include "foundation/pxsettings.h"
#include "foundation/text/numbers.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "platform/files/streams.h"
#include "viewer/input/cursor_images.h"
#include "viewer/layers/layer_captions.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// The label may come from a file, so it must not be used as a format string.
QString AngleText(const TPXAngleLayer& angle, double degrees) {
    QString text = angle.LabelText();
    const qsizetype place = text.indexOf(QLatin1String("%s"));
    return place < 0 ? text
                     : text.replace(place, 2, FormatFloatPlaces(degrees, angle.LabelDecimalPlaces(), false));
}

}

TPXLayerPointsInteraction::TPXLayerPointsInteraction(TPixolanView& parent)
    : TPXUserInteraction(parent), fDraft(parent) {
    fCancelOnModeChange = true;
}

// Defined here because the header only declares TMemoryStream, and the unique_ptr to it needs the
// whole type to delete it.
TPXLayerPointsInteraction::~TPXLayerPointsInteraction() = default;

TPXInteractionState TPXLayerPointsInteraction::InteractionState() const {
    if (fTask == TTask::Creating)
        return IsRuler ? pxisMeasuring : pxisCreatingLineLayer;
    return fTask == TTask::None ? pxisNone : pxisEditingLineLayer;
}

// The mouse

bool TPXLayerPointsInteraction::MouseDownExclusive(TMouseButton button, TShiftState shift, int x, int y) {
    // A right press gives up a drawing or an edit, and fTakesMenu lets PopupMenuExclusive swallow
    // the menu that follows. Bending isn't Active(), so a right press leaves it alone.
    fTakesMenu = button == mbRight && Active();
    if (fTakesMenu)
        Cancel();
    if (button != mbLeft)
        return fTakesMenu;
    const TControlScope own = JointChanges();
    // Once a layer is being drawn, a press fixes a point. Without a layer, after a press that
    // hasn't moved yet, the code goes on below and begins anew at this place.
    if (fTask == TTask::Creating && fDraft.Layer()) {
        FixPoint({x, y});
        return true;
    }
    if (fTask != TTask::None)
        StopPoints();
    // Forgotten so that the first move after the press is handled even if it repeats the last
    // position.
    fLastMousePos.reset();
    if (CanEdit && PressToEdit(shift, {x, y}))
        return true;
    const TPXMouseInteractLayers mode = fParent.MouseInteractLayers();
    const bool handlesLayers = mode.Has(mlResizeLayers) || mode.Has(mlMoveLayers);
    if (!(CanCreate || IsRuler) || (handlesLayers && IsToBeHandled(fParent, {x, y}, LayerKind)))
        return false;
    StartCreating({x, y});
    return true;
}

bool TPXLayerPointsInteraction::MouseMoveExclusive(TShiftState shift, int x, int y, bool) {
    const TPoint point{x, y};
    if (fTask == TTask::None || std::exchange(fLastMousePos, point) == point)
        return false;
    const TControlScope own = JointChanges();
    // Whether this is a ruler is stored now, because a handler may end the task during the step.
    // CreationStep does the repainting for a ruler itself.
    const TControlScope end = fParent.AtEnd([this, isRuler = fTask == TTask::Creating && IsRuler] {
        if (!isRuler)
            fParent.RenderAgain();
    });
    if (fTask != TTask::Bending)
        return fTask == TTask::Editing ? EditStep(shift, point) : CreationStep(shift, point);
    if (shift.Has(ssAlt))
        Bend(shift, point);
    return true;
}

// Sets the cursor to show what a press would do.
void TPXLayerPointsInteraction::MouseMove(TShiftState shift, int x, int y, bool captured) {
    if (!CanEdit || fDraft.Exists())
        return;
    const bool onPolyline = fParent.CurrentLayer()->Kind() == pxlkPolyline;
    TPixolanView::TFoundPoint hit;
    if (fTask == TTask::None && !captured && fParent.LayersCurrent() > 0 &&
        fParent.CurrentLayer()->Selected())
        hit = fParent.FindLayerPointAt(x, y, pxliSelected, onPolyline, false);
    if (hit.Point >= 0) {
        SetTempCursor(IsHeldFor(fParent, shift, pxssCtrl_DelPoint) ? crSubtractFromSelection : crMove);
    } else if (hit.Layer > 0 && onPolyline) {
        SetTempCursor(crAddToSelection);
    } else if (!fParent.IsCursorCustom()) {
        const int layer = fParent.MouseInteractLayers().Has(mlMoveLayers)
                              ? fParent.FindLayerAt(x, y, true, fParent.SelectsTransparentPixels())
                              : -1;
        if (layer >= 0 && !fParent.GetLayer(layer).Locked())
            SetTempCursor(crMove);
        else
            RestoreCursor();
    }
}

bool TPXLayerPointsInteraction::MouseUpExclusive(TMouseButton, TShiftState, int x, int y) {
    if (fTask == TTask::None)
        return false;
    if (fTask != TTask::Creating)
        return EndEditing();
    if (!EndsAtRelease({x, y}))
        return false;
    // The place of the release counts as the last point, so FinishCreating won't drop it: a
    // polyline of 3 points keeps all 3 instead of 2.
    fCreatingPtConfirmed = true;
    return Enact();
}

bool TPXLayerPointsInteraction::DoubleClickExclusive(int, int) {
    // When no layer has been begun, the double click is meant for what lies there.
    const bool drawing = fDraft.Exists();
    // `drawing` had to be read before this, as Enact either keeps the draft as a layer or removes
    // it.
    if (fTask == TTask::Creating) {
        fCreatingPtConfirmed = true;
        Enact();
    }
    return drawing;
}

bool TPXLayerPointsInteraction::PopupMenuExclusive(TPoint) {
    return std::exchange(fTakesMenu, false);
}

// Keys

void TPXLayerPointsInteraction::VirtualKey(uint32_t key, uint32_t keyData, bool keyDown, bool& handled) {
    TPXUserInteraction::VirtualKey(key, keyData, keyDown, handled);
    if (!keyDown || key != VK_DELETE || !fParent.KeyInteract().Has(vkiLayerEditing))
        return;
    const TControlScope own = JointChanges();
    DeletePoint();
    SetTempCursor(TPixolanView::DefaultCursor);
    fParent.Update();
    handled = true;
}

// Deletes the dragged point, or the last point of a polyline that is being drawn.
void TPXLayerPointsInteraction::DeletePoint() {
    const bool editing = fTask == TTask::Editing;
    auto* polyline = dynamic_cast<TPXPolylineLayer*>(editing ? fEdited.Layer() : fDraft.Layer());
    if (!polyline || (editing && fEditingLayerPt < 0))
        return;
    const int standing = editing ? std::max(fCurvePointCount, 1) : 1;
    const int other = editing ? polyline->OtherEnd(fEditingLayerPt) : -1;
    // At least two points must remain. With 5 points, a first point of 0, a curve of 3 and no
    // other end, 2 remain; with 4 points only 1 would, so it beeps.
    if (polyline->PointCount() - polyline->FirstPoint() - standing - (other >= 0) < 2)
        return QApplication::beep();
    int info = fEditingLayerPt;
    if (editing) {
        polyline->RemovePoint(fEditingLayerPt, fEditingLayerPt + standing - 1);
        // Removing the edited point moves later ones down: if point 2 is edited and its other end
        // is 7, that end is at 6 by now.
        if (other >= 0)
            polyline->RemovePoint(other - (other > fEditingLayerPt));
        fHasChanged = true;
        // EditStep ignores the rest of the drag from here on, while fHasChanged lets the release
        // keep the deletion.
        fEditingLayerPt = -1;
        fCurvePointCount = 0;
    } else {
        // When the last point follows the mouse, this takes back the last fixed one. Of points 0
        // to 3, point 3 goes, `info` is 3, point 2 now follows the mouse and point 1 becomes the
        // last fixed one.
        polyline->RemovePoint(polyline->PointCount() - 1);
        info = polyline->PointCount();
        fCreatingPtCount = info - 1;
        fCreatingPtConfirmed = false;
        polyline->SetPoint(fCreatingPtCount, fScreenPt2.X, fScreenPt2.Y, pxpbClientArea);
        fScreenPtPrev = {fParent, polyline->GetPoints(fCreatingPtCount - 1, pxpbClientArea).ToPoint()};
    }
    polyline->Update(true);
    fParent.RenderAgain();
    DoUserInteraction(pxiLayerPointRemoved, info);
}

// What creating and editing share

TPoint TPXLayerPointsInteraction::ToPicture(TPoint point) const {
    return {fParent.XScr2Bmp(point.X), fParent.YScr2Bmp(point.Y)};
}

// Clamping happens in picture pixels, so where there are limits even a point inside them comes
// back as the client place of its pixel. A ruler has no limits.
TPoint TPXLayerPointsInteraction::ClampToBackground(TPoint point) const {
    const std::optional<TRect> limits = IsRuler ? std::nullopt : CreationLimits(fParent);
    if (!limits)
        return point;
    const TPoint pixel = ToPicture(point);
    return {fParent.XBmp2Scr(std::clamp(pixel.X, limits->Left, limits->Right)),
            fParent.YBmp2Scr(std::clamp(pixel.Y, limits->Top, limits->Bottom))};
}

bool TPXLayerPointsInteraction::Snaps(TShiftState shift) const {
    return IsHeldFor(fParent, shift, pxssShift_LineLock);
}

void TPXLayerPointsInteraction::ShowHint(TPXLayer& layer, bool editing) {
    const auto show = [&](const QString& text, const char* widest) {
        ShowDrawingHint(fParent, layer, fScreenPt2,
                        editing ? pxopEditLinePoints : NewLayerOperation(layer.Kind()), text,
                        QString::fromUtf8(widest));
    };
    if (const auto* line = dynamic_cast<TPXLineLayer*>(&layer)) {
        show(QStringLiteral("%1px %2°")
                 .arg(line->LineLength())
                 .arg(NormalizeAngleInt(270 - RoundCoordinate(line->Rotate()))),
             "0000px 000°");
    } else if (auto* angle = dynamic_cast<TPXAngleLayer*>(&layer)) {
        show(AngleText(*angle, angle->RulerValue(pxrDefault)), "000.0°");
    } else {
        const TPoint pixel = ToPicture(fScreenPt2);
        show(QStringLiteral("%1,%2").arg(pixel.X).arg(pixel.Y), "0000,0000");
    }
}

void TPXLayerPointsInteraction::ClosePolyline(TPXPolylineLayer& polyline) {
    const int last = polyline.PointCount() - 1;
    if (last < 2)
        return;
    const TDPoint start = polyline.GetPoints(0, pxpbClientArea),
                  end = polyline.GetPoints(last, pxpbClientArea);
    // The gap is the larger of the distances across and down, in client pixels, so it grows with
    // the zoom. Ends 6 across and 3 down apart have a gap of 6.
    const bool meets = std::max(std::abs(end.X - start.X), std::abs(end.Y - start.Y)) <=
                       PXGlobalSettings().PolygonAutoCloseDistance();
    if (fParent.LayersAutoClosePolylines == pxcmAlways ||
        (fParent.LayersAutoClosePolylines == pxcmOnNearFinish && meets))
        polyline.SetPolylineClosed(true);
    // The closing line runs back to the start, so an end point lying there is dropped: of points 0
    // to 4, point 4 goes and 3 is joined to 0.
    if (polyline.PolylineClosed() && meets)
        polyline.RemovePoint(last);
}

// Showing

void TPXLayerPointsInteraction::PaintRect(const TRect&) {
    if (!IsRuler && fParent.CurrentLayer()->VisibleBox() && fParent.CurrentLayer()->Selected())
        fParent.DrawLayerPoints(fParent.Canvas(), fParent.LayersCurrent());
}

bool TPXLayerPointsInteraction::NeedLayerBox(int layer) {
    if (layer == fDraft.Index())
        return !IsRuler;
    const TPXLayerKind kind = fParent.CurrentLayer()->Kind();
    return layer == fEdited.Index() ||
           (CanEdit && layer == fParent.LayersCurrent() && (kind == pxlkLine || kind == pxlkPolyline));
}

// Ending

bool TPXLayerPointsInteraction::ImageChangedExclusive(int changeSource) {
    const bool isEditing = fTask == TTask::Editing || fTask == TTask::Bending;
    return changeSource == pxicLayers && (fDraft.Exists() ? !fDraft.HaveOthersChanged() : isEditing);
}

bool TPXLayerPointsInteraction::Enact() {
    if (fTask == TTask::None)
        return false;
    if (fTask != TTask::Creating)
        return EndEditing();
    // A ruler is never kept as a layer, so ending it counts as cancelling, just like a drawing
    // that makes no figure.
    if (!IsRuler && FinishCreating())
        return true;
    Cancel();
    return false;
}

// Ends the task in the same way after success and failure. It neither restores an edited layer nor
// keeps a drafted one, so UndoEditing or the draft's Keep must run before it where that is wanted.
void TPXLayerPointsInteraction::StopPoints() {
    const TControlScope own = OwnChanges();
    // The task is cleared first, so a handler called while the draft is removed finds the tool
    // idle.
    fTask = TTask::None;
    fCreatingPtCount = fCurvePointCount = 0;
    fEdited = {};
    fEditingLayerPt = -1;
    fBeforeEditing.reset();
    fDraft.Remove();
    fParent.SetInteractionHint({}, {});
    fParent.UpdateRect(fParent.ClientRect(), false);
    RestoreCursor();
}

void TPXLayerPointsInteraction::Cancel() {
    if (fTask == TTask::None)
        return;
    // Read before StopPoints removes the draft. A press that never moved has no layer, so it ends
    // without the event.
    const bool hadLayer = fTask != TTask::Creating || fDraft.Exists();
    if (fTask != TTask::Creating)
        UndoEditing();
    StopPoints();
    if (hadLayer && !IsRuler)
        DoUserInteraction(pxiLayerPointsCanceled, 0);
}

void TPXLayerPointsInteraction::MakeWay() {
    if (IsOwnChange())
        return;
    // A polyline that is a figure already is kept without the point that follows the mouse; lines,
    // angles and rulers are dropped, as HasFigure is false for them. An edit isn't ended here.
    if (fTask == TTask::Creating)
        HasFigure() ? void(Enact()) : Cancel();
    fDraft.Remove(); // handlers of its removal may still be running
}

void TPXLayerPointsInteraction::Leave() {
    MakeWay();
    // MakeWay returns early for the tool's own changes, so a drawing may still be there; it is
    // cancelled, whereas an edit is ended and kept.
    if (fTask == TTask::Creating)
        Cancel();
    else
        Enact();
}

void TPXLayerPointsInteraction::Reset() {
    // Something else has changed the layers, perhaps an undo, so the copy from before the editing is out of
    // date.
    fBeforeEditing.reset();
    MakeWay();
    // Without the copy UndoEditing does nothing, so this ends an edit and leaves the layer as it
    // now is.
    Cancel();
}

void TPXLayerPointsInteraction::SetEnabled(bool enabled) {
    Cancel();
    fEnabled = enabled;
}

}
