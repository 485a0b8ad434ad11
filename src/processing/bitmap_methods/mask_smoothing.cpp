#include <algorithm>

#include "bitmap/mask/mask.h"
#include "processing/filters/blur.h"
#include "processing/resample/resampling.h"

namespace pixolan {

void TPXMask::ApplyFeathering(double radius) {
    if (fBitsPerPixel != 8 || IsEmpty())
        return;
    Bits(); // which are made on first use
    std::vector<uint8_t> soft = fBits;
    TPXBitmap view;
    view.EncapsulateMemory(soft.data(), fWidth, fHeight, px8g);
    int reach = std::clamp(int(std::min(radius, double(INT16_MAX)) * 5), 1, std::max(fWidth, fHeight));
    TRect region{X1 - reach, Y1 - reach, X2 + reach + 1, Y2 + reach + 1};
    GaussianBlurGray8Rect(view, Intersection(region, {0, 0, fWidth, fHeight}), radius);
    fBits.swap(soft);
    SyncRect();
    SyncFull();
}

void TPXMask::ApplyAntiAliasing(TResampleFilter filter) {
    if (filter == rfNone || fWidth == 0 || fHeight == 0)
        return;
    TPXBitmap picture;
    picture.CopyFromTPXMask(this);
    AntialiasBySupersampling(picture, filter);
    picture.CopyToTPXMask(*this);
    SyncRect();
    SyncFull();
}

}
