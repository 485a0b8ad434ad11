/*
 * Measures how much two bitmaps differ, in three independent ways. One gathers error statistics
 * per colour channel over every pixel, one turns per-pixel distances of two rectangles into a
 * likeness, where 1 means equal, and one compares histograms, where the place of a pixel no longer
 * counts. The rectangle comparison can visit a part of the pixels, stop early and draw a map of
 * the distances as it goes.
 */
#include "processing/analysis/comparison.h"

#include <algorithm>
#include <cmath>

#include "processing/analysis/statistics.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

// Returns nothing unless both bitmaps are px24RGB and of the same size. The check for an empty
// bitmap also keeps the pixel count, a divisor below, above zero.
std::optional<TImageErrors> CalcImageErrorStats(const TPXBitmap& first, const TPXBitmap& second) {
    if (first.PixelFormat() != px24RGB || !second.IsSize(first.Width(), first.Height(), px24RGB) ||
        first.IsEmpty())
        return {};
    std::array<int64_t, 3> absolute{}, squares{};
    std::array<int, 3> largest{};
    for (int y = 0; y < first.Height(); ++y) {
        const uint8_t* a = first.Scanline(y);
        const uint8_t* b = second.Scanline(y);
        for (int x = 0; x < first.Width(); ++x, a += 3, b += 3)
            for (size_t c = 0; c < 3; ++c) {
                int difference = std::abs(b[c] - a[c]);
                absolute[c] += difference;
                squares[c] += difference * difference;
                largest[c] = std::max(largest[c], difference);
            }
    }
    double pixels = double(first.Width()) * first.Height();
    // Each range starts inverted, so that the first channel replaces both ends. A maximum of 0 is
    // low enough, as no value is negative: a mean square is at most 255 * 255, which gives a ratio
    // of 0.
    constexpr TErrorRange none{1e9, 0};
    TImageErrors errors{none, none, none, none, none, largest == std::array<int, 3>{}};
    auto include = [](TErrorRange& range, double value) {
        range = {std::min(range.Min, value), std::max(range.Max, value)};
    };
    for (size_t c = 0; c < 3; ++c) {
        double meanSquare = double(squares[c]) / pixels;
        include(errors.MeanSquare, meanSquare);
        include(errors.RootMeanSquare, std::sqrt(meanSquare));
        // 0 stands for channels that don't differ.
        include(errors.PeakSignalToNoise, meanSquare > 0 ? 20 * std::log10(255 / std::sqrt(meanSquare)) : 0);
        include(errors.PeakAbsolute, largest[c]);
        include(errors.MeanAbsolute, double(absolute[c]) / pixels);
    }
    return errors;
}

namespace {

// Returns the value as it shows on white paper.
int OverWhite(int value, int alpha) {
    // Alpha 255 leaves the value as it is, and alpha 0 gives 255 whatever the value. Black at
    // alpha 128 becomes 255 - 128 = 127.
    return 255 - RoundToEven((255 - value) * alpha / 255.0);
}

double GrayDistance(int gray1, int gray2, int alpha1, int alpha2) {
    return std::abs(OverWhite(gray1, alpha1) - OverWhite(gray2, alpha2)) / 255.0;
}

// A weighted distance, which fits the human eye better than the plain one.
double ColorDistance(TRGB a, TRGB b, int alpha1, int alpha2) {
    const int red1 = OverWhite(a.r, alpha1), red2 = OverWhite(b.r, alpha2);
    const double meanRed = (red1 + red2) / 2.0, red = red1 - red2;
    const double green = OverWhite(a.g, alpha1) - OverWhite(b.g, alpha2),
                 blue = OverWhite(a.b, alpha1) - OverWhite(b.b, alpha2);
    // The weights of red and blue shift with the mean red. The divisor scales black against white
    // to 1: the mean red is 127.5, and the root of (2.498 + 4 + 2.498) * 65025 is about 764.834.
    return std::sqrt((2 + meanRed / 256) * red * red + 4 * green * green +
                     (2 + (255 - meanRed) / 256) * blue * blue) /
           764.834;
}

}

