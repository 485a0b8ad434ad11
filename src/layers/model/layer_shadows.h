// A layer's soft shadow or inner glow, which are measured in pixels of the picture, at the scale that the
// layer is drawn at.
#pragma once

#include <algorithm>
#include <cmath>

#include "processing/transparency/shadows.h"

namespace pixolan {

// A shadow enlarges its bitmap by five radii and twice its offset, so both are limited. Blurs end 100 pixels
// away: what is drawn larger has its mask reduced for them, by no more than its scale, so that they reach as
// far there.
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
