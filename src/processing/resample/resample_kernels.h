// The kernel resampler: columns first, then rows, with samples of the source's kind between the two passes.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// `filter` is one of rfTriangle to rfLinear, `part` the pixels of the target that are needed, without right
// and bottom. Formats: px24RGB, px8g, px16g and px32f to themselves, px1g to px24RGB.
void ResampleWithKernel(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                        const TRect& part, const TPercentEvent& onPercent = {});

}
