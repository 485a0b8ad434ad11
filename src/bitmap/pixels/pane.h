// A pane of glass for several pictures that belong together, in front of the window that they are painted on.
#pragma once

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Empty at first. What is painted on it, by RenderToTPXBitmap and similar functions, shows in the window at
// once, but blends only with what the pane holds already.
class TPXPane : public TPXBitmap {
public:
    // `window` is px24RGB, not empty, and outlives the pane.
    explicit TPXPane(TPXBitmap& window);
    // Returns the window of a pane, and any other bitmap itself. What a canvas paints on the window lies
    // between the pictures.
    static TPXBitmap& WindowOf(TPXBitmap& dest);

    // Reads the colours that pictures blend with. Where the pane is opaque, these include what was drawn on
    // the window between the pictures.
    void ReadRow(TPoint at, TRGB* colors, int count) const;
    // Adds one row of a painting. `pixels` are the original colours, and `blended` holds what an operation
    // has made of them and of the pixels below. `weights` has three equal bytes, 0 to 255, for each pixel;
    // without weights all pixels are opaque. `blended` receives what the window has to show: the more
    // transparent the pane is below, the closer this is to the original colours.
    void CoverRow(TPoint at, const TRGB* pixels, TRGB* blended, const uint8_t* weights, int count);
    // Adds a part that has been painted on the window directly. Right and bottom are included.
    void TakeFromWindow(const TRect& part);

private:
    TPXBitmap& fWindow;
};

}
