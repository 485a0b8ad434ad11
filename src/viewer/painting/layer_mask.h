// A mask layer at work on the layer below it.
#pragma once

#include <memory>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

class TPXLayer;

// What lies outside layer 0 is shown with `Alpha`.
struct TOutsideAlpha {
    TSize Layer0;
    int Alpha = 60;
};

// Gives `layer` the alpha that the mask leaves of it, and its own one back at the end of the block. The
// result is kept in the layer for the next time.
class TAppliedMask {
public:
    TAppliedMask(TPXLayer& layer, TPXLayer& mask, const TOutsideAlpha* outside);
    ~TAppliedMask();
    TAppliedMask(const TAppliedMask&) = delete;
    TAppliedMask& operator=(const TAppliedMask&) = delete;

private:
    TPXLayer& fLayer;
    TPXBitmap* fBitmap;
    std::unique_ptr<TPXBitmap> fKeptAlpha;
    bool fForcedCaching;
};

}
