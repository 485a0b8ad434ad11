// Four numbers that are calculated together: the channels of a pixel, or one pixel of four rows.
#pragma once

#include <cstdint>
#include <cstring>

// Marks a function whose loops gain from wider vectors. It is compiled twice, and the program uses the
// version that fits the processor. Both give the same numbers. Sanitizers don't support this, as the choice
// is made before they are ready.
#if defined(__x86_64__) && defined(__GLIBC__) && !defined(__clang__) && !defined(__SANITIZE_THREAD__) &&     \
    !defined(__SANITIZE_ADDRESS__)
#define PX_WIDE_VECTORS [[gnu::target_clones("avx2", "default")]]
#else
#define PX_WIDE_VECTORS
#endif

namespace pixolan {

using TLanes [[gnu::vector_size(16)]] = float;

// Returns the four bytes from `p` on. The last one of a 3-byte pixel belongs to its neighbour, so the last
// pixel of an image must not be read this way.
inline TLanes FourBytes(const uint8_t* p) {
    using TBytes [[gnu::vector_size(16)]] = uint8_t;
    using TWords [[gnu::vector_size(16)]] = uint16_t;
    using TIntegers [[gnu::vector_size(16)]] = int32_t;
    uint32_t bytes;
    std::memcpy(&bytes, p, 4);
    TBytes low = TBytes(TIntegers{int32_t(bytes), 0, 0, 0});
    TWords words = TWords(
        __builtin_shufflevector(low, TBytes{}, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23));
    TIntegers values = TIntegers(__builtin_shufflevector(words, TWords{}, 0, 8, 1, 9, 2, 10, 3, 11));
    return __builtin_convertvector(values, TLanes);
}

// Cuts off the fractions of numbers from 0 to 255, and packs them into four bytes.
inline uint32_t CutToBytes(TLanes value) {
    using TIntegers [[gnu::vector_size(16)]] = int32_t;
    TIntegers whole = __builtin_convertvector(value, TIntegers);
    using TPairs [[gnu::vector_size(16)]] = uint64_t;
    TPairs pairs = TPairs(whole);
    return (uint32_t(pairs[0] | pairs[0] >> 24) & 0xFFFF) | uint32_t(pairs[1] | pairs[1] >> 24) << 16;
}

}
