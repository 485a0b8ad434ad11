// Work on a selection is done on a copy of its box, which then goes back through the mask.
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// `box` is without right and bottom.
std::unique_ptr<TPXBitmap> CopyOfBox(const TPXBitmap& image, const TRect& box);
// One that can be put back: the image's alpha moves to a channel first.
std::unique_ptr<TPXBitmap> TakeOutBox(TPXBitmap& image, const TRect& box);
// These two take `mayWidenImage` as MatchPixelFormat does.
// Gives a picture the form in which it can be copied into the image.
void AdaptToImage(TPXBitmap& piece, TPXBitmap& image, bool mayWidenImage);
void PutBoxBack(TPXBitmap& copy, TPXBitmap& image, const TPXMask& mask, bool mayWidenImage);

}
