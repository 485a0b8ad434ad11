/*
 * Finds colours by range and replaces them, colours greys from a map, and weakens strong reds.
 * Counting and replacing by HSV share one pass over the rows, which tells a visitor for each pixel
 * whether it matches. The other functions hand a rule for a single colour to `ChangeColors`.
 */
#include "processing/tone/color_ranges.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "foundation/pxsettings.h"
#include "processing/rows/color_passes.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_passes.h"

namespace pixolan {

// A range whose first value is above its last matches nothing, so hues from 350 to 10 need two
// calls.
static bool IsWithin(int value, int first, int last) {
    return value >= first && value <= last;
}

void CastColorRangeBitmap(TPXBitmap& bitmap, const TRect& region, TRGB first, TRGB last, TRGB replacement,
                          const TPercentEvent& onPercent) {
    ChangeColors(bitmap, region, onPercent, [=](TRGB& c) {
        if (IsWithin(c.r, first.r, last.r) && IsWithin(c.g, first.g, last.g) &&
            IsWithin(c.b, first.b, last.b))
            c = replacement;
    });
}

// Calls `visit` with each pixel and whether it lies within the range. Returns the number of visible pixels
// within it.
template <typename Bitmap, typename Visit>
static int64_t MatchHSVRange(Bitmap& bitmap, const TRect& region, const THSVRange& range,
                             const TPercentEvent& onPercent, Visit visit) {
    if (bitmap.PixelFormat() != px24RGB)
        return 0;
    const TRect area = ClipToBitmap(region, bitmap);
    const TOpacities opacities(bitmap);
    // Rows may be handled by several threads, so the total is atomic. Each row counts for itself
    // and adds to it once.
    std::atomic<int64_t> matches = 0;
    ForEachRow(area, onPercent, [&](int y) {
        int inRow = 0;
        for (int x = area.Left; x < area.Right; ++x) {
            auto& color = bitmap.template Row<TRGB>(y)[x];
            const THSV hsv = TRGBToHSV(color);
            const bool isMatch = IsWithin(hsv.H, range.First.H, range.Last.H) &&
                                 IsWithin(hsv.S, range.First.S, range.Last.S) &&
                                 IsWithin(hsv.V, range.First.V, range.Last.V);
            // Hidden pixels aren't counted, but they are still visited and so may be recoloured.
            inRow += isMatch && !opacities.IsHidden(x, y);
            visit(color, isMatch);
        }
        matches += inRow;
    });
    return matches;
}

int64_t CountHSVRange(const TPXBitmap& bitmap, const TRect& region, const THSVRange& range,
                      const TPercentEvent& onPercent) {
    return MatchHSVRange(bitmap, region, range, onPercent, [](TRGB, bool) {});
}

int64_t ReplaceHSVRange(TPXBitmap& bitmap, const TRect& region, const THSVRange& range,
                        std::optional<TRGB> matchColor, std::optional<TRGB> nonMatchColor,
                        const TPercentEvent& onPercent) {
    return MatchHSVRange(bitmap, region, range, onPercent, [&](TRGB& color, bool isMatch) {
        // Without a new colour for its case, the pixel is given its own colour again.
        color = (isMatch ? matchColor : nonMatchColor).value_or(color);
    });
}

void MapGrayToColorBitmap(TPXBitmap& bitmap, const TRect& region, std::span<const TRGB> map) {
    if (map.empty())
        return;
    std::array<TRGB, 256> colors;
    // Three entries cover the greys 0..85, 86..170 and 171..255. The index stays below the size of
    // the map, and a map of more than 256 entries is sampled.
    for (size_t grey = 0; grey < 256; ++grey)
        colors[grey] = map[grey * map.size() / 256];
    // The weights are percentages, hence the division by 100. They are fetched once for all
    // pixels.
    const auto weights = PXGlobalSettings().GetColorToGrayCoefficients();
    ChangeColors(bitmap, region, {}, [&colors, weights](TRGB& c) {
        c = colors[ClampByte((c.r * weights.Red + c.g * weights.Green + c.b * weights.Blue) / 100)];
    });
}

void RemoveRedEyesBitmap(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent) {
    ChangeColors(bitmap, region, onPercent, [](TRGB& c) {
        // Pupils lean towards purple, skin towards orange.
        const double purple = std::clamp(std::sqrt(double(c.b) / std::max<int>(c.g, 1)), 0.5, 1.5);
        // The lower limits of 1 prevent a division by zero in colours without green or blue.
        const double redness = double(c.r) / std::max(c.g + c.b, 1) * purple;
        if (redness <= 0.7)
            return;
        // The effect sets in smoothly: at a redness of 0.7 the factor is 1 and the loss 0. For red
        // 200 with green and blue 50, the redness is 2 and the factor 0.025, so nearly all red
        // goes, half of the blue and a quarter of the green.
        const double factor = std::max(0.0, 1.775 - (0.75 * redness + 0.25)), loss = 1 - factor * factor;
        auto weaken = [](uint8_t level, double share) { return ClampByte(RoundToEven(level * (1 - share))); };
        c = {weaken(c.b, loss / 2), weaken(c.g, loss / 4), weaken(c.r, loss)};
    });
}

}
