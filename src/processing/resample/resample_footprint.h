// rfBilinear and rfBicubic: each target pixel is the mean over its footprint on the source, whose pixels are
// blended into each other where the image is enlarged.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// px8g, px24RGB, px32RGB, px16g and px48RGB to themselves; false for others. `part` names the pixels of the
// target that are needed, without right and bottom. Where bilinear enlarging meets neighbours of different
// alpha, the most opaque colour wins, so that hidden colours don't show at the edges of a px24RGB image.
bool ResampleFootprint(const TPXBaseBitmap& source, TPXBaseBitmap& target, bool bicubic,
                       const TPXBaseBitmap* sourceAlpha, const TRect& part,
                       const TPercentEvent& onPercent = {});

}
