// Making, moving and resizing the selection with the mouse.
#pragma once

#include "bitmap/mask/mask.h"
#include "platform/controls/input.h"
#include "viewer/selection/vectorized_selection.h"
#include "viewer/tools/tool_support.h"
#include "viewer/view_types.h"

namespace pixolan {

// While the button is held, only the selection's polygons change. The mask is made from them when it is
// released.
//
// Points are client pixels, and "clamped" ones lie in the current layer's box. Each step of moving or
// resizing starts from the selection as it was at the press. So rounding errors don't add up, and parts that
// leave the picture during the drag come back complete.
class TSelectionMouse {
public:
    explicit TSelectionMouse(TPixolanView& view) : fView(view) {}

    // Returns false when the press doesn't concern the selection.
    bool Press(TShiftState shift, TPoint point, bool selectionAllowed);
    void Hover(TShiftState shift, TPoint point);
    void Drag(TShiftState shift, TPoint clamped);
    // Returns true when the owner must be told of a change.
    bool Release(TShiftState shift, TPoint point);
    // Ends whatever the button was held for. A polygon stays open.
    void EndDrag();
    void Forget();
    // Deselects when the user gives up the selection, and turns its layer back. `Deselect` alone is for
    // commands that have used the selection.
    static void GiveUpSelection(TPixolanView& view);
    // Turns back the layer that was made upright for a selection, once nothing is selected.
    void TurnLayerBack();

    // A polygon gets a corner with each press, until something closes it.
    TPoint SnapToLastCorner(TShiftState shift, TPoint clamped);
    bool ClosesPolygon(TMouseButton button, TPoint point);
    void ClosePolygon();

    TPXInteractionState State() const { return fState; }
    bool IsActive() const { return fState != pxisNone; }
    bool IsMakingPolygon() const { return fState == pxisSelectingPolygon; } // or a lasso
    bool IsAddingCorners() const { return IsMakingPolygon() && !fIsLasso; }
    bool IsMakingFigure() const {
        return IsMakingPolygon() || fState == pxisSelectingRect || fState == pxisSelectingEllipse;
    }

private:
    bool WouldMove(TShiftState shift, TPoint point);
    bool Grab(TShiftState shift, TPoint point);
    void BeginFigure(TShiftState shift);
    void AddCorner(TShiftState shift, TPoint clamped);
    void MoveTo(TPoint pixel);
    TPXSelOp RestartFigure(TShiftState shift);
    void DragRectangle(TShiftState shift, TPoint clamped);
    void DragEllipse(TShiftState shift, TPoint clamped);

    TPixolanView& fView;
    TPXInteractionState fState = pxisNone;
    bool fIsLasso = false;
    // The figure begins with the drag, not with the press: it makes the layer upright, which a click must not
    // do.
    bool fWaitsForDrag = false;

    // The polygons of a selection that is moved or resized, as they were at the press.
    TPXVectorizedSelection fFigure;
    TPXMask fMask; // its mask, if it has no polygons
    TPXGrip fGrip = pxNone;
    TPoint fFrom; // the pixel that was pressed
    TPoint fMoved;

    int fPointsBefore = 0; // the selection's points at the press
    int fPolygonStart = 0; // the first point of the polygon that is being made
    TUprightLayer fUpright;
};

}
