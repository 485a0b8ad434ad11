// Operations on a selection work on a copy of its box, which is then copied back through the mask.
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// `box` excludes its right and bottom.
std::unique_ptr<TPXBitmap> CopyOfBox(const TPXBitmap& image, const TRect& box);
// Returns a copy that can be put back: the image's alpha is moved to a channel first.
std::unique_ptr<TPXBitmap> TakeOutBox(TPXBitmap& image, const TRect& box);
// Converts a picture so that it can be copied into the image. Here and in PutBoxBack, `mayWidenImage` is that
// of MatchPixelFormat.
void AdaptToImage(TPXBitmap& piece, TPXBitmap& image, bool mayWidenImage);
void PutBoxBack(TPXBitmap& copy, TPXBitmap& image, const TPXMask& mask, bool mayWidenImage);

}
