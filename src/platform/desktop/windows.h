// Where windows stand on the screen, and how a dialog runs over one.
#pragma once

#include <QObject>

#include "platform/controls/cursors.h"
#include "platform/geometry.h"

class QDialog;
class QWidget;

namespace pixolan {

// The part of the monitor that panels leave free: that of the window, or of the active one.
TRect GetMonitorArea(const QWidget* window = nullptr);

void CenterWindowInRect(QWidget& window, const TRect& area);
// A window that is larger than its monitor gets the monitor's size.
void CenterFormOnMonitor(QWidget& window);
// Moves the window's upper left corner to the point, or as near as keeps the window's right and bottom on the
// active monitor.
void MoveWindowWithinMonitor(QWidget& window, TPoint point);

// On the screen, below the control's left edge.
TPoint GetPointBelowControl(const QWidget& control);

// Degrees by which the primary monitor's picture is turned: 0, 90, 180 or 270.
int GetDisplayRotation();

// Pixels of the control for each pixel of a screen with 96 dots per inch.
double GetControlScale(const QWidget& control);

// Stands beside a dialog, a menu or a progress window that is on the stack or a member, and yet has a parent.
// Qt would free it with the parent; so it closes when that goes, and lives on without one.
class TParentGuard {
public:
    explicit TParentGuard(QWidget& window);

    bool IsParentGone() const { return fIsParentGone; }

private:
    bool fIsParentGone = false;
    QObject fWhileHere;
};

// While a question is open, the program doesn't wait for its work, but for the user.
class TOwnCursors {
public:
    TOwnCursors() { SetScreenCursor(crDefault); }
    TOwnCursors(const TOwnCursors&) = delete;
    TOwnCursors& operator=(const TOwnCursors&) = delete;
    ~TOwnCursors() { SetScreenCursor(fBefore); }

private:
    const TCursor fBefore = ScreenCursor();
};

// True when the user has confirmed. A window that goes while its dialog is open cancels it and doesn't free
// it, so the dialog may stand on the stack.
bool ExecuteModal(QDialog& dialog);

}
