/*
 * Measures how much neighbouring rows differ to recognise interlaced frames, and removes one field
 * by copying rows upwards, in the pixels as in the alpha channel.
 */
#include "processing/filters/deinterlacing.h"

#include <cstdlib>
#include <cstring>

#include "processing/filters/hidden_colors.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

bool LooksInterlaced(const TPXBitmap& bitmap) {
    const auto visible = WithVisibleColors(bitmap);
    TGrayRows evenRows(*visible), oddRows(*visible);
    int64_t difference = 0; // over half the pixels
    for (int y = 0; y < bitmap.Height() - 2; y += 2) {
        const uint8_t *even = evenRows[y], *odd = oddRows[y + 1];
        for (int x = 0, width = bitmap.Width(); x < width; ++x)
            difference += std::abs(even[x] - odd[x]);
    }
    // About half the pixels were compared, so 5 per pixel of the whole bitmap means 10 per
    // comparison.
    return difference > int64_t(5) * bitmap.Width() * bitmap.Height();
}

void DiscardOneField(TPXBitmap& bitmap) {
    // With 6 rows, row 5 goes to 4 and row 3 to 2.
    for (int y = bitmap.Height() - 1; y > 1; y -= 2)
        std::memcpy(bitmap.Scanline(y - 1), bitmap.Scanline(y), size_t(bitmap.RowLen()));
    if (TPXBitmap* alpha = bitmap.AlphaChannelOpt()) {
        bitmap.SyncAlphaChannel();
        DiscardOneField(*alpha);
        alpha->SyncFull();
    }
}

}
