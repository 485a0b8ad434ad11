// A simulated user in front of the program's windows, with the real mouse and keys of an X server.
//
// A user has a thread of its own, so that it goes on while a menu or a dialog blocks the program. It finds
// things by their texts, and waits for what it expects instead of a fixed time. If something doesn't come, it
// raises.
#pragma once

#include <functional>

#include <QApplication>
#include <QWidget>

namespace user {

// Widgets may only be accessed in `question`.
template <typename Question>
auto Look(Question question) {
    std::invoke_result_t<Question> answer{};
    QMetaObject::invokeMethod(
        qApp, [&] { answer = question(); }, Qt::BlockingQueuedConnection);
    return answer;
}
void Await(const QString& what, const std::function<bool()>& seen);
// Waits until a window whose title begins with this text has the keyboard focus.
void AwaitWindow(const QString& title);

// Keys have the names that xdotool uses: "ctrl+z", "Return".
void Press(const QString& key);
void Type(const QString& text);

// Places are in the widget's own coordinates.
void Click(QWidget& widget, QPoint place, int button = 1);
void Drag(QWidget& widget, QPoint from, QPoint to);
// Clicks a button in any open window. Texts are given without "&" and "...".
void ClickButton(const QString& text);
// The path begins with a title of the menu bar.
void ChooseFromMenuBar(const QStringList& path);
void ChooseFromOpenMenu(const QString& text);
// Uses the drop-down list of the active window that has this entry.
void ChooseFromList(const QString& entry);

}
