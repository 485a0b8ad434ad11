// The strips of a memory transfer, and the bitmap that they fill.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "platform/scanners/twain_types.h"

namespace pixolan {

// Returns px24RGB for all but bilevel pages, unless `native` is set.
TPXPixelFormat PixelFormatFor(const TTwainImageInfo& info, bool native);

// Copies the part of the strip that was written and lies within the bitmap. Returns the filled area, whose
// right and bottom are exclusive.
TRect CopyBuffer(const TTwainStrip& strip, int bitsPerPixel, TPXBitmap& bitmap);

}
