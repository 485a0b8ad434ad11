// Somebody in front of the program's windows, with the real mouse and keys of an X server.
//
// A user lives on a thread of its own, so that it goes on while a menu or a dialog holds the program. It
// finds things by their texts, and waits for what it expects, never for a time. What doesn't come raises.
#pragma once

#include <functional>

#include <QApplication>
#include <QWidget>

namespace user {

// Widgets may be touched in here only.
template <typename Question>
auto Look(Question question) {
    std::invoke_result_t<Question> answer{};
    QMetaObject::invokeMethod(
        qApp, [&] { answer = question(); }, Qt::BlockingQueuedConnection);
    return answer;
}
void Await(const QString& what, const std::function<bool()>& seen);
// Until a window whose title begins so has the keyboard.
void AwaitWindow(const QString& title);

// Keys as xdotool names them: "ctrl+z", "Return".
void Press(const QString& key);
void Type(const QString& text);

// In the widget's own coordinates.
void Click(QWidget& widget, QPoint place, int button = 1);
void Drag(QWidget& widget, QPoint from, QPoint to);
// Of any window that is open. Texts are given without "&" and "...".
void ClickButton(const QString& text);
// A title of the menu bar and the way on from there.
void ChooseFromMenuBar(const QStringList& path);
void ChooseFromOpenMenu(const QString& text);
// In whichever drop-down list of the active window has such an entry.
void ChooseFromList(const QString& entry);

}
