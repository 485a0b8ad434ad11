// Smoothing that keeps edges: of two pixels on opposite sides of the centre, only the one that is more
// similar to it counts.

#include <algorithm>

#include "processing/filters/hidden_colors.h"
#include "processing/filters/local_filters.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

// Red counts more among light colours and blue among dark ones, as for the human eye.
static int ColorDistance(TRGB a, TRGB b) {
    const int meanRed = (a.r + b.r) >> 1, red = a.r - b.r, green = a.g - b.g, blue = a.b - b.b;
    return ((meanRed + 512) * red * red >> 8) + 4 * green * green + ((767 - meanRed) * blue * blue >> 8);
}

void SymmetricNearestNeighbourBitmap(TPXBitmap& bitmap, int radius, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty() || radius < 1)
        return;
    const int width = bitmap.Width(), height = bitmap.Height();
    SpreadVisibleColors(bitmap);
    const auto source = CopyTo24Bit(bitmap);
    // Beyond the borders, the outermost pixels are repeated.
    auto rowAt = [&](int y) { return source->Row<TRGB>(std::clamp(y, 0, height - 1)); };
    const int reachX = std::min(radius, width), reachY = std::min(radius, height);
    const int64_t count = (reachX + int64_t(1)) * (reachY + int64_t(1));

    ForEachRow(WholeBitmap(bitmap), onPercent, [&](int y) {
        const TRGB* centers = rowAt(y);
        TRGB* out = bitmap.Row<TRGB>(y);
        for (int x = 0; x < width; ++x) {
            int64_t red = 0, green = 0, blue = 0;
            for (int down = 0; down <= reachY; ++down) {
                const TRGB *above = rowAt(y - down), *below = rowAt(y + down);
                for (int across = 0; across <= reachX; ++across) {
                    const TRGB first = above[std::max(x - across, 0)];
                    const TRGB second = below[std::min(x + across, width - 1)];
                    // Calculated without a branch, which would be mispredicted half of the time.
                    const int isFirst = ColorDistance(centers[x], first) < ColorDistance(centers[x], second);
                    red += second.r + isFirst * (first.r - second.r);
                    green += second.g + isFirst * (first.g - second.g);
                    blue += second.b + isFirst * (first.b - second.b);
                }
            }
            out[x] = {uint8_t(blue / count), uint8_t(green / count), uint8_t(red / count)};
        }
    });
}

}
