// Pictures of few colours as indexes, with nothing lost.
#pragma once

#include <memory>
#include <vector>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;

// Every entry has one alpha. All pixels that are fully transparent share one entry, whatever colour they
// hide.
struct TExactColors {
    std::unique_ptr<TPXBitmap> Bitmap; // px8p, with a copy of the alpha channel
    std::vector<TRGBA> Colors;
};

// No bitmap when the picture has more colours than that, at most 256.
TExactColors IndexExactly(const TPXBitmap& picture, int mostColors);

}
