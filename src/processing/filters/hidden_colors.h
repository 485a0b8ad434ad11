// For work on colours that leaves the alpha alone.
#pragma once

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

// Gives the fully transparent pixels of a region the colours of the visible ones around them, so that a
// filter doesn't find an edge, or black to mix in, where nobody sees one. px24RGB and px32RGB.
void CoverHiddenColors(TPXBitmap& bitmap, const TRect& region);

// Gives each fully transparent pixel the colour of a visible one nearby, however far
// that lies, so that what is hidden has no part in what a whole picture is measured or mixed for.
// Not for px1g and px8p.
void SpreadVisibleColors(TPXBitmap& colors, const TPXBitmap& alpha);
void SpreadVisibleColors(TPXBitmap& bitmap);

}
