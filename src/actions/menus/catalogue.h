// What toolbars and menus of views and editors hold, and in which order. Each button has its number, command,
// icon, groups and condition once, in the catalogue; a layout is a list of numbers.
#pragma once

#include "actions/menus/layout_table.h"

namespace pixolan {

// From left to right, or from top to bottom.
std::span<const TEntry> ViewToolbarEntries();
std::span<const TEntry> ViewMenuEntries();
std::span<const TEntry> EditorToolbarEntries();
std::span<const TEntry> EditorMenuEntries();

}
