/*
 * Counts the colours of a region's pixels and returns the most frequent ones with their share in
 * percent. One pass fills the counts: two classes for px1g, a map keyed by the packed colour for
 * px24RGB. Other formats give an empty list. The filter runs after the counting, so the shares
 * still refer to all counted pixels and may add up to less than 100.
 */
#include <algorithm>

#include "foundation/colors/color_spaces.h"
#include "foundation/containers/lists.h"
#include "processing/analysis/statistics.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

namespace {

// Both limits are exclusive, so a colour exactly at a limit stays. A limit of -1 or less switches
// its test off.
bool IsExcluded(TRGB color, const TColorFilter& filter) {
    double lightness = TRGBLightness(color);
    if ((filter.ExcludeLighterThan > -1 && lightness > filter.ExcludeLighterThan) ||
        (filter.ExcludeDarkerThan > -1 && lightness < filter.ExcludeDarkerThan))
        return true;
    return std::any_of(filter.ExcludeColors.begin(), filter.ExcludeColors.end(),
                       [&](TColor excluded) { return excluded == color.ToColor(); });
}

}

std::vector<TColorShare> FindDominantColors(const TPXBitmap& bitmap, const TRect& region, int count,
                                            const TColorFilter& filter) {
    TRect part = ClipToBitmap(region, bitmap);
    if (part.IsEmpty() || count < 1)
        return {};
    const TOpacities opacities(bitmap);
    double pixels = 0;
    std::vector<TColorShare> found;
    if (bitmap.PixelFormat() == px1g) {
        double white = 0;
        for (int y = part.Top; y < part.Bottom; ++y)
            opacities.ForEachSeen(y, part.Left, part.Right, [&](int x) {
                ++pixels;
                white += bitmap.Pixels_px1g(x, y);
            });
        // Without any counted pixel the list stays empty, which avoids dividing 0 by 0.
        if (pixels > 0)
            found = {{clWhite, white / pixels * 100}, {clBlack, (pixels - white) / pixels * 100}};
    } else if (bitmap.PixelFormat() == px24RGB) {
        TPXIntegerMap counts;
        for (int y = part.Top; y < part.Bottom; ++y) {
            const TRGB* row = bitmap.Row<TRGB>(y);
            opacities.ForEachSeen(y, part.Left, part.Right, [&](int x) {
                ++pixels;
                // The key holds red in its high byte, so orange (255, 128, 0) becomes 0xFF8000.
                // ColorSwapRB turns it into the TColor order when the list is built.
                ++counts.Insert(int32_t(row[x].r << 16 | row[x].g << 8 | row[x].b)).Value;
            });
        }
        for (bool more = counts.IterateBegin(); more; more = counts.IterateNext())
            found.push_back(
                {ColorSwapRB(TColor(counts.IterateGetKey())), counts.IterateGetValue() / pixels * 100});
    }
    // Of equally frequent colours, the one that was found first wins.
    std::erase_if(found, [&](const TColorShare& share) {
        // A px1g region of a single colour has an entry of 0 percent for the other one, which is
        // dropped here.
        return share.Percentage == 0 || IsExcluded(ColorToTRGB(share.Color), filter);
    });
    std::stable_sort(found.begin(), found.end(),
                     [](const TColorShare& a, const TColorShare& b) { return a.Percentage > b.Percentage; });
    if (found.size() > size_t(count))
        found.resize(size_t(count));
    return found;
}

}
