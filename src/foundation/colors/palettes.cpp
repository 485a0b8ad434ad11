/*
 * Compares colours channel by channel or by squared distance, and copies the pixels of a bitmap
 * into one gapless array.
 */
#include "foundation/colors/palettes.h"

#include <cstdlib>

#include "foundation/definitions/errors.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

bool ColorsWithinTolerance(TRGB a, TRGB b, int tolerance) {
    return std::abs(a.r - b.r) <= tolerance && std::abs(a.g - b.g) <= tolerance &&
           std::abs(a.b - b.b) <= tolerance;
}

int NearestPaletteIndex(std::span<const TRGB> palette, TRGB color) {
    // The start value, 196608, is above the largest possible distance, 3 * 255 * 255 = 195075, so
    // the first entry is always accepted.
    int nearest = -1, smallest = 3 * 256 * 256;
    for (size_t i = 0; i < palette.size(); ++i) {
        int r = palette[i].r - color.r, g = palette[i].g - color.g, b = palette[i].b - color.b;
        int distance = r * r + g * g + b * b;
        if (distance < smallest) {
            smallest = distance;
            nearest = int(i);
        }
    }
    return nearest;
}

TPXArrayOfByte BitmapToByteArray(const TBitmap& bitmap) {
    if (bitmap.PixelFormat() != pf24bit && bitmap.PixelFormat() != pf32bit)
        throw EPXException(FormatPXError(pxerUnsupportedPixelFormat));
    TPXArrayOfByte bytes;
    // Counts pixel bytes only: 5 pixels of 24 bits make 15. Anything a scan line holds beyond them
    // is left out of the copy.
    int64_t rowBytes = int64_t(bitmap.Width()) * bitmap.BitCount() / 8;
    bytes.reserve(size_t(rowBytes * bitmap.Height()));
    for (int y = 0; y < bitmap.Height(); ++y)
        bytes.insert(bytes.end(), bitmap.ScanLine(y), bitmap.ScanLine(y) + rowBytes);
    return bytes;
}

}
