// A painter for one drawing call of a smooth canvas.
#pragma once

#include "bitmap/pxgdiplus.h"

namespace pixolan {

// Coordinates refer to the centres of pixels, as callers count them.
class TSmoothPainting {
public:
    // `area` is what the call may touch, without the pen's width; null means everything.
    explicit TSmoothPainting(TPXCanvas& canvas, const QRectF& area = {});

    QPainter* operator->() { return &*fPainting; }
    QPainter& operator*() { return *fPainting; }

    // For edges that lie between pixels: coordinates refer to the corners of pixels until the painting ends.
    void UsePixelCorners();

private:
    static TCanvas::TState StateOf(const TPXCanvas& canvas);

    TPainting fPainting;
    bool fIsShifted;
};

}
