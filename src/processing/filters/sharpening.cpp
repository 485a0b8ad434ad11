/*
 * Sharpens pictures by pushing each channel away from a local mean or from a blurred copy.
 * SharpenRegion does the work for the first two functions, with one intensity for all pixels or
 * one that depends on how close an edge is; it reads an unchanged copy while it writes the bitmap.
 * The unsharp mask takes its differences from a Gaussian blur and looks up the change in a table.
 * In all three, SpreadVisibleColors runs before the copies are taken, so that they contain its
 * result.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "processing/filters/blur.h"
#include "processing/filters/edges.h"
#include "processing/filters/hidden_colors.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// Channel totals of a set of pixels, in the byte order blue, green, red. A fourth byte is ignored.
struct TSums {
    int64_t Blue = 0;
    int64_t Green = 0;
    int64_t Red = 0;

    void Add(const uint8_t* pixel) {
        Blue += pixel[0];
        Green += pixel[1];
        Red += pixel[2];
    }
    void Subtract(const uint8_t* pixel) {
        Blue -= pixel[0];
        Green -= pixel[1];
        Red -= pixel[2];
    }
    TSums& operator+=(const TSums& other) {
        Blue += other.Blue;
        Green += other.Green;
        Red += other.Red;
        return *this;
    }
    TSums& operator-=(const TSums& other) {
        Blue -= other.Blue;
        Green -= other.Green;
        Red -= other.Red;
        return *this;
    }
};

// Moves each channel away from its mean over the square around the pixel, by `intensity(x, y)` tenths. The
// pixel's own row and column don't count. If there are no other pixels, the mean is 0.
template <typename TIntensity>
void SharpenRegion(const TPXBitmap& source, TPXBitmap& target, const TRect& area, int half,
                   const TPercentEvent& onPercent, TIntensity intensity) {
    const int width = source.Width(), height = source.Height(), step = source.BitCount() / 8;
    // A larger window would cover no more pixels, and the limit keeps y + half + 1 from
    // overflowing.
    half = std::clamp(half, 0, std::max(width, height));
    const int bands = GetImageProcThreadCount(area.Width(), area.Height());
    RunRowsInBands(area.Top, area.Bottom, bands, [&](int band, int first, int end) {
        TPercentReporter report(onPercent);
        std::vector<TSums> columns(static_cast<size_t>(width)); // over the rows of the window
        // Each band builds its own column sums, starting with an empty window at the first row it
        // needs. From then on, a row costs one added and one subtracted line, whatever the window
        // size.
        int top = std::max(0, first - half), bottom = top;
        for (int y = first; y < end; ++y) {
            for (; bottom < std::min(height, y + half + 1); ++bottom)
                for (int x = 0; x < width; ++x)
                    columns[size_t(x)].Add(source.Scanline(bottom) + int64_t(x) * step);
            for (; top < y - half; ++top)
                for (int x = 0; x < width; ++x)
                    columns[size_t(x)].Subtract(source.Scanline(top) + int64_t(x) * step);

            const uint8_t* row = source.Scanline(y);
            uint8_t* out = target.Scanline(y) + int64_t(area.Left) * step;
            TSums sum; // the window without the pixel's row
            int left = std::max(0, area.Left - half), right = left;
            for (int x = area.Left; x < area.Right; ++x, out += step) {
                for (; right < std::min(width, x + half + 1); ++right) {
                    sum += columns[size_t(right)];
                    sum.Subtract(row + int64_t(right) * step);
                }
                for (; left < x - half; ++left) {
                    sum -= columns[size_t(left)];
                    sum.Add(row + int64_t(left) * step);
                }
                const uint8_t* pixel = row + int64_t(x) * step;
                // `sum` already lacks the pixel's row, and now loses its column. The column total
                // contains the pixel itself, which `sum` had already given up, so it is added back
                // once.
                TSums others = sum;
                others -= columns[size_t(x)];
                others.Add(pixel);
                // The window is clipped at the borders: with `half` 2, a pixel inside has 4 * 4 =
                // 16 others, the corner pixel only 2 * 2 = 4.
                const int64_t count = int64_t(right - left - 1) * (bottom - top - 1);
                const int64_t tenths = intensity(x, y);
                // A value of 120 with mean 100 and 5 tenths becomes (1200 + 100) / 10 = 130. With
                // 0 tenths the value stays as it is.
                auto sharpened = [&](int value, int64_t total) {
                    const int64_t mean = count > 0 ? total / count : 0;
                    return uint8_t(std::clamp<int64_t>((value * 10 + (value - mean) * tenths) / 10, 0, 255));
                };
                out[0] = sharpened(pixel[0], others.Blue);
                out[1] = sharpened(pixel[1], others.Green);
                out[2] = sharpened(pixel[2], others.Red);
            }
            if (band == 0)
                report.RegionRow(y, {0, first, 0, end});
        }
    });
}

}

void SharpenBitmap(TPXBitmap& bitmap, const TRect& region, int intensity, int neighbourhood,
                   const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    if (area.IsEmpty() || (bitmap.PixelFormat() != px24RGB && bitmap.PixelFormat() != px32RGB))
        return;
    SpreadVisibleColors(bitmap, area);
    // The windows reach into rows that are already sharpened in `bitmap`, so the sums need a copy
    // of the old pixels.
    TPXBitmap source;
    source.AssignImage(bitmap);
    SharpenRegion(source, bitmap, area, neighbourhood / 2, onPercent, [=](int, int) { return intensity; });
}

void AutoSharpBitmap(TPXBitmap& bitmap, int intensity, double rate, const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty() || bitmap.PixelFormat() != px24RGB)
        return;
    SpreadVisibleColors(bitmap);
    TPXBitmap edges;
    TShenCastan detector;
    detector.Ratio = rate;
    ShenCastanEdges(bitmap, edges, detector);
    edges.SetPixelFormat(px8g);
    GaussianBlurBitmap(edges, 4);

    // Far from edges the brightness is 255 and nothing changes; at 0 the full intensity applies.
    // Brightness 128 with intensity 20 gives 127 / 255 * 20, about 10 tenths.
    std::array<int, 256> tenths; // by the brightness of the softened edges, which are black
    for (int i = 0; i < 256; ++i)
        tenths[size_t(i)] = RoundCoordinate((255 - i) / 255.0 * intensity);
    TPXBitmap source;
    source.AssignImage(bitmap);
    SharpenRegion(source, bitmap, WholeBitmap(bitmap), 2, onPercent,
                  [&](int x, int y) { return tenths[edges.Scanline(y)[x]]; });
}

void UnsharpMaskBitmap(TPXBitmap& bitmap, const TRect& region, const TUnsharpMask& mask,
                       const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    if (area.IsEmpty() || bitmap.PixelFormat() != px24RGB)
        return;
    SpreadVisibleColors(bitmap, area);
    TPXBitmap blurred;
    blurred.AssignImage(bitmap);
    GaussianBlurBitmap(blurred, mask.Radius, onPercent);

    // `Threshold` is a share of half the range: 0.1 requires 2 * |difference| >= 25.5, so
    // differences below 13 change nothing. Limiting the change to 256 loses nothing, as that
    // already drives any sample to 0 or 255.
    std::array<double, 511> changes{}; // by the difference from the blurred picture, from -255 on
    for (int difference = -255; difference <= 255; ++difference)
        if (2 * std::abs(difference) >= mask.Threshold * 255)
            changes[size_t(difference + 255)] = std::clamp(difference * mask.Amount, -256.0, 256.0);
    RunRowsInBands(area.Top, area.Bottom, GetImageProcThreadCount(area.Width(), area.Height()),
                   [&](int, int first, int end) {
                       for (int y = first; y < end; ++y) {
                           uint8_t* samples = bitmap.Scanline(y) + int64_t(area.Left) * 3;
                           const uint8_t* soft = blurred.Scanline(y) + int64_t(area.Left) * 3;
                           // Each sample depends only on itself and on the blurred copy, so the
                           // picture can be changed in place.
                           for (int64_t i = 0; i < int64_t(area.Width()) * 3; ++i) {
                               const double change = changes[size_t(samples[i] - soft[i] + 255)];
                               samples[i] = uint8_t(std::clamp(RoundToEven(samples[i] + change), 0, 255));
                           }
                       }
                   });
}

}
