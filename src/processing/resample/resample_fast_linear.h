// rfFastLinear: linear interpolation if an image is enlarged, the mean of blocks if it is reduced.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resample_shares.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Takes px24RGB, px8g, px16g and px32f, and keeps the format. `part` names the pixels of the target that are
// needed, excluding right and bottom.
void ResampleFastLinear(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part,
                        const TPercentEvent& onPercent = {});

TShares FastLinearShares(TImageAxis axis, int sourceLength, int targetLength, int begin, int end);

}
