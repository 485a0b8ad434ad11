// How the program (svg.cpp) asks the process that reads (svg_reader.cpp). A question begins with its kind.
#pragma once

#include "platform/engines/packing.h"

namespace pixolan {

enum class TSvgQuestion : uint8_t { Open, Draw, PaintedArea };

}
