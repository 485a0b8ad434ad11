// rfBilinear and rfBicubic: each target pixel is the mean of its footprint on the source. If the image is
// enlarged, source pixels are blended into each other.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resample_shares.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Takes px8g, px24RGB, px32RGB, px16g, px48RGB and px32f, and keeps the format. Returns false for others.
// `part` names the pixels of the target that are needed, excluding right and bottom.
bool ResampleFootprint(const TPXBaseBitmap& source, TPXBaseBitmap& target, bool bicubic, const TRect& part,
                       const TPercentEvent& onPercent = {});

TShares FootprintShares(bool bicubic, int sourceLength, int targetLength, int begin, int end);

}
