/*
 * Returns the given coordinate on each axis while it still shows the remembered pixel, so rounding
 * can't shift it, and otherwise converts the pixel back.
 */
#include "viewer/layout/pinned_point.h"

#include "viewer/pixolanview.h"

namespace pixolan {

TPinnedPoint::TPinnedPoint(TPixolanView& view, TPoint client)
    : fView(&view), fClient(client), fPixel{view.XScr2Bmp(client.X), view.YScr2Bmp(client.Y)} {}

TPoint TPinnedPoint::Client() const {
    if (!fView)
        return {};
    return {fView->XScr2Bmp(fClient.X) == fPixel.X ? fClient.X : fView->XBmp2Scr(fPixel.X),
            fView->YScr2Bmp(fClient.Y) == fPixel.Y ? fClient.Y : fView->YBmp2Scr(fPixel.Y)};
}

}
