// Pictures that get smaller: each pixel becomes the mean of its block, so that no thin line is lost.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Where the block of a target column or row begins, and the one before ends.
int BlockStart(int index, int source, int target);

// For px24RGB, px8g and px8p, when no side of the target is longer, nor thousands of times shorter.
bool CanTakeMeans(const TPXBaseBitmap& source, const TPXBaseBitmap& target);

// Quickly enough for each step of the mouse. A px8p source makes a px24RGB target, any other one of its own
// format. `part` names the pixels of the target that are needed, without right and bottom.
void TakeMeans(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part,
               const TPercentEvent& onPercent = {});

}
