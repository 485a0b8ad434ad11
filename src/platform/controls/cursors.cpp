/*
 * Maps cursor numbers to Qt cursors and keeps the one that overrides the cursors of the windows.
 * CursorOf looks among the registered cursors first and then among the standard shapes.
 * SetScreenCursor resolves its number through CursorOf at the time of the call, so a cursor must
 * be registered before it is set.
 */
#include "platform/controls/cursors.h"

#include <unordered_map>

#include <QGuiApplication>

namespace pixolan {

namespace {

// Created at first use, so registering works even while other static objects are being
// initialised.
auto& OwnCursors() {
    static std::unordered_map<TCursor, QCursor> cursors;
    return cursors;
}

TCursor& CurrentScreenCursor() {
    static TCursor current = crDefault;
    return current;
}

}

void RegisterCursor(TCursor number, const QCursor& cursor) {
    // Registering a number again replaces its cursor.
    OwnCursors().insert_or_assign(number, cursor);
}

QCursor CursorOf(TCursor number) {
    if (auto own = OwnCursors().find(number); own != OwnCursors().end())
        return own->second;
    switch (number) {
    case crNone:
        return Qt::BlankCursor;
    case crCross:
        return Qt::CrossCursor;
    case crIBeam:
        return Qt::IBeamCursor;
    case crSizeNESW:
        return Qt::SizeBDiagCursor;
    case crSizeNS:
        return Qt::SizeVerCursor;
    case crSizeNWSE:
        return Qt::SizeFDiagCursor;
    case crSizeWE:
        return Qt::SizeHorCursor;
    case crUpArrow:
        return Qt::UpArrowCursor;
    case crHourGlass:
        return Qt::WaitCursor;
    case crDrag:
        return Qt::DragMoveCursor;
    case crNoDrop:
    case crNo:
        return Qt::ForbiddenCursor;
    case crHSplit:
        return Qt::SplitHCursor;
    case crVSplit:
        return Qt::SplitVCursor;
    case crAppStart:
        return Qt::BusyCursor;
    case crHelp:
        return Qt::WhatsThisCursor;
    case crHandPoint:
        return Qt::PointingHandCursor;
    case crSizeAll:
        return Qt::SizeAllCursor;
    default:
        return Qt::ArrowCursor;
    }
}

TCursor ScreenCursor() {
    return CurrentScreenCursor();
}

void SetScreenCursor(TCursor number) {
    if (number == CurrentScreenCursor())
        return;
    // Qt stacks override cursors. Taking off the old one before the next is set keeps at most one
    // from here on the stack, so going back to crDefault uncovers the windows' own cursors.
    if (CurrentScreenCursor() != crDefault)
        QGuiApplication::restoreOverrideCursor();
    CurrentScreenCursor() = number;
    if (number != crDefault)
        QGuiApplication::setOverrideCursor(CursorOf(number));
}

}
