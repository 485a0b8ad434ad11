// The buttons of the toolbars, from left to right.
#pragma once

#include "actions/menus/layout_table.h"

namespace pixolan {

std::span<const TEntry> ViewToolbarEntries();
std::span<const TEntry> EditorToolbarEntries();

}
