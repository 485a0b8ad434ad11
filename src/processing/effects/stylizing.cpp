/*
 * Turns pictures into line drawings or coarse blocks, and fills regions with random noise,
 * changing the given bitmap in place. The line drawing comes from a local threshold that is
 * blurred and then sharpened by contrast; CartoonifyLinesBitmap uses such a drawing as the opacity
 * of a single colour and draws that on the picture. The blocks are averaged by one template, which
 * works on the bytes of opaque pictures and on the separate float channels that MixPixels supplies
 * for translucent ones. Noise and blocks are computed in rows that don't depend on each other.
 */
#include "processing/effects/stylizing.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "foundation/colors/color_spaces.h"
#include "foundation/storage/bits.h"
#include "processing/analysis/statistics.h"
#include "processing/convert/bilevel.h"
#include "processing/filters/blur.h"
#include "processing/filters/hidden_colors.h"
#include "processing/filters/noise.h"
#include "processing/geometry/mixing.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/tone/tone.h"

namespace pixolan {

// ---- Cartoons ----

void CartoonifyBitmap(TPXBitmap& bitmap, const TCartoon& cartoon) {
    if (bitmap.IsEmpty())
        return;
    const TRect whole = WholeBitmap(bitmap);
    bitmap.SetPixelFormat(px24RGB);
    SpreadVisibleColors(bitmap);
    LocalThresholdTo1Bit(bitmap, bitmap, cartoon.ThresholdWindowSize, pxtMean, cartoon.ThresholdOffset);
    if (cartoon.RemoveNoiseSize > 0)
        RemoveIsolatedPixels1Bit(bitmap, whole, false, cartoon.RemoveNoiseSize, true);
    // The threshold has left 1 bit per pixel. GaussianBlurBitmap ignores that format, and soft
    // edges need the levels in between.
    bitmap.SetPixelFormat(px24RGB);
    if (cartoon.Radius > 0)
        GaussianBlurBitmap(bitmap, cartoon.Radius);
    // Measured after the blur, and used for both passes. Raising the contrast around this mean
    // narrows the grey edges that the blur has made, so the lines become smooth rather than
    // jagged.
    const TChannelAverages means = CalcAverageRGBAll(bitmap);
    for (int pass = 0; pass < 2; ++pass)
        AdjustContrastBitmap(bitmap, whole, {means.Red, means.Green, means.Blue}, cartoon.ContrastLevel);
}

void CartoonifyLinesBitmap(TPXBitmap& bitmap, const TCartoon& cartoon, TColor lineColor, bool overlay) {
    if (bitmap.IsEmpty())
        return;
    bitmap.SetPixelFormat(px24RGB);
    SpreadVisibleColors(bitmap);
    auto coverage = CopyPixelsOf(bitmap);
    CartoonifyBitmap(*coverage, cartoon);
    // The lines are dark in the cartoon but must be opaque in an alpha channel: a black pixel
    // turns from 0 into 255, and white paper into 0.
    coverage->Negative();
    coverage->SetPixelFormat(px8g);
    const auto lines = NewBitmap(bitmap.Width(), bitmap.Height(), px24RGB, ColorToTRGB(lineColor).ToColor());
    lines->ReplaceAlphaChannel(std::move(coverage));
    // With the alpha channel gone, the drawing below replaces the whole picture, and its paper is
    // white. With `overlay`, the picture stays visible between the lines.
    if (!overlay)
        lines->RemoveAlphaChannel(true, clWhite);
    lines->DrawToTPXBitmap(bitmap, 0, 0);
}

// ---- Coarse pixels ----

static TRGB MeanOfBlock(const TPXBitmap& bitmap, const TRect& block, TRGB) {
    // The unnamed last parameter only selects the overload for the pixel type. The block must not
    // be empty, as its area is the divisor. Means are rounded down: 10 and 13 give 11.
    int64_t blue = 0, green = 0, red = 0;
    for (int y = block.Top; y < block.Bottom; ++y)
        for (TRGB color : std::span(bitmap.Row<TRGB>(y) + block.Left, size_t(block.Width()))) {
            blue += color.b;
            green += color.g;
            red += color.r;
        }
    const int64_t count = block.Area();
    return {uint8_t(blue / count), uint8_t(green / count), uint8_t(red / count)};
}

static float MeanOfBlock(const TPXBitmap& bitmap, const TRect& block, float) {
    // A float total would lose the low digits of samples in large blocks.
    double sum = 0;
    for (int y = block.Top; y < block.Bottom; ++y)
        for (float sample : std::span(bitmap.Row<float>(y) + block.Left, size_t(block.Width())))
            sum += sample;
    return float(sum / double(block.Area()));
}

template <typename TPixel>
static void PixelizeArea(TPXBitmap& bitmap, const TRect& area, int blockSize,
                         const TPercentEvent& onPercent) {
    // Rounds up: 10 rows in blocks of 4 make 9 / 4 + 1 = 3 block rows. Bands consist of whole
    // block rows, so no band reads pixels that another one overwrites.
    const int blockRows = (area.Height() - 1) / blockSize + 1;
    RunInBandCount(
        GetImageProcThreadCount(area.Width(), area.Height()), blockRows, [&](int band, int first, int end) {
            TPercentReporter report(onPercent);
            for (int blockRow = first; blockRow < end; ++blockRow) {
                const int top = area.Top + blockRow * blockSize;
                // The last blocks of a region include pixels beyond it, as far as the image has them.
                std::vector<TPixel> means;
                // All means of a block row are taken before its first pixel is overwritten.
                for (int left = area.Left; left < area.Right; left += blockSize)
                    means.push_back(MeanOfBlock(
                        bitmap, ClipToBitmap(Bounds(left, top, blockSize, blockSize), bitmap), TPixel()));
                for (int y = top; y < area.Bottom && y - top < blockSize; ++y) {
                    TPixel* row = bitmap.Row<TPixel>(y);
                    for (int x = area.Left; x < area.Right; ++x)
                        row[x] = means[size_t((x - area.Left) / blockSize)];
                }
                if (band == 0)
                    report.BitmapRow(blockRow + 1, end);
            }
        });
}

void PixelizeBitmap(TPXBitmap& bitmap, const TRect& region, int blockSize, const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    if (bitmap.PixelFormat() != px24RGB || blockSize < 2 || area.Width() < 1 || area.Height() < 1)
        return;
    // A larger block would be clipped to the same pixels, but adding its size to a coordinate
    // could overflow.
    blockSize = std::min(blockSize, std::max(bitmap.Width(), bitmap.Height()));
    if (!IsTranslucent(bitmap))
        return PixelizeArea<TRGB>(bitmap, area, blockSize, onPercent);
    auto pixelize = [&](const TMixedChannel& channel) {
        PixelizeArea<float>(channel.Samples, area, blockSize, channel.OnPercent);
    };
    MixPixels(bitmap, pixelize, {}, onPercent);
}

// ---- Noise ----

// Uses the polar method.
double GaussRandom(double mean, double standardDeviation) {
    // Each thread has its own generator, so callers on several threads need no lock.
    thread_local std::mt19937_64 generator{std::random_device()()};
    std::uniform_real_distribution<double> uniform(-1, 1);
    for (;;) {
        const double x = uniform(generator), y = uniform(generator), square = x * x + y * y;
        // Points outside the unit circle are drawn again, and so is the centre, where the
        // logarithm and the division fail. For x = 0.6 and y = 0, `square` is 0.36 and the root
        // about 2.38, which gives the mean plus 1.43 deviations. The second number that the method
        // could take from y is not used, so nothing is kept between calls.
        if (square > 0 && square < 1)
            return mean + standardDeviation * x * std::sqrt(-2 * std::log(square) / square);
    }
}

void AddRandomNoise(TPXBitmap& bitmap, const TRect& region, double mean, double standardDeviation) {
    const TPXPixelFormat format = bitmap.PixelFormat();
    if (format != px1g && format != px8g && format != px24RGB)
        return;
    const TRect area = ClipToBitmap(region, bitmap);
    const int64_t pixelSize = bitmap.BitCount() / 8;
    // The mean and the deviation are fractions of the full range: 0.5 stands for 127.5 in a byte,
    // and for the limit between the two values of a bit. The old pixels don't enter the result. In
    // px24RGB each channel gets a number of its own, so the noise is coloured, and ClampByte cuts
    // off what falls outside 0 to 255.
    auto draw = [=] { return GaussRandom(mean, standardDeviation); };
    ForEachRow(area, {}, [&](int y) {
        uint8_t* row = bitmap.Scanline(y);
        if (format == px1g)
            for (int x = area.Left; x < area.Right; ++x)
                FillBits(row, x, x, draw() > 0.5);
        else
            std::generate(row + area.Left * pixelSize, row + area.Right * pixelSize,
                          [&] { return ClampByte(RoundCoordinate(draw() * 255)); });
    });
    bitmap.SetFull(false);
}

}
