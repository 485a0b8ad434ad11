// A palette learnt by a neural network, for many colours.
#pragma once

#include <span>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPXBitmap;

// Of a px24RGB image. Quality 0 (fast) to 100 (every pixel is looked at); -1: by the image's size.
void LearnPalette(const TPXBitmap& image, std::span<TRGB> colorMap, int quality);

}
