#include "bitmap/pixels/pixel_hash.h"

#include <QHashFunctions>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

size_t HashOfPixels(const TPXBitmap& bitmap) {
    size_t hash = qHashMulti(0, bitmap.Width(), bitmap.Height(), int(bitmap.PixelFormat()));
    const int64_t bits = int64_t(bitmap.Width()) * bitmap.BitCount();
    const size_t bytes = size_t(bits / 8);
    // Behind a row of single bits, its last byte may hold anything.
    const auto lastBits = uint8_t(0xFF00 >> bits % 8);
    for (int y = 0; y < bitmap.Height(); ++y) {
        const uint8_t* row = bitmap.Scanline(y);
        hash = qHashBits(row, bytes, hash);
        if (lastBits != 0)
            hash = qHash(row[bytes] & lastBits, hash);
    }
    return qHashBits(bitmap.PaletteBuffer(), size_t(bitmap.PaletteLength()) * sizeof(TRGB), hash);
}

size_t HashOfPicture(const TPXBitmap& bitmap) {
    const TPXBitmap* alpha = bitmap.AlphaChannelOpt();
    return alpha ? qHashMulti(HashOfPixels(bitmap), HashOfPixels(*alpha)) : HashOfPixels(bitmap);
}

}
