// Resampling of the most common translucent pictures: all channels and the alpha in one pass, with any
// filter.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/resample/resample_shares.h"
#include "processing/rows/percent.h"

namespace pixolan {

// `colors` is px24RGB with `alpha` as px8g of the same size, or px32RGB with the alpha in its fourth byte and
// without `alpha`. Colours are weighted by their alpha, as in MixPixels. The target has the same format.
// `part` names its pixels for which the shares were made.
void ResampleWeighed(const TPXBitmap& colors, const TPXBitmap* alpha, TPXBitmap& target,
                     const TShares& columns, const TShares& rows, const TRect& part,
                     const TPercentEvent& onPercent);

}
