// A place in the window, and the pixel of the picture that was there.
#pragma once

#include "platform/geometry.h"

namespace pixolan {

class TPixolanView;

// A mouse position that stays on its pixel of the picture when the view scrolls or zooms.
class TPinnedPoint {
public:
    TPinnedPoint() = default;
    TPinnedPoint(TPixolanView& view, TPoint client);

    TPoint Client() const;
    TPoint Pixel() const { return fPixel; }
    // Returns the original place in the window, wherever the pixel is now.
    TPoint Given() const { return fClient; }

private:
    TPixolanView* fView = nullptr;
    TPoint fClient;
    TPoint fPixel;
};

}
