// Colours with alpha, one row over another.
#pragma once

#include <array>

#include "foundation/pxxDefs.h"

namespace pixolan {

// `weight` of 255 parts are those of `upper`.
inline TRGB Mixed(TRGB lower, TRGB upper, int weight) {
    const auto mix = [&](int below, int above) {
        return uint8_t((below * (255 - weight) + above * weight + 127) / 255);
    };
    return {mix(lower.b, upper.b), mix(lower.g, upper.g), mix(lower.r, upper.r)};
}

// What each alpha comes to, 0 to 1.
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

// Each row shows where the other doesn't. Where both do there is `blended`: the upper colours, or what an
// operation has made of both. The result may take the place of the lower row.
void CompositeRow(const TTranslucentRow& lower, const TTranslucentRow& upper, const TRGB* blended, int count,
                  TRGB* colors, uint8_t* alphas);

// The quick way of windows, onto opaque pixels. Each weight stands there three times, and tells parts of 256;
// but 255 is opaque.
void MixRow(const TRGB* source, const uint8_t* weights, TRGB* target, int count);

}
