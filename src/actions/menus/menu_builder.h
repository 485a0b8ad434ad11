// Makes a menu of a table.
#pragma once

#include "actions/menus/layout_table.h"

class QAction;
class QMenu;
class QWidget;

namespace pixolan {

// Where the program's last items stand; without it, at the end.
inline constexpr TEntry LastCustomItems{.ID = -1, .Kind = TEntry::CustomItems};

struct TMenuBuilder {
    QMenu& Menu;
    QWidget& Control; // the sender of the events
    int MenuID;
    // Binds a new command. Without it all work on `Control`.
    std::function<void(TPXAction&)> Adopt = {};
    // Without it a submenu gets the group of its ID.
    std::function<void(QMenu& submenu, int id)> FillSubmenu = {};

    // Separators never come first or twice, and take no notice of the program's items.
    void Build(const TLayout& layout) const;
    void Bind(TPXAction& action) const;
    void AddCommand(QMenu& menu, TNewAction make, int id) const;
    void AddGroup(QMenu& submenu, int id) const;
};

// For a button or an item that is no command. As with a command, what `work` raises becomes a message.
void WhenTriggered(QAction& action, std::function<void()> work);

// Without its shortcut, and with the mark that suits its type.
void AddMenuItem(QMenu& menu, TPXAction& action);

}
