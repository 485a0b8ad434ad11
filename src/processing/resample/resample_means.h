// Pictures that are shown smaller than they are, quickly enough for each step of the mouse.
#pragma once

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// For px24RGB, px8g and px8p, when no side of the target is longer, nor thousands of times shorter.
bool CanTakeMeans(const TPXBaseBitmap& source, const TPXBaseBitmap& target);

// Each pixel of the target becomes the mean of its block, so that no thin line is lost. A px8p source makes a
// px24RGB target, any other one of its own format. `part` includes its right and bottom; (0, 0, -1, -1) means
// all.
void TakeMeans(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part);

}
