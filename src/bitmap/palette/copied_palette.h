// Copies the colours of a platform bitmap to a TPXBitmap.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

// Does nothing unless both bitmaps have a palette.
inline void CopyPaletteFromVCLBitmap(const TBitmap& source, TPXBitmap& dest) {
    if (source.PixelFormat() != pf8bit || dest.PixelFormat() != px8p)
        return;
    int index = 0;
    for (const TColor color : source.Palette())
        dest.SetPalette(index++, {uint8_t(color >> 16), uint8_t(color >> 8), uint8_t(color)});
}

}
