// Tabbed pages.
#pragma once

#include <QPoint>

#include "platform/controls/input.h"

class QTabWidget;

namespace pixolan {

// The wheel over a tab scrolls a row of tabs that is too long. With Shift alone, or where all tabs are in
// sight, it turns to the next or the previous page. False when `screenPosition` is over no tab.
bool HandlePageControlWheel(QTabWidget& pageControl, TShiftState shift, int wheelDelta,
                            QPoint screenPosition);

}
