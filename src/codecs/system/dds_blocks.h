// The compressed blocks of 4 x 4 pixels in textures.
#pragma once

#include <array>
#include <cstdint>

#include <QRgb>

namespace pixolan {

enum TDDSCompression : uint8_t { dcNone, dcBC1, dcBC2, dcBC3, dcBC4, dcBC4Signed, dcBC5, dcBC5Signed, dcBC7 };

constexpr int DDSBlockSize(TDDSCompression compression) {
    return compression == dcBC1 || compression == dcBC4 || compression == dcBC4Signed ? 8 : 16;
}

// Both functions return the pixels row by row. A single channel becomes grey, two become red and green;
// signed values have 0 at 128.
std::array<QRgb, 16> DecodeDDSBlock(TDDSCompression compression, const uint8_t* block);
std::array<QRgb, 16> DecodeBC7Block(const uint8_t* block);

}
