// Mouse and keys of a control, in the order in which the library expects them.
#include <cmath>
#include <optional>

#include <QContextMenuEvent>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPointer>
#include <QWheelEvent>

#include "platform/controls/application.h"
#include "platform/controls/control.h"

namespace pixolan {

namespace {

// Qt measures the wheel in eighths of a degree, so 120 is 15 degrees, one click of a usual wheel.
constexpr int WheelNotch = 120;

// Other buttons, such as back and forward, give nullopt, on which Press and mouseReleaseEvent
// return without calling a handler.
std::optional<TMouseButton> ButtonOf(const QMouseEvent& event) {
    switch (event.button()) {
    case Qt::LeftButton:
        return mbLeft;
    case Qt::RightButton:
        return mbRight;
    case Qt::MiddleButton:
        return mbMiddle;
    default:
        return std::nullopt;
    }
}

// Packs a key event into the bits that KeyDown and KeyUp expect. Native scan code 38 becomes 30,
// or 0x1E, so its first press gives 0x001E0001 and its release 0xC01E0001. A code below 8 leaves
// the scan code bits 0, as the unsigned subtraction would wrap around.
uint32_t KeyDataOf(const QKeyEvent& event) {
    constexpr uint32_t FirstScanCode = 8; // X11 counts from here
    uint32_t data = 1;
    if (event.nativeScanCode() >= FirstScanCode)
        data |= ((event.nativeScanCode() - FirstScanCode) & 0xFF) << 16;
    if (event.modifiers() & Qt::AltModifier)
        data |= 1u << 29;
    // A release sets bit 30 too, since the key was down before it.
    if (event.isAutoRepeat() || event.type() == QEvent::KeyRelease)
        data |= 1u << 30;
    if (event.type() == QEvent::KeyRelease)
        data |= 1u << 31;
    return data;
}

}

// Inherited bodies, which fire the owner's events

void TCustomControl::MouseDown(TMouseButton button, TShiftState shift, int x, int y) {
    Fire(OnMouseDown, button, shift, x, y);
}

void TCustomControl::MouseMove(TShiftState shift, int x, int y) {
    Fire(OnMouseMove, shift, x, y);
}

void TCustomControl::MouseUp(TMouseButton button, TShiftState shift, int x, int y) {
    Fire(OnMouseUp, button, shift, x, y);
}

void TCustomControl::DblClick(TMouseButton, TShiftState, int, int) {
    Fire(OnDblClick);
}

void TCustomControl::MouseEnter() {
    Fire(OnMouseEnter);
}

void TCustomControl::MouseLeave() {
    Fire(OnMouseLeave);
}

bool TCustomControl::MouseWheel(TShiftState shift, int delta, TPoint mousePos) {
    return Fire(OnMouseWheel, shift, delta, mousePos);
}

bool TCustomControl::ContextPopup(TPoint mousePos) {
    return Fire(OnContextPopup, mousePos);
}

void TCustomControl::KeyDown(uint16_t& key, uint32_t, TShiftState shift) {
    // The owner gets the key by reference. Setting it to 0 here makes keyPressEvent leave out
    // KeyPress.
    Fire(OnKeyDown, key, shift);
}

void TCustomControl::KeyUp(uint16_t& key, uint32_t, TShiftState shift) {
    Fire(OnKeyUp, key, shift);
}

void TCustomControl::KeyPress(QString& text) {
    Fire(OnKeyPress, text);
}

// Events of Qt

bool TCustomControl::event(QEvent* event) {
    // Counts as handled when an exception ends the lambda before the assignment at its end.
    bool result = true;
    Guarded([&] {
        switch (event->type()) {
        case QEvent::Polish:
            if (!fCreated) {
                // Set before the call, so that HandleAllocated() is already true within CreateWnd
                // and another Polish event doesn't run it twice.
                fCreated = true;
                CreateWnd();
            }
            break;
        case QEvent::Enter:
            MouseEnter();
            break;
        case QEvent::Leave:
            MouseLeave();
            break;
        case QEvent::FocusIn:
            FocusChanged(true);
            break;
        case QEvent::FocusOut:
            FocusChanged(false);
            break;
        default:
            break;
        }
        // QWidget::event calls the handlers below, such as mousePressEvent, so they too run inside
        // Guarded.
        result = QWidget::event(event);
    });
    return result;
}

// Qt sends press, release, double click, release. With the left button inside the client area this
// gives MouseDown, OnClick, MouseUp, then MouseDown with ssDouble, DblClick, OnClick, MouseUp.
void TCustomControl::Press(QMouseEvent* event, bool second) {
    const std::optional<TMouseButton> button = ButtonOf(*event);
    if (!button)
        return;
    // Must precede MouseDown, whose handlers may ask MouseCapture().
    if (button == mbLeft)
        fCaptured = true;
    const TPoint p = ToClient(event->position());
    TShiftState shift = ShiftStateOf(event->modifiers(), event->buttons());
    // A handler in MouseDown may destroy the control. The pointer is then null, and DblClick must
    // not be called.
    QPointer<TCustomControl> alive(this);
    if (!second) {
        MouseDown(*button, shift, p.X, p.Y);
        return;
    }
    MouseDown(*button, shift + TShiftState{ssDouble}, p.X, p.Y);
    if (alive)
        DblClick(*button, shift, p.X, p.Y);
}

void TCustomControl::mousePressEvent(QMouseEvent* event) {
    Press(event, false);
}

void TCustomControl::mouseDoubleClickEvent(QMouseEvent* event) {
    Press(event, true);
}

void TCustomControl::mouseMoveEvent(QMouseEvent* event) {
    const TPoint p = ToClient(event->position());
    const TShiftState shift = ShiftStateOf(event->modifiers(), event->buttons());
    // Qt drops the release while a dialog blocks the window, such as one that a handler shows at the press.
    if (!shift.Has(ssLeft) && std::exchange(fCaptured, false)) {
        // The exchange has cleared fCaptured before the handler runs, so the missing release is
        // made up for once. It brings no OnClick.
        const QPointer<TCustomControl> alive(this);
        MouseUp(mbLeft, shift, p.X, p.Y);
        if (!alive)
            return;
    }
    MouseMove(shift, p.X, p.Y);
}

void TCustomControl::mouseReleaseEvent(QMouseEvent* event) {
    const std::optional<TMouseButton> button = ButtonOf(*event);
    if (!button)
        return;
    const TPoint p = ToClient(event->position());
    // Qt sends the release to the widget that got the press, wherever the pointer is by then.
    // MouseUp comes in any case, with coordinates that may be negative or beyond the client size,
    // but a click and a context menu need a point inside.
    const bool inside = ClientRect().Contains(p);
    // Must be worked out before fCaptured is cleared below. Without a press in this control there
    // is no click.
    const bool click = button == mbLeft && fCaptured && inside;
    if (button == mbLeft)
        fCaptured = false;
    QPointer<TCustomControl> alive(this);
    // OnClick comes before MouseUp, and MouseCapture() is already false in both. The released
    // button is no longer in event->buttons(), so it is missing from the shift state of MouseUp.
    if (click)
        Fire(OnClick);
    if (alive)
        MouseUp(*button, ShiftStateOf(event->modifiers(), event->buttons()), p.X, p.Y);
    if (alive && button == mbRight && inside)
        ContextPopup(p);
}

void TCustomControl::contextMenuEvent(QContextMenuEvent* event) {
    // The mouse causes this event at the press, but the menu must open at the release.
    if (event->reason() != QContextMenuEvent::Mouse)
        ContextPopup({-1, -1});
    // Accepted for both causes, so that Qt doesn't offer the event to the parent as well.
    event->accept();
}

void TCustomControl::wheelEvent(QWheelEvent* event) {
    // Accepted even when less than a notch has come together, else a parent would scroll in the
    // meantime.
    event->accept();
    // Qt swaps the directions of the wheel while Alt is held. Otherwise a sideways movement scrolls nothing.
    const bool turned = event->modifiers() & Qt::AltModifier;
    const int delta =
        turned && event->angleDelta().y() == 0 ? event->angleDelta().x() : event->angleDelta().y();
    if (delta == 0)
        return;
    // A turn in the other direction starts afresh. With a rest of 90, a delta of -30 leaves -30,
    // not 60.
    if ((delta > 0) != (fWheelRest > 0))
        fWheelRest = 0;
    // Touchpads send fractions of a notch.
    fWheelRest += delta;
    const TPoint mouse = ToClient(event->position());
    const TShiftState shift = ShiftStateOf(event->modifiers(), event->buttons());
    QPointer<TCustomControl> alive(this);
    // From a rest of 0, a delta of 300 calls MouseWheel twice with 120 and keeps 60 for the next
    // event.
    while (alive && std::abs(fWheelRest) >= WheelNotch) {
        const int notch = fWheelRest > 0 ? WheelNotch : -WheelNotch;
        // Taken off before the call, as the handler may raise, process further wheel events or
        // destroy the control.
        fWheelRest -= notch;
        MouseWheel(shift, notch, mouse);
    }
}

void TCustomControl::keyPressEvent(QKeyEvent* event) {
    uint16_t key = VirtualKeyOf(*event);
    QPointer<TCustomControl> alive(this);
    KeyDown(key, KeyDataOf(*event), ShiftStateOf(event->modifiers(), QGuiApplication::mouseButtons()));
    if (!alive)
        return;
    // A copy, so what KeyPress changes in it doesn't reach the event. After KeyPress only the
    // event and locals are used, hence no further check of `alive`. A key that KeyDown set to 0 is
    // accepted below, so an Enter that was handled doesn't reach the dialog.
    QString text = event->text();
    if (key != 0 && !text.isEmpty())
        KeyPress(text);
    // Enter, Escape and Ctrl+Tab go on to a dialog around the control when the control has no use for them.
    event->setAccepted(key != VK_RETURN && key != VK_ESCAPE && key != VK_TAB);
}

void TCustomControl::keyReleaseEvent(QKeyEvent* event) {
    // X11 sends a release before each repeated press.
    if (event->isAutoRepeat())
        return;
    uint16_t key = VirtualKeyOf(*event);
    KeyUp(key, KeyDataOf(*event), ShiftStateOf(event->modifiers(), QGuiApplication::mouseButtons()));
}

void LeaveKeyboardToParent(QWidget& child) {
    // Asks the window, because hasFocus() is false while the window is inactive. A child that has
    // the focus there must have a parent.
    if (child.window()->focusWidget() == &child)
        child.parentWidget()->setFocus();
}

}
