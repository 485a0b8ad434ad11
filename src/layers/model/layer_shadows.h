// A layer's soft shadow or inner glow at the size that the layer is drawn at.
#pragma once

#include <algorithm>
#include <cmath>

#include "processing/transparency/shadows.h"

namespace pixolan {

// A shadow enlarges its bitmap by five radii and twice its offset, so both are limited. The blur reaches no
// farther than this radius anyway.
inline TShadow ScaledShadow(const TPXVSoftShadow& effect, double scale) {
    constexpr double largestRadius = 100, largestOffset = 2000;
    const auto offset = [=](int pixels) {
        return TruncCoordinate(std::clamp(pixels * scale, -largestOffset, largestOffset));
    };
    return {offset(effect.OffsetX()), offset(effect.OffsetY()),
            std::trunc(std::clamp(effect.Radius * scale, 0.0, largestRadius)), effect.ShadowColor};
}

}
