// Weighted sums of the pixels around each pixel. Beyond the image, its outermost pixels are repeated.
#include "processing/filters/convolution.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "processing/filters/hidden_colors.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

using TDoubles [[gnu::vector_size(32)]] = double;
using TIntegers [[gnu::vector_size(16)]] = int32_t;
using TBytes [[gnu::vector_size(16)]] = uint8_t;

// The number of samples that are summed side by side, each in the order of its own taps.
constexpr int Vectors = 8, Block = Vectors * 4;

struct TTap {
    const double* Samples;
    double Weight;
};

// How a sum is converted to a level.
struct TScaling {
    double Value;
    bool DividesMagnitude; // |sum| / Value, cut; else sum * Value, rounded
};

PX_WIDE_VECTORS void Widen(const uint8_t* __restrict bytes, double* __restrict samples, int64_t count) {
    int64_t i = 0;
    for (; i + Block <= count; i += Block)
        for (int k = 0; k < Block; ++k)
            samples[i + k] = bytes[i + k];
    for (; i < count; ++i)
        samples[i] = bytes[i];
}

// Reads and writes whole blocks, also beyond `count`.
PX_WIDE_VECTORS void SumTaps(std::span<const TTap> taps, TScaling scaling, uint8_t* levels, int64_t count) {
    constexpr double noFraction = 6755399441055744.0; // as in RoundToEven
    for (int64_t i = 0; i < count; i += Block) {
        TDoubles sums[Vectors] = {};
        for (const TTap& tap : taps) {
#pragma GCC unroll 8
            for (int k = 0; k < Vectors; ++k) {
                TDoubles samples;
                std::memcpy(&samples, tap.Samples + i + k * 4, sizeof samples);
                sums[k] += samples * tap.Weight;
            }
        }
#pragma GCC unroll 8
        for (int k = 0; k < Vectors; ++k) {
            TDoubles level = scaling.DividesMagnitude ? (sums[k] < 0 ? -sums[k] : sums[k]) / scaling.Value
                                                      : sums[k] * scaling.Value + noFraction - noFraction;
            level = level > 0 ? level : 0;
            level = level < 255 ? level : 255;
            const TBytes bytes = TBytes(__builtin_convertvector(level, TIntegers));
            const auto packed = __builtin_shufflevector(bytes, bytes, 0, 4, 8, 12);
            std::memcpy(levels + i + k * 4, &packed, 4);
        }
    }
}

// The rows under the kernel of one band, as doubles, with the margins that the kernel reaches into. The band
// writes its results over the image, so each row is read before that. Rows of other bands are read before any
// band begins.
class TKernelRows {
public:
    TKernelRows(const TPXBitmap& bitmap, const TRect& band, TSize kernel)
        : fBitmap(bitmap), fBand(band), fKernel(kernel),
          fRowLength((int64_t(band.Width()) + kernel.Width - 1) * 3 + Block),
          fRing(fRowLength * kernel.Height), fNext(band.Top - kernel.Height / 2) {
        std::fill_n(fRing.Data(), fRowLength * kernel.Height, 0.0);
        for (int y = band.Bottom; y < band.Bottom + kernel.Height / 2; ++y)
            fBelow.emplace_back(SourceRow(y), SourceRow(y) + int64_t(bitmap.Width()) * 3);
        while (fNext < band.Top + kernel.Height / 2)
            TakeNextRow();
    }

    // Call this before each row of the band is written.
    void TakeNextRow() {
        const uint8_t* row =
            fNext < fBand.Bottom ? SourceRow(fNext) : fBelow[size_t(fNext - fBand.Bottom)].data();
        double* samples = Row(fNext++);
        const int first = fBand.Left - fKernel.Width / 2, end = fBand.Right + fKernel.Width / 2;
        const int firstInside = std::max(first, 0), endInside = std::min(end, fBitmap.Width());
        auto at = [&](int x) { return samples + (int64_t(x) - first) * 3; };
        Widen(row + int64_t(firstInside) * 3, at(firstInside), int64_t(endInside - firstInside) * 3);
        for (int x = first; x < firstInside; ++x)
            std::copy_n(at(firstInside), 3, at(x));
        for (int x = endInside; x < end; ++x)
            std::copy_n(at(endInside - 1), 3, at(x));
    }

    // Returns a row that begins with the pixel under the kernel's left column.
    double* Row(int y) {
        return fRing.Data() + (y - fBand.Top + fKernel.Height) % fKernel.Height * fRowLength;
    }
    const TRect& Band() const { return fBand; }

private:
    const uint8_t* SourceRow(int y) const { return fBitmap.Scanline(std::clamp(y, 0, fBitmap.Height() - 1)); }

    const TPXBitmap& fBitmap;
    TRect fBand;
    TSize fKernel;
    int64_t fRowLength;
    TScratch<double> fRing;
    int fNext;
    std::vector<std::vector<uint8_t>> fBelow;
};

void Convolve(TPXBitmap& bitmap, const TRect& region, std::span<const double> weights, TSize size,
              TScaling scaling, const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    if (bitmap.PixelFormat() != px24RGB || area.IsEmpty())
        return;
    SpreadVisibleColors(bitmap, area);
    const int count = std::min(GetImageProcThreadCount(area.Width(), area.Height()), area.Height());
    auto topOf = [&](int band) { return area.Top + int(int64_t(area.Height()) * band / count); };
    std::vector<TKernelRows> bands;
    bands.reserve(size_t(count));
    for (int band = 0; band < count; ++band)
        bands.emplace_back(bitmap, TRect{area.Left, topOf(band), area.Right, topOf(band + 1)}, size);

    const int64_t samples = int64_t(area.Width()) * 3;
    RunInBandCount(count, count, [&](int band, int, int) {
        TKernelRows& rows = bands[size_t(band)];
        std::vector<uint8_t> levels(size_t(samples + Block));
        std::vector<TTap> taps;
        TPercentReporter report(onPercent);
        for (int y = rows.Band().Top; y < rows.Band().Bottom; ++y) {
            rows.TakeNextRow();
            taps.clear();
            const double* weight = weights.data();
            for (int down = -size.Height / 2; down <= size.Height / 2; ++down)
                for (int across = 0; across < size.Width; ++across, ++weight)
                    if (*weight != 0)
                        taps.push_back({rows.Row(y + down) + int64_t(across) * 3, *weight});
            SumTaps(taps, scaling, levels.data(), samples);
            std::memcpy(bitmap.Scanline(y) + int64_t(area.Left) * 3, levels.data(), size_t(samples));
            if (band == 0)
                report.RegionRow(y, rows.Band());
        }
    });
}

}

bool TKernel::IsUsable() const {
    return Size.Width % 2 == 1 && Size.Height % 2 == 1 &&
           int64_t(Weights.size()) == int64_t(Size.Width) * Size.Height && Factor != 0;
}

void ConvolveBitmap(TPXBitmap& bitmap, const TRect& region, const TKernel& kernel,
                    const TPercentEvent& onPercent) {
    if (kernel.IsUsable())
        Convolve(bitmap, region, kernel.Weights, kernel.Size, {kernel.Factor, false}, onPercent);
}

// Sums of 32-bit weights are exact in a double.
void ApplyFilterToBitmap(TPXBitmap& bitmap, const TRect& region, const TGraphFilter& filter,
                         const TPercentEvent& onPercent) {
    std::vector<double> weights;
    for (const auto& row : filter.Values)
        weights.insert(weights.end(), row.begin(), row.end());
    Convolve(bitmap, region, weights, {3, 3}, {filter.Divisor == 0 ? 1.0 : filter.Divisor, true}, onPercent);
}

}
