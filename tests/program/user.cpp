/*
 * Sends pointer and key events through xdotool and reads widgets through Look, which runs a
 * question on the program's thread and waits for the answer. So these functions must be called
 * from another thread, or Look would block forever. A click first goes through PointAt, which
 * looks its target up anew until the pointer rests on it. Repeat limits such waiting and raises
 * through GiveUp.
 */
#include "user.h"

#include <optional>
#include <stdexcept>

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QComboBox>
#include <QDeadlineTimer>
#include <QMenuBar>
#include <QPointer>
#include <QProcess>
#include <QThread>

namespace user {

namespace {

// If PIXOLAN_SCREENSHOT is set, the screen is saved there.
[[noreturn]] void GiveUp(const QString& what) {
    if (const QString fileName = qEnvironmentVariable("PIXOLAN_SCREENSHOT"); !fileName.isEmpty())
        QProcess::execute("import", {"-window", "root", fileName});
    throw std::runtime_error("Waited in vain for " + what.toStdString());
}

void Repeat(const QString& what, const std::function<bool()>& attempt) {
    // The attempt comes before the check of the time, so it is made at least once, and a success
    // after the deadline still counts.
    for (const QDeadlineTimer patience(60000); !attempt(); QThread::msleep(10))
        if (patience.hasExpired())
            GiveUp(what);
}

void Hand(const QStringList& movements) {
    // A failed start or a crash of xdotool gives a negative number, so it ends the run as well.
    if (QProcess::execute("xdotool", movements) != 0)
        GiveUp("xdotool " + movements.join(' '));
}

void MoveTo(QPoint onScreen) {
    Hand({"mousemove", QString::number(onScreen.x()), QString::number(onScreen.y())});
}

struct TTarget {
    QPoint OnScreen;
    bool FeelsPointer;
};

// Follows a target whose window is still being placed. The pointer comes from the side, as lists and menus
// react to movements.
void PointAt(const QString& what, const std::function<std::optional<TTarget>()>& find) {
    // Where the pointer was last put. It is empty at first, so the pointer is moved at least once,
    // even if it already rests on the target.
    std::optional<QPoint> pointer;
    int step = 0;
    Repeat(what, [&] {
        const std::optional<TTarget> target = Look(find);
        if (!target)
            return false;
        if (target->FeelsPointer && pointer == target->OnScreen)
            return true;
        // Approaches from one and two pixels to the right in turn: a target at (100, 50) is
        // reached through (101, 50), in the next round through (102, 50).
        MoveTo(target->OnScreen + QPoint(1 + step++ % 2, 0));
        MoveTo(*(pointer = target->OnScreen));
        return false;
    });
}

void ClickAt(const QString& what, const std::function<std::optional<TTarget>()>& find) {
    PointAt(what, find);
    Hand({"click", "1"});
}

TTarget Within(const QWidget& widget, QPoint place) {
    return {widget.mapToGlobal(place), widget.underMouse()};
}

void PointAt(QWidget& widget, QPoint place) {
    PointAt("the pointer", [&] { return Within(widget, place); });
}

// "&Save as...\tCtrl+S" becomes "Save as", as the shortcut follows the tab.
QString Plain(QString caption) {
    return caption.section('\t', 0, 0).remove('&').remove("...");
}

// A null menu has no items. Disabled items are passed over, so a caller that repeats the search
// waits until the item is enabled.
QAction* ItemOf(const QWidget* menu, const QString& text) {
    for (QAction* item : menu ? menu->actions() : QList<QAction*>())
        if (Plain(item->text()) == text && item->isEnabled())
            return item;
    return nullptr;
}

}

void Await(const QString& what, const std::function<bool()>& seen) {
    Repeat(what, [&] { return Look(seen); });
}

void AwaitWindow(const QString& title) {
    Await("the window " + title, [&] {
        const QWidget* window = QApplication::activeWindow();
        const QWidget* modal = QApplication::activeModalWidget();
        // A popup or another modal window would take the input, so the window doesn't count while
        // one is open.
        return window && window->windowTitle().startsWith(title) && (!modal || modal == window) &&
               !QApplication::activePopupWidget();
    });
}

void Press(const QString& key) {
    Hand({"key", key});
}

void Type(const QString& text) {
    Hand({"type", "--delay", "2", text});
}

void Click(QWidget& widget, QPoint place, int button) {
    PointAt(widget, place);
    Hand({"click", QString::number(button)});
}

void Drag(QWidget& widget, QPoint from, QPoint to) {
    PointAt(widget, from);
    // The origin is fixed before the button goes down. From (10, 10) to (30, 50), the pointer
    // passes origin + (20, 30) with the button held.
    const QPoint origin = Look([&] { return widget.mapToGlobal(QPoint()); });
    Hand({"mousedown", "1"});
    MoveTo(origin + (from + to) / 2);
    MoveTo(origin + to);
    Hand({"mouseup", "1"});
}

void ClickButton(const QString& text) {
    ClickAt("the button " + text, [&]() -> std::optional<TTarget> {
        for (QWidget* widget : QApplication::allWidgets())
            if (auto* button = qobject_cast<QAbstractButton*>(widget))
                if (button->isVisible() && button->isEnabled() && Plain(button->text()) == text)
                    return Within(*button, button->rect().center());
        return std::nullopt;
    });
}

void ChooseFromMenuBar(const QStringList& path) {
    ClickAt("the menu " + path.front(), [&]() -> std::optional<TTarget> {
        const QWidget* window = QApplication::activeWindow();
        const auto* bar = window ? window->findChild<QMenuBar*>() : nullptr;
        if (QAction* title = ItemOf(bar, path.front()))
            return Within(*bar, bar->actionGeometry(title).center());
        return std::nullopt;
    });
    // Each choice needs the menu that the one before it opened. A path with a single title just
    // opens that menu.
    for (const QString& text : path.mid(1))
        ChooseFromOpenMenu(text);
}

void ChooseFromOpenMenu(const QString& text) {
    // If the menu is deleted on closing, QPointer turns null instead of dangling.
    QPointer<QMenu> found;
    bool opensMore = false;
    ClickAt("the menu item " + text, [&]() -> std::optional<TTarget> {
        for (QWidget* window : QApplication::topLevelWidgets()) {
            auto* menu = qobject_cast<QMenu*>(window);
            if (QAction* item = menu && menu->isVisible() ? ItemOf(menu, text) : nullptr) {
                found = menu;
                opensMore = item->menu();
                return TTarget{menu->mapToGlobal(menu->actionGeometry(item).center()),
                               menu->activeAction() == item};
            }
        }
        return std::nullopt;
    });
    // An item with a submenu keeps its menu open, so the closing is awaited just for a final item.
    Await("the menu to close", [&] { return opensMore || !found || !found->isVisible(); });
}

// Uses the keys, as an open list ignores a click that comes too soon.
void ChooseFromList(const QString& entry) {
    QComboBox* list = nullptr;
    ClickAt("a list with " + entry, [&]() -> std::optional<TTarget> {
        if (const QWidget* window = QApplication::activeWindow())
            for (QComboBox* box : window->findChildren<QComboBox*>())
                if (box->isVisible() && box->findText(entry) >= 0)
                    return Within(*(list = box), box->rect().center());
        return std::nullopt;
    });
    Await("the list to open", [&] { return list->view()->isVisible(); });
    Press("Home");
    // Home goes to row 0, so an entry in row 3 takes three presses of Down.
    for (int row = Look([&] { return list->findText(entry); }); row > 0; --row)
        Press("Down");
    Press("Return");
    Await(entry, [&] { return list->currentText() == entry && !list->view()->isVisible(); });
}

}
