// For filters that compare a pixel with its neighbours and leave the alpha alone.
#pragma once

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

// Gives the fully transparent pixels of a region the colours of the visible ones around them, so that a
// filter doesn't find an edge, or black to mix in, where nobody sees one. px24RGB and px32RGB.
void CoverHiddenColors(TPXBitmap& bitmap, const TRect& region);

}
