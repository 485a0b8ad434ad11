// Resampling of 1-bit images, and into them.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Linear interpolation, or the mean of blocks where both sides get smaller, into a px24RGB target.
void ResampleLinear1BitToGray24(const TPXBaseBitmap& source, TPXBaseBitmap& target,
                                const TPercentEvent& onPercent = {});

// Projection: a target pixel is black when any pixel of its block is (white with `keepWhite`), so that thin
// lines survive. px1g and px24RGB sources; the target becomes px1g.
void ProjectResample(const TPXBaseBitmap& source, TPXBaseBitmap& target, bool keepWhite,
                     const TPercentEvent& onPercent = {});

}
