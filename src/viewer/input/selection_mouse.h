// Making, moving and resizing the selection with the mouse.
#pragma once

#include "bitmap/mask/mask.h"
#include "platform/controls/input.h"
#include "viewer/selection/vectorized_selection.h"
#include "viewer/tools/tool_support.h"
#include "viewer/view_types.h"

namespace pixolan {

// While the button is held only the selection's polygons change; the mask is made of them at the release.
//
// Points are client pixels, and "clamped" ones lie in the current layer's box. Each step of moving or
// resizing starts from the selection as it was at the press, so that no step adds its rounding to those
// before, and what has left the picture on the way comes back whole.
class TSelectionMouse {
public:
    explicit TSelectionMouse(TPixolanView& view) : fView(view) {}

    // False when the press is none of the selection's business.
    bool Press(TShiftState shift, TPoint point, bool selectionAllowed);
    void Hover(TShiftState shift, TPoint point);
    void Drag(TShiftState shift, TPoint clamped);
    // True when the owner is to hear of a change.
    bool Release(TShiftState shift, TPoint point);
    // Whatever the button was held for ends. A polygon stays open.
    void EndDrag();
    void Forget();
    // What the user does who has no use for the selection. `Deselect` alone is for commands that have made
    // use of it.
    static void GiveUpSelection(TPixolanView& view);
    // The layer that was made upright for a selection, when nothing is selected any more.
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
    // A click changes no layer: only a drag makes one upright, for the figure that it begins.
    bool fWaitsForDrag = false;

    // Of a selection that is moved or resized, as it was at the press.
    TPXVectorizedSelection fFigure;
    TPXMask fMask; // only where there are no polygons
    TPXGrip fGrip = pxNone;
    TPoint fFrom; // the pixel that was pressed
    TPoint fMoved;

    int fPointsBefore = 0; // in the selection, at the press
    int fPolygonStart = 0; // the first point of the polygon that is being made
    TUprightLayer fUpright;
};

}
