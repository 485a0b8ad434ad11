// A layer's soft shadow or inner glow, which are measured in pixels of the picture, at the scale that the
// layer is drawn at.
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
        return RoundCoordinate(std::clamp(pixels * scale, -largestOffset, largestOffset));
    };
    return {offset(effect.OffsetX()), offset(effect.OffsetY()),
            std::clamp(std::trunc(effect.Radius) * scale, 0.0, largestRadius), effect.ShadowColor};
}

}
