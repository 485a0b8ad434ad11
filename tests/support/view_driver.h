// A view in a window, with simulated mouse and keys
#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QKeyEvent>
#include <QMouseEvent>

#include "platform/graphics/bitmap.h"
#include "support/printing.h"
#include "support/waiting.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Presses, moves and types in a control.
class THand {
public:
    explicit THand(QWidget& control) : fControl(control) {}

    Qt::KeyboardModifiers held;

    void Press(TPoint at, Qt::MouseButton button = Qt::LeftButton) {
        // The set of buttons changes before the event is sent, because Qt's press event already
        // includes the new button and its release event no longer does.
        fButtons |= button;
        Send(QEvent::MouseButtonPress, at, button);
    }
    void Move(TPoint to) { Send(QEvent::MouseMove, to, Qt::NoButton); }
    void Release(TPoint at, Qt::MouseButton button = Qt::LeftButton) {
        fButtons &= ~button;
        Send(QEvent::MouseButtonRelease, at, button);
    }
    void Click(TPoint at, Qt::MouseButton button = Qt::LeftButton) {
        Move(at);
        Press(at, button);
        Release(at, button);
    }
    // Simulates the second press of a double click.
    void PressAgain(TPoint at) {
        // Qt sends a double click event in place of the second press, so a control gets no second
        // MouseButtonPress.
        fButtons |= Qt::LeftButton;
        Send(QEvent::MouseButtonDblClick, at, Qt::LeftButton);
    }
    void DoubleClick(TPoint at) {
        Click(at);
        PressAgain(at);
        Release(at);
    }
    void Drag(const std::vector<TPoint>& way) {
        // The way needs at least one point. Every further point is reached by two moves: from (0,
        // 0) to (100, 40) the mouse passes (50, 20).
        Move(way.front());
        Press(way.front());
        for (size_t i = 1; i < way.size(); ++i) {
            Move({(way[i - 1].X + way[i].X) / 2, (way[i - 1].Y + way[i].Y) / 2});
            Move(way[i]);
        }
        Release(way.back());
    }
    void Key(Qt::Key key, const QString& text = {}, QWidget* to = nullptr) {
        for (QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            QKeyEvent event(type, key, held, text);
            // sendEvent delivers directly, so the control has handled the key when this returns.
            QApplication::sendEvent(to ? to : &fControl, &event);
        }
    }

private:
    void Send(QEvent::Type type, TPoint at, Qt::MouseButton button) {
        const QPoint place(at.X, at.Y);
        QMouseEvent event(type, place, fControl.mapToGlobal(place), button, fButtons, held);
        QApplication::sendEvent(&fControl, &event);
    }

    QWidget& fControl;
    Qt::MouseButtons fButtons;
};

// A base class rather than a member of TDrivenView: bases are constructed in order, so the view
// exists before THand takes its reference to it.
struct TOwnedView {
    std::unique_ptr<TPixolanView> owned = std::make_unique<TPixolanView>();
};

class TDrivenView : public ::testing::Test, protected TOwnedView, protected THand {
protected:
    TPixolanView& view = *owned;

    // The view's client area has 400 x 300 pixels, with the picture in its top left corner.
    TDrivenView() : THand(*owned) {
        view.SetBorder(false);
        view.SetScrollBars(ssNone);
        view.SetCenter(false);
        view.resize(400, 300);
        view.Assign(TPXBitmap(400, 300, clWhite));
        view.SelectionBase = pxsbBitmap;
        view.LongestPainting = -1; // also on a busy machine
        view.show();
        // Handles the events that showing the view has queued, so that a test starts with a
        // settled window.
        QCoreApplication::processEvents();
    }

    QImage Shown() {
        view.Repaint();
        // The conversion may share its data if the format already fits. The copy keeps the result
        // unchanged when the view paints again.
        return view.BackBuffer().AsImage().convertToFormat(QImage::Format_RGB32).copy();
    }
};

}
