// The greys of px32f pixels as levels.
#pragma once

#include <algorithm>
#include <cstdint>

namespace pixolan {

// Not a number counts as black.
constexpr double ClampedGrey(float value) {
    return value > 0 ? std::min(double(value), 1.0) : 0;
}

// What a float has lost of a whole level must not cost a level.
constexpr uint8_t FloatToGrey8(float value) {
    return uint8_t(ClampedGrey(value) * 255 + 1e-4);
}
constexpr uint16_t FloatToGrey16(float value) {
    return uint16_t(ClampedGrey(value) * 65535 + 1e-2);
}

}
