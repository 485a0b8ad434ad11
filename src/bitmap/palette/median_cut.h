// A palette made by cutting the colour space into boxes, for few colours.
#pragma once

#include <span>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPXBitmap;

// Makes a palette for a px24RGB image. Its levels are multiples of 8, up to 248. When fewer colours can be
// told apart, the other entries keep their values.
void CutPalette(const TPXBitmap& image, std::span<TRGB> colorMap);

}
