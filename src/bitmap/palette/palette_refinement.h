// The last step in choosing a palette.
#pragma once

#include <span>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPXBitmap;

// Makes each entry the mean of the pixels that use it, and moves unused entries to the pixels with the
// largest errors. The image is px24RGB.
void RefinePalette(const TPXBitmap& image, std::span<TRGB> palette);

}
