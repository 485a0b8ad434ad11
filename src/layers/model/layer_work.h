// The bitmap into which layers render if they keep no rendering.
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// The most pixels that a rendering has. Larger layers, or those under a high zoom, are stretched.
inline constexpr double MostRenderedPixels = 32e6;

// All layers share this bitmap: use a rendering before the next layer renders.
std::unique_ptr<TPXBitmap>& LayerWorkBitmap();

}
