// Colours with alpha, one row over another.
#pragma once

#include <array>

#include "foundation/pxxDefs.h"

namespace pixolan {

// Mixes two colours: of 255 parts, `weight` come from `upper`.
inline TRGB Mixed(TRGB lower, TRGB upper, int weight) {
    const auto mix = [&](int below, int above) {
        return uint8_t((below * (255 - weight) + above * weight + 127) / 255);
    };
    return {mix(lower.b, upper.b), mix(lower.g, upper.g), mix(lower.r, upper.r)};
}

// The opacity, 0 to 1, that each alpha value stands for.
using TAlphaShares = std::array<float, 256>;
constexpr TAlphaShares PlainShares = [] {
    TAlphaShares shares{};
    for (int alpha = 0; alpha < 256; ++alpha)
        shares[size_t(alpha)] = float(alpha) / 255;
    return shares;
}();

struct TTranslucentRow {
    const TRGB* Colors;
    const uint8_t* Alphas;
    const TAlphaShares& Shares;
};

// Composites the upper row over the lower one. Where both are visible, the result takes its colour from
// `blended`: the upper colours, or what a blending operation has made of both. The result may overwrite the
// lower row.
void CompositeRow(const TTranslucentRow& lower, const TTranslucentRow& upper, const TRGB* blended, int count,
                  TRGB* colors, uint8_t* alphas);

// Mixes `source` into opaque pixels, faster but less exactly than CompositeRow. `weights` has three equal
// bytes for each pixel. They count 256ths, except that 255 is opaque.
void MixRow(const TRGB* source, const uint8_t* weights, TRGB* target, int count);

}
