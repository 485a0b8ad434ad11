// The run lengths of TIFF and PSD files.
#pragma once

#include <cstdint>
#include <span>

namespace pixolan {

// Fills the row and takes the packets that it needed off `packed`; what the last one has left over is
// dropped. The result is the number of bytes that came, fewer than the row has when the data ends.
int64_t DecodePackBits(std::span<const uint8_t>& packed, std::span<uint8_t> row);

}
