// Resampling with a kernel where a sample is a byte: the everyday case, and the one that has to be fast.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resample_taps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Both bitmaps have 8 or 24 bits a pixel. `part` names the pixels of the target that the taps were made for.
void ResampleBytes(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TTaps& columns,
                   const TTaps& rows, const TRect& part, const TPercentEvent& onPercent);

}
