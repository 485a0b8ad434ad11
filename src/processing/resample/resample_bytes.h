// Resampling with a kernel if samples are bytes: the most common case, which has to be fast.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resample_taps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// Both bitmaps have 8 or 24 bits per pixel. `part` names the pixels of the target for which the taps were
// made.
void ResampleBytes(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TTaps& columns,
                   const TTaps& rows, const TRect& part, const TPercentEvent& onPercent);

}
