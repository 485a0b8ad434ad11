// Converts a layer's soft shadow or inner glow, measured in pixels of the picture, to the scale at which the
// layer is drawn.
#pragma once

#include <algorithm>
#include <cmath>

#include "processing/transparency/shadows.h"

namespace pixolan {

// A shadow enlarges its bitmap by five radii and twice its offset, so both are limited. A blur reaches 100
// pixels at most. To let it reach as far at a larger scale, the mask is reduced for the blur, by no more than
// the scale.
inline TShadow ScaledShadow(const TPXVSoftShadow& effect, double scale) {
    constexpr double wholeBlur = 33, largestBlur = 100, largestRadius = 800, largestOffset = 2000;
    const auto offset = [=](int pixels) {
        return RoundCoordinate(std::clamp(pixels * scale, -largestOffset, largestOffset));
    };
    const double mostReduction = std::max(std::floor(scale), 1.0);
    const double radius = std::clamp(std::trunc(effect.Radius) * scale, 0.0,
                                     std::min(largestBlur * mostReduction, largestRadius));
    return {offset(effect.OffsetX()), offset(effect.OffsetY()), radius, effect.ShadowColor,
            int(std::clamp(std::ceil(radius / wholeBlur), 1.0, mostReduction))};
}

}
