// Automatic colour equalisation.
#include <algorithm>
#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "processing/filters/hidden_colors.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "processing/rows/row_passes.h"
#include "processing/tone/channel_tables.h"
#include "processing/tone/enhancement.h"
#include "processing/tone/white_balance.h"

namespace pixolan {

namespace {

using TLevels3 = std::array<uint8_t, 3>;
using TLightness = std::array<float, 3>;

// Returns how many pixels of the image, along each side, there are for one pixel of its copy. The width
// decides, unless the image is so tall that comparing the pixels of the copy would take hours.
int SubsamplingStep(TSize image, int subsampledSize) {
    const double mostPixels = std::max(8.0 * subsampledSize * subsampledSize, 8192.0);
    int step = std::max(image.Width / subsampledSize, 1);
    while (double(std::max(image.Width / step, 1)) * (image.Height / step) > mostPixels)
        ++step;
    return step;
}

// Returns how much lighter than the rest of the image each pixel is, from -1 to 1.
std::vector<TLightness> CompareAllPixels(const TPXBitmap& image, const TColorEqualization& options,
                                         const TPercentEvent& onPercent) {
    const int width = image.Width(), height = image.Height();
    const double slope = std::tan(options.Slope * M_PI / 180);
    const double limit = std::abs(options.Cut / 100.0 * slope * 255);
    std::array<double, 511> responses; // to the differences -255 to 255
    for (size_t i = 0; i < responses.size(); ++i)
        responses[i] = std::clamp((double(i) - 255) * slope, -limit, limit);
    std::vector<double> nearness; // by the distances in rows and columns
    for (int dy = 0; dy < height; ++dy)
        for (int dx = 0; dx < width; ++dx)
            nearness.push_back(dx + dy == 0 ? 1e-6 : 1 / double(float(std::hypot(dx, dy))));
    const TChannelLimits limits = CalcChannelMinMax(image);

    auto compare = [&](int x, int y) {
        const TLevels3 own = image.Row<TLevels3>(y)[x];
        const double* const response[] = {&responses[own[0] + 255u], &responses[own[1] + 255u],
                                          &responses[own[2] + 255u]};
        double sums[3] = {}, weights = 0;
        for (int v = 0; v < height; ++v) {
            const TLevels3* others = image.Row<TLevels3>(v);
            const double* weight = &nearness[size_t(std::abs(v - y)) * size_t(width)];
            for (int u = 0; u < width; ++u) {
                const double w = weight[std::abs(u - x)];
                weights += w;
#pragma GCC unroll 3
                for (size_t c = 0; c < 3; ++c)
                    sums[c] += response[c][-others[u][c]] * w;
            }
        }
        TLightness lightness;
        for (size_t c = 0; c < 3; ++c) {
            const double strongest =
                std::max(std::abs(response[c][-limits.Min[c]]), std::abs(response[c][-limits.Max[c]]));
            lightness[c] = strongest > 0 ? float(sums[c] / (strongest * weights)) : 0;
        }
        return lightness;
    };
    std::vector<TLightness> all(nearness.size());
    // A row takes as much work as a whole image.
    const int bands = GetImageProcThreadCount(width * std::min(height, 1000), height);
    RunInBandCount(bands, height, [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        for (int y = first; y < end; ++y) {
            for (int x = 0; x < width; ++x)
                all[size_t(y) * size_t(width) + size_t(x)] = compare(x, y);
            if (band == 0)
                report.BitmapRow(y + 1, end);
        }
    });
    return all;
}

// Stretches each channel over all levels. The result is false for a channel without a range.
std::array<bool, 3> StoreStretched(const std::vector<TLightness>& lightness, TPXBitmap& target) {
    std::array<bool, 3> hasRange;
    for (size_t c = 0; c < 3; ++c) {
        const auto [darkest, lightest] = std::minmax_element(
            lightness.begin(), lightness.end(), [c](const auto& a, const auto& b) { return a[c] < b[c]; });
        const double low = (*darkest)[c], range = (*lightest)[c] - low;
        hasRange[c] = range > 0;
        auto value = lightness.begin();
        for (int y = 0; y < target.Height() && hasRange[c]; ++y)
            for (TLevels3& pixel : PixelsOf<TLevels3>(target, y))
                pixel[c] = ClampByte(RoundToEven(255 / range * ((*value++)[c] - low)));
    }
    return hasRange;
}

// Returns the curve through what the levels of `window` have become, from black to white. If several pixels
// have the same level, the first one counts.
TByteTable CurveOf(const TPXBitmap& before, const TPXBitmap& after, const TRect& window, size_t channel) {
    std::array<int, 256> became;
    became.fill(-1);
    for (int y = window.Top; y < window.Bottom; ++y)
        for (int x = window.Left; x < window.Right; ++x)
            if (int& level = became[before.Row<TLevels3>(y)[x][channel]]; level < 0)
                level = after.Row<TLevels3>(y)[x][channel];
    if (became[0] < 0)
        became[0] = 0;
    if (became[255] < 0)
        became[255] = 255;

    TByteTable curve;
    for (size_t low = 0, high = 1; high < 256; ++high) {
        if (became[high] < 0)
            continue;
        for (size_t level = low; level <= high; ++level)
            curve[level] = uint8_t(RoundToEven(
                double(became[high] - became[low]) * double(level - low) / double(high - low) + became[low]));
        low = high;
    }
    return curve;
}

}

void EqualizeColorsBitmap(TPXBitmap& bitmap, const TColorEqualization& options,
                          const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty() || !options.IsValid())
        return;
    SpreadVisibleColors(bitmap);
    const int width = bitmap.Width(), height = bitmap.Height();
    const int step = SubsamplingStep({width, height}, options.SubsampledSize);
    const auto before = NewBitmap(std::max(width / step, 1), std::max(height / step, 1), px24RGB);
    const auto after = NewBitmap(before->Width(), before->Height(), px24RGB);
    ResampleNearest(bitmap, *before);
    const auto hasRange =
        StoreStretched(CompareAllPixels(*before, options, PercentRange(onPercent, 0, 50)), *after);

