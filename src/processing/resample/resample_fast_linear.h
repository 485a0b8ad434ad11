// rfFastLinear: linear interpolation where an image is enlarged, the mean of blocks where it is reduced.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resample_shares.h"
#include "processing/rows/percent.h"

namespace pixolan {

// px24RGB, px8g, px16g and px32f to themselves. `part` names the pixels of the target that are needed,
// without right and bottom.
void ResampleFastLinear(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part,
                        const TPercentEvent& onPercent = {});

// Columns and rows begin differently where the image is enlarged.
enum class TImageAxis { Columns, Rows };
TShares FastLinearShares(TImageAxis axis, int sourceLength, int targetLength, int begin, int end);

}
