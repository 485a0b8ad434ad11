// Combining a pixel with the one below it.
//
// Nothing here knows of alpha or opacity: a caller blends into a copy of the lower pixel and mixes the two.
#pragma once

#include "foundation/pxxDefs.h"

namespace pixolan {

// Blends `src` into `dst`. `row` is the number of the destination row, as the two interlaced stereo
// operations copy every other row. An unknown operation leaves `dst` unchanged.
void BlendPixel(TRGB src, TRGB& dst, TPXRenderOperation op, int row);

// Blends `count` neighbouring pixels of one row.
void BlendRow(const TRGB* src, TRGB* dst, int count, TPXRenderOperation op, int row);

}
