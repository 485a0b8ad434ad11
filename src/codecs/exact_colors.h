// Converts pictures of few colours to indexes, with nothing lost.
#pragma once

#include <memory>
#include <vector>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;

// All pixels of one entry have the same alpha. Fully transparent pixels share a single entry, whatever colour
// they hide.
struct TExactColors {
    std::unique_ptr<TPXBitmap> Bitmap; // px8p, with a copy of the alpha channel
    std::vector<TRGBA> Colors;
};

// Returns no bitmap when the picture has more than `mostColors` colours, which is at most 256.
TExactColors IndexExactly(const TPXBitmap& picture, int mostColors);

}
