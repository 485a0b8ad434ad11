#include "processing/component/selection_box.h"

#include "bitmap/mask/mask.h"
#include "processing/convert/color_reduction.h"
#include "processing/rows/allocation.h"

namespace pixolan {

std::unique_ptr<TPXBitmap> CopyOfBox(TPXBitmap& image, const TRect& box, bool withAlpha) {
    // A mask carries the fourth byte over only where it has one bit a pixel.
    if (withAlpha)
        image.SetAlphaLocation(iaAlphaChannel);
    auto copy = NewBitmap(box.Width(), box.Height(), image.PixelFormat());
    image.CopyPaletteTo(*copy);
    image.CopyRectTo(*copy, box.Left, box.Top, 0, 0, box.Width(), box.Height(), withAlpha);
    return copy;
}

void PutBoxBack(TPXBitmap& copy, TPXBitmap& image, const TPXMask& mask, bool mayWidenImage) {
    MatchPixelFormat(copy, image, mayWidenImage);
    mask.CopyPXBitmap(image, copy, false, true, false);
    const TPXBitmap* oldAlpha = image.AlphaChannelOpt();
    TPXBitmap* newAlpha = copy.AlphaChannelOpt();
    if (!newAlpha || (newAlpha->SyncFull() && (!oldAlpha || oldAlpha->Full())))
        return;
    TPXBitmap& alpha = *image.AlphaChannel();
    mask.CopyPXBitmap(alpha, *newAlpha, false, true, false);
    alpha.SyncFull();
}

}
