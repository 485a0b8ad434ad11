// Exchange of images with the vision library.
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxvision.h"
#include "platform/not_built.h"

namespace pixolan {

std::shared_ptr<TPXVisionImage> TPXBitmap::GetPXVisionImage(bool) {
    // The library check runs before NotBuilt, here and in AssignPXVisionImage. Neither method
    // reads its argument or touches the pixels.
    PXVisionAvailable(false, true);
    NotBuilt("TPXBitmap::GetPXVisionImage");
}

void TPXBitmap::AssignPXVisionImage(const TPXVisionImage&) {
    PXVisionAvailable(false, true);
    NotBuilt("TPXBitmap::AssignPXVisionImage");
}

}
