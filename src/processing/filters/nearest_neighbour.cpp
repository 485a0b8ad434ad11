// Smoothing that keeps edges: of two pixels that lie opposite each other, the one more like the centre
// counts.

#include "processing/filters/local_filters.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

// Red weighs more among light colours and blue among dark ones, as the eye has it.
static int ColorDistance(TRGB a, TRGB b) {
    const int meanRed = (a.r + b.r) >> 1, red = a.r - b.r, green = a.g - b.g, blue = a.b - b.b;
    return ((meanRed + 512) * red * red >> 8) + 4 * green * green + ((767 - meanRed) * blue * blue >> 8);
}

void SymmetricNearestNeighbourBitmap(TPXBitmap& bitmap, int radius, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty() || radius < 1)
        return;
    const int width = bitmap.Width(), height = bitmap.Height();
    const auto source = CopyTo24Bit(bitmap);
    // Outside the image all is black; pairs that are out on both sides add nothing.
    const std::vector<TRGB> blackRow(static_cast<size_t>(width));
    auto rowAt = [&](int y) { return y >= 0 && y < height ? source->Row<TRGB>(y) : blackRow.data(); };
    const int reachX = std::min(radius, width), reachY = std::min(radius, height);
    const int64_t count = (radius + int64_t(1)) * (radius + int64_t(1));

    ForEachRow(WholeBitmap(bitmap), onPercent, [&](int y) {
        const TRGB* centers = rowAt(y);
        TRGB* out = bitmap.Row<TRGB>(y);
        for (int x = 0; x < width; ++x) {
            int64_t red = 0, green = 0, blue = 0;
            for (int down = 0; down <= reachY; ++down) {
                const TRGB *above = rowAt(y - down), *below = rowAt(y + down);
                for (int across = 0; across <= reachX; ++across) {
                    const TRGB first = across <= x ? above[x - across] : TRGB{};
                    const TRGB second = across < width - x ? below[x + across] : TRGB{};
                    // By arithmetic: a branch would go wrong every other time.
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
