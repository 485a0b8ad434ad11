// The last touch on a chosen palette.
#pragma once

#include <span>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPXBitmap;

// Makes each entry the mean of the pixels that it serves, and gives those that serve none to the pixels that
// are served worst. px24RGB.
void RefinePalette(const TPXBitmap& image, std::span<TRGB> palette);

}
