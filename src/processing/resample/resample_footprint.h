// rfBilinear and rfBicubic: each target pixel is the mean over its footprint on the source, whose pixels are
// blended into each other where the image is enlarged.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resample_shares.h"
#include "processing/rows/percent.h"

namespace pixolan {

// px8g, px24RGB, px32RGB, px16g, px48RGB and px32f to themselves; false for others. `part` names the pixels
// of the target that are needed, without right and bottom.
bool ResampleFootprint(const TPXBaseBitmap& source, TPXBaseBitmap& target, bool bicubic, const TRect& part,
                       const TPercentEvent& onPercent = {});

TShares FootprintShares(bool bicubic, int sourceLength, int targetLength, int begin, int end);

}
