// Builds a menu from a table.
#pragma once

#include "actions/menus/layout_table.h"

class QAction;
class QMenu;
class QWidget;

namespace pixolan {

// Marks the place of the program's last items, which is otherwise at the end.
inline constexpr TEntry LastCustomItems{.ID = -1, .Kind = TEntry::CustomItems};

struct TMenuBuilder {
    QMenu& Menu;
    QWidget& Control; // the sender of the events
    int MenuID;
    // Binds a new command. By default all commands work on `Control`.
    std::function<void(TPXAction&)> Adopt = {};
    // Fills a submenu. By default it gets the group of its ID.
    std::function<void(QMenu& submenu, int id)> FillSubmenu = {};

    // Omits separators at the top and after each other, without regard to the program's own items.
    void Build(const TLayout& layout) const;
    void Bind(TPXAction& action) const;
    void AddCommand(QMenu& menu, TNewAction make, int id) const;
    void AddGroup(QMenu& submenu, int id) const;
};

// Connects a button or an item that is not a command. As with commands, an exception from `work` becomes a
// message.
void WhenTriggered(QAction& action, std::function<void()> work);

// Adds the command without its shortcut, and with the check mark of its type.
void AddMenuItem(QMenu& menu, TPXAction& action);

}
