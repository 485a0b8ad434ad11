/*
 * Turns presses, drags and releases of the mouse into selections that are made, moved or resized.
 * Press chooses what the drag will do and keeps the choice in fState, which Drag, Release and
 * EndDrag go by. Moving and resizing start from a copy taken at the press, while a new rectangle
 * or ellipse is removed and built again as the mouse moves. The magic wand and the chroma key do
 * their work in Release. A polygon made of corners outlasts single presses, until ClosePolygon
 * ends it.
 */
#include "viewer/input/selection_mouse.h"

#include <algorithm>

#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "viewer/input/cursor_images.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/layers/automatic_fixes.h"
#include "viewer/painting/grips.h"
#include "viewer/pixolanview.h"
#include "viewer/services/view_document.h"

namespace pixolan {

// Drops the drag's state and the copies that Grab took, but leaves the view's selection and
// fUpright alone. That lets ClosePolygon call it while the finished corners are still needed.
void TSelectionMouse::Forget() {
    fState = pxisNone;
    fIsLasso = fWaitsForDrag = false;
    fGrip = pxNone;
    fFigure.Clear();
    fMask.FreeBits();
}

// Deselecting comes first, because TurnLayerBack does nothing while the view has a selection.
void TSelectionMouse::GiveUpSelection(TPixolanView& view) {
    view.Deselect();
    view.fSelectionMouse->TurnLayerBack();
}

void TSelectionMouse::TurnLayerBack() {
    if (fView.fSelected)
        return;
    // The turn is taken back only if fUpright finds the view unchanged, but Keep is called in both
    // cases.
    if (fUpright.IsUnchanged(fView))
        fUpright.TakeBack(fView);
    fUpright.Keep();
}

// Hovering

bool TSelectionMouse::WouldMove(TShiftState shift, TPoint point) {
    // The modifiers for adding and subtracting rule out a move, so a new figure can begin inside
    // the existing selection.
    return fView.fSelectionOptions.Has(pxsoMoveable) && !fView.HasAddModifier(shift) &&
           !fView.HasSubtractModifier(shift) && !IsActive() && fView.IsPointInsideSelection(point.X, point.Y);
}

// Uses the same tests as Grab, including the add modifier that hides the grips, so the cursor
// agrees with what a press would take hold of.
void TSelectionMouse::Hover(TShiftState shift, TPoint point) {
    const TPXGrip grip = fView.HasAddModifier(shift) ? pxNone : fView.GetGripAt(point.X, point.Y);
    {
        // The scope ends with this block, so the cursor is chosen after the owner's base has been
        // left again.
        const TControlScope base = fView.InOwnersBase();
        fView.Fire(fView.OnMouseInResizingGrip, fView, grip);
    }
    if (grip != pxNone)
        fView.SetTempCursor_Sizing(GripAngle(grip));
    else if (WouldMove(shift, point))
        fView.SetTempCursor(crMove, false);
    else if (!fView.ShowModifierCursor(shift))
        fView.RestoreCursor();
}

// Pressing

bool TSelectionMouse::Press(TShiftState shift, TPoint point, bool selectionAllowed) {
    const TPXMouseInteract mode = fView.fMouseInteractGeneral;
    // The zoom rectangle never passes through BeginFigure, so the count that RestartFigure goes
    // back to has to be taken here.
    fPointsBefore = fView.PolySelCount();
    if (mode.Has(miSelectZoom)) {
        // The zoom rectangle is only temporary. Release or EndDrag brings the saved selection
        // back.
        fView.SaveSelection();
        fState = pxisSelectingRect;
        fView.DoSelectionChanging();
        return true;
    }
    const bool polygon = mode.Has(miSelectPolygon) || mode.Has(miSelectLasso);
    const bool figure =
        mode.Has(miSelect) || mode.Has(miSelectCircle) || (fView.ShownDocument() && mode.Has(miPdfSelectRgn));
    // The empty shift state keeps held modifier keys from hiding the grips or preventing a move.
    // If nothing is grabbed, no new figure begins either.
    if (selectionAllowed && fView.SelectsDocumentItem())
        return Grab({}, point);
    if (!selectionAllowed ||
        !(polygon || figure || mode.Has(miSelectMagicWand) || mode.Has(miSelectChromaKey)))
        return false;
    // Read before Grab, which runs a handler that could change the selection. A polygon in the
    // making is exempt, so it can still get more corners.
    const bool keepsSelection =
        fView.fSelectionOptions.Has(pxsoDisableNewSelection) && fView.fSelected && !IsMakingPolygon();
    // For the wand and the chroma key the press is only taken here; the selection follows in
    // Release.
    if (Grab(shift, point) || keepsSelection || !(polygon || figure))
        return true;
    // A ratio of 0 means a figure of fixed size, which needs no drag, and neither does a polygon's
    // corner. Other figures wait for one if the layer is not upright, so that a mere click does
    // not make BeginFigure turn it.
    const bool selectsAtOnce = figure ? fView.fSelectionLockAspectRatio == 0 : !mode.Has(miSelectLasso);
    if (selectsAtOnce || fView.IsCurrentLayerUpright()) {
        BeginFigure(shift);
    } else {
        // This state only stands in until the drag begins, even for an ellipse or a lasso.
        // BeginFigure then sets the real one.
        fState = pxisSelectingRect;
        fWaitsForDrag = true;
    }
    return true;
}

void TSelectionMouse::BeginFigure(TShiftState shift) {
    const TPXMouseInteract mode = fView.fMouseInteractGeneral;
    const bool polygon = mode.Has(miSelectPolygon) || mode.Has(miSelectLasso);
    if (!fView.ShownDocument())
        fUpright.Make(fView);
    fPointsBefore = fView.PolySelCount();
    if (polygon) {
        AddCorner(shift, fView.DragStart());
        fIsLasso = mode.Has(miSelectLasso);
    } else {
        fState = mode.Has(miSelectCircle) ? pxisSelectingEllipse : pxisSelectingRect;
    }
    // A figure of fixed size appears at the press, so Drag is called with the pressed point. Drag
    // reports the change itself, hence the else.
    if (!polygon && fView.fSelectionLockAspectRatio == 0)
        Drag(shift, fView.DragStart());
    else
        fView.DoSelectionChanging();
}

// Returns true when the press takes hold of the existing selection.
bool TSelectionMouse::Grab(TShiftState shift, TPoint point) {
    if (fView.fLayerOptions.Has(loAutoFixRotation))
        FixRotationsByItself(fView);
    {
        const TControlScope base = fView.InOwnersBase();
        fView.Fire(fView.OnBeforeSelectionChange, fView);
    }
    fView.PrepareSelecting();
    // Looked up only now, because the handler above may have changed the selection and with it the
    // grips.
    const TPXGrip grip = fView.HasAddModifier(shift) ? pxNone : fView.GetGripAt(point.X, point.Y);
    if (grip == pxNone && !WouldMove(shift, point))
        return false;
    fState = grip == pxNone ? pxisMovingSelection : pxisResizingSelection;
    fGrip = grip;
    // MoveTo and the resizing start from this copy each time, so rounding does not add up. The
    // mask is copied only when there is no outline to work from.
    fFigure = *fView.fVectorizedSelection;
    if (fFigure.IsEmpty())
        fMask.Assign(fView.fSelectionMask.get());
    const TPoint start = fView.DragStart();
    fFrom = fView.ToSelectionPoint(start.X, start.Y);
    fMoved = {};
    return true;
}

TPoint TSelectionMouse::SnapToLastCorner(TShiftState shift, TPoint clamped) {
    const TPXVectorizedSelection& polygons = *fView.fVectorizedSelection;
    // An outline that is empty or ends with a marker has no last corner to align with.
    if (!fView.HasAspectModifier(shift) || polygons.IsEmpty() || polygons.EndsWithMarker())
        return clamped;
    return ConstrainLineAngle(fView.SelectionPointToScreen(fView.GetPolySel(fView.PolySelCount() - 1)),
                              clamped);
}

void TSelectionMouse::AddCorner(TShiftState shift, TPoint clamped) {
    if (!IsMakingPolygon()) {
        TPXSelOp op = fView.SelOpOf(shift);
        // Adding instead of replacing keeps the old selection when a single click must not remove
        // it.
        if (op == pxspReplace && fView.fSelectionOptions.Has(pxsoDisableOneClickDeselect))
            op = pxspAdd;
        if (op == pxspReplace)
            fView.Deselect();
        fView.StartSelectionPolygon(op);
        // This is the index of the polygon's first corner, so it must be read after the polygon is
        // started and before the corner is added. Release and ClosesPolygon count from it.
        fPolygonStart = fView.PolySelCount();
    }
    const TPoint corner = SnapToLastCorner(shift, clamped);
    fView.AddSelPointEx(fView.ToSelectionPoint(corner.X, corner.Y));
    fState = pxisSelectingPolygon;
    fView.Invalidate();
}

// Dragging

void TSelectionMouse::Drag(TShiftState shift, TPoint clamped) {
    if (fWaitsForDrag && clamped == fView.DragStart())
        return;
    if (fWaitsForDrag) {
        // Forget has to come before BeginFigure, as it would otherwise wipe the state that
        // BeginFigure sets.
        Forget();
        BeginFigure(shift);
    }
    const TPXSelectionOptions options = fView.fSelectionOptions;
    // After scrolling, another part of the picture lies under the mouse, so the point is taken
    // anew from the last mouse position.
    if ((fState != pxisMovingSelection || options.Has(pxsoCanScroll)) &&
        fView.AutoScrollTowardCursor(fView.AutoScrollInterval))
        clamped = fView.ClampToCurrentLayer(fView.fLastMouseMove.X, fView.fLastMouseMove.Y);
    const TPoint pixel = fView.ToSelectionPoint(clamped.X, clamped.Y);
    if (fState == pxisResizingSelection) {
        const TPoint sides = GripSides(fGrip);
        const bool keepAspect = fView.HasAspectModifier(shift) || fView.fSelectionLockAspectRatio > 0 ||
                                (fView.SelectsDocumentItem() && sides.X != 0 && sides.Y != 0);
        if (!fFigure.IsEmpty())
            fView.ResizeSelection(fFigure, fGrip, pixel, keepAspect, false);
    } else if (fState == pxisMovingSelection) {
        MoveTo(pixel);
    } else if (fState == pxisSelectingRect) {
        DragRectangle(shift, clamped);
    } else if (fState == pxisSelectingPolygon) {
        fView.AddSelPointEx(pixel);
    } else {
        DragEllipse(shift, clamped);
    }
    const bool marksArea = options.Has(pxsoFilled) || options.Has(pxsoMarkOuter);
    // During the drag the mask is rebuilt only where live marks need it. Otherwise that waits for
    // EndDrag or ClosePolygon.
    if (fView.fMarkOuterLive && marksArea && !IsMakingPolygon() && !fView.fPolygonsArePartial)
        fView.RebuildSelectionMask();
    fView.Invalidate();
    fView.DoSelectionChanging();
}

// Moves by the whole distance from the press, not by the last step. From x = 10, a drag to 13 and
// then 15 moves the original first by 3 and then by 5. What was cut off at a border thus returns
// when the mouse comes back.
void TSelectionMouse::MoveTo(TPoint pixel) {
    const TPoint moved{pixel.X - fFrom.X, pixel.Y - fFrom.Y};
    if (std::exchange(fMoved, moved) == moved)
        return;
    if (fFigure.IsEmpty())
        fView.fSelectionMask->Assign(&fMask);
    else
        *fView.fVectorizedSelection = fFigure;
    fView.MoveSelectionBy(moved.X, moved.Y, fView.fSelectionOptions.Has(pxsoCutBorders));
}

// Removes the figure that the last move of this drag has made.
TPXSelOp TSelectionMouse::RestartFigure(TShiftState shift) {
    const TPXSelOp op = fView.SelOpOf(shift);
    // With a count of 0, the loop below removes the old polygons too. The count stays 0 for the
    // rest of the drag, even if a modifier is pressed later.
    if (op == pxspReplace)
        fPointsBefore = 0;
    // With live marks, the mask was built during the drag and holds that figure too.
    if (fView.fMarkOuterLive && fView.PolySelCount() > fPointsBefore && !fView.fPolygonsArePartial)
        fView.fSelectionMask->Empty();
    while (fView.PolySelCount() > fPointsBefore)
        fView.fVectorizedSelection->RemoveLastPolygon();
    return op;
}

void TSelectionMouse::DragRectangle(TShiftState shift, TPoint clamped) {
    const TPoint start = fView.DragStart();
    TRect corners{start.X, start.Y, clamped.X, clamped.Y};
    TPXSelectionBase base = pxsbClientArea;
    if (fView.fSelectionLockAspectRatio == 0) {
        // The fixed size is in picture pixels and centred on the mouse: a width of 100 at x = 250
        // starts at 200. The base must change to match.
        const TPoint center = fView.ToSelectionPoint(clamped.X, clamped.Y);
        corners = Bounds(center.X - fView.SelectionAbsWidth / 2, center.Y - fView.SelectionAbsHeight / 2,
                         fView.SelectionAbsWidth, fView.SelectionAbsHeight);
        base = pxsbBitmap;
    }
    // Returns before RestartFigure, so the figure of the previous move stays.
    if (corners.Width() == 0 || corners.Height() == 0)
        return;
    const TControlScope inBase = fView.Temporarily(fView.SelectionBase, base);
    fView.BuildSelectionShape(corners,
                              {.Shape = fView.SelectionShape,
                               .Rounding = fView.Unzoomed(fView.SelectionRounding, fView.SelectionRounding),
                               .KeepInside = !fView.fSelectionOptions.Has(pxsoSizeable),
                               .Square = fView.HasAspectModifier(shift)},
                              RestartFigure(shift));
}

// The pressed point is the centre, but an ellipse of fixed size follows the mouse.
void TSelectionMouse::DragEllipse(TShiftState shift, TPoint clamped) {
    const double ratio = fView.fSelectionLockAspectRatio;
    const TPoint start = fView.DragStart();
    TSize radii{std::abs(clamped.X - start.X), std::abs(clamped.Y - start.Y)};
    const int larger = std::max(radii.Width, radii.Height);
    // The larger radius becomes the horizontal one: 60 with a ratio of 1.5 gives 60 by 40.
    if (ratio > 0)
        radii = {larger, RoundCoordinate(larger / ratio)};
    else if (ratio == -1 && fView.HasAspectModifier(shift))
        radii = {larger, larger};
    radii = ratio == 0 ? TSize{fView.SelectionAbsWidth / 2, fView.SelectionAbsHeight / 2}
                       : fView.Unzoomed(radii.Width, radii.Height);
    const TPoint center = ratio == 0 ? clamped : start;
    fView.StartSelectionPolygon(RestartFigure(shift));
    fView.fVectorizedSelection->SetEllipsePoints(
        fView.ToSelectionPoint(center.X, center.Y),
        {RoundCoordinate(2.0 * radii.Width), RoundCoordinate(2.0 * radii.Height)}, fView.SelectionSpace());
    // The points went straight into the outline, so the view's flag is set here.
    fView.fSelected = true;
}

// Releasing

bool TSelectionMouse::Release(TShiftState shift, TPoint point) {
    const TPXMouseInteract mode = fView.fMouseInteractGeneral;
    const TPXSelectionOptions options = fView.fSelectionOptions;
    const bool moved = fView.ClampToCurrentLayer(point.X, point.Y) != fView.DragStart();
    if (mode.Has(miSelectZoom) && fState == pxisSelectingRect) {
        if (moved)
            fView.ZoomToSelection(fView.DisplayOptions.Has(pxdoMaintainAROnZoomSelect), true);
        // Clearing the state also keeps EndDrag from restoring the saved selection a second time.
        Forget();
        fView.RestoreSelection(true, pxrsMoveToAdapt);
        return false;
    }
    // The state stays set, so that EndDrag still rebuilds the mask.
    if (fState == pxisMovingSelection || fState == pxisResizingSelection)
        return true;
    if (IsActive() && !IsAddingCorners()) {
        // A lasso may end where it began, so its points are counted.
        const bool made = fIsLasso ? fView.PolySelCount() - fPolygonStart > 2
                                   : moved || fView.fSelectionLockAspectRatio == 0;
        if (made || options.Has(pxsoDisableOneClickDeselect))
            return made;
        // Must be read before Deselect, which ends the selection it asks about.
        const bool tells = fView.fSelected && fState != pxisSelectingEllipse;
        fView.Deselect();
        return tells;
    }
    const bool byContent = mode.Has(miSelectMagicWand) || mode.Has(miSelectChromaKey);
    if (!byContent || fView.IsLayerTransforming() ||
        (options.Has(pxsoDisableNewSelection) && fView.fSelected))
        return false;
    const TPoint pixel = fView.ToSelectedPixel(point.X, point.Y);
    // A click outside the picture does not turn the layer.
    if (!fView.ShownDocument() &&
        Bounds(0, 0, fView.PXBitmap_Width(), fView.PXBitmap_Height()).Contains(pixel))
        fUpright.Make(fView);
    fView.SetTempCursor(crHourGlass, false);
    const TControlScope cursor = fView.AtEnd([this] { fView.RestoreCursor(); });
    if (mode.Has(miSelectChromaKey))
        fView.SelectChromaKey(point.X, point.Y, fView.SelOpOf(shift));
    else
        fView.SelectMagicWand(point.X, point.Y, fView.SelOpOf(shift), false);
    return true;
}

void TSelectionMouse::EndDrag() {
    // A polygon made of corners goes on after the button is released, so its state must survive.
    if (!IsActive() || IsAddingCorners())
        return;
    if (fView.fMouseInteractGeneral.Has(miSelectZoom) && fState == pxisSelectingRect)
        fView.RestoreSelection(true, pxrsMoveToAdapt);
    Forget();
    fView.RebuildSelectionMask();
    if (fView.fIsNavigator)
        return;
    fView.SetUpdateReason(pxurSelectionChanged);
    fView.Update();
}

bool TSelectionMouse::ClosesPolygon(TMouseButton button, TPoint point) {
    const TPXSelectionOptions options = fView.fSelectionOptions;
    if (button == mbRight)
        return options.Has(pxsoRightButtonTerminatePolySelect);
    if (button != mbLeft || !IsMakingPolygon() || !options.Has(pxsoAutoTerminatePolySelect) ||
        fView.PolySelCount() - fPolygonStart < 2)
        return false;
    // Compared in screen pixels, so zooming does not change how near the mouse must be. With a
    // distance of 5, an offset of 4 closes the polygon and 5 does not.
    const TPoint first = fView.SelectionPointToScreen(fView.GetPolySel(fPolygonStart));
    const int near = PXGlobalSettings().PolygonAutoCloseDistance();
    return std::abs(first.X - point.X) < near && std::abs(first.Y - point.Y) < near;
}

// Unlike EndDrag, this reports the finished selection itself through DoSelectionChange, after the
// mask has been rebuilt.
void TSelectionMouse::ClosePolygon() {
    Forget();
    fView.RebuildSelectionMask();
    fView.SetUpdateReason(pxurSelectionChanged);
    fView.Update();
    fView.DoSelectionChange();
}

}
