// Tabbed pages.
#pragma once

#include <QPoint>

#include "platform/controls/input.h"

class QTabWidget;

namespace pixolan {

// Handles the mouse wheel over a tab. It scrolls a row of tabs that is too long. If only Shift is held, or
// all tabs are in sight, it selects the next or the previous page. Returns false when `screenPosition` is not
// over a tab.
bool HandlePageControlWheel(QTabWidget& pageControl, TShiftState shift, int wheelDelta,
                            QPoint screenPosition);

}
