/*
 * Places strips of pixel rows, as a source delivers them, into a bitmap. The depth of the source's
 * pixels and the bitmap's own format together decide how each row is converted, and whatever lies
 * outside the bitmap or was not written is left out.
 */
#include "acquisition/scanners/twain_strips.h"

#include <QtEndian>

#include "processing/rows/bits.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

// Without `native`, an 8-bit gray page is switched on 24 and becomes px24RGB; with it, the page
// becomes px8g. Depths that are not listed also end as px24RGB.
TPXPixelFormat PixelFormatFor(const TTwainImageInfo& info, bool native) {
    switch (native || info.BitsPerPixel == 1 ? info.BitsPerPixel : 24) {
    case 1:
        return px1g;
    case 8:
        return px8g;
    case 16:
        return px16g;
    case 48:
        return px48RGB;
    default:
        return px24RGB;
    }
}

// The 24-bit test must precede the test for equal depths, or colour rows would be copied without
// swapping red and blue.
static void CopyRow(const uint8_t* source, int bits, int count, uint8_t* row, int x, int targetBits) {
    if (bits == 1)
        return MoveBits({{source, size_t(count + 7) / 8}}, {row, x}, count);
    uint8_t* target = row + int64_t(x) * (targetBits / 8);
    if (bits == 24)
        return CopySwapRedBlue24(source, target, count);
    if (bits == targetBits)
        return void(std::memcpy(target, source, size_t(count) * size_t(bits / 8)));
    const auto highByte = [&](int index) {
        return uint8_t(qFromUnaligned<uint16_t>(source + index * 2) >> 8);
    };
    // Three bytes are written per pixel, so the target must have 24 bits here. Samples of 16 bits
    // keep their high byte: 0x12FF becomes 0x12.
    for (int pixel = 0; pixel < count; ++pixel, target += 3)
        if (bits == 48) {
            target[0] = highByte(pixel * 3 + 2);
            target[1] = highByte(pixel * 3 + 1);
            target[2] = highByte(pixel * 3);
        } else {
            target[0] = target[1] = target[2] = bits == 8 ? source[pixel] : highByte(pixel);
        }
}

TRect CopyBuffer(const TTwainStrip& strip, int bitsPerPixel, TPXBitmap& bitmap) {
    constexpr int KnownBits[] = {1, 8, 16, 24, 48};
    if (strip.BytesPerRow == 0 || std::ranges::count(KnownBits, bitsPerPixel) == 0)
        return {};
    const int64_t written = std::min<int64_t>(strip.BytesWritten, int64_t(strip.Memory.size()));
    // Only whole rows count: 1000 bytes written at 300 per row give 3 rows. An offset beyond the
    // bitmap makes the count negative, which ends in an empty area.
    const int64_t rows = std::min<int64_t>(
        {strip.Rows, int64_t(bitmap.Height()) - strip.YOffset, written / strip.BytesPerRow});
    const int64_t columns = std::min<int64_t>({strip.Columns, int64_t(bitmap.Width()) - strip.XOffset,
                                               int64_t(strip.BytesPerRow) * 8 / bitsPerPixel});
    if (rows <= 0 || columns <= 0)
        return {};
    const TRect area = Bounds(int(strip.XOffset), int(strip.YOffset), int(columns), int(rows));
    for (int row = 0; row < rows; ++row)
        CopyRow(strip.Memory.data() + int64_t(row) * strip.BytesPerRow, bitsPerPixel, int(columns),
                bitmap.Scanline(area.Top + row), area.Left, bitmap.BitCount());
    return area;
}

}
