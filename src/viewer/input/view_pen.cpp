// The pen of a tablet.
#include <QTabletEvent>

#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"

namespace pixolan {

namespace {

TPXPointerFlags FlagsOf(const QTabletEvent& event, bool contact) {
    TPXPointerFlags flags{ptrInRange, ptrPrimaryPointer, ptrConfident};
    if (contact)
        flags.Include(ptrContact);
    // Pairs each held button with its flag, so a pen with several buttons down reports them all.
    for (const auto& [button, flag] :
         {std::pair{Qt::LeftButton, ptrPrimaryAction}, std::pair{Qt::RightButton, ptrSecondaryAction},
          std::pair{Qt::MiddleButton, ptrThirdButton}, std::pair{Qt::BackButton, ptrFourthButton},
          std::pair{Qt::ForwardButton, ptrFifthButton}})
        if (event.buttons() & button)
            flags.Include(flag);
    return flags;
}

}

void TPixolanView::tabletEvent(QTabletEvent* event) {
    // The pen acts as the mouse too: Qt makes mouse events of pen events that were ignored.
    event->ignore();
    // A pen that is being lifted still reports some pressure.
    const bool contact = event->buttons().testFlag(Qt::LeftButton) ||
                         (event->pressure() > 0 && event->buttons() != Qt::NoButton);
    // The old and the new contact together give the event: off to on is down, on to on is move, on
    // to off is up, and off to off is hover.
    const bool wasDown = std::exchange(fPointerDown, contact);
    TPXPointerEventType type = contact ? (wasDown ? pxpeMove : pxpeDown) : (wasDown ? pxpeUp : pxpeHover);
    // On a release, buttons() no longer holds the button that went up. Adding button() lets the up
    // event name the same button as its down event.
    const Qt::MouseButtons held = event->buttons() | event->button();
    const bool erases =
        event->pointerType() == QPointingDevice::PointerType::Eraser || held & Qt::RightButton;
    TMouseButton button = erases ? mbRight : held & Qt::LeftButton ? mbLeft : mbMiddle;
    TShiftState shift = ShiftStateOf(event->modifiers(), event->buttons());
    const auto [x, y] = ToClient(event->position());
    // Qt reports 0 to 1, so half pressure becomes 512.
    const int pressure = RoundCoordinate(event->pressure() * 1024);

    // A pen at rest keeps sending the same state.
    std::optional<std::array<int, 3>> state;
    // Dividing by 10 hides the tremble of the pressure: 512 and 515 both give 51. Down and up
    // leave the state empty, so they count as new and so does the move after them.
    if (type == pxpeMove || type == pxpeHover)
        state = {x, y, pressure / 10};
    const bool isNew = std::exchange(fLastPen, state) != state || !state;
    if (isNew)
        Fire(OnPointer, *this, type, button, shift, x, y, pressure);
    // Sent for repeated states as well, unlike OnPointer and the tools' events.
    Fire(OnPointerEx, *this, type, button, shift, x, y, pressure, FlagsOf(*event, contact), *event);
    if (type != pxpeDown && type != pxpeMove && type != pxpeUp)
        return;
    // The rulers handle the pen's mouse events.
    if (type == pxpeDown ? fRulerParams->PtOverRuler(x, y) : fRulerParams->IsPressed())
        return;
    if (isNew)
        fInteractionList.PointerEvent(type, button, shift, x, y, pressure);
    if (IsAnyCursorToolEnabled()) {
        // An accepted event brings no mouse event from Qt, so the focus, the ruler grips and the
        // zone cursor are seen to here.
        event->accept();
        setFocus();
        fRulerParams->MoveCursorGrips(x, y);
        InvalidateZoneCursor(x, y);
        FlushPendingInvalidate();
    }
}

}
