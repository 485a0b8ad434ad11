#include "processing/component/selection_box.h"

#include <new>

#include "bitmap/mask/mask_copy.h"
#include "processing/convert/color_reduction.h"

namespace pixolan {

std::unique_ptr<TPXBitmap> CopyOfBox(const TPXBitmap& image, const TRect& box) {
    auto copy = std::make_unique<TPXBitmap>();
    copy->AssignRect(image, {box.Left, box.Top, box.Right - 1, box.Bottom - 1}, false);
    if (copy->IsEmpty() && !image.IsEmpty())
        throw std::bad_alloc();
    return copy;
}

std::unique_ptr<TPXBitmap> TakeOutBox(TPXBitmap& image, const TRect& box) {
    // Copying through a mask keeps the alpha in the fourth byte only if the mask has 1 bit per pixel.
    image.SetAlphaLocation(iaAlphaChannel);
    return CopyOfBox(image, box);
}

void AdaptToImage(TPXBitmap& piece, TPXBitmap& image, bool mayWidenImage) {
    piece.SetAlphaLocation(iaAlphaChannel);
    image.SetAlphaLocation(iaAlphaChannel);
    MatchPixelFormat(piece, image, mayWidenImage);
    if (image.HasAlphaChannel())
        piece.AlphaChannel(); // an opaque picture also covers what is transparent
}

void PutBoxBack(TPXBitmap& copy, TPXBitmap& image, const TPXMask& mask, bool mayWidenImage) {
    MatchPixelFormat(copy, image, mayWidenImage);
    if (TPXBitmap* alpha = copy.AlphaChannelOpt())
        alpha->SyncFull();
    CopyThroughMask(copy, image, mask);
}

}
