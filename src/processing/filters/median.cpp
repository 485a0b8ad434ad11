// A rank filter that keeps whole colours. The ranks of the window's lightness only decide whether a pixel
// stands out. Such a pixel is replaced by the neighbour that is closest to the neighbours' mean.

#include <algorithm>
#include <array>
#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "processing/filters/hidden_colors.h"
#include "processing/filters/local_filters.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

constexpr TRGB White{255, 255, 255};

// With this multiplier the weights of a sharpened pixel and of its neighbours cancel out.
constexpr int CancellingMultiplier = 109;

// The weights add up to 256, so white gives exactly 255 and every result is a valid index into the
// histogram.
int LightnessOf(TRGB c) {
    return (54 * c.r + 182 * c.g + 20 * c.b) >> 8;
}

// The lightness of a given rank. It is updated while the window moves.
struct TRankLevel {
    int64_t Rank;
    int Level = 0;
    int64_t Below = 0; // pixels that are darker

    // Stops at the first level at which the pixels counted so far outnumber Rank. It starts from
    // Level 0 and Below 0.
    void Find(const std::array<int64_t, 256>& histogram) {
        while (Level < 255 && Below + histogram[size_t(Level)] <= Rank)
            Below += histogram[size_t(Level++)];
    }
    // Expects Below to match the current Level already, so only the steps between the old and the
    // new level are walked. Unless it stops at 0 or 255, Below ends under Rank, and adding the
    // level's own pixels reaches it.
    void Follow(const std::array<int64_t, 256>& histogram) {
        while (Level < 255 && Below + histogram[size_t(Level)] < Rank)
            Below += histogram[size_t(Level++)];
        while (Level > 0 && Below >= Rank)
            Below -= histogram[size_t(--Level)];
    }
};

// A window that moves along one row. If a side is even, the window is one pixel larger, but the given side is
// used for counting.
class TMedianWindow {
public:
    // The row must lie at least half a window from the top and bottom. The window starts at the
    // leftmost column where it fits, with its centre at fReach.
    TMedianWindow(const TPXBitmap& source, const TMedianFilter& filter, int y)
        : fFilter(filter), fReach(filter.WindowX / 2), fCount(int64_t(filter.WindowX) * filter.WindowY),
          fX(fReach) {
        for (int row = y - filter.WindowY / 2; row <= y + filter.WindowY / 2; ++row)
            fRows.push_back(source.Row<TRGB>(row));
        // A 3 x 3 window gives ranks 2 and 6, and a Threshold of 50 leaves them there.
        int64_t lower = fCount / 4, upper = 3 * lower;
        if (filter.Operation == mfMedianFilter) {
            const int64_t widening = std::clamp<int64_t>(filter.Threshold, -10000, 10000) - 50;
            lower -= widening * lower / 50;
            upper += widening * lower / 50;
        }
        fLevels = {{{lower}, {fCount / 2}, {upper}}};
        // All levels are still 0 here, so counting leaves Below at 0, as Find needs.
        for (int x = 0; x <= 2 * fReach; ++x)
            CountColumn(x, 1);
        for (TRankLevel& level : fLevels)
            level.Find(fHistogram);
    }

    // The leaving column is subtracted before fX changes. The levels follow last, once histogram
    // and Below agree again.
    void MoveRight() {
        CountColumn(fX - fReach, -1);
        CountColumn(++fX + fReach, 1);
        for (TRankLevel& level : fLevels)
            level.Follow(fHistogram);
    }

    TRGB Filtered() const {
        const TRGB c = Center();
        const int median = fLevels[1].Level;
        const int64_t threshold = int64_t(fFilter.Threshold) * 256 / 100;
        // A Brightness of 50 is neutral, 0 subtracts 255 and 100 adds 255.
        const double n = double(fCount), brightness = (fFilter.Brightness - 50.0) * 5.1;
        switch (fFilter.Operation) {
        case mfSharpen: {
            // With 9 pixels and a Multiplier of 9 the weight is 41. A value of 100 among
            // neighbours of 60 becomes (4100 - 540) / 32, about 111.
            const double weight = 1 + (6.36 - (fFilter.Multiplier * 0.04 + 1)) * (n - 1);
            auto sharpened = [&](int own, int around) {
                return ClampByte(TruncCoordinate((own * weight - around * n) / (weight - n) + brightness));
            };
            const TRGB around = TypicalNeighbour();
            return {sharpened(c.b, around.b), sharpened(c.g, around.g), sharpened(c.r, around.r)};
        }
        case mfEdgeExtract: {
            // With 9 pixels, Contrast, Brightness and Threshold at 50, each step of green above
            // the median adds about 28. Four steps leave 143, not below 128, so the pixel is
            // white; five leave about 115, so it is black.
            const double edge = (c.g - median) * n * (fFilter.Contrast * 0.5 / (n - 1)) + brightness;
            return 255 - ClampByte(TruncCoordinate(edge)) < threshold ? TRGB{} : White;
        }
        default:
            const int distance =
                std::max({std::abs(c.r - median), std::abs(c.g - median), std::abs(c.b - median)});
            // A Threshold of 0 replaces every pixel, however little it stands out.
            return threshold != 0 && distance < fLevels[2].Level - fLevels[0].Level ? c : TypicalNeighbour();
        }
    }

private:
    TRGB Center() const { return fRows[fRows.size() / 2][fX]; }

