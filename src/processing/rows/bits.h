// Runs of bits at any offset, the nearest entry of a palette, and copies of a TBitmap.
// Bit 0 of a buffer is the highest bit of its first byte, as in the rows of 1-bit images.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TBitmap;

struct TBitSource {
    std::span<const uint8_t> Bytes;
    int64_t FirstBit = 0;
};

struct TBitTarget {
    uint8_t* Bytes = nullptr;
    int64_t FirstBit = 0;
};

// Copies `count` bits. Bits of the target outside the run keep their values; where the source ends early,
// zeros are written. Source and target may overlap. A count below 1 or a negative offset does nothing.
void MoveBits(const TBitSource& source, const TBitTarget& target, int64_t count);

// Returns the index of the entry with the smallest sum of differences in red, green and blue: the first one
// if there are several, and 0 for an empty palette.
int FindNearestPaletteColor(std::span<const TRGB> palette, const TRGB& color);

// Copies size, pixel format and pixels. An empty source gives a 1 x 1 target.
void CopyTBitmap(const TBitmap& source, TBitmap& target);
std::unique_ptr<TBitmap> CloneTBitmap(const TBitmap& source);

}
