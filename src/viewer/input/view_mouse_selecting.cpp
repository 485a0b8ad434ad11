// Making, moving and resizing the selection with the mouse. While the button is held only its polygons
// change; the mask is made of them at the release.
#include <algorithm>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "viewer/input/cursor_images.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/layers/automatic_fixes.h"
#include "viewer/painting/grips.h"
#include "viewer/pixolanview.h"
#include "viewer/selection/vectorized_selection.h"
#include "viewer/services/view_document.h"

namespace pixolan {

// Modifiers

bool TPixolanView::HasAddModifier(TShiftState shift) const {
    return shift.Has(ssShift) || ShiftKeyLock.Has(pxssShift_AddToSel);
}

bool TPixolanView::HasSubtractModifier(TShiftState shift) const {
    return shift.Has(ssCtrl) || ShiftKeyLock.Has(pxssCtrl_SubFromSel);
}

bool TPixolanView::HasAspectModifier(TShiftState shift) const {
    return shift.Has(ssAlt) || ShiftKeyLock.Has(pxssAlt_MaintainAR);
}

TPXSelOp TPixolanView::SelOpOf(TShiftState shift) const {
    if (HasAddModifier(shift) && EnableShiftKey)
        return pxspAdd;
    return HasSubtractModifier(shift) ? pxspSubtract : pxspReplace;
}

// Events

void TPixolanView::DoSelectionChanging() {
    const TControlScope base = InOwnersBase();
    Fire(OnSelectionChanging, *this);
    AskForToolbarUpdate();
}

void TPixolanView::DoSelectionChange() {
    if (TPXViewDocument* document = ShownDocument())
        document->SelectionEdited();
    Fire(OnSelectionChange, *this);
    CallBitmapChangeEvents(pxctSelection);
}

// Hovering

bool TPixolanView::WouldMoveSelection(TShiftState shift, int x, int y) {
    return fSelectionOptions.Has(pxsoMoveable) && !HasAddModifier(shift) && !HasSubtractModifier(shift) &&
           !IsEditingSelection() && IsPointInsideSelection(x, y);
}

void TPixolanView::HoverSelection(TShiftState shift, int x, int y) {
    const TPXGrip grip = HasAddModifier(shift) ? pxNone : GetGripAt(x, y);
    {
        const TControlScope base = InOwnersBase();
        Fire(OnMouseInResizingGrip, *this, grip);
    }
    if (grip != pxNone) {
        SetTempCursor_Sizing(GripAngle(grip));
    } else if (WouldMoveSelection(shift, x, y)) {
        SetTempCursor(crMove, false);
    } else if (!ShowModifierCursor(shift)) {
        RestoreCursor();
    }
}

// False when the view's cursor has no form for what is held.
bool TPixolanView::ShowModifierCursor(TShiftState shift) {
    const TPXSelOp op = SelOpOf(shift);
    if (op == pxspAdd && (fCursor == DefaultCursor || fCursor == crSmallCross))
        SetTempCursor(fCursor == DefaultCursor ? crAddToSelection : crSmallCrossAdding, false);
    else if (op == pxspSubtract && fCursor == DefaultCursor)
        SetTempCursor(crSubtractFromSelection, false);
    else
        return false;
    return true;
}

// Pressing. False when the press is none of the selection's business.

bool TPixolanView::PressSelecting(TShiftState shift, int x, int y, bool selectionAllowed) {
    const TPXMouseInteract mode = fMouseInteractGeneral;
    if (mode.Has(miSelectZoom)) {
        SaveSelection();
        fRectSelecting = true;
        DoSelectionChanging();
        return true;
    }
    const bool polygon = mode.Has(miSelectPolygon) || mode.Has(miSelectLasso);
    const bool figure =
        mode.Has(miSelect) || mode.Has(miSelectCircle) || (ShownDocument() && mode.Has(miPdfSelectRgn));
    if (selectionAllowed && SelectsDocumentItem())
        return GrabSelection({}, x, y);
    if (!selectionAllowed ||
        !(polygon || figure || mode.Has(miSelectMagicWand) || mode.Has(miSelectChromaKey)))
        return false;
    const bool keepsSelection =
        fSelectionOptions.Has(pxsoDisableNewSelection) && fSelected && !fPolySelecting;
    if (GrabSelection(shift, x, y) || keepsSelection || !(polygon || figure))
        return true;
    if (polygon) {
        AddPolygonVertex(shift, fAnchor);
        fLassoSelecting = mode.Has(miSelectLasso);
    } else {
        fCircSelecting = mode.Has(miSelectCircle);
        fRectSelecting = !fCircSelecting;
    }
    if (figure && fSelectionLockAspectRatio == 0)
        DragSelecting(shift, fAnchor);
    else
        DoSelectionChanging();
    return true;
}

// True when the press takes hold of the selection that is there.
bool TPixolanView::GrabSelection(TShiftState shift, int x, int y) {
    if (fLayerOptions.Has(loAutoFixRotation))
        FixRotationsByItself(*this);
    {
        const TControlScope base = InOwnersBase();
        Fire(OnBeforeSelectionChange, *this);
    }
    PrepareSelecting();
    const TPXGrip grip = HasAddModifier(shift) ? pxNone : GetGripAt(x, y);
    fSelectMoving = grip == pxNone && WouldMoveSelection(shift, x, y);
    fSelectResizing = grip;
    fBoxAtPress = SelectionBox();
    return fSelectMoving || grip != pxNone;
}

TPoint TPixolanView::SnapToLastVertex(TShiftState shift, TPoint clamped) {
    if (!HasAspectModifier(shift) || fVectorizedSelection->IsEmpty() ||
        fVectorizedSelection->EndsWithMarker())
        return clamped;
    return ConstrainLineAngle(SelectionPointToScreen(GetPolySel(PolySelCount() - 1)), clamped);
}

void TPixolanView::AddPolygonVertex(TShiftState shift, TPoint clamped) {
    if (!fPolySelecting) {
        TPXSelOp op = SelOpOf(shift);
        if (op == pxspReplace && fSelectionOptions.Has(pxsoDisableOneClickDeselect))
            op = pxspAdd;
        if (op == pxspReplace)
            Deselect();
        StartSelectionPolygon(op);
        fPolygonStart = PolySelCount();
    }
    const TPoint vertex = SnapToLastVertex(shift, clamped);
    AddSelPointEx(ToSelectionPoint(vertex.X, vertex.Y));
    fPolySelecting = true;
    Invalidate();
}

// Dragging

void TPixolanView::DragSelecting(TShiftState shift, TPoint clamped) {
    if ((!fSelectMoving || fSelectionOptions.Has(pxsoCanScroll)) &&
        AutoScrollTowardCursor(AutoScrollInterval))
        clamped = ClampToCurrentLayer(fLastMouseMove.X, fLastMouseMove.Y);
    const TPoint point = ToSelectionPoint(clamped.X, clamped.Y);
    if (fSelectResizing != pxNone) {
        const bool keepAspect =
            HasAspectModifier(shift) || fSelectionLockAspectRatio > 0 ||
            (SelectsDocumentItem() && GripSides(fSelectResizing).X != 0 && GripSides(fSelectResizing).Y != 0);
        if (!fVectorizedSelection->IsEmpty())
            fSelectResizing = ResizeSelectionByGrip(fSelectResizing, point, keepAspect, false);
    } else if (fSelectMoving) {
        const TPoint before = ToSelectionPoint(fPred.X, fPred.Y);
        MoveSelectionBy(point.X - before.X, point.Y - before.Y, fSelectionOptions.Has(pxsoCutBorders));
    } else if (fRectSelecting) {
        DragRectSelection(clamped, shift);
    } else if (fPolySelecting) {
        AddSelPointEx(point);
    } else {
        DragCircleSelection(clamped, shift);
    }
    const bool marksArea = fSelectionOptions.Has(pxsoFilled) || fSelectionOptions.Has(pxsoMarkOuter);
    if (fMarkOuterLive && marksArea && !fPolySelecting && !fPolygonsArePartial)
        RebuildSelectionMask();
    Invalidate();
    DoSelectionChanging();
}

// Takes back the figure that the last move of this drag has made.
TPXSelOp TPixolanView::RestartDraggedShape(TShiftState shift) {
    const TPXSelOp op = SelOpOf(shift);
    if (op == pxspReplace)
        fStartingPolyCount = 0;
    // A mask that was made on the way, for the marks, holds that figure too.
    if (fMarkOuterLive && PolySelCount() > fStartingPolyCount && !fPolygonsArePartial)
        fSelectionMask->Empty();
    while (PolySelCount() > fStartingPolyCount)
        fVectorizedSelection->RemoveLastPolygon();
    return op;
}

void TPixolanView::DragRectSelection(TPoint clamped, TShiftState shift) {
    TRect corners{fAnchor.X, fAnchor.Y, clamped.X, clamped.Y};
    TPXSelectionBase base = pxsbClientArea;
    if (fSelectionLockAspectRatio == 0) {
        const TPoint center = ToSelectionPoint(clamped.X, clamped.Y);
        corners = Bounds(center.X - SelectionAbsWidth / 2, center.Y - SelectionAbsHeight / 2,
                         SelectionAbsWidth, SelectionAbsHeight);
        base = pxsbBitmap;
    }
    if (corners.Width() == 0 || corners.Height() == 0)
        return;
    const TControlScope inBase = Temporarily(SelectionBase, base);
    BuildSelectionShape(corners,
                        {.Shape = SelectionShape,
                         .Rounding = Unzoomed(SelectionRounding, SelectionRounding),
                         .KeepInside = !fSelectionOptions.Has(pxsoSizeable),
                         .Square = HasAspectModifier(shift)},
                        RestartDraggedShape(shift));
}

// The press is the centre; that of an ellipse of fixed size follows the mouse.
void TPixolanView::DragCircleSelection(TPoint clamped, TShiftState shift) {
    const double ratio = fSelectionLockAspectRatio;
    TSize radii{std::abs(clamped.X - fAnchor.X), std::abs(clamped.Y - fAnchor.Y)};
    const int larger = std::max(radii.Width, radii.Height);
    if (ratio > 0)
        radii = {larger, RoundCoordinate(larger / ratio)};
    else if (ratio == -1 && HasAspectModifier(shift))
        radii = {larger, larger};
    radii = ratio == 0 ? TSize{SelectionAbsWidth / 2, SelectionAbsHeight / 2}
                       : Unzoomed(radii.Width, radii.Height);
    const TPoint center = ratio == 0 ? clamped : fAnchor;
    StartSelectionPolygon(RestartDraggedShape(shift));
    fVectorizedSelection->SetEllipsePoints(
        ToSelectionPoint(center.X, center.Y),
        {RoundCoordinate(2.0 * radii.Width), RoundCoordinate(2.0 * radii.Height)}, SelectionSpace());
    fSelected = true;
}

// Releasing. True when the owner is to hear of a change.

bool TPixolanView::ReleaseSelecting(TShiftState shift, int x, int y) {
    const TPXMouseInteract mode = fMouseInteractGeneral;
    const bool moved = ClampToCurrentLayer(x, y) != fAnchor;
    if (mode.Has(miSelectZoom) && fRectSelecting) {
        if (moved)
            ZoomToSelection(DisplayOptions.Has(pxdoMaintainAROnZoomSelect), true);
        fRectSelecting = false;
        RestoreSelection(true, pxrsMoveToAdapt);
        return false;
    }
    if (fSelectMoving || fSelectResizing != pxNone)
        return true;
    if (fRectSelecting || fCircSelecting || fLassoSelecting) {
        // A lasso may well end where it began.
        const bool made =
            fLassoSelecting ? PolySelCount() - fPolygonStart > 2 : moved || fSelectionLockAspectRatio == 0;
        if (made || fSelectionOptions.Has(pxsoDisableOneClickDeselect))
            return made;
        const bool tells = fSelected && !fCircSelecting;
        Deselect();
        return tells;
    }
    const bool byContent = mode.Has(miSelectMagicWand) || mode.Has(miSelectChromaKey);
    if (!byContent || IsLayerTransforming() || (fSelectionOptions.Has(pxsoDisableNewSelection) && fSelected))
        return false;
    SetTempCursor(crHourGlass, false);
    const TControlScope cursor = AtEnd([this] { RestoreCursor(); });
    if (mode.Has(miSelectChromaKey))
        SelectChromaKey(x, y, SelOpOf(shift));
    else
        SelectMagicWand(x, y, SelOpOf(shift), false);
    return true;
}

// Whatever the button was held for ends. A polygon stays open.
void TPixolanView::EndSelectionDrag() {
    if (!IsEditingSelection() || (fPolySelecting && !fLassoSelecting))
        return;
    if (fMouseInteractGeneral.Has(miSelectZoom) && fRectSelecting)
        RestoreSelection(true, pxrsMoveToAdapt);
    ResetSelectingStates();
    RebuildSelectionMask();
    if (fIsNavigator)
        return;
    SetUpdateReason(pxurSelectionChanged);
    Update();
}

bool TPixolanView::ClosesPolygon(TMouseButton button, int x, int y) {
    if (button == mbRight)
        return fSelectionOptions.Has(pxsoRightButtonTerminatePolySelect);
    if (button != mbLeft || !fPolySelecting || !fSelectionOptions.Has(pxsoAutoTerminatePolySelect) ||
        PolySelCount() - fPolygonStart < 2)
        return false;
    const TPoint first = SelectionPointToScreen(GetPolySel(fPolygonStart));
    const int near = PXGlobalSettings().PolygonAutoCloseDistance();
    return std::abs(first.X - x) < near && std::abs(first.Y - y) < near;
}

void TPixolanView::ClosePolygon() {
    ResetSelectingStates();
    RebuildSelectionMask();
    SetUpdateReason(pxurSelectionChanged);
    Update();
    DoSelectionChange();
}

void TPixolanView::ResetSelectingStates() {
    fRectSelecting = fCircSelecting = fPolySelecting = fLassoSelecting = fSelectMoving = false;
    fSelectResizing = pxNone;
}

}
