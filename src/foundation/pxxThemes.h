// Colours of the controls under a dark desktop theme.
#pragma once

#include <QPalette>

#include "platform/graphics/colors.h"

namespace pixolan {

// The parts of controls that are painted. Settings and callers use these numbers.
enum TThemedColorRole : int {
    tcrSystemColor = 0,
    tcrEdit = 1,
    tcrEditDisabled = 2,
    tcrGradientBase = 3,
    tcrBorder = 4,
    tcrGridCell = 5,
    tcrGridFixedCell = 6,
    tcrGridSelectedCell = 7,
    tcrPanelDisabled = 8,
    tcrGridBorder = 9,
    tcrGridBorder2 = 10,
    tcrPanelDisabled2 = 11,
    tcrGridText = 12,
    tcrGridSelectedText = 13,
    tcrGrayText = 14,
    tcrToolBarBase = 15,
    tcrToolBarEnd = 16,
    tcrText = 17,
    tcrGrayText2 = 18,
    tcr3DLight = 19,
    tcrBorder2 = 20,
    tcrButton = 21,
    tcrText2 = 22,
    tcrPanel = 23
};

// Whether the theme is dark. Under a light theme the controls keep the library's own colours, so that they
// look the same everywhere.
bool IsCustomStyleActive(const QPalette& palette);

// Returns the colour to paint with: that of the theme when the style is active, the settings' EnableTheming
// is on (or `allowCustomStyle`), and `color` is one of the library's default colours; else `color` itself.
TColor GetThemedColor(const QPalette& palette, int role, TColor color, bool allowCustomStyle = false);

}