    // Below is adjusted against each level's present value, so this must run before the levels
    // move.
    void CountColumn(int x, int change) {
        for (const TRGB* row : fRows) {
            const int lightness = LightnessOf(row[x]);
            fHistogram[size_t(lightness)] += change;
            for (TRankLevel& level : fLevels)
                level.Below += lightness < level.Level ? change : 0;
            fRed += change * row[x].r;
            fGreen += change * row[x].g;
            fBlue += change * row[x].b;
        }
    }

    // Returns the first of the neighbours that are closest to their mean.
    TRGB TypicalNeighbour() const {
        auto mean = [&](int64_t sum, int own) {
            // An even side makes the window hold more pixels than fCount, so the quotient can
            // exceed 255. For 2 x 1, two neighbours are summed but divided by 1.
            return int(std::min<int64_t>((sum - own) / (fCount - 1), 255));
        };
        const TRGB center = Center();
        const int red = mean(fRed, center.r), green = mean(fGreen, center.g), blue = mean(fBlue, center.b);
        TRGB typical = White;
        int closest = INT32_MAX;
        for (size_t row = 0; row < fRows.size() && closest > 0; ++row)
            for (int x = fX - fReach; x <= fX + fReach; ++x) {
                const TRGB c = fRows[row][x];
                const int distance = std::abs(c.r - red) + std::abs(c.g - green) + std::abs(c.b - blue);
                // The centre is skipped by position, not by colour, so an equal neighbour can
                // still win.
                if (distance < closest && (x != fX || row != fRows.size() / 2)) {
                    closest = distance;
                    typical = c;
                }
            }
        return typical;
    }

    const TMedianFilter& fFilter;
    int fReach;
    int64_t fCount;
    int fX;
    // These point into the source bitmap, which must outlive the window.
    std::vector<const TRGB*> fRows;
    std::array<int64_t, 256> fHistogram{};
    std::array<TRankLevel, 3> fLevels; // lower, middle, upper
    int64_t fRed = 0, fGreen = 0, fBlue = 0;
};

}

// At least two pixels are required because the filters divide by the count less one.
bool TMedianFilter::IsUsable() const {
    return WindowX >= 1 && WindowY >= 1 && (WindowX > 1 || WindowY > 1) &&
           (Operation != mfSharpen || Multiplier != CancellingMultiplier);
}

void MedianFilterBitmap(TPXBitmap& bitmap, const TRect& region, const TMedianFilter& filter,
                        const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    if (bitmap.PixelFormat() != px24RGB || area.IsEmpty() || !filter.IsUsable())
        return;
    SpreadVisibleColors(bitmap, area);
    // Windows read this copy, so results already written to the bitmap never influence later
    // pixels.
    const auto source = CopyTo24Bit(bitmap);
    // Where the window would leave the image, pixels stay unchanged, or show no edges.
    const int reachX = filter.WindowX / 2, reachY = filter.WindowY / 2;
    const TRect inner{reachX, reachY, bitmap.Width() - reachX, bitmap.Height() - reachY};
    ForEachRow(area, onPercent, [&](int y) {
        TRGB* out = bitmap.Row<TRGB>(y);
        if (filter.Operation == mfEdgeExtract)
            std::fill(out + area.Left, out + area.Right, White);
        // This also fails for a bitmap narrower than the window, so the constructor never reads
        // past a row's end.
        if (!inner.Contains({inner.Left, y}))
            return;
        TMedianWindow window(*source, filter, y);
        // Starts at the inner edge even if the area begins further right, because the window can
        // only move one column at a time from there.
        for (int x = inner.Left; x < std::min(inner.Right, area.Right); ++x) {
            if (x > inner.Left)
                window.MoveRight();
            if (x >= area.Left)
                out[x] = window.Filtered();
        }
    });
}

}
