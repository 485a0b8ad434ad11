// The filters rfWICNearestNeighbor to rfWICCubicHQ, which keep every pixel format.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resample_shares.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Both have the same format, any but px1g and px8p. `part` names the pixels of the target that are needed,
// without right and bottom.
//
// rfWICLinear and rfWICCubic look at the nearest 2 and 4 pixels only, rfWICFant takes the mean of the covered
// area when it reduces, rfWICCubicHQ a cubic kernel as wide as needed.
void ResampleWithWIC(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                     const TRect& part, const TPercentEvent& onPercent = {});

TShares WICShares(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end);

}
