// The modifier keys of selecting, and the selection's events.
#include "viewer/input/cursor_images.h"
#include "viewer/pixolanview.h"
#include "viewer/services/view_document.h"

namespace pixolan {

// Modifiers

bool TPixolanView::HasAddModifier(TShiftState shift) const {
    // A locked key counts as held. The same goes for the two modifiers below.
    return shift.Has(ssShift) || ShiftKeyLock.Has(pxssShift_AddToSel);
}

bool TPixolanView::HasSubtractModifier(TShiftState shift) const {
    return shift.Has(ssCtrl) || ShiftKeyLock.Has(pxssCtrl_SubFromSel);
}

bool TPixolanView::HasAspectModifier(TShiftState shift) const {
    return shift.Has(ssAlt) || ShiftKeyLock.Has(pxssAlt_MaintainAR);
}

TPXSelOp TPixolanView::SelOpOf(TShiftState shift) const {
    // Adding goes before subtracting, so Shift with Ctrl adds. With EnableShiftKey off, the same
    // keys subtract and Shift alone replaces.
    if (HasAddModifier(shift) && EnableShiftKey)
        return pxspAdd;
    return HasSubtractModifier(shift) ? pxspSubtract : pxspReplace;
}

// Events

void TPixolanView::DoSelectionChanging() {
    // Called from within mouse moves, when the base is client pixels, so the owner's base is put
    // back for the handler.
    const TControlScope base = InOwnersBase();
    Fire(OnSelectionChanging, *this);
    AskForToolbarUpdate();
}

void TPixolanView::DoSelectionChange() {
    // The document learns of the change first, so the owner's handler finds it up to date.
    if (TPXViewDocument* document = ShownDocument())
        document->SelectionEdited();
    Fire(OnSelectionChange, *this);
    CallBitmapChangeEvents(pxctSelection);
}

// Returns false when there is no cursor for the held modifiers.
bool TPixolanView::ShowModifierCursor(TShiftState shift) {
    const TPXSelOp op = SelOpOf(shift);
    // The small cross has a variant for adding but none for subtracting, so subtracting with it
    // returns false and the caller picks the cursor.
    if (op == pxspAdd && (fCursor == DefaultCursor || fCursor == crSmallCross))
        SetTempCursor(fCursor == DefaultCursor ? crAddToSelection : crSmallCrossAdding, false);
    else if (op == pxspSubtract && fCursor == DefaultCursor)
        SetTempCursor(crSubtractFromSelection, false);
    else
        return false;
    return true;
}

}
