/*
 * Fills runs of pixels in 1-bit rows, computes colour counts and reverses the order of bits and
 * bytes. The buffer functions share one template, which gets the swap of a single value as a
 * parameter.
 */
#include "foundation/storage/bits.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace pixolan {

int CalcColorCount(int bitsPerSample, int samplesPerPixel) {
    if (samplesPerPixel <= 0)
        return 1;
    int64_t bits = int64_t(bitsPerSample) * samplesPerPixel;
    // An int can't hold 1 << 31, so 31 bits and more give the largest int: 3 samples of 8 bits
    // give 16777216, 4 give the limit.
    return bits < 31 ? 1 << std::max<int64_t>(bits, 0) : std::numeric_limits<int>::max();
}

void FillBits(uint8_t* row, int first, int last, bool value) {
    auto fill = [value](uint8_t& byte, int mask) { byte = uint8_t(value ? byte | mask : byte & ~mask); };
    // The highest bit is the leftmost pixel. For 2 to 4 the masks are 0x3F and 0x7F8, which
    // together leave 0x38.
    int firstMask = 0xFF >> (first % 8), lastMask = 0xFF00 >> (last % 8 + 1);
    if (first / 8 == last / 8) {
        fill(row[first / 8], firstMask & lastMask);
        return;
    }
    fill(row[first / 8], firstMask);
    std::fill(row + first / 8 + 1, row + last / 8, uint8_t(value ? 0xFF : 0));
    fill(row[last / 8], lastMask);
}

uint32_t ReverseDWordBits(uint32_t value) {
    // Swapping the bytes first leaves just the bits inside each byte to reverse: 1 becomes
    // 0x01000000, then 0x80000000.
    uint32_t swapped = SwapDWord(value), reversed = 0;
    for (int shift = 0; shift < 32; shift += 8)
        reversed |= uint32_t(ReverseByteBits(uint8_t(swapped >> shift))) << shift;
    return reversed;
}

template <typename T, typename Swap>
static void SwapBuffer(void* values, int64_t count, Swap swap) {
    auto* bytes = static_cast<char*>(values);
    for (int64_t i = 0; i < count; ++i, bytes += sizeof(T)) {
        T value;
        memcpy(&value, bytes, sizeof value);
        value = swap(value);
        memcpy(bytes, &value, sizeof value);
    }
}

void SwapWordBuffer(void* values, int64_t count) {
    SwapBuffer<uint16_t>(values, count, [](uint16_t value) { return SwapWord(value); });
}

void SwapDWordBuffer(void* values, int64_t count) {
    SwapBuffer<uint32_t>(values, count, [](uint32_t value) { return SwapDWord(value); });
}

}
