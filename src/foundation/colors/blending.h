// Combining a pixel with the one below it.
//
// Nothing here knows of alpha or opacity: a caller blends into a copy of the lower pixel and mixes the two.
#pragma once

#include "foundation/pxxDefs.h"

namespace pixolan {

// Blends `src` into `dst`. `row` is the row in the destination: the two interlaced stereo operations copy
// every other one. An unknown operation leaves `dst` as it is.
void BlendPixel(TRGB src, TRGB& dst, TPXRenderOperation op, int row);

// The same for `count` neighbouring pixels of one row.
void BlendRow(const TRGB* src, TRGB* dst, int count, TPXRenderOperation op, int row);

}
