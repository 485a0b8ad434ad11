// The strips of a memory transfer, and the bitmap that they fill.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "platform/scanners/twain_types.h"

namespace pixolan {

// px24RGB for all but bilevel pages, unless `native`.
TPXPixelFormat PixelFormatFor(const TTwainImageInfo& info, bool native);

// Copies what of the strip lies within both the bitmap and the bytes that were written. The result is the
// area that it has filled, without right and bottom.
TRect CopyBuffer(const TTwainStrip& strip, int bitsPerPixel, TPXBitmap& bitmap);

}
