#include "bitmap/pixels/pixel_hash.h"

#include <QHashFunctions>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

size_t HashOfPixels(const TPXBitmap& bitmap) {
    size_t hash = qHashMulti(0, bitmap.Width(), bitmap.Height(), int(bitmap.PixelFormat()));
    // The last byte of a row of single bits may hold anything behind them: it is left out.
    const size_t bytes = size_t(int64_t(bitmap.Width()) * bitmap.BitCount() / 8);
    for (int y = 0; y < bitmap.Height(); ++y)
        hash = qHashBits(bitmap.Scanline(y), bytes, hash);
    return hash;
}

}
