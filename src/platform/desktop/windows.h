// Positions of windows on the screen, and modal dialogs.
#pragma once

#include <QObject>

#include "platform/controls/cursors.h"
#include "platform/geometry.h"

class QDialog;
class QWidget;

namespace pixolan {

// Returns the area that panels leave free, on the monitor of the window or else of the active window.
TRect GetMonitorArea(const QWidget* window = nullptr);

void CenterWindowInRect(QWidget& window, const TRect& area);
// Shrinks a window that is larger than its monitor to the monitor's size.
void CenterFormOnMonitor(QWidget& window);
// Moves the window's upper left corner to the point, or as near as possible while the window's right and
// bottom stay on the active monitor.
void MoveWindowWithinMonitor(QWidget& window, TPoint point);

// Returns the position of the control's lower left corner on the screen.
TPoint GetPointBelowControl(const QWidget& control);

// Degrees by which the primary monitor's picture is turned: 0, 90, 180 or 270.
int GetDisplayRotation();

// Pixels of the control for each pixel of a screen with 96 dots per inch.
double GetControlScale(const QWidget& control);

// Protects a dialog, a menu or a progress window that has a parent although it is a local variable or a
// member. Qt would delete it with the parent; the guard closes it and takes it out of the parent instead.
class TParentGuard {
public:
    explicit TParentGuard(QWidget& window);

    bool IsParentGone() const { return fIsParentGone; }

private:
    bool fIsParentGone = false;
    QObject fWhileHere;
};

// Shows the usual cursors while a question is open, as the program then waits for the user and not for its
// work.
class TOwnCursors {
public:
    TOwnCursors() { SetScreenCursor(crDefault); }
    TOwnCursors(const TOwnCursors&) = delete;
    TOwnCursors& operator=(const TOwnCursors&) = delete;
    ~TOwnCursors() { SetScreenCursor(fBefore); }

private:
    const TCursor fBefore = ScreenCursor();
};

// Returns true when the user has confirmed. If the parent is destroyed while the dialog is open, the dialog
// is cancelled but not deleted, so it may be a local variable.
bool ExecuteModal(QDialog& dialog);

}
