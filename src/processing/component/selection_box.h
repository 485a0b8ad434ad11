// Work on a selection is done on a copy of its box, which then goes back through the mask.
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// `box` is without right and bottom. With its alpha, the image's own moves to a channel first.
std::unique_ptr<TPXBitmap> CopyOfBox(TPXBitmap& image, const TRect& box, bool withAlpha);
// `mayWidenImage`: as MatchPixelFormat takes it.
void PutBoxBack(TPXBitmap& copy, TPXBitmap& image, const TPXMask& mask, bool mayWidenImage);

}
