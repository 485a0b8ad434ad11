// The contents of the toolbars and menus of views and editors, in their order. The catalogue defines the
// number, command, icon, groups and condition of each button once; a layout is a list of numbers.
#pragma once

#include "actions/menus/layout_table.h"

namespace pixolan {

// Entries from left to right, or from top to bottom.
std::span<const TEntry> ViewToolbarEntries();
std::span<const TEntry> ViewMenuEntries();
std::span<const TEntry> EditorToolbarEntries();
std::span<const TEntry> EditorMenuEntries();

}
