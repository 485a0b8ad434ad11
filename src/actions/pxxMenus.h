// The context menus of the controls, for programs that show them in menus of their own.
//
//   of a view                       menus/view_menu.cpp     of the grids    menus/grid_menus.cpp
//   of the editors                  menus/editor_menu.cpp   the groups      menus/drop_downs.cpp
//   what they share with toolbars   menus/catalogue.cpp
//
// Each builder first empties the menu. Its commands belong to the menu, work on the given control, have no
// shortcuts, and have their ID as tag. With the events OnAddPopupMenuItem and OnAddCustomPopupMenuItem of the
// settings, programs leave out items and add others.
#pragma once

#include <functional>

#include "foundation/settings/settings_types.h"

class QMenu;
class QWidget;

namespace pixolan {

class TPixolanView;
class TPXAction;
class TPXCustomMView;

// The `toolbarID` that the events of the settings receive.
inline constexpr int ViewMenuID = 11000;        // + TPXViewMode
inline constexpr int MViewMenuID = 12000;       // + TPXMViewMenu
inline constexpr int FolderMViewMenuID = 12002; // + TPXMViewMenu
inline constexpr int LayerMViewMenuID = 12004;  // + TPXMViewMenu
inline constexpr int RichEditMenuID = 14000;

void BuildViewPopupMenu(QMenu& menu, TPixolanView& view, TPixolanViewButtons buttons, int menuID);
// For a TPXRichEdit or a TPXEdit; for any other control the menu stays empty.
void BuildRichEditPopupMenu(QMenu& menu, QWidget& editor, TPXRichEditButtons buttons);
void BuildMViewPopupMenu(QMenu& menu, TPXCustomMView& grid, TPixolanMViewButtons buttons, int menuID);
// The commands for layers work on the view that is attached to the list.
void BuildLayerMViewPopupMenu(QMenu& menu, TPXCustomMView& list, TPixolanLayerMViewButtons buttons,
                              int menuID);

// Appends the commands of the drop-down button or submenu with this ID, which becomes their tag. Their
// `data()` is the number of an icon, for a button that stands for the command. `adopt` is called with each of
// them first. An ID without a group adds nothing.
void AddDropDownActions(QMenu& menu, int buttonID, const std::function<void(TPXAction&)>& adopt = {});

// Underlines a letter in each item that has none, also in submenus, so that the keyboard can reach all items.
void UnderlineLetters(QMenu& menu);

// Frees the menu's items and submenus.
void ClearPopupMenu(QMenu& menu);

// Makes views, grids and editors show these menus and their hover toolbars. Called when the library starts.
void OfferMenusAndToolbars();

}
