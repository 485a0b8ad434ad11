// Glass for several pictures that belong together, in front of a window that they are painted on.
#pragma once

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Empty at first. Whatever is painted on it, by RenderToTPXBitmap and its kin, shows in the window at once,
// but blends only with what the pane has already.
class TPXPane : public TPXBitmap {
public:
    // `window` is px24RGB, not empty, and outlives the pane.
    explicit TPXPane(TPXBitmap& window);
    // `dest` itself, where it is no pane. What a canvas paints there lies between the pictures.
    static TPXBitmap& WindowOf(TPXBitmap& dest);

    // What pictures blend with: also with what was drawn between them, where they are opaque.
    void ReadRow(TPoint at, TRGB* colors, int count) const;
    // One row of a painting: the pixels as they are, what an operation has made of them and of those below,
    // and for each a weight of 0 to 255, three times; without weights all are opaque. `blended` becomes what
    // the window is to show: where little lies below, there was little to blend with.
    void CoverRow(TPoint at, const TRGB* pixels, TRGB* blended, const uint8_t* weights, int count);
    // The same for what has painted itself there. Right and bottom are included.
    void TakeFromWindow(const TRect& part);

private:
    TPXBitmap& fWindow;
};

}
