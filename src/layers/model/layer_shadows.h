// Converts a layer's soft shadow or inner glow, measured in pixels of the picture, to the scale at which the
// layer is drawn.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

#include "processing/transparency/shadows.h"

namespace pixolan {

// How far a blur reaches at most, in pixels
inline constexpr double BlurReach = 100;

// Returns the radius of a blur that is as wide as one of the given radius, but has room to fade out.
inline double WidthOfBlur(double radius) {
    const double end = BlurReach / std::max(radius, 1.0),
                 height = std::exp(-end * end / 2) * std::numbers::sqrt2 * std::numbers::inv_sqrtpi;
    return radius * std::sqrt(1 - end * height / std::erf(end / std::numbers::sqrt2));
}

// A shadow enlarges its bitmap by five radii and twice its offset, so both are limited. To let the blur reach
// as far at a larger scale, the mask is reduced for it, by no more than the scale.
inline TShadow ScaledShadow(const TPXVSoftShadow& effect, double scale) {
    constexpr double wholeBlur = 33, largestRadius = 800, largestOffset = 2000;
    const auto offset = [=](int pixels) {
        return RoundCoordinate(std::clamp(pixels * scale, -largestOffset, largestOffset));
    };
    const double mostReduction = std::max(std::floor(scale), 1.0);
    const double own = std::trunc(effect.Radius),
                 radius = scale < 1 ? WidthOfBlur(std::clamp(own, 0.0, BlurReach)) * scale
                                    : std::clamp(own * scale, 0.0,
                                                 std::min(BlurReach * mostReduction, largestRadius));
    return {offset(effect.OffsetX()), offset(effect.OffsetY()), radius, effect.ShadowColor,
            int(std::clamp(std::ceil(radius / wholeBlur), 1.0, mostReduction))};
}

}
