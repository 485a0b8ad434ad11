/*
 * Places windows on the monitors and runs modal dialogs. The placement functions work with the
 * free area of one monitor and with frame sizes, which include the title bar and borders.
 * ExecuteModal surrounds the dialog's event loop with local helpers: a guard for a vanishing
 * parent, the usual cursors and an event filter. They end with the function, in reverse order.
 */
#include "platform/desktop/windows.h"

#include <algorithm>

#include <QAction>
#include <QApplication>
#include <QChildEvent>
#include <QFileDialog>
#include <QMessageBox>
#include <QScreen>
#include <QShortcut>
#include <QStyle>
#include <QWidget>

namespace pixolan {

TRect GetMonitorArea(const QWidget* window) {
    if (!window)
        window = QApplication::activeWindow();
    const QScreen* screen = window ? window->screen() : QGuiApplication::primaryScreen();
    // Without any screen the area is empty.
    const QRect area = screen ? screen->availableGeometry() : QRect();
    return Bounds(area.x(), area.y(), area.width(), area.height());
}

void CenterWindowInRect(QWidget& window, const TRect& area) {
    const QSize size = window.frameSize();
    // The 1 rounds an odd rest up: 1001 - 800 leaves 201, so the window starts 101 pixels from the
    // left.
    window.move(area.Left + (area.Width() - size.width() + 1) / 2,
                area.Top + (area.Height() - size.height() + 1) / 2);
}

void CenterFormOnMonitor(QWidget& window) {
    const TRect area = GetMonitorArea(&window);
    // A window that wasn't shown yet has no frame, so the height of a title bar is assumed.
    const QSize frame = (window.frameSize() - window.size())
                            .expandedTo({0, window.style()->pixelMetric(QStyle::PM_TitleBarHeight)});
    // resize() counts without the frame: in an area 1040 high with a frame of 30, at most 1010
    // remain.
    window.resize(window.size().boundedTo(QSize(area.Width(), area.Height()) - frame));
    CenterWindowInRect(window, area);
}

void MoveWindowWithinMonitor(QWidget& window, TPoint point) {
    const TRect area = GetMonitorArea();
    const QSize size = window.frameSize();
    // Only the right and bottom limit the point: with Right 1920 and a width of 400, an X of 1700
    // becomes 1520.
    window.move(std::min(point.X, area.Right - size.width()), std::min(point.Y, area.Bottom - size.height()));
}

TPoint GetPointBelowControl(const QWidget& control) {
    const QPoint point = control.mapToGlobal(QPoint(0, control.height()));
    return {point.x(), point.y()};
}

int GetDisplayRotation() {
    const QScreen* screen = QGuiApplication::primaryScreen();
    return screen ? screen->angleBetween(screen->nativeOrientation(), screen->orientation()) : 0;
}

double GetControlScale(const QWidget& control) {
    return control.devicePixelRatioF() * control.logicalDpiX() / 96;
}

TParentGuard::TParentGuard(QWidget& window) {
    if (!window.parentWidget())
        return;
    // Qt emits destroyed() before it deletes the children, so the window can still leave in time.
    // With fWhileHere as context, the connection ends together with the guard.
    QObject::connect(window.parentWidget(), &QObject::destroyed, &fWhileHere, [this, &window] {
        fIsParentGone = true;
        for (QDialog* inner : window.findChildren<QDialog*>())
            inner->hide(); // ends its loop
        window.hide();
        // setParent() without flags would reset them.
        window.setParent(nullptr, window.windowFlags());
    });
}

// Makes the questions of Qt's file dialogs plain text, as they contain file names: see message_box.h.
class TPlainQuestions : public QObject {
    bool eventFilter(QObject*, QEvent* event) override {
        // At ChildAdded the child may not be fully constructed yet, and the cast to QMessageBox
        // could fail.
        if (event->type() == QEvent::ChildPolished)
            if (auto* box = qobject_cast<QMessageBox*>(static_cast<QChildEvent*>(event)->child()))
                box->setTextFormat(Qt::PlainText);
        return false;
    }
};

// Disables the deletion of files in Qt's dialog, which would delete a file, or a folder with all its
// contents, for good.
static void LetNothingBeDeleted(QFileDialog& dialog) {
    for (QShortcut* key : dialog.findChildren<QShortcut*>())
        if (key->key() == QKeySequence(QKeySequence::Delete))
            key->setEnabled(false);
    if (auto* command = dialog.findChild<QAction*>("qt_delete_action"))
        command->setVisible(false);
}

bool ExecuteModal(QDialog& dialog) {
    if (auto* files = qobject_cast<QFileDialog*>(&dialog))
        LetNothingBeDeleted(*files);
    const TParentGuard guard(dialog);
    const TOwnCursors cursors;
    TPlainQuestions plain;
    dialog.installEventFilter(&plain);
    // exec() has to run first, as the guard learns of the parent's end during it.
    return dialog.exec() == QDialog::Accepted && !guard.IsParentGone();
}

}
