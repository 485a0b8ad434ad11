// The kernel resampler. It handles columns first, then rows, and keeps samples of the source's type between
// the two passes.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// `filter` is one of rfTriangle to rfLinear. `part` names the pixels of the target that are needed, excluding
// right and bottom. px24RGB, px8g, px16g and px32f keep their format, and px1g becomes px24RGB.
void ResampleWithKernel(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                        const TRect& part, const TPercentEvent& onPercent = {});

}
