// Reduces pictures: each pixel becomes the mean of its block, so that no thin line is lost.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Returns where the block of a target column or row begins, which is where the previous block ends.
int BlockStart(int index, int source, int target);

// Whether TakeMeans can be used: for px24RGB, px8g and px8p, if no side of the target is longer than that of
// the source, or thousands of times shorter.
bool CanTakeMeans(const TPXBaseBitmap& source, const TPXBaseBitmap& target);

// Reduces a picture fast enough for each step of the mouse. A px8p source gives a px24RGB target, and other
// formats stay. `part` names the pixels of the target that are needed, excluding right and bottom.
void TakeMeans(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part,
               const TPercentEvent& onPercent = {});

}
