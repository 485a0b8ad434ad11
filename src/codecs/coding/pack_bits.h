// PackBits, the run lengths of TIFF and PSD files.
#pragma once

#include <cstdint>
#include <span>

namespace pixolan {

// Fills the row and removes the packets that it needs from `packed`; what is left of the last one is dropped.
// Returns the number of bytes, which is smaller than the row when the data ends.
int64_t DecodePackBits(std::span<const uint8_t>& packed, std::span<uint8_t> row);

}
