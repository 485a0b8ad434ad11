// Moving, inserting and deleting the points of a layer, and bending its lines.
#include <algorithm>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxwords.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/records/layer_record.h"
#include "platform/files/streams.h"
#include "processing/component/undo.h"
#include "viewer/input/layer_mouse.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/layer_points.h"

namespace pixolan {

namespace {

constexpr int SmallestMove = 2; // client pixels

// Returns the curve of a line that bulges as far as the mouse: 1 is a half circle, a larger value is flatter,
// and the sign selects the side. With `circular` the result is a half circle or a straight line.
double CurveFromPoint(TPoint start, TPoint end, TPoint mouse, bool circular) {
    const double along = RadiansToDegrees(CalcLineAngle(start, end)),
                 towards = RadiansToDegrees(CalcLineAngle(start, mouse));
    // The left is the half turn that follows `along` and may wrap past 360: for 90 it runs from 90
    // to 270, for 270 from above 270 round to below 90.
    const bool onTheLeft =
        along >= 180 ? towards > along || towards < along - 180 : towards > along && towards < along + 180;
    const TRect box = OrderRect({start.X, start.Y, end.X, end.Y});
    const double bulge = PointDistance({box.Left + box.Width() / 2, box.Top + box.Height() / 2}, mouse);
    // The mouse is on the middle of the line, which means a straight line, and there is no
    // distance to divide by.
    if (bulge == 0)
        return 0;
    // Half the length over the distance of the mouse from the middle: for a length of 100, a mouse
    // 50 away gives 1 and one 25 away gives 2.
    double curve = PointDistance(start, end) / (2 * bulge);
    // Above 4 the mouse is nearer than an eighth of the length, 12.5 for a length of 100, and the
    // line becomes straight.
    if (circular)
        curve = curve > 4 ? 0 : 1;
    return onTheLeft ? -curve : curve;
}

}

// Pressing

// Returns false when the press is left to creating, or to the view.
bool TPXLayerPointsInteraction::PressToEdit(TShiftState shift, TPoint point) {
    if (shift.Has(ssAlt) && StartBending(shift, point))
        return true;
    const auto [x, y] = point;
    TPixolanView::TFoundPoint found = fParent.FindLayerPointAt(x, y, pxliSelected, true, false);
    if (found.Layer >= 0 && fParent.CurrentLayer()->Selected()) {
        if (found.Point >= 0)
            StartEditing(found.Layer, found.Point, shift, point);
        else if (fParent.CurrentLayer()->Kind() == pxlkPolyline)
            InsertAndEdit(found.Layer, found.PointBeforeLine, point);
        else
            return false;
        return true;
    }
    if (fParent.FindGripOfAnySelLayer(x, y, true).Grip != pxNone)
        return false;
    found = fParent.FindLayerPointAt(x, y, pxliAll, true, fParent.SelectsTransparentPixels());
    if (found.Layer < 0)
        return false;
    // The result may be negative or differ from the layer that was found, so only the result is
    // used from here on. The press is taken in either case.
    const int layer = fParent.SelectLayerByUser(found.Layer, shift);
    if (layer >= 0 && found.Point >= 0)
        StartEditing(layer, found.Point, shift, point);
    else if (layer >= 0 && fParent.MouseInteractLayers().Has(mlMoveLayers))
        fParent.fLayerMouse->StartMoving();
    return true;
}

// Must be called before anything changes, so that both Escape and undo restore everything.
void TPXLayerPointsInteraction::BeginChanging(TTask task, int layer) {
    fEdited = {fParent, layer};
    fHasMoved = fHasChanged = false;
    fBeforeEditing = std::make_unique<TMemoryStream>();
    fParent.GetLayer(layer).SaveToStream(*fBeforeEditing, true, TIOFileType{}, MemoryLayerVersion);
    // Remembered so that UndoEditing takes back a step only if this edit has stored one.
    fSavedUndo = fParent.WantsLayersUndo(loAutoUndoChangesByUser);
    fParent.SaveLayersUndo(loAutoUndoChangesByUser, PXMsg_EditPointsOfLayerLines, pxuObjectsAndLayers,
                           pxopEditLinePoints);
    // The task begins after the undo step, as changes by handlers of the step aren't the tool's. They may
    // also have disabled the tool or removed the layer.
    fTask = fEnabled && fEdited.Layer() ? task : TTask::None;
    // Points of a turned figure can't be moved one by one.
    if (auto* polyline = dynamic_cast<TPXPolylineLayer*>(fEdited.Layer()))
        polyline->FixRotation();
}

void TPXLayerPointsInteraction::StartEditing(int layer, int pointIndex, TShiftState shift, TPoint point) {
    BeginChanging(TTask::Editing, layer);
    fEditingLayerPt = pointIndex;
    const auto* line = dynamic_cast<TPXLineLayer*>(fEdited.Layer());
    // A line's drag is measured from its point and not from the press, so a press 3 pixels beside
    // the point can count as moved at the first step.
    fScreenPt1 = {fParent, line ? line->GetPoints(pointIndex, pxpbClientArea).ToPoint() : point};
    fScreenPt2 = point;
    if (IsHeldFor(fParent, shift, pxssCtrl_DelPoint))
        DeletePoint();
}

void TPXLayerPointsInteraction::InsertAndEdit(int layer, int afterIndex, TPoint point) {
    BeginChanging(TTask::Editing, layer);
    fScreenPt1 = {fParent, point};
    fScreenPt2 = point;
    if (auto* polyline = dynamic_cast<TPXPolylineLayer*>(fEdited.Layer())) {
        polyline->InsertIntoLine(afterIndex, point.X, point.Y, pxpbClientArea);
        // Set at once, so that a mere click keeps the new point when EndEditing runs.
        fHasChanged = true;
        fEditingLayerPt = afterIndex + 1;
        fParent.RenderAgain();
        DoUserInteraction(pxiLayerPointAdded, fEditingLayerPt);
    }
}

// Bending a line

bool TPXLayerPointsInteraction::StartBending(TShiftState shift, TPoint point) {
    const int layer = fParent.FindLayerAt(point.X, point.Y, true, fParent.SelectsTransparentPixels());
    if (layer < 1 || fParent.GetLayer(layer).Kind() != pxlkLine || fParent.GetLayer(layer).Locked())
        return false;
    // No shift state is passed on, so the keys held for bending don't affect the selection. If
    // another layer gets selected, the press is taken but nothing is bent.
    if (fParent.SelectLayerByUser(layer, {}) == layer) {
        BeginChanging(TTask::Bending, layer);
        Bend(shift, point);
    }
    return true;
}

void TPXLayerPointsInteraction::Bend(TShiftState shift, TPoint point) {
    if (auto* line = dynamic_cast<TPXLineLayer*>(fEdited.Layer())) {
        // The curve is worked out anew from the end points and the mouse at each step, so the
        // steps don't add up.
        const auto [start, end] = line->GetPoints(pxpbClientArea);
        line->SetCurve(CurveFromPoint(start.ToPoint(), end.ToPoint(), point,
                                      IsHeldFor(fParent, shift, pxssShift_CircularCurve)));
        fHasChanged = true;
        fParent.Update();
    }
}

// Dragging a point

bool TPXLayerPointsInteraction::EditStep(TShiftState shift, TPoint point) {
    const TPoint start = fScreenPt1.Client();
    // Once the drag has gone far enough it stays a drag, so the point can also be brought back to
    // its start.
    fHasMoved =
        fHasMoved || std::max(std::abs(point.X - start.X), std::abs(point.Y - start.Y)) >= SmallestMove;
    TPXLayer* layer = fEdited.Layer();
    if (!fHasMoved || !layer || fEditingLayerPt < 0)
        return false;
    fHasChanged = true;
    fScreenPt2 = ClampToBackground(point);
    if (auto* line = dynamic_cast<TPXLineLayer*>(layer))
        line->SetPoints(fEditingLayerPt, ToPicture(fScreenPt2).X, ToPicture(fScreenPt2).Y, pxpbBitmap,
                        Snaps(shift));
    else if (auto* polyline = dynamic_cast<TPXPolylineLayer*>(layer))
        MovePolylinePoint(*polyline, shift);
    else if (auto* angle = dynamic_cast<TPXAngleLayer*>(layer))
        angle->SetPoints(fEditingLayerPt, fScreenPt2.X, fScreenPt2.Y, pxpbClientArea, Snaps(shift));
    layer->Update(true);

    // Copied before the handlers run, since one of them may remove the layer. `layer` isn't used
    // after the hint, and what a handler writes into the copies is ignored.
    double x = layer->PosXD(), y = layer->PosYD(), width = layer->WidthD(), height = layer->HeightD();
    ShowHint(*layer, true);
    fParent.DoLayerNotify(fEdited.Index(), pxlMovedPoint);
    fParent.Fire(fParent.OnLayerMoveSize, fParent, -1, pxlMovedPoint, x, y, width, height);
    DoUserInteraction(pxiLayerPointMoving, fEditingLayerPt);
    return true;
}

// While the key for curves is held, an arc between its neighbours replaces the point.
void TPXLayerPointsInteraction::MovePolylinePoint(TPXPolylineLayer& polyline, TShiftState shift) {
    const int index = fEditingLayerPt;
    const auto [x, y] = fScreenPt2;
    // The curve of the last step shrinks to its first point: for index 3 and 5 curve points, 4 to
    // 7 are removed and 3 stands for the edited point again.
    if (const int count = std::exchange(fCurvePointCount, 0); count > 1)
        polyline.RemovePoint(index + 1, index + count - 1);
    const bool curves = IsHeldFor(fParent, shift, pxssAlt_Curve) && !polyline.EnableComplexPath() &&
                        fParent.LayersCurvePoints > 0 && index > 0 && index < polyline.PointCount();
    if (!curves)
        return polyline.MovePoint(index, x, y, pxpbClientArea, Snaps(shift));
    const double curve =
        CurveFromPoint(polyline.GetPoints(index - 1, pxpbClientArea).ToPoint(),
                       polyline.GetPoints((index + 1) % polyline.PointCount(), pxpbClientArea).ToPoint(),
                       fScreenPt2, IsHeldFor(fParent, shift, pxssShift_CircularCurve));
    polyline.RemovePoint(index);
    const int without = polyline.PointCount();
    polyline.InsertCurvePoints(index - 1, curve, fParent.LayersCurvePoints);
    fCurvePointCount = polyline.PointCount() - without;
    // If the curve added no points, the point goes back in at the mouse, so that the polyline
    // doesn't lose it.
    if (fCurvePointCount == 0)
        polyline.InsertPoint(index - 1, x, y, pxpbClientArea);
}

// Ending

bool TPXLayerPointsInteraction::EndEditing() {
    const TControlScope own = JointChanges();
    // BeginChanging may have stored an undo step and changed a polyline's rotation, so even a mere
    // click has to be undone.
    if (!fHasChanged) { // only a click
        UndoEditing();
        StopPoints();
        return true;
    }
    if (TPXLayer* layer = fEdited.Layer()) {
        auto* polyline = dynamic_cast<TPXPolylineLayer*>(layer);
        // Only an end that was edited can close the polyline; moving a point in between leaves it
        // open or closed as it was.
        if (polyline && !polyline->EnableComplexPath() &&
            (fEditingLayerPt == 0 || fEditingLayerPt == polyline->PointCount() - 1))
            ClosePolyline(*polyline);
        layer->UpdateOriginalAspectRatio();
        fParent.Update();
        fParent.DoLayerNotify(fEdited.Index(), pxlEditedPoints);
    }
    StopPoints();
    fParent.ImageChange(pxicLayers);
    DoUserInteraction(pxiLayerPointsEdited, 0);
    return true;
}

void TPXLayerPointsInteraction::UndoEditing() {
    TPXLayer* layer = fEdited.Layer();
    if (!layer || !fBeforeEditing)
        return;
    // Saving has left the position at the end, and loading would find nothing there.
    fBeforeEditing->SetPosition(0);
    // The member is emptied before loading begins, so a handler that cancels meanwhile can't load
    // the copy a second time.
    layer->LoadFromStream(*std::exchange(fBeforeEditing, nullptr));
    // Without a step of its own, this edit would take back an earlier change.
    if (fSavedUndo)
        TakeBackUndoStep(fParent, pxopEditLinePoints);
    fParent.Update();
}

}
