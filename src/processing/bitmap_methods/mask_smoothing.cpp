/*
 * Softens the edges of a mask, either by a Gaussian blur or by supersampling. Both work on the box
 * plus a margin, cut to the mask, on gray pixels outside the mask's own bits. Since the selection
 * may grow or shrink, the box and the full state are synchronized at the end.
 */
#include <algorithm>

#include "bitmap/mask/mask.h"
#include "processing/filters/blur.h"
#include "processing/resample/resampling.h"

namespace pixolan {

void TPXMask::ApplyFeathering(double radius) {
    if (fBitsPerPixel != 8 || IsEmpty())
        return;
    Bits(); // creates the bits on first use
    std::vector<uint8_t> soft = fBits;
    TPXBitmap view;
    view.EncapsulateMemory(soft.data(), fWidth, fHeight, px8g);
    // A radius of 2.5 reaches 12 pixels. The radius is capped before the conversion so that a huge
    // one can't overflow an int.
    int reach = std::clamp(int(std::min(radius, double(INT16_MAX)) * 5), 1, std::max(fWidth, fHeight));
    TRect region{X1 - reach, Y1 - reach, X2 + reach + 1, Y2 + reach + 1};
    GaussianBlurGray8Rect(view, Intersection(region, {0, 0, fWidth, fHeight}), radius);
    fBits.swap(soft);
    SyncRect();
    SyncFull();
}

void TPXMask::ApplyAntiAliasing(TResampleFilter filter) {
    if (filter == rfNone || IsEmpty())
        return;
    constexpr int Reach = 8; // of the widest filter
    const TRect part =
        Intersection({X1 - Reach, Y1 - Reach, X2 + Reach + 1, Y2 + Reach + 1}, {0, 0, fWidth, fHeight});
    const bool hasLevels = fBitsPerPixel == 8;
    TPXBitmap picture(part.Width(), part.Height(), px8g);
    for (int y = 0; y < part.Height(); ++y) {
        uint8_t* row = picture.Scanline(y);
        for (int x = 0; x < part.Width(); ++x) {
            const int value = TPXMask::GetPixel(part.Left + x, part.Top + y);
            // Masks without levels become 0 or 255 here and are cut at 128 when written back.
            row[x] = uint8_t(hasLevels || value == 0 ? value : 255);
        }
    }
    AntialiasBySupersampling(picture, filter);
    for (int y = 0; y < part.Height(); ++y) {
        const uint8_t* row = picture.Scanline(y);
        for (int x = 0; x < part.Width(); ++x)
            TPXMask::SetPixel(part.Left + x, part.Top + y, hasLevels ? row[x] : row[x] >= 128);
    }
    SyncRect();
    SyncFull();
}

}
