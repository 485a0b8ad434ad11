// Bits and bytes: row lengths, colour masks, byte order.
#pragma once

#include <bit>
#include <cstdint>

namespace pixolan {

// Rows and colours

// Returns the bytes of a row that is padded to `alignBits` bits.
constexpr int64_t CalcRowLength(int64_t width, int bitCount, int alignBits = 32) {
    return (width * bitCount + alignBits - 1) / alignBits * (alignBits / 8);
}
// Sets or clears the pixels `first` to `last` of a 1-bit row, both included. `first` must not be above
// `last`.
void FillBits(uint8_t* row, int first, int last, bool value);
// Returns how many colours a pixel can have, at most the largest int.
int CalcColorCount(int bitsPerSample, int samplesPerPixel);
// Returns the number of bits that can number `count` colours: 8 for 256, 3 for 5, -1 for 0.
constexpr int ColorCountToBitCount(uint32_t count) {
    return count == 0 ? -1 : std::bit_width(count - 1);
}

// Colour masks

// Returns the length of the run of ones that begins at the lowest set bit.
constexpr int MaskBitWidth(uint32_t mask) {
    return mask == 0 ? 0 : std::countr_one(mask >> std::countr_zero(mask));
}
// Counts from 1; returns 0 when no bit is set.
constexpr int LowestSetBitPos(uint32_t mask) {
    return mask == 0 ? 0 : std::countr_zero(mask) + 1;
}

// Order

constexpr uint8_t ReverseByteBits(uint8_t value) {
    return uint8_t((value * 0x0202020202ull & 0x010884422010ull) % 1023);
}
uint32_t ReverseDWordBits(uint32_t value);

constexpr uint16_t SwapWord(uint16_t value) {
    return __builtin_bswap16(value);
}
constexpr uint32_t SwapDWord(uint32_t value) {
    return __builtin_bswap32(value);
}
constexpr uint64_t SwapInt64(uint64_t value) {
    return __builtin_bswap64(value);
}
constexpr uint16_t SwapWordIf(uint16_t value, bool swap) {
    return swap ? SwapWord(value) : value;
}
constexpr uint32_t SwapDWordIf(uint32_t value, bool swap) {
    return swap ? SwapDWord(value) : value;
}
constexpr uint64_t SwapInt64If(uint64_t value, bool swap) {
    return swap ? SwapInt64(value) : value;
}
// These work in place. The memory needs no alignment.
void SwapWordBuffer(void* values, int64_t count);
void SwapDWordBuffer(void* values, int64_t count);

}
