// The questions of the program (pdf_display.cpp) to the process that reads (pdf_reader.cpp). A question
// begins with its kind and the page.
#pragma once

#include "platform/engines/packing.h"

namespace pixolan {

enum class TQuestion : uint8_t { Open, PageSizes, Render, Text, LettersBefore };
enum class TOpened : uint8_t { Well, WrongPassword, Damaged };

}
