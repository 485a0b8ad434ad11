#include <algorithm>
#include <cmath>

#include "processing/filters/edges.h"
#include "processing/filters/hidden_colors.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

// The outermost pixels have no neighbours to compare with and stay black.
void SobelBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty())
        return;
    const int width = bitmap.Width(), height = bitmap.Height();
    TPXBitmap gray, edges;
    // A bitmap that is kept in a TBitmap, to be painted on, doesn't become grey.
    const TPXPixelFormat format = bitmap.Location() == pxTBitmap ? px24RGB : px8g;
    AllocateBitmap(edges, width, height, format, 0);
    bitmap.StretchValues();                  // edges are searched in what is visible
    bitmap.SetAlphaLocation(iaAlphaChannel); // the edges have no fourth byte
    SpreadVisibleColors(bitmap);
    CopyInFormat(bitmap, gray, px8g);

    const int channels = edges.BitCount() / 8;
    RunInBands(width, height, [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        for (int y = first; y < end; ++y) {
            if (band == 0)
                report.BitmapRow(y, end);
            if (y == 0 || y == height - 1)
                continue;
            const uint8_t *above = gray.Scanline(y - 1), *row = gray.Scanline(y),
                          *below = gray.Scanline(y + 1);
            uint8_t* out = edges.Scanline(y);
            for (int x = 1; x < width - 1; ++x) {
                const int across = above[x + 1] + 2 * row[x + 1] + below[x + 1] - above[x - 1] -
                                   2 * row[x - 1] - below[x - 1];
                const int down =
                    below[x - 1] + 2 * below[x] + below[x + 1] - above[x - 1] - 2 * above[x] - above[x + 1];
                const int strength = int(std::sqrt(double(across * across + down * down)) / 4);
                std::fill_n(out + int64_t(x) * channels, channels, uint8_t(std::min(strength, 255)));
            }
        }
    });
    bitmap.TakePixels(edges);
}

}
