// The bitmap that layers render into when they keep nothing.
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// One for all layers: use what a layer rendered before the next one renders.
std::unique_ptr<TPXBitmap>& LayerWorkBitmap();

}
