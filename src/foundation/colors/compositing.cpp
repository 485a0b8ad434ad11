/*
 * Puts one row of pixels over another in two ways. CompositeRow handles rows that both have alpha:
 * it turns alphas into shares through the rows' tables, then mixes the colours by whole-number
 * weights that add up to FullWeight. MixRow handles opaque targets and takes its weights byte by
 * byte, without tables or floating point.
 */
#include "foundation/colors/compositing.h"

#include <algorithm>
#include <cstring>

namespace pixolan {

namespace {

// A colour is weighted as one 64-bit number with room above each channel, so that one multiplication is
// enough.
constexpr int WeightBits = 13;
constexpr int FullWeight = 1 << WeightBits;
constexpr int LaneBits = 8 + WeightBits;

// Blue starts at bit 0, green at 21 and red at 42. A sum with full weight reaches at most 255 *
// 8192 = 2088960, below 2^21, so no channel carries into the next.
inline uint64_t Weighted(TRGB color, int weight) {
    return (color.b | uint64_t(color.g) << LaneBits | uint64_t(color.r) << 2 * LaneBits) * uint64_t(weight);
}

// Returns the colour of a sum whose weights add up to FullWeight.
inline TRGB ColorOf(uint64_t sum) {
    // Adds half a unit to each channel to round to nearest; even 255 stays within its lane. The
    // casts below then cut off the fraction bits of the channel above.
    sum = (sum + Weighted({1, 1, 1}, FullWeight / 2)) >> WeightBits;
    return {uint8_t(sum), uint8_t(sum >> LaneBits), uint8_t(sum >> 2 * LaneBits)};
}

template <bool Blends>
void Composite(const TTranslucentRow& lower, const TTranslucentRow& upper, const TRGB* blended, int count,
               TRGB* colors, uint8_t* alphas) {
    const float *lowerShares = lower.Shares.data(), *upperShares = upper.Shares.data();
    for (int x = 0; x < count; ++x) {
        const float below = lowerShares[lower.Alphas[x]], above = upperShares[upper.Alphas[x]];
        // An opaque lower pixel gives an opaque result, so no division by the combined opacity is
        // needed.
        if (below == 1) {
            const int weight = int(above * FullWeight);
            colors[x] =
                weight == FullWeight
                    ? blended[x]
                    : ColorOf(Weighted(blended[x], weight) + Weighted(lower.Colors[x], FullWeight - weight));
            alphas[x] = 255;
            continue;
        }
        const float shared = above * below, lowerAlone = below - shared, both = above + lowerAlone;
        // With one side invisible the other colour is taken unchanged. This also keeps a zero
        // `both` out of the division below.
        if (above == 0 || below == 0) {
            colors[x] = above == 0 ? lower.Colors[x] : upper.Colors[x];
        } else {
            const float scale = FullWeight / both;
            // Both weights are cut down and the upper colour gets the remainder, so the sum is
            // exactly FullWeight. Shares of 0.5 and 0.5 give 2730, 2730 and 2732. Without
            // blending, the shared part thereby falls to the upper colour.
            const int ofLower = int(lowerAlone * scale), ofBlend = Blends ? int(shared * scale) : 0;
            colors[x] = ColorOf(Weighted(lower.Colors[x], ofLower) + Weighted(blended[x], ofBlend) +
                                Weighted(upper.Colors[x], FullWeight - ofLower - ofBlend));
        }
        alphas[x] = uint8_t(both * 255 + 0.5f);
    }
}

}

void CompositeRow(const TTranslucentRow& lower, const TTranslucentRow& upper, const TRGB* blended, int count,
                  TRGB* colors, uint8_t* alphas) {
    (blended == upper.Colors ? Composite<false> : Composite<true>)(lower, upper, blended, count, colors,
                                                                   alphas);
}

void MixRow(const TRGB* source, const uint8_t* weights, TRGB* target, int count) {
    // Works on eight bytes at a time. The sums fit 16 bits.
    using TBytes [[gnu::vector_size(8)]] = uint8_t;
    using TWords [[gnu::vector_size(16)]] = uint16_t;
    auto load = [](const uint8_t* bytes) {
        TBytes block;
        std::memcpy(&block, bytes, sizeof block);
        return __builtin_convertvector(block, TWords);
    };
    const uint8_t* from = &source->b;
    uint8_t* to = &target->b;
    const int bytes = count * 3;
    int i = 0;
    // Blocks may split a pixel, which is harmless because every byte has its own weight.
    for (; i + 8 <= bytes; i += 8) {
        uint64_t all;
        std::memcpy(&all, weights + i, sizeof all);
        if (all == 0) // outside the figure
            continue;
        if (all == ~uint64_t(0)) { // inside an opaque figure
            std::memcpy(to + i, from + i, sizeof all);
            continue;
        }
        TWords weight = load(weights + i);
        weight += (weight + 1) >> 8; // 255 counts as 256
        // Weight 128 mixes 200 into 100 as (25600 + 12800) >> 8 = 150. Weights 0 and 256 reproduce
        // target and source exactly, so the shortcuts above don't change the result.
        TWords mixed = (load(from + i) * weight + load(to + i) * (256 - weight)) >> 8;
        TBytes block = __builtin_convertvector(mixed, TBytes);
        std::memcpy(to + i, &block, sizeof block);
    }
    for (; i < bytes; ++i) {
        const int weight = weights[i] + ((weights[i] + 1) >> 8);
        to[i] = uint8_t((from[i] * weight + to[i] * (256 - weight)) >> 8);
    }
}

}
