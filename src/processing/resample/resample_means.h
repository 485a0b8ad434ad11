// Reduces pictures: each pixel becomes the mean of its block, so that no thin line is lost.
#pragma once

#include <vector>

#include "bitmap/pxxBitmaps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Returns where the block of a target column or row begins, which is where the previous block ends.
int BlockStart(int index, int source, int target);

// Returns the same for the indexes `begin` to `end`, both included.
std::vector<int> BlockStarts(int source, int target, int begin, int end);

// Whether TakeMeans can be used: for px24RGB, px8g and px8p, if no side gets longer, or thousands of times
// shorter.
bool CanTakeMeans(TPXPixelFormat format, TSize from, TSize to);

// Reduces a picture fast enough for each step of the mouse. A px8p source gives a px24RGB target, and other
// formats stay. `part` names the pixels of the target that are needed, excluding right and bottom.
void TakeMeans(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part,
               const TPercentEvent& onPercent = {});
// Takes the means of the blocks between these columns and rows, the last of which are the end of the last
// block. The mean of the first block is written to `corner`.
void TakeMeans(const TPXBaseBitmap& source, TPXBaseBitmap& target, TPoint corner,
               const std::vector<int>& columns, const std::vector<int>& rows,
               const TPercentEvent& onPercent = {});

}
