// Mixes colours in formats whose samples aren't amounts of light. Mixing two colours as inks gives other
// results than mixing them on a screen, and a soft edge would show the difference.
#pragma once

#include <cstdint>
#include <span>

#include "foundation/definitions/enumerations.h"

namespace pixolan {

constexpr bool HasSamplesOfLight(TPXPixelFormat format) {
    return format != pxCMYK && format != pxCIELab;
}

// For pxCMYK and pxCIELab. `shares` says for each pixel of the row how much comes from `added`, in 1/256.
// Shares of 0 and 256 give exactly one of the two colours.
void MixAsLight(TPXPixelFormat format, const uint8_t* added, uint8_t* row, std::span<const uint16_t> shares);

}
