// Converts the greys of px32f pixels to levels.
#pragma once

#include <algorithm>
#include <cstdint>

namespace pixolan {

// NaN counts as black.
constexpr double ClampedGrey(float value) {
    return value > 0 ? std::min(double(value), 1.0) : 0;
}

// The small addition keeps a value at its level if rounding has put it just below.
constexpr uint8_t FloatToGrey8(float value) {
    return uint8_t(ClampedGrey(value) * 255 + 1e-4);
}
constexpr uint16_t FloatToGrey16(float value) {
    return uint16_t(ClampedGrey(value) * 65535 + 1e-2);
}

}
