/*
 * Turns presses, moves and releases of the mouse into selecting, copying, moving, resizing and
 * turning of layers. Press chooses the kind of drag and stores it in fState with the data the drag
 * needs; Drag passes each mouse move on by that state, and Release ends it. A drag that changes
 * layers calls SaveUndoOnce before its first change, which also sets fMovResRotLayerStarted, so a
 * mere click leaves no undo step and sends no closing notification. Selecting with the rubber band
 * runs beside this, with its own flag while fState is pxisNone. Hover sets the cursor by similar
 * tests to those of Press.
 */
#include "viewer/input/layer_mouse.h"

#include <algorithm>
#include <cmath>

#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/measuring.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "foundation/text/numbers.h"
#include "layers/model/layer_look.h"
#include "processing/component/undo.h"
#include "viewer/input/cursor_images.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/layers/automatic_fixes.h"
#include "viewer/layers/group_turn.h"
#include "viewer/painting/grips.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/layer_creation.h"

namespace pixolan {

namespace {

QString PositionText(int x, int y) {
    return QStringLiteral("X:%1  Y:%2").arg(x).arg(y);
}

}

bool TLayerMouse::Can(TPXMouseInteractLayerItem item) const {
    return fView.MouseInteractLayers().Has(item);
}

bool TLayerMouse::Wants(TPXLayerOption option) const {
    return fView.LayerOptions().Has(option);
}

int TLayerMouse::LayerAt(TPoint point) const {
    return fView.FindLayerAt(point.X, point.Y, true, fView.SelectsTransparentPixels());
}

// Without a rotation grip, a layer is turned by a drag from outside it, near one of its other grips.
bool TLayerMouse::IsBesideCorner(TPoint point) const {
    TPXLayer& layer = *fView.CurrentLayer();
    // A point over the layer doesn't count, which leaves drags from inside it free for moving.
    return !Wants(loShowRotationGrip) && !layer.Locked() &&
           fView.NearestLayerGrip(fView.LayersCurrent(), point.X, point.Y).Distance <
               PXGlobalSettings().LayerRotationGripMaxDist() &&
           !layer.PointOverLayer(point.X, point.Y, true, 10);
}

TPoint TLayerMouse::RotationCenter() const {
    // The list of rectangles starts with pxTopLeft, so subtracting it turns a grip into its index.
    const TRect grip = fView.GetLayerGripRects(fView.LayersCurrent())[pxRotationCenter - pxTopLeft];
    return {grip.Left + grip.Width() / 2, grip.Top + grip.Height() / 2};
}

// Pressing

void TLayerMouse::Press(TShiftState shift, TPoint point) {
    fState = pxisNone;
    fMovResRotLayerStarted = false;
    // Grips are tried before moving, because BeginMoving would take the press for whatever layer
    // is under it. When resizing begins, BeginRotating isn't called at all.
    if ((Can(mlResizeLayers) && BeginResizing(point)) || (Can(mlRotateLayers) && BeginRotating(point)))
        return;
    if (Can(mlMoveLayers))
        BeginMoving(shift, point);
    else if (Can(mlResizeLayers) && (Wants(loShowRotationGrip) || !Can(mlRotateLayers)))
        Pick(shift, point);
}

void TLayerMouse::Pick(TShiftState shift, TPoint point) {
    if (!(fView.MouseInteractLayers() * LayerHandling).IsEmpty())
        fView.SelectLayerByUser(LayerAt(point), shift);
}

void TLayerMouse::StartMoving() {
    fState = pxisMovingLayer;
    fMovResRotLayerStarted = false;
    HoldAt({double(fView.CurrentLayer()->PosX()), double(fView.CurrentLayer()->PosY())});
}

void TLayerMouse::HoldAt(TDPoint held) {
    const TPoint press = fView.fPress.Pixel();
    // Keeps the distance in the bitmap's pixels between the press and the place that is held. A
    // press at 130 on a layer at 100 stores 30, so with the mouse at 150 Move puts the layer at
    // 120.
    fFromHeld = {press.X - held.X, press.Y - held.Y};
}

bool TLayerMouse::BeginResizing(TPoint point) {
    const auto [grip, layer] = fView.FindGripOfAnySelLayer(point.X, point.Y, !Can(mlEditLayerPoints));
    // Grips that come after pxBottomSide don't resize and are left for BeginRotating.
    if (grip == pxNone || grip > pxBottomSide)
        return false;
    fView.SelectLayerByUser(layer, {});
    // Any change this makes to the layer has to come before HoldAt, which measures the held grip
    // on it.
    if (Wants(loAutoFixRotation))
        FixRotationsByItself(fView);
    fState = pxisResizingLayer;
    fLayerResizing = grip;
    HoldAt(HeldGrip(*fView.CurrentLayer()));
    fView.DoLayerNotify(fView.LayersCurrent(), pxlBeginResizing);
    return true;
}

bool TLayerMouse::BeginRotating(TPoint point) {
    const auto [grip, layer] = fView.FindGripOfAnySelLayer(point.X, point.Y, true);
    // Only the current layer's centre can be dragged, since MoveRotationCenter changes that layer.
    if (grip == pxRotationCenter && layer == fView.LayersCurrent()) {
        fState = pxisMovingLayerCenter;
        return true;
    }
    // The layer whose grip is pressed must become the current one first, as everything below works
    // with the current layer.
    if (grip == pxRotate)
        fView.SelectLayerByUser(layer, {});
    if (!fView.CurrentLayer()->SupportsFeature(pxlfRotation) || (grip != pxRotate && !IsBesideCorner(point)))
        return false;
    // Made anew for each turn. If it gives a middle for the current layer, the angles are measured
    // around that point instead of the layer's own centre.
    fGroupTurn = std::make_shared<TGroupTurn>(fView, /*selectedOnly=*/true);
    const std::optional<TDPoint> group = fGroupTurn->MiddleFor(*fView.CurrentLayer());
    const TPoint center =
        group ? TPoint{fView.XBmp2Scr(int(group->X)), fView.YBmp2Scr(int(group->Y))} : RotationCenter();
    fRotatingLayerCenter = {fView, center};
    // The rotation grip hangs below an unturned layer, at -90 degrees.
    fRotatingLayerOffset = grip == pxRotate && !group
                               ? -90
                               : RadiansToDegrees(CalcLineAngle(fRotatingLayerCenter.Client(), point)) -
                                     fView.CurrentLayer()->GetRotationForInteraction(RotatesAlternate);
    // The current layer isn't necessarily among the selected ones, so it is handled separately.
    fView.CurrentLayer()->StoreUnrotatedSize();
    for (const int index : fView.LayersOf(pxliSelected))
        fView.GetLayer(index).StoreUnrotatedSize();
    fState = pxisRotatingLayer;
    fView.DrawLayersFastForAWhile();
    fView.DoLayerNotify(fView.LayersCurrent(), pxlBeginRotating);
    return true;
}

void TLayerMouse::BeginMoving(TShiftState shift, TPoint point) {
    int layer = LayerAt(point);
    // The index of the copy replaces that of the source, so the drag goes on with the copy and the
    // source stays in place. Where Ctrl selects several layers, it can't copy.
    if (layer >= 0 && shift.Has(ssCtrl) && Wants(loCtrlClickToCopy) && !Wants(loCtrlKeyToMultiSelect) &&
        !fView.GetLayer(layer).Locked())
        layer = CopyLayer(layer);
    const bool adds = shift.Has(Wants(loCtrlKeyToMultiSelect) ? ssCtrl : ssShift) ||
                      fView.ShiftKeyLock.Has(pxssShift_AddLyrSel);
    // A press on empty ground gives up the selection, unless a key is held to add to it. Without
    // multiple selection the background becomes the current layer instead.
    if (layer < 0 && !adds && (!Wants(loPreventDeselection) || fView.GetLayer(0).Selectable())) {
        if (Wants(loAllowMultiSelect))
            fView.LayersDeselectAll();
        else if (fView.SetLayersCurrentEx(0, true, true, true))
            fView.DoLayerNotify(0, pxlSelected);
    }
    // A locked layer can't be moved: a drag from there selects layers, as one from empty ground does. The
    // background is an exception unless it is protected, since the drag would select it too.
    const bool isHeld =
        layer >= 0 && fView.GetLayer(layer).Locked() && (layer > 0 || Wants(loProtectBackground));
    // The selecting call stands first in the condition because it must run for a locked layer too:
    // that layer gets selected, although the drag then draws a rubber band.
    if (fView.SelectLayerByUser(layer, shift) < 0 || isHeld) {
        fDragSelectingLayers =
            Wants(loAllowMultiSelect) && Wants(loDragSelection) && !shift.Has(ssCtrl) && !shift.Has(ssShift);
        return;
    }
    StartMoving();
    fView.DoLayerNotify(fView.LayersCurrent(), pxlBeginMoving);
    // A locked background gets this far when loProtectBackground is off. Drag leaves locked layers
    // alone, so the cursor mustn't announce a move.
    if (!fView.CurrentLayer()->Locked())
        fView.SetTempCursor(crMove, true);
}

int TLayerMouse::CopyLayer(int index) {
    TPXLayer& source = fView.GetLayer(index);
    // The copy goes above the layer and its mask, so as not to come between them: a layer at 2
    // with its mask at 3 is copied to 4.
    const int above = std::max(source.GetLayerMaskIndex(), index) + 1;
    return fView.InsertLayerAndTell(above, loAutoUndoChangesByUser, {source.Kind(), 0, 0, 1, 1},
                                    [&](TPXLayer& copy) {
                                        copy.Assign(source);
                                        // Assign has brought the group along, but the copy is to
                                        // stand alone.
                                        copy.StoreGroupIndex(0);
                                        copy.SetPosXD(source.PosXD() + 10);
                                        copy.SetPosYD(source.PosYD() + 10);
                                    });
}

// Dragging

void TLayerMouse::Drag(TShiftState shift, TPoint& point) {
    // Must come before the current layer is used, since the drag belongs to the layer it began to
    // change.
    EndWhenAnotherIsCurrent();
    // The state is pxisNone during such a drag, so nothing but this repaint happens, and
    // PaintRubberBand draws the band at its new size.
    if (fDragSelectingLayers)
        fView.RenderAgain();
    if (fState == pxisNone || fView.CurrentLayer()->Locked())
        return;
    if (fState != pxisMovingLayer)
        fView.DrawLayersFastForAWhile();
    if (fState == pxisMovingLayer)
        Move(point);
    else if (fState == pxisMovingLayerCenter)
        MoveRotationCenter(point);
    else if (fState == pxisRotatingLayer)
        RotateSelectedLayers(shift.Has(ssShift) || fView.ShiftKeyLock.Has(pxssShift_RotateLock), point);
    else
        Resize(shift, point);
}

void TLayerMouse::SaveUndoOnce(TMsgLanguageWords caption, TPXUndoSource source, TPXOperation operation) {
    if (fMovResRotLayerStarted)
        return;
    // If saving the undo step raises, the drag has ended.
    const TPXInteractionState state = std::exchange(fState, pxisNone);
    fView.SaveLayersUndo(loAutoUndoChangesByUser, caption, source, operation);
    fState = state;
    // Set only after the step has been saved. If saving raises, Release finds neither a state nor
    // this flag and sends no notification.
    fMovResRotLayerStarted = true;
    // The identifier is kept because indexes shift when layers are inserted or removed.
    fDraggedLayer = fView.CurrentLayer()->Guid();
}

void TLayerMouse::EndWhenUndone() {
    // Ends only a drag that has already changed something. One that is still waiting for its first
    // change keeps its state and can go on.
    if (std::exchange(fMovResRotLayerStarted, false))
        fState = pxisNone;
}

void TLayerMouse::EndWhenAnotherIsCurrent() {
    if (fMovResRotLayerStarted && fView.CurrentLayer()->Guid() != fDraggedLayer)
        EndWhenUndone();
}

void TLayerMouse::ShowHint(TPXOperation operation, const QString& text, const char* widest, TPoint point) {
    TPXLayer& layer = *fView.CurrentLayer();
    // Rulers show their own measurements here, except while they are being turned.
    if (layer.RulerMode() != pxrmNone && operation != pxopRotateLayers)
        fView.SetInteractionHintEx(RulerHintOperation, layer.RulerHint(), {.X = point.X, .Y = point.Y});
    else
        fView.SetInteractionHintEx(operation, text, {point.X, point.Y, QString::fromUtf8(widest)});
}

void TLayerMouse::SnapMouseToLayerPos(TPoint& point) const {
    // Changes the caller's point, so that the hint follows the snapped position too. Snapping
    // works in the bitmap's pixels, hence the way there and back.
    if (Wants(loSnapToPos))
        point = {fView.XBmp2Scr(fView.LayerSnapPos(fView.XScr2Bmp(point.X))),
                 fView.YBmp2Scr(fView.LayerSnapPos(fView.YScr2Bmp(point.Y)))};
}

std::optional<TDRect> TLayerMouse::Limits() const {
    TPXLayer& background = fView.GetLayer(0);
    // Without limits, MoveSelectedLayers skips both of its checks.
    if (!Wants(loPreventOutOfBounds) || IsEmptyBackground(background))
        return {};
    return background.LayerRect();
}

void TLayerMouse::Move(TPoint& point) {
    if (fView.SelectionOptions().Has(pxsoCanScroll))
        fView.AutoScrollTowardCursor(fView.AutoScrollInterval);
    SnapMouseToLayerPos(point);
    // The distance is measured from the layer's current place, so the layer returns to the mouse after a
    // limit has held it.
    const int dx = RoundCoordinate(fView.XScr2Bmp(point.X) - fFromHeld.X) - fView.CurrentLayer()->PosX();
    const int dy = RoundCoordinate(fView.YScr2Bmp(point.Y) - fFromHeld.Y) - fView.CurrentLayer()->PosY();
    // Movements of less than a pixel change nothing and save no undo step.
    if (dx != 0 || dy != 0) {
        SaveUndoOnce(PXMsg_MoveLayers, pxuLayer, pxopMoveLayers);
        MoveSelectedLayers(dx, dy);
    }
    const TPXLayer& layer = *fView.CurrentLayer();
    ShowHint(pxopMoveLayers, PositionText(layer.PosX(), layer.PosY()), "X:000  Y:000", point);
    if (fMovResRotLayerStarted)
        fView.DoLayerNotify(fView.LayersCurrent(), pxlMoving);
}

void TLayerMouse::MoveSelectedLayers(int dx, int dy) {
    const std::optional<TDRect> limits = Limits();
    // A layer that is already outside the limits stays there, but can't go further out.
    const auto stopped = [](double from, double to, double first, double last) {
        // With a last position of 80, a move from 70 to 95 ends at 80. A layer already at 100
        // stays there when it is pulled to 120, but may go back to 90.
        return to < from ? std::max(to, std::min(first, from)) : std::min(to, std::max(last, from));
    };
    // A limit that stops one layer stops all, or they would slide over each other.
    for (const int index : limits ? fView.LayersOf(pxliSelected) : std::vector<int>())
        if (const TPXLayer& layer = fView.GetLayer(index); !layer.Locked()) {
            const double x = layer.PosX(), y = layer.PosY();
            // Each layer can only shorten the distance that the ones before it have left: with
            // room for 20 and for 5, a dx of 30 becomes 20 and then 5. The conversion cuts towards
            // zero, so it can't lengthen it again.
            dx = int(stopped(x, x + dx, limits->Left, limits->Right - layer.Width()) - x);
            dy = int(stopped(y, y + dy, limits->Top, limits->Bottom - layer.Height()) - y);
        }
    fView.ChangeUnlockedLayers(true, [&](int index, TPXLayer& layer) {
        double x = fView.LayerSnapPos(double(layer.PosX()) + dx),
               y = fView.LayerSnapPos(double(layer.PosY()) + dy);
        // Snapping is done for each layer by itself and may carry it over a limit again, so the
        // limits are applied a second time.
        if (limits) {
            x = stopped(layer.PosX(), x, limits->Left, limits->Right - layer.Width());
            y = stopped(layer.PosY(), y, limits->Top, limits->Bottom - layer.Height());
        }
        fView.SetLayerBounds(index, pxlMoving, x, y, layer.WidthD(), layer.HeightD());
    });
}

void TLayerMouse::MoveRotationCenter(TPoint point) {
    SaveUndoOnce(PXMsg_RotateLayers, pxuLayer, pxopRotateLayers);
    TPXLayer& layer = *fView.CurrentLayer();
    // Turning a layer leaves its centre in place, so the point needn't be turned back.
    layer.SetRotateCenterX(double(fView.XScr2Bmp(point.X) - layer.PosX()) / std::max(layer.Width(), 1));
    // The centre is stored as a fraction of the size: for a layer at 100 that is 200 high, a mouse
    // at 150 gives 0.25. The lower bound of 1 prevents a division by zero.
    layer.SetRotateCenterY(double(fView.YScr2Bmp(point.Y) - layer.PosY()) / std::max(layer.Height(), 1));
    ShowHint(pxopMoveLayers,
             PositionText(TruncCoordinate(layer.Width() * layer.RotateCenterX()),
                          TruncCoordinate(layer.Height() * layer.RotateCenterY())),
             "X:000  Y:000", point);
    fView.Update();
}

void TLayerMouse::RotateSelectedLayers(bool snap, TPoint point) {
    SaveUndoOnce(PXMsg_RotateLayers, pxuFullLayer, pxopRotateLayers);
    TPXLayer& current = *fView.CurrentLayer();
    const double before = current.GetRotationForInteraction(RotatesAlternate);
    // The offset keeps the layer from jumping to the mouse. If the drag began at 40 degrees on a
    // layer turned by 30, the offset is 10, and a mouse at 55 degrees gives 45.
    double angle =
        RadiansToDegrees(CalcLineAngle(fRotatingLayerCenter.Client(), point)) - fRotatingLayerOffset;
    if (snap && fView.LayersRotateStep() > 0) {
        // Takes the shorter way round: from 10 to 350 degrees is a turn of -20, not of 340. Its
        // sign is passed on for snapping, with 0 for turns under 2 degrees.
        const double turn = std::remainder(angle - before, 360);
        angle = SnapToStep(angle, fView.LayersRotateStep(), 0, std::abs(turn) < 2 ? 0 : turn > 0 ? 1 : -1);
    }
    angle = std::fmod(angle, 360);
    // All layers get the same difference rather than the same angle, so they keep their angles to
    // each other.
    const auto turn = [&](int, TPXLayer& layer) {
        fGroupTurn->Turn(layer, angle - before,
                         [&] { layer.RotateByDelta(RotatesAlternate, angle - before); });
    };
    // The call below reaches the selected layers, so a current layer that isn't selected has to be
    // turned here.
    if (!current.Selected())
        turn(fView.LayersCurrent(), current);
    fView.ChangeUnlockedLayers(true, turn);
    ShowHint(pxopRotateLayers,
             FormatFloatPlaces(angle, PXGlobalSettings().MeasureDecimalPlaces(), false) + u'°', "0000°",
             point);
    fView.DoLayerNotify(fView.LayersCurrent(), pxlRotating);
    fView.ChangeUnlockedLayers(true, [](int, TPXLayer&) {}); // shows what a handler has changed
}

void TLayerMouse::Resize(TShiftState shift, TPoint& point) {
    // Runs once per drag and has to stand before SaveUndoOnce, which sets the flag. The ratio
    // comes from the layer as it was before any change: 200 wide and 100 high gives 0.5.
    if (!fMovResRotLayerStarted) {
        fLayersResizingAR = double(fView.CurrentLayer()->Height()) / fView.CurrentLayer()->Width();
        fBeforeResizing.clear();
    }
    SaveUndoOnce(PXMsg_ResizeLayers, pxuLayer, pxopResizeLayers);
    SnapMouseToLayerPos(point);
    ResizeLayersByGrip(point, fView.HasAspectModifier(shift));
    const TPXLayer& layer = *fView.CurrentLayer();
    ShowHint(pxopResizeLayers, QStringLiteral("%1 x %2").arg(layer.Width()).arg(layer.Height()),
             "0000 x 0000", point);
    if (fView.Selected() && HasSelectionMouseInteract(fView.MouseInteractGeneral()))
        fView.Deselect();
    fView.DoLayerNotify(fView.LayersCurrent(), pxlResizing);
}

// Releasing

void TLayerMouse::Release(TShiftState shift, TPoint point) {
    EndWhenAnotherIsCurrent();
    // The state is cleared before any handler is called, so handlers already find the drag ended.
    const TPXInteractionState state = std::exchange(fState, pxisNone);
    if (state != pxisNone) {
        if (std::exchange(fMovResRotLayerStarted, false)) {
            fView.Settle(); // at once, as the other layers are drawn in full already
            // Moving the rotation centre ends with pxlRotated as well.
            fView.DoLayerNotify(fView.LayersCurrent(), state == pxisMovingLayer     ? pxlMoved
                                                       : state == pxisResizingLayer ? pxlResized
                                                                                    : pxlRotated);
        }
        fView.Update();
    }
    // With turning as the only layer function, Press selects nothing by a click inside a layer. A
    // release at the very place of the press counts as that click.
    if (Can(mlRotateLayers) && !Can(mlResizeLayers) && !Can(mlMoveLayers) && point == fView.fPress.Given())
        Pick(shift, point);
    // The flag is cleared first, so that repainting removes the band. The range then comes from
    // the same rectangle that was drawn.
    if (std::exchange(fDragSelectingLayers, false)) {
        fView.RenderAgain();
        fView.LayersSelectRange(RubberBand());
    }
}

TRect TLayerMouse::RubberBand() const {
    const TPoint press = fView.fPress.Client();
    // The mouse may have gone up or left of the press: from 90 to 40 the band has to reach from 40
    // to 90.
    return OrderRect({press.X, press.Y, fView.fLastMouseMove.X, fView.fLastMouseMove.Y});
}

void TLayerMouse::PaintRubberBand(TPXBitmap& dest) const {
    constexpr TColor Color = 0xCEA27D;
    if (!fDragSelectingLayers)
        return;
    const TRect band = RubberBand();
    TPXCanvas(dest.Canvas())
        .RectangleEx(band.Left, band.Top, band.Right, band.Bottom, Color, 1, 255, Color, 128);
}

// Hovering

void TLayerMouse::Hover(TPoint point) {
    // Without any of these functions the cursor is left alone, and pxlMouseOver isn't sent either.
    if ((fView.MouseInteractLayers() * LayerHandling).IsEmpty())
        return;
    auto [grip, layer] = fView.FindGripOfAnySelLayer(point.X, point.Y, !Can(mlEditLayerPoints));
    // The rotation centre gets no cursor of its own, and with resizing off only the rotation grip
    // counts.
    if (grip != pxRotate && (grip == pxRotationCenter || !Can(mlResizeLayers)))
        grip = pxNone;
    // Matches BeginRotating, so the cursor shows where a drag would turn the layer.
    if (grip == pxNone && Can(mlRotateLayers) && IsBesideCorner(point))
        grip = pxRotate;

    if (grip == pxRotate) {
        const TPoint center = RotationCenter();
        fView.SetTempCursor_Rotation(point.X, point.Y, center.X, center.Y);
    } else if (grip != pxNone) {
        const TPXLayer& gripped = fView.GetLayer(layer);
        // The arrow follows the edge of a turned image: a grip at 45 degrees on an image turned by
        // 30 gives 15.
        fView.SetTempCursor_Sizing(
            GripAngle(grip) - (gripped.Kind() == pxlkImage ? gripped.GetRotationForInteraction(false) : 0));
    } else if (const int under = LayerAt(point); Can(mlMoveLayers) && under >= 0 &&
                                                 !fView.GetLayer(under).Locked() &&
                                                 !fView.LayerCreateTool().BeginsAt(point)) {
        fView.SetTempCursor(crMove, false);
    } else {
        fView.RestoreCursor();
    }
    // This search would run at every mouse move, so it is skipped when nobody listens or there is
    // no layer besides the background.
    if ((fView.OnLayerNotify || fView.OnLayerNotifyEx) && fView.LayersCount() > 1)
        fView.DoLayerNotify(fView.FindLayerAt(point.X, point.Y, false, fView.SelectsTransparentPixels()),
                            pxlMouseOver);
}

}
