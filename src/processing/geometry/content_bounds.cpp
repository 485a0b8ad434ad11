// Finding the part of a picture that is worth keeping.

#include <algorithm>
#include <cmath>
#include <vector>

#include "foundation/colors/palettes.h"
#include "processing/geometry/cropping.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

// All sides are inclusive, so a right of -1 with a left of 0 spans no column, whereas a box around
// one pixel at the corner is {0, 0, 0, 0}.
constexpr TRect NoContent{0, 0, -1, -1};

// One byte per pixel: 1 if its colour is visible and differs from the background.
class TContentMap {
public:
    // Judges the colours once up front, so that the searches below can run over the same lines
    // repeatedly and just read bytes.
    TContentMap(const TPXBitmap& bitmap, TRGB background, int tolerance)
        : fWidth(bitmap.Width()), fPixels(int64_t(bitmap.Width()) * bitmap.Height()) {
        TColorRows rows(bitmap);
        const TOpacities opacities(bitmap);
        for (int y = 0; y < bitmap.Height(); ++y) {
            const TRGB* row = rows[y];
            uint8_t* out = fPixels.Data() + int64_t(y) * fWidth;
            // The callback below runs for seen pixels alone, so the bytes of hidden ones need
            // their 0 beforehand.
            if (opacities.MayHide())
                std::fill_n(out, fWidth, uint8_t(0));
            opacities.ForEachSeen(
                y, 0, fWidth, [&](int x) { out[x] = !ColorsWithinTolerance(row[x], background, tolerance); });
        }
    }
    const uint8_t* Row(int y) const { return fPixels.Data() + int64_t(y) * fWidth; }

private:
    int fWidth;
    TScratch<uint8_t> fPixels;
};

// Returns the column, going by `step` from `from` to before `end`, at which the content reaches `needed`
// pixels, or `end` if there is none.
int ColumnReaching(const uint8_t* row, int from, int end, int step, int needed) {
    // The count is tested just at content pixels, so a `needed` of 0 acts like 1. For the row 0 1
    // 0 1 1 and `needed` 2, going right from 0 gives column 3, and going left from 4 gives 3 as
    // well.
    int count = 0;
    for (int x = from; x != end; x += step)
        if (row[x] && ++count >= needed)
            return x;
    return end;
}

}

TRect FindAutoCropBounds(const TPXBitmap& bitmap, TRGB background, int tolerance, double threshold) {
    int width = bitmap.Width(), height = bitmap.Height();
    if (bitmap.IsEmpty())
        return NoContent;
    TContentMap content(bitmap, background, tolerance);
    // With a width of 200 and a threshold of 0.02, a row needs 4 content pixels to count. A
    // threshold of 0 makes one pixel enough.
    int needed = RoundToEven(width * std::clamp(threshold, 0.0, 1.0));
    int top = 0;
    while (top < height && ColumnReaching(content.Row(top), 0, width, 1, needed) == width)
        ++top;
    if (top == height)
        return NoContent;
    // Needs no check for the picture's start: the row at `top` has enough content, so the loop
    // ends there at the latest.
    int bottom = height - 1;
    while (ColumnReaching(content.Row(bottom), 0, width, 1, needed) == width)
        --bottom;

    // The row at `top` is known to reach `needed`, so this is a real column and not `width`. The
    // minimum over the rows can then only move it outwards.
    int left = ColumnReaching(content.Row(top), 0, width, 1, needed);
    int neededInColumns = RoundToEven((height - top) * std::clamp(threshold, 0.0, 1.0));
    for (int y = top; y < height; ++y)
        left = std::min(left, ColumnReaching(content.Row(y), 0, width, 1, neededInColumns));
    // Starting at `left` keeps the box at least one column wide. A row without enough content
    // yields `left - 1` below, which the maximum ignores.
    int right = left;
    for (int y = top; y < height; ++y) {
        int x = ColumnReaching(content.Row(y), width - 1, left - 1, -1, neededInColumns);
        right = std::max(right, x);
    }
    return {left, top, right, bottom};
}

