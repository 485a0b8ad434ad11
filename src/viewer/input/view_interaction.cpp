// What mouse and keys are meant to do, and the keyboard.
#include <QPointer>

#include "viewer/pixolanview.h"

namespace pixolan {

void TPixolanView::SetMouseInteractGeneral(TPXMouseInteract interact) {
    if (fMouseInteractGeneral == interact)
        return;
    CancelTools();
    fMouseInteractGeneral = interact;
    RestoreCursor();
}

void TPixolanView::SetMouseInteractLayers(TPXMouseInteractLayers interact) {
    if (fMouseInteractLayers == interact)
        return;
    CancelTools();
    fMouseInteractLayers = interact;
    RestoreCursor();
}

TPXInteractionState TPixolanView::InteractionState() {
    return pxisNone;
}

void TPixolanView::ShiftMouseCoords(int dx, int dy) {
    fPred.X -= dx;
    fPred.Y -= dy;
}

void TPixolanView::KeyDown(uint16_t& key, uint32_t keyData, TShiftState shift) {
    QPointer<TPixolanView> alive(this);
    TPXView::KeyDown(key, keyData, shift);
    if (alive)
        ToolsKey(key, keyData, true);
}

void TPixolanView::KeyUp(uint16_t& key, uint32_t keyData, TShiftState shift) {
    QPointer<TPixolanView> alive(this);
    TPXView::KeyUp(key, keyData, shift);
    if (alive)
        ToolsKey(key, keyData, false);
}

void TPixolanView::ToolsKey(uint16_t& key, uint32_t keyData, bool keyDown) {
    QPointer<TPixolanView> alive(this);
    const uint16_t pressed = key;
    bool handled = false;
    fInteractionList.VirtualKey(pressed, keyData, keyDown, handled);
    if (handled)
        key = 0;
    if (alive && OnVirtualKey)
        OnVirtualKey(*this, pressed, keyData, keyDown);
}

}
