// Mixes colours in formats whose samples aren't light. Between two inks lie other colours than between the
// same two on a screen, and a soft edge would show that.
#pragma once

#include <cstdint>
#include <span>

#include "foundation/definitions/enumerations.h"

namespace pixolan {

constexpr bool HasSamplesOfLight(TPXPixelFormat format) {
    return format != pxCMYK && format != pxCIELab;
}

// For pxCMYK and pxCIELab. `shares` has, for each pixel of the row, the part of 256 that comes from `added`.
// Pixels with a share of 0 or 256 are taken over exactly.
void MixAsLight(TPXPixelFormat format, const uint8_t* added, uint8_t* row, std::span<const uint16_t> shares);

}