    // All pixels that lie over one pixel of the copy share its curves.
    const int columns = before->Width(), neighbour = std::clamp(options.Neighbour, -1, columns);
    auto cellOf = [&](int position) { return int(int64_t(position) * columns / width); };
    // The copy of a tall image has few columns, which are too coarse a measure for its rows.
    const bool isTall = step > std::max(width / options.SubsampledSize, 1);
    auto rowOf = [&](int y) { return isTall ? int(int64_t(y) * before->Height() / height) : cellOf(y); };
    auto curvesOf = [&](int column, int row) {
        const TRect window =
            ClipToBitmap({column - neighbour, row - 1, column + neighbour + 1, row + 2}, *before);
        TChannelTables curves;
        for (size_t c = 0; c < 3; ++c)
            curves[c] = CurveOf(*before, *after, hasRange[c] ? window : TRect{}, c);
        return curves;
    };
    std::vector<int> cellOfColumn;
    for (int x = 0; x < width; ++x)
        cellOfColumn.push_back(cellOf(x));
    const TPercentEvent onMapped = PercentRange(onPercent, 50, 100);
    RunInBands(width, height, [&](int band, int first, int end) {
        TPercentReporter report(onMapped);
        std::vector<TChannelTables> curves(static_cast<size_t>(columns));
        for (int y = first; y < end; ++y) {
            if (y == first || rowOf(y) != rowOf(y - 1))
                for (int column = 0; column < columns; ++column)
                    curves[size_t(column)] = curvesOf(column, rowOf(y));
            auto cell = cellOfColumn.begin();
            for (TRGB& c : PixelsOf<TRGB>(bitmap, y)) {
                const TChannelTables& curve = curves[size_t(*cell++)];
                c = {curve[0][c.b], curve[1][c.g], curve[2][c.r]};
            }
            if (band == 0)
                report.BitmapRow(y + 1, end);
        }
    });
}

}
