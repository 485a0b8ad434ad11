// For operations that change colours without regard to the alpha.
#pragma once

#include <memory>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

// Gives each fully transparent pixel the colour of a visible one, as near as possible, so that hidden colours
// have no effect on their neighbours or on the whole picture. Takes any pixel format. The palette and the
// alpha stay unchanged.
void SpreadVisibleColors(TPXBitmap& bitmap);
void SpreadVisibleColors(TPXBitmap& bitmap, const TRect& region); // changes only these pixels
// Takes a separate alpha of the bitmap's size.
void SpreadVisibleColors(TPXBitmap& colors, const TPXBitmap& alpha);

// For operations that only read: returns the bitmap itself if nothing is hidden in it, else a changed copy.
std::shared_ptr<const TPXBitmap> WithVisibleColors(const TPXBitmap& bitmap);

}