// Compares only the part that both rectangles share, from their top left corners. If that part is
// empty, the result is 1 for rectangles of equal size, otherwise 0.
double CompareBitmapRects(const TPXBitmap& first, const TRect& firstRect, const TPXBitmap& second,
                          const TRect& secondRect, const TCompareOptions& options) {
    int width = std::min(firstRect.Width(), secondRect.Width());
    int height = std::min(firstRect.Height(), secondRect.Height());
    if (width <= 0 || height <= 0)
        return firstRect.Width() == secondRect.Width() && firstRect.Height() == secondRect.Height() ? 1 : 0;
    if (TPXBitmap* map = options.Differences) {
        TPXPixelFormat format = map->PixelFormat() == px8p ? px8p : px8g;
        AllocateBitmap(*map, width, height, format, 255);
    }
    // The lower bound prevents a division by zero, and keeps the step within an int.
    double coverage = std::clamp(options.Coverage, 1e-6, 1.0);
    int step = int(std::ceil(1 / coverage));
    // Only one direction is thinned out. At 100 x 400 pixels and a coverage of 0.1, every tenth
    // row is read in full: 40 * 100 = 4000 pixels.
    int rowStep = height > width && 1 / coverage < height ? step : 1;
    int columnStep = rowStep == 1 && 1 / coverage < width ? step : 1;

    double samples = double(width) * height * coverage;
    // Distances are never negative, so the sum can't fall again. With 4000 samples and a
    // `StopBelow` of 0.9 the limit is 400. It is checked before each row, and the rows after a
    // stop are not drawn in the map.
    double sumLimit = (1 - options.StopBelow) * samples; // beyond it, the result is certain to be too low
    const TOpacities opacities1(first), opacities2(second);
    TColorRows colors1(first), colors2(second);
    TGrayRows grays(first);
    double sum = 0;
    for (int y = 0; y < height && sum <= sumLimit; y += rowStep) {
        const TRGB* row1 = colors1[firstRect.Top + y] + firstRect.Left;
        const TRGB* row2 = colors2[secondRect.Top + y] + secondRect.Left;
        for (int x = 0; x < width; x += columnStep) {
            int opacity1 = options.CheckAlpha ? opacities1(firstRect.Left + x, firstRect.Top + y) : 255;
            int opacity2 = options.CheckAlpha ? opacities2(secondRect.Left + x, secondRect.Top + y) : 255;
            double distance =
                options.Method == pxcwGrayScale
                    ? GrayDistance(grays.GrayOf(row1[x]), grays.GrayOf(row2[x]), opacity1, opacity2)
                    : ColorDistance(row1[x], row2[x], opacity1, opacity2);
            sum += distance;
            if (options.Differences)
                options.Differences->Scanline(y)[x] = uint8_t(std::min(255, RoundToEven(distance * 255)));
        }
    }
    return 1 - sum / samples;
}

double CompareBitmaps(const TPXBitmap& first, const TPXBitmap& second, const TCompareOptions& options) {
    return CompareBitmapRects(first, WholeBitmap(first), second, WholeBitmap(second), options);
}

// For pxcmpRMSE and pxcmpHamming, 0 means equal histograms. Other modes return a covariance, which
// is positive when the counts of both rise and fall together.
double CompareBitmapHistograms(const TPXBitmap& first, const TPXBitmap& second, TPXCmpMode mode,
                               bool grayScale) {
    TRect region{0, 0, first.Width(), second.Height()};
    THistogramKind content{hkRed, hkGreen, hkBlue, hkGray};
    TPXHistogram a = CalcHistogram(first, region, content), b = CalcHistogram(second, region, content);
    size_t bins = std::min(a.size(), b.size());
    if (bins == 0)
        return a.size() == b.size() ? 0 : 1;
    auto distance = [&](uint32_t THistogramItem::*counter) {
        double sum = 0, mean1 = 0, mean2 = 0, low = 1e300, high = 0;
        for (size_t i = 0; i < bins; ++i) {
            mean1 += double(a[i].*counter) / double(bins);
            mean2 += double(b[i].*counter) / double(bins);
            // The range spans both histograms, as it scales the result of pxcmpRMSE.
            low = std::min({low, double(a[i].*counter), double(b[i].*counter)});
            high = std::max({high, double(a[i].*counter), double(b[i].*counter)});
        }
        for (size_t i = 0; i < bins; ++i) {
            double x = a[i].*counter, y = b[i].*counter;
            // For the counts {4, 0} and {0, 4}, pxcmpRMSE gives 4 / 4 = 1, pxcmpHamming gives 2 /
            // 2 = 1, and the covariance is -8 / 2 = -4.
            sum += mode == pxcmpRMSE      ? (x - y) * (x - y)
                   : mode == pxcmpHamming ? x != y
                                          : (x - mean1) * (y - mean2);
        }
        // Without a range all counts are the same, and the division would be 0 / 0.
        if (mode == pxcmpRMSE)
            return high > low ? std::sqrt(sum / double(bins)) / (high - low) : 0;
        return sum / double(bins);
    };
    if (grayScale)
        return distance(&THistogramItem::Gray);
    return (distance(&THistogramItem::R) + distance(&THistogramItem::G) + distance(&THistogramItem::B)) / 3;
}

}
