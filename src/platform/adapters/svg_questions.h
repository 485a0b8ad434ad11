// The questions of the program (svg.cpp) to the process that reads (svg_reader.cpp). The kind of a question
// is followed by the element, the size and the part that it is about, by the size of the picture that answers
// it, and by the document if that is a new one.
#pragma once

#include "platform/engines/packing.h"

namespace pixolan {

enum class TSvgQuestion : uint8_t { Size, Draw, PaintedArea };

}
