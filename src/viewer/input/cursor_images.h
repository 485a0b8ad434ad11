// The viewer's own cursors, numbers 1778 to 1817.
#pragma once

#include "platform/controls/cursors.h"

namespace pixolan {

enum : TCursor {
    crMagnifier = 1780,
    crScrollHand = 1782,
    crSize135 = 1786,
    crSize0 = 1787,
    crSize45 = 1788,
    crSize90 = 1789,
    crMove = 1790,
    crAddToSelection = 1791,
    crSubtractFromSelection = 1792,
    crSmallCross = 1793,
    crSmallCrossAdding = 1794,
    crPaintBucket = 1799,
    crEyedropper = 1806,
    crTurnBottomLeft = 1811,
    crTurnTopRight = 1812,
    crTurnBottomRight = 1813,
    crTurnTopLeft = 1814,
    crBlackAndWhite = 1817,
};

// Draws the cursors and registers them under their numbers. Only the first call does anything.
void RegisterViewerCursors();

}
