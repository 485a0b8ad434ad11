// The filters rfWICNearestNeighbor to rfWICCubicHQ, which keep every pixel format and the alpha in the fourth
// byte.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Both have the same format, any but px1g and px8p. `part` names the pixels of the target that are needed,
// without right and bottom. Colours count by their alpha when `alphaInPixels` says that the fourth byte holds
// it.
//
// rfWICLinear and rfWICCubic look at the nearest 2 and 4 pixels only, rfWICFant takes the mean of the covered
// area when it reduces, rfWICCubicHQ a cubic kernel as wide as needed.
void ResampleWithWIC(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                     bool alphaInPixels, const TRect& part, const TPercentEvent& onPercent = {});

}
