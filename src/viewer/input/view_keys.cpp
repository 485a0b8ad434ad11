// The keyboard: the order in which keys are handled, the arrows, the space bar and the modifiers.
#include <algorithm>

#include "foundation/pxwords.h"
#include "processing/pixolanproc.h"
#include "viewer/input/cursor_images.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/input/layer_mouse.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"

namespace pixolan {

namespace {

bool IsArrow(uint16_t key) {
    // The four arrows have neighbouring codes, in the order left, up, right, down.
    return key >= VK_LEFT && key <= VK_DOWN;
}

}

void TPixolanView::KeyDown(uint16_t& key, uint32_t keyData, TShiftState shift) {
    // `key` is passed on by reference and can be zeroed on the way, so the steps below that need
    // the real key use this copy.
    const uint16_t pressed = key;
    // Another key ends the run of arrow presses that share one undo step. Shift and Ctrl don't, as
    // they just alter the step.
    if (!IsArrow(pressed) && pressed != VK_SHIFT && pressed != VK_CONTROL)
        fNudgeStep = 0;
    // While a tool is in use, Delete is meant for what it is making.
    const bool toolInUse = IsDrawingLayer(fInteractionList.InteractionState());
    // The tools get the key even if the owner has taken it; for an arrow, being taken stops the
    // scrolling or nudging below.
    bool handled = OwnerTakesSpecialKey(pressed, shift);
    if (ToolsKey(pressed, keyData, true)) {
        handled = true;
    } else if (IsArrow(pressed) && !handled && !shift.Has(ssAlt)) { // with Alt they are shortcuts
        ProcessArrowKey(pressed, shift);
        fRulerParams->HandleArrowKey(pressed, shift);
        handled = true;
    } else if (pressed == VK_SPACE && fMouseInteractGeneral.Has(miSpaceBarToScroll) && !MouseCapture()) {
        // The user's functions are set aside until a key is released. Repeats of the held key
        // don't get here, because miSpaceBarToScroll is then gone from the set, and so the saved
        // functions aren't overwritten.
        fCurrInteractGeneral = std::exchange(fMouseInteractGeneral, {miScroll});
        if (CanScroll())
            SetTempCursor(crScrollHand, false);
        if (!ShowButtons().IsEmpty())
            Invalidate();
    }
    TPXView::KeyDown(key, keyData, shift);
    if (HasSelectionMouseInteract(fMouseInteractGeneral))
        ShowModifierCursor(shift);
    FollowAltKey(pressed, shift);
    // A key that was zeroed in the call of the base class doesn't reach the layers.
    if (key != 0)
        LayersProcessKeyDown(key, shift, !toolInUse, true, true);
    // Cleared last, so that the base class and the layers still see a key that was handled above.
    if (handled)
        key = 0;
}

void TPixolanView::KeyUp(uint16_t& key, uint32_t keyData, TShiftState shift) {
    const uint16_t released = key;
    const bool handled = ToolsKey(released, keyData, false);
    // The release of another key ends the scrolling too, not just that of the space bar.
    EndSpaceBarScrolling();
    TPXView::KeyUp(key, keyData, shift);
    // The cursor promises adding or subtracting, so it must go when the modifier is let go.
    const bool showsAdding = fCurrentCursor == crAddToSelection || fCurrentCursor == crSmallCrossAdding;
    if ((showsAdding && !HasAddModifier(shift)) ||
        (fCurrentCursor == crSubtractFromSelection && !HasSubtractModifier(shift)))
        RestoreCursor();
    FollowAltKey(released, shift);
    if (handled)
        key = 0;
}

void TPixolanView::EndSpaceBarScrolling() {
    if (fCurrInteractGeneral.IsEmpty())
        return;
    // Puts the functions back and empties the store, which marks the scrolling as over.
    fMouseInteractGeneral = std::exchange(fCurrInteractGeneral, {});
    RestoreCursor();
    if (!ShowButtons().IsEmpty())
        Invalidate();
}

bool TPixolanView::ToolsKey(uint16_t key, uint32_t keyData, bool keyDown) {
    bool handled = false;
    fInteractionList.VirtualKey(key, keyData, keyDown, handled);
    // The owner is told after the tools, and its handler has no part in `handled`.
    Fire(OnVirtualKey, *this, key, keyData, keyDown);
    return handled;
}

// Offers the owner the keys that a dialog would use itself.
bool TPixolanView::OwnerTakesSpecialKey(uint16_t key, TShiftState shift) {
    bool handled = false;
    if (IsArrow(key) || key == VK_TAB || key == VK_RETURN || key == VK_ESCAPE)
        Fire(OnSpecialKey, *this, key, shift, handled);
    return handled;
}

void TPixolanView::ProcessArrowKey(uint16_t key, TShiftState shift) {
    // An arrow moves by 1 pixel, or by 10 with Shift. ShiftKeyLock stands in for a held key, here
    // and for Ctrl below.
    const int step = shift.Has(ssShift) || ShiftKeyLock.Has(pxssShift_FastMove) ? 10 : 1;
    const bool sizing = shift.Has(ssCtrl) || ShiftKeyLock.Has(pxssCtrl_KeySizing);
    const int dx = key == VK_LEFT ? -step : key == VK_RIGHT ? step : 0;
    const int dy = key == VK_UP ? -step : key == VK_DOWN ? step : 0;
    const bool isDrawing =
        TSet{pxisMeasuring, pxisCreatingLayer, pxisCreatingLineLayer}.Has(InteractionState());
    // One press has one effect: the selection comes first, then the layers, then the view.
    if (fSelected && fKeyInteract.Has(vkiMoveSelection)) {
        DoSelectionChanging();
        MoveSelection(dx, dy, sizing);
        // A selection can be enabled for moving while layers are too, but the layers don't get the
        // key then.
        DoSelectionChange();
    } else if (fLayersCurrent > 0 && fKeyInteract.Has(vkiLayerEditing) && !isDrawing) {
        // Layer 0 never gets here, and neither does a layer while something is being measured or
        // created; then the arrows may scroll.
        NudgeLayers(dx, dy, sizing);
    } else if (fKeyInteract.Has(vkiScrollView)) {
        SetViewXY(fViewX + dx, fViewY + dy);
    }
}

// Repeated presses of the arrow keys are one undo step.
void TPixolanView::NudgeLayers(int dx, int dy, bool sizing) {
    const std::vector<int> selected = LayersOf(pxliSelected);
    // This is also true when no layer is selected. Leaving here avoids an undo step for nothing.
    if (std::all_of(selected.begin(), selected.end(), [this](int index) { return LayerAt(index).Locked(); }))
        return;
    const TPXOperation operation = sizing ? pxopResizeLayers : pxopMoveLayers;
    // The run goes on while its own step is still the newest one and of the same kind. So an undo,
    // another operation or a change from moving to sizing starts a new step.
    const auto goesOn = [&] {
        const TPXUndoInfo newest = Proc().GetUndoInfo(0);
        return fNudgeStep != 0 && newest.Id == fNudgeStep && newest.Operation == operation;
    };
    if (!goesOn()) {
        SaveLayersUndo(loAutoUndoChangesByUser, sizing ? PXMsg_ResizeLayers : PXMsg_MoveLayers, pxuLayer,
                       operation);
        fNudgeStep = Proc().GetUndoInfo(0).Id;
    }
    LayersRepositionAll(dx, dy, true, sizing, false);
    DoLayerNotify(fLayersCurrent, sizing ? pxlResized : pxlMoved);
}

// While Alt is held, the grip of an angle turns its other arm.
void TPixolanView::FollowAltKey(uint16_t key, TShiftState shift) {
    // The arm must not change in the middle of a turn, so Alt is ignored while a layer is being
    // rotated.
    if (key != VK_MENU || !fMouseInteractLayers.Has(mlRotateLayers) || LayersCount() < 2 ||
        fLayerMouse->State() == pxisRotatingLayer)
        return;
    // KeyDown and KeyUp both call this, so the flag is set with Alt and cleared when it is
    // released.
    fLayerMouse->RotatesAlternate = shift.Has(ssAlt);
    Update();
}

}