TRect FindInnerCropBounds(const TPXBitmap& bitmap, TRGB background, int tolerance, double threshold) {
    TRect whole{0, 0, bitmap.Width() - 1, bitmap.Height() - 1};
    if (bitmap.IsEmpty())
        return whole;
    TContentMap content(bitmap, background, tolerance);
    // The share is relative to the length of the line minus one pixel. A line of a single pixel is no
    // background.
    auto isBackground = [&](int count, int first, int last) {
        // With a threshold of 0.5, 60 background pixels in a line of 101 give 0.6, which is
        // background. A line that is background throughout gives 1.01 and so exceeds even a
        // threshold of 1.
        return last > first && double(count) / (last - first) > threshold;
    };
    auto row = [&](const TRect& r, int y) {
        int count = 0;
        for (int x = r.Left; x <= r.Right; ++x)
            count += !content.Row(y)[x];
        return isBackground(count, r.Left, r.Right);
    };
    auto column = [&](const TRect& r, int x) {
        int count = 0;
        for (int y = r.Top; y <= r.Bottom; ++y)
            count += !content.Row(y)[x];
        return isBackground(count, r.Top, r.Bottom);
    };
    TRect r = whole;
    do {
        // All four sides are judged on the same rectangle before any of them moves, so the result
        // doesn't depend on their order.
        bool top = row(r, r.Top), left = column(r, r.Left), bottom = row(r, r.Bottom),
             right = column(r, r.Right);
        if (!top && !left && !bottom && !right)
            return r;
        // Each flag adds 0 or 1, so a side moves by at most one pixel per round. If the upper and
        // right sides of {0, 0, 99, 49} are background, {0, 1, 98, 49} is judged next.
        r = {r.Left + left, r.Top + top, r.Right - right, r.Bottom - bottom};
    } while (r.Left < r.Right && r.Top < r.Bottom);
    return whole;
}

TRect FindBorderByProfiles(const TPXBitmap& bitmap, double borderRate) {
    int width = bitmap.Width(), height = bitmap.Height();
    if (bitmap.IsEmpty() || borderRate <= 0)
        return {0, 0, width - 1, height - 1};
    std::vector<int64_t> rowSums(static_cast<size_t>(height)), columnSums(static_cast<size_t>(width));
    TColorRows rows(bitmap);
    const TOpacities opacities(bitmap);
    for (int y = 0; y < height; ++y) {
        const TRGB* row = rows[y];
        // Hidden pixels add nothing to either profile and thus weigh like black ones.
        opacities.ForEachSeen(y, 0, width, [&](int x) {
            int gray = (row[x].r + row[x].g + row[x].b) / 3;
            rowSums[size_t(y)] += gray;
            columnSums[size_t(x)] += gray;
        });
    }
    // Finds the first place from each end where two neighbours are near the mean.
    auto ends = [&](const std::vector<int64_t>& sums) {
        double mean = 0;
        for (int64_t sum : sums)
            mean += double(sum) / double(sums.size());
        // The allowed distance is a share of the mean: with a mean of 1000 and a rate of 4, sums
        // above 750 and below 1250 are near.
        auto near = [&](int i) { return std::fabs(double(sums[size_t(i)]) - mean) < mean / borderRate; };
        int last = int(sums.size()) - 1;
        int low = 0, high = last;
        // Stopping at `last` keeps `low + 1` within the sums; the check for 0 does the same for
        // `high - 1`.
        while (low < last && !(near(low) && near(low + 1)))
            ++low;
        while (high > 0 && !(near(high) && near(high - 1)))
            --high;
        return std::pair(low, high);
    };
    auto [left, right] = ends(columnSums);
    auto [top, bottom] = ends(rowSums);
    return {left, top, right, bottom};
}

TRect GetAlphaBoundingRect(const TPXBitmap& bitmap, int maxAlpha) {
    int width = bitmap.Width(), height = bitmap.Height();
    if (!bitmap.HasAlphaChannel() && bitmap.AlphaLocation() != iaRGBA)
        return {0, 0, width - 1, height - 1};
    const TOpacities opacities(bitmap);
    // Begins inside out, so that the first row with a visible pixel sets all sides. Without such a
    // row, right and bottom stay at -1.
    TRect box{width, height, -1, -1};
    for (int y = 0; y < height; ++y) {
        int first = 0;
        while (first < width && opacities(first, y) <= maxAlpha)
            ++first;
        if (first == width)
            continue;
        int last = width - 1;
        // Ends at `first` at the latest, whose alpha is known to be high enough.
        while (opacities(last, y) <= maxAlpha)
            --last;
        // Rows come in rising order, so the current one is the lowest so far.
        box = {std::min(box.Left, first), std::min(box.Top, y), std::max(box.Right, last), y};
    }
    return box;
}

}
