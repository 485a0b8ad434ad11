// A palette learnt by a neural network, for many colours.
#pragma once

#include <span>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPXBitmap;

// Makes a palette for a px24RGB image. `quality` runs from 0 (fast) to 100 (looks at every pixel); -1 chooses
// it by the image's size.
void LearnPalette(const TPXBitmap& image, std::span<TRGB> colorMap, int quality);

}
