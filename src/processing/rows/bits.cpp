/*
 * Copies runs of bits between buffers, finds palette entries and duplicates TBitmaps. MoveBits
 * copies whole bytes if both offsets and the count allow it. Otherwise it shifts the bits out of a
 * scratch copy and merges them into the target under a mask.
 */
#include "processing/rows/bits.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "platform/graphics/bitmap.h"

namespace pixolan {

void MoveBits(const TBitSource& source, const TBitTarget& target, int64_t count) {
    if (count < 1 || source.FirstBit < 0 || target.FirstBit < 0)
        return;
    uint8_t* to = target.Bytes + target.FirstBit / 8;
    int toShift = int(target.FirstBit % 8);
    int fromShift = int(source.FirstBit % 8);
    // An offset past the end leaves 0 bytes, so only zeros are written and `from` stays within the
    // buffer.
    int64_t available = std::max<int64_t>(0, int64_t(source.Bytes.size()) - source.FirstBit / 8);
    const uint8_t* from = source.Bytes.data() + (available > 0 ? source.FirstBit / 8 : 0);

    if (toShift == 0 && fromShift == 0 && count % 8 == 0) {
        int64_t copied = std::min(count / 8, available);
        std::memmove(to, from, size_t(copied));
        std::memset(to + copied, 0, size_t(count / 8 - copied));
        return;
    }
    int64_t needed = (count + fromShift + 7) / 8;
    std::vector<uint8_t> scratch(
        size_t(needed + 2)); // a byte before and one after, so that runs can be shifted
    // Reading from a copy lets source and target overlap, and the zeros behind it replace missing
    // bytes.
    std::memcpy(scratch.data() + 1, from, size_t(std::min(needed, available)));

    // Eight consecutive source bits lie in two neighbouring bytes of the scratch buffer.
    int64_t touched = (count + toShift + 7) / 8;
    int shift = fromShift - toShift; // -7 to 7
    const uint8_t* p = scratch.data() + 1;
    auto byteAt = [&](int64_t index) -> unsigned { return index < -1 || index > needed ? 0 : p[index]; };
    for (int64_t i = 0; i < touched; ++i) {
        // With fromShift 3 and toShift 1, the shift is 2: the byte gets source bits 2 to 9, so bit
        // 3 lands on bit 1.
        unsigned value = shift >= 0 ? (byteAt(i) << 8 | byteAt(i + 1)) >> (8 - shift)
                                    : (byteAt(i - 1) << 8 | byteAt(i)) >> -shift;
        unsigned mask = 0xFF;
        if (i == 0)
            mask &= 0xFFu >> toShift;
        // For toShift 2 and count 3, this shifts by 3, and both masks leave bits 2 to 4.
        if (i == touched - 1)
            mask &= 0xFFu << (touched * 8 - toShift - count);
        to[i] = uint8_t((to[i] & ~mask) | (value & mask));
    }
}

int FindNearestPaletteColor(std::span<const TRGB> palette, const TRGB& color) {
    int best = 0;
    // Above the largest possible distance, 3 * 255 = 765, so the first entry is always taken at
    // first.
    int bestDistance = 3 * 256;
    for (size_t i = 0; i < palette.size(); ++i) {
        int distance = std::abs(palette[i].r - color.r) + std::abs(palette[i].g - color.g) +
                       std::abs(palette[i].b - color.b);
        if (distance < bestDistance) {
            bestDistance = distance;
            best = int(i);
        }
    }
    return best;
}

void CopyTBitmap(const TBitmap& source, TBitmap& target) {
    if (&source == &target)
        return;
    if (source.Empty())
        target = TBitmap(1, 1, source.PixelFormat());
    else
        target = source;
}

std::unique_ptr<TBitmap> CloneTBitmap(const TBitmap& source) {
    auto clone = std::make_unique<TBitmap>();
    CopyTBitmap(source, *clone);
    return clone;
}

}
