// Simulates mouse and keys for any widget, and for the dialogs that open meanwhile.
#pragma once

#include <functional>

#include <QApplication>
#include <QDialog>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPointer>
#include <QTimer>

#include "support/waiting.h"

namespace pixolan::hand {

using pixolan::WaitUntil;

inline void Mouse(QWidget& widget, QEvent::Type type, QPoint at, Qt::MouseButton button = Qt::LeftButton,
                  Qt::KeyboardModifiers held = {}) {
    QMouseEvent event(type, at, widget.mapToGlobal(at), type == QEvent::MouseMove ? Qt::NoButton : button,
                      type == QEvent::MouseButtonRelease ? Qt::NoButton : button, held);
    QApplication::sendEvent(&widget, &event);
}

inline void Click(QWidget& widget, QPoint at, Qt::MouseButton button = Qt::LeftButton,
                  Qt::KeyboardModifiers held = {}) {
    Mouse(widget, QEvent::MouseButtonPress, at, button, held);
    Mouse(widget, QEvent::MouseButtonRelease, at, button, held);
}

inline void Drag(QWidget& widget, QPoint from, QPoint to) {
    Mouse(widget, QEvent::MouseButtonPress, from);
    Mouse(widget, QEvent::MouseMove, to);
    Mouse(widget, QEvent::MouseButtonRelease, to);
}

inline void Key(QWidget& widget, QEvent::Type type, int key, const QString& text = {}) {
    QKeyEvent event(type, key, {}, text);
    QApplication::sendEvent(&widget, &event);
}

inline void Type(QWidget& widget, const QString& text) {
    for (const QChar character : text)
        for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease})
            Key(widget, type, character.toUpper().unicode(), character);
}

// Gives a shown window the keys, as a click on it does.
inline void Activate(QWidget& window) {
    window.activateWindow();
    WaitUntil([&] { return window.isActiveWindow(); });
}

// Calls a function once for each modal dialog of this type that opens while the object lives, and cancels the
// dialog if it is still open afterwards.
template <typename Dialog = QDialog>
class TInDialog {
public:
    explicit TInDialog(std::function<void(Dialog&)> work) {
        QObject::connect(&fTimer, &QTimer::timeout, [this, work] {
            const QPointer<QDialog> open = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            auto* dialog = dynamic_cast<Dialog*>(open.data());
            if (!dialog)
                return;
            ++Count;
            work(*dialog);
            if (open && open->isVisible())
                open->reject();
        });
        fTimer.start(1);
    }

    int Count = 0;

private:
    QTimer fTimer;
};

}
