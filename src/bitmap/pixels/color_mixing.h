// Mixing the colours of formats whose samples aren't light: between two inks lie other colours than between
// the same two on a screen, and a soft edge would show them.
#pragma once

#include <cstdint>
#include <span>

#include "foundation/definitions/enumerations.h"

namespace pixolan {

constexpr bool HasSamplesOfLight(TPXPixelFormat format) {
    return format != pxCMYK && format != pxCIELab;
}

// For the other two. Each pixel of the row takes its share, of 256, of the one that is added; those that take
// all or nothing keep every bit.
void MixAsLight(TPXPixelFormat format, const uint8_t* added, uint8_t* row, std::span<const uint16_t> shares);

}
