// A place in the window, and the pixel of the picture that was there.
#pragma once

#include "platform/geometry.h"

namespace pixolan {

class TPixolanView;

// A place of the mouse that stays on its pixel of the picture when the view scrolls or zooms.
class TPinnedPoint {
public:
    TPinnedPoint() = default;
    TPinnedPoint(TPixolanView& view, TPoint client);

    TPoint Client() const;
    TPoint Pixel() const { return fPixel; }
    // In the window, whatever has happened to the picture since.
    TPoint Given() const { return fClient; }

private:
    TPixolanView* fView = nullptr;
    TPoint fClient;
    TPoint fPixel;
};

}
