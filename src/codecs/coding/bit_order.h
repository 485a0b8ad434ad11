// For files that store the first pixel in the lowest bit of a byte.
#pragma once

#include <cstdint>
#include <cstring>

namespace pixolan {

// Reverses the order of the bits in each byte.
inline void ReverseBits(void* data, int64_t size) {
    auto* bytes = static_cast<uint8_t*>(data);
    constexpr uint64_t Ones = ~uint64_t(0), Nibbles = Ones / 17, Pairs = Ones / 5, Bits = Ones / 3;
    auto reverse = [](uint64_t v) {
        v = (v >> 4 & Nibbles) | (v & Nibbles) << 4;
        v = (v >> 2 & Pairs) | (v & Pairs) << 2;
        return (v >> 1 & Bits) | (v & Bits) << 1;
    };
    for (; size >= 8; size -= 8, bytes += 8) {
        uint64_t word;
        std::memcpy(&word, bytes, 8);
        word = reverse(word);
        std::memcpy(bytes, &word, 8);
    }
    for (; size > 0; --size, ++bytes)
        *bytes = uint8_t(reverse(*bytes));
}

}
