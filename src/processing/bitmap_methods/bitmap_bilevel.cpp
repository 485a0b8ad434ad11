/*
 * Makes an image bilevel by a threshold or, if the dither method is pxOrdered, by dithering a
 * px24RGB copy, which leaves the source unchanged, and copying the result into this bitmap.
 */
#include "bitmap/pxxBitmaps.h"
#include "processing/convert/bilevel.h"

namespace pixolan {

void TPXBitmap::ConvertToBilevel(const TPXBitmap& source) {
    if (fDefaultDitherMethod != pxOrdered) {
        ThresholdToBilevel(source, *this, ThresholdMeanGray);
        return;
    }
    TPXBitmap dithered(source.Width(), source.Height(), px24RGB);
    if (source.PixelFormat() == px24RGB)
        source.CopyRectTo(dithered, 0, 0, 0, 0, fWidth, fHeight);
    else
        dithered.ConvertRows(source);
    DitherToBWOrdered(dithered);
    dithered.CopyRectTo(*this, 0, 0, 0, 0, fWidth, fHeight);
}

}
