// A palette made by cutting the colour space into boxes, for few colours.
#pragma once

#include <span>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPXBitmap;

// Of a px24RGB image: multiples of 8 up to 248. Entries beyond the colours that can be told apart keep their
// values.
void CutPalette(const TPXBitmap& image, std::span<TRGB> colorMap);

}
