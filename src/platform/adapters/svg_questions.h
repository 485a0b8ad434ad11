// How the program (svg.cpp) asks the process that reads (svg_reader.cpp). After the kind of the question
// come the element, the size and the part that it is about, and then a document, if it is about a new one.
#pragma once

#include "platform/engines/packing.h"

namespace pixolan {

enum class TSvgQuestion : uint8_t { Size, Draw, PaintedArea };

}
