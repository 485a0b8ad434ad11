/*
 * Averages red, green and blue over a whole bitmap on a scale of 0 to 255. Samples of 16 bits are
 * scaled down one by one, while other formats are read as TRGB rows. The mean of each row goes
 * into a total, which is divided by the height at the end. Alpha plays no part.
 */
#include "processing/bands.h"
#include "processing/pixelrows.h"
#include "processing/statistics.h"

namespace pixolan {

// Rows are cut to whole numbers before they are added up.
TChannelAverages CalcAverageRGBAll(const TPXBitmap& bitmap) {
    int width = bitmap.Width(), height = bitmap.Height();
    // Width and height are divisors below, so an empty bitmap returns the defaults.
    if (bitmap.IsEmpty())
        return {};
    TColorRows colors(bitmap);
    std::array<int64_t, 3> total{}; // red, green, blue
    for (int y = 0; y < height; ++y) {
        std::array<int64_t, 3> sum{};
        switch (bitmap.PixelFormat()) {
        case px16g: {
            const uint16_t* p = bitmap.Row<uint16_t>(y);
            for (int x = 0; x < width; ++x)
                sum[0] += p[x] / 257;
            // The single grey sum serves as red, green and blue.
            sum[1] = sum[2] = sum[0];
            break;
        }
        case px48RGB: {
            const TRGB48* p = bitmap.Row<TRGB48>(y);
            for (int x = 0; x < width; ++x) {
                sum[0] += p[x].r / 257;
                sum[1] += p[x].g / 257;
                sum[2] += p[x].b / 257;
            }
            break;
        }
        default: {
            const TRGB* p = colors[y];
            for (int x = 0; x < width; ++x) {
                sum[0] += p[x].r;
                sum[1] += p[x].g;
                sum[2] += p[x].b;
            }
        }
        }
        for (size_t c = 0; c < 3; ++c)
            total[c] += sum[c] / width;
    }
    return {int(total[0] / height), int(total[1] / height), int(total[2] / height)};
}

}
