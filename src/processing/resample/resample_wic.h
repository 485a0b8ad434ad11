// The filters rfWICNearestNeighbor to rfWICCubicHQ, which keep every pixel format.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resample_shares.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Both bitmaps have the same format, which is any but px1g and px8p. `part` names the pixels of the target
// that are needed, excluding right and bottom.
//
// rfWICLinear and rfWICCubic use only the nearest 2 and 4 pixels. To reduce an image, rfWICFant takes the
// mean of the covered area, and rfWICCubicHQ a cubic kernel as wide as needed.
void ResampleWithWIC(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                     const TRect& part, const TPercentEvent& onPercent = {});

// Does the same with the shares of any filter. `part` names the pixels for which they were made.
void ResampleByShares(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TShares& columns,
                      const TShares& rows, const TRect& part, const TPercentEvent& onPercent = {});

TShares WICShares(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end);

}
