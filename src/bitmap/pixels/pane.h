// Glass for several pictures that belong together, before they are laid over what lies behind them.
#pragma once

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Empty at first. Whatever is painted on it, by RenderToTPXBitmap and its kin, adds to its alpha channel, and
// blends only with what is there already. A canvas paints colours alone.
class TPXPane : public TPXBitmap {
public:
    TPXPane(int width, int height);

    // One row of a painting: the pixels as they are, what an operation has made of them and of those below,
    // and for each a weight of 0 to 255, three times.
    void CoverRow(TPoint at, const TRGB* pixels, const TRGB* blended, const uint8_t* weights, int count);

    // `dest` is px24RGB. The part has its right and bottom included, and is limited to both.
    void LayOver(TPXBitmap& dest, const TRect& part) const;
};

}
