// Small enumerations that controls of several folders share.
#pragma once

#include <cstdint>

namespace pixolan {

enum TScrollStyle : uint8_t { ssNone, ssHorizontal, ssVertical, ssBoth };

}
