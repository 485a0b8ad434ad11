/*
 * Chains one hash through the size, the pixel format and the rows from top to bottom, then adds
 * the palette and, for a whole picture, the separately made hash of the alpha channel.
 */
#include "bitmap/pixels/pixel_hash.h"

#include <QHashFunctions>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

size_t HashOfPixels(const TPXBitmap& bitmap, const TRect& area) {
    size_t hash = qHashMulti(0, area.Width(), area.Height(), int(bitmap.PixelFormat()));
    const size_t left = size_t(int64_t(area.Left) * bitmap.BitCount() / 8);
    // At 1 bit per pixel a width of 13 gives one whole byte and 5 bits more; 0xFF00 >> 5 ends in
    // 0xF8, which keeps the upper five. Without a remainder the mask is 0, and the byte after the
    // row isn't read.
    const int64_t bits = int64_t(area.Width()) * bitmap.BitCount();
    const size_t bytes = size_t(bits / 8);
    // The unused bits in the last byte of a 1-bit row may have any value.
    const auto lastBits = uint8_t(0xFF00 >> bits % 8);
    for (int y = area.Top; y < area.Bottom; ++y) {
        const uint8_t* row = bitmap.Scanline(y) + left;
        hash = qHashBits(row, bytes, hash);
        if (lastBits != 0)
            hash = qHash(row[bytes] & lastBits, hash);
    }
    return hash;
}

size_t HashOfPixels(const TPXBitmap& bitmap) {
    const size_t hash = HashOfPixels(bitmap, {0, 0, bitmap.Width(), bitmap.Height()});
    return qHashBits(bitmap.PaletteBuffer(), size_t(bitmap.PaletteLength()) * sizeof(TRGB), hash);
}

size_t HashOfPicture(const TPXBitmap& bitmap) {
    const TPXBitmap* alpha = bitmap.AlphaChannelOpt();
    return alpha ? qHashMulti(HashOfPixels(bitmap), HashOfPixels(*alpha)) : HashOfPixels(bitmap);
}

}
