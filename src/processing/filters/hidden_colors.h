// For work on colours that leaves the alpha alone.
#pragma once

#include <memory>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

// Gives each fully transparent pixel the colour of a visible one nearby, however far that lies, so that what
// is hidden has no part in what its neighbours or the whole picture become. Any pixel format; the palette
// and the alpha stay.
void SpreadVisibleColors(TPXBitmap& bitmap);
void SpreadVisibleColors(TPXBitmap& bitmap, const TRect& region); // changes these pixels only
// By an alpha of the bitmap's size that it doesn't carry itself.
void SpreadVisibleColors(TPXBitmap& colors, const TPXBitmap& alpha);

// The same for work that only reads: the bitmap itself when nothing is hidden in it, else a copy.
std::shared_ptr<const TPXBitmap> WithVisibleColors(const TPXBitmap& bitmap);

}
