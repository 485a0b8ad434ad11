// The bitmap that layers render into when they keep nothing.
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// A large layer, or one under a high zoom, is rendered with this many pixels at most, and stretched.
inline constexpr double MostRenderedPixels = 32e6;

// One for all layers: use what a layer rendered before the next one renders.
std::unique_ptr<TPXBitmap>& LayerWorkBitmap();

}
