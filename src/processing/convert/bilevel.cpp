// Ordered matrix, thresholds for the whole image, and error diffusion.
#include "processing/convert/bilevel.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "processing/analysis/statistics.h"
#include "processing/filters/hidden_colors.h"
#include "processing/geometry/turning.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// Indexed by column, then by row.
constexpr uint8_t OrderedMatrix[8][8] = {{0, 32, 8, 40, 2, 34, 10, 42},  {48, 16, 56, 24, 50, 18, 58, 26},
                                         {12, 44, 4, 36, 14, 46, 6, 38}, {60, 28, 52, 20, 62, 30, 54, 22},
                                         {3, 35, 11, 43, 1, 33, 9, 41},  {51, 19, 59, 27, 49, 17, 57, 25},
                                         {15, 47, 7, 39, 13, 45, 5, 37}, {63, 31, 55, 23, 61, 29, 53, 21}};

std::unique_ptr<TPXBitmap> NewBilevel(const TPXBitmap& source) {
    return NewBitmap(source.Width(), source.Height(), px1g);
}

// Compares the greys from a level on with those below. All values are 0 if one side has no pixels.
struct TParting {
    double Contrast = 0; // between the means of both sides
    double Variance = 0; // between both sides
};

TParting PartedAt(int level, const std::array<uint32_t, 256>& histogram) {
    double count[2] = {}, sum[2] = {};
    for (int gray = 0; gray < 256; ++gray) {
        count[gray >= level] += histogram[size_t(gray)];
        sum[gray >= level] += double(gray) * histogram[size_t(gray)];
    }
    if (count[0] == 0 || count[1] == 0)
        return {};
    const double contrast = sum[1] / count[1] - sum[0] / count[0];
    return {contrast, count[0] * count[1] * contrast * contrast};
}

// Returns the level with the greatest variance between both sides. In a gap of the histogram, this is the
// middle.
int PartingLevel(const std::array<uint32_t, 256>& histogram) {
    int first = 0, last = 0;
    double most = 0;
    for (int level = 1; level < 256; ++level)
        if (const double variance = PartedAt(level, histogram).Variance; variance > most) {
            most = variance;
            first = last = level;
        } else if (variance == most && last == level - 1) {
            last = level;
        }
    return (first + last) / 2;
}

// Returns a level that is nearer to the paper than to the ink, so that faint print remains: thin lines, and
// small print in grey. `parting` lies between the two. The paper is the first level, going from there towards
// the mean, that a good part of the page has.
int LevelBesidePaper(int parting, int mean, const std::array<uint32_t, 256>& histogram) {
    const uint32_t much = *std::ranges::max_element(histogram) / 100;
    const int step = parting < mean ? 1 : -1;
    int paper = step > 0 ? parting : parting - 1;
    while (paper != mean && histogram[size_t(paper)] <= much)
        paper += step;
    return paper + (parting - paper) / 4 + (step < 0);
}

// Levels below the result become black. It is at least 1, so that an all-black image stays black. The mean of
// a scanned letter is the grey of its paper, part of which would become black. So the level between ink and
// paper is used there.
int MeanThreshold(const TPXBitmap& bitmap) {
    constexpr double ClearlyBetter = 1.25, OfBlankPaper = 16;
    constexpr int Paper = 192;
    const TChannelAverages average = CalcAverageRGBAll(bitmap);
    const int mean = std::max<int>(
        1, TGrayRows(bitmap).GrayOf({uint8_t(average.Blue), uint8_t(average.Green), uint8_t(average.Red)}));
    const std::array<uint32_t, 256> histogram = CalcLuminanceHistogram(bitmap);
    const double contrast = PartedAt(mean, histogram).Contrast;
    if (contrast == 0)
        return mean;
    const int level = PartingLevel(histogram);
    const double best = PartedAt(level, histogram).Contrast;
    if (best < OfBlankPaper)
        return mean >= Paper ? 128 : mean;
    return best > ClearlyBetter * contrast ? LevelBesidePaper(level, mean, histogram) : mean;
}

// Returns the level that splits the histogram into the two parts with the most information. For an image of
// two levels, this is ThresholdMeanGray.
int EntropyThreshold(const TPXBitmap& bitmap) {
    std::array<uint32_t, 256> histogram = CalcLuminanceHistogram(bitmap);
    double pixels = double(bitmap.Width()) * bitmap.Height();
    auto information = [&](double count) {
        return count > 0 ? -count / pixels * std::log(count / pixels) : 0;
    };
    double total = 0;
    for (uint32_t count : histogram)
        total += information(count);
    // Two levels score 0, apart from rounding errors.
    double below = 0, counted = 0, best = 1e-9;
    int threshold = ThresholdMeanGray;
    for (int level = 1; level < 256; ++level) {
        below += information(histogram[size_t(level - 1)]);
        counted += histogram[size_t(level - 1)];
        const double share = counted / pixels;
        if (share <= 0 || share >= 1)
            continue;
        double score = std::log(share - share * share) + below / share + (total - below) / (1 - share);
        if (score > best) {
            best = score;
            threshold = level;
        }
    }
    return threshold;
}

}

void DitherToBWOrdered(TPXBitmap& bitmap, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty())
        return;
    auto target = NewBilevel(bitmap);
    TGrayRows grays(bitmap);
    TPercentReporter report(onPercent);
    for (int y = 0; y < bitmap.Height(); ++y) {
        const TRGB* pixels = bitmap.Row<TRGB>(y);
        const uint8_t* gray = grays[y];
        uint8_t* out = target->Scanline(y);
        std::memset(out, 0, size_t(target->RowLen()));
        for (int x = 0; x < bitmap.Width(); ++x) {
            bool nearlyWhite = pixels[x].r > 250 && pixels[x].g > 250 && pixels[x].b > 250;
            if (nearlyWhite || gray[x] >> 2 > OrderedMatrix[x & 7][y & 7])
                SetBufferBit(out, x, true);
        }
        report((y + 1) * 100 / (bitmap.Height() + 0.5));
    }
    bitmap.TakePixels(*target);
}

int ConvertToBilevelThreshold(TPXBitmap& bitmap, int threshold, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() == px1g || bitmap.IsEmpty())
        return -1;
    SpreadVisibleColors(bitmap);
    auto target = NewBilevel(bitmap);
    threshold = ThresholdToBilevel(bitmap, *target, threshold, onPercent);
    bitmap.TakePixels(*target);
    return threshold;
}

int ThresholdToBilevel(const TPXBitmap& source, TPXBitmap& target, int threshold,
                       const TPercentEvent& onPercent) {
    if (source.PixelFormat() == px1g) {
        target.AssignImage(source);
        return -1;
    }
    if (source.IsEmpty())
        return threshold;
    if (threshold == ThresholdMaximumEntropy)
        threshold = EntropyThreshold(source);
    if (threshold == ThresholdMeanGray)
        threshold = MeanThreshold(source);

    TGrayRows grays(source);
    TPercentReporter report(onPercent);
    for (int y = 0; y < source.Height(); ++y) {
        const uint8_t* gray = grays[y];
        uint8_t* out = target.Scanline(y);
        std::memset(out, 0, size_t(target.RowLen()));
        for (int x = 0; x < source.Width(); ++x)
            if (gray[x] >= threshold)
                SetBufferBit(out, x, true);
        report((y + 1) * 100 / (source.Height() + 0.5));
    }
    return threshold;
}

std::array<uint32_t, 256> CalcLuminanceHistogram(const TPXBitmap& bitmap, const TRect& region) {
    TRect part = ClipToBitmap({region.Left, region.Top, region.Right == 0 ? bitmap.Width() : region.Right,
                               region.Bottom == 0 ? bitmap.Height() : region.Bottom},
                              bitmap);
    std::array<uint32_t, 256> histogram{};
    TGrayRows grays(bitmap);
    for (int y = part.Top; y < part.Bottom; ++y) {
        const uint8_t* gray = grays[y];
        for (int x = part.Left; x < part.Right; ++x)
            ++histogram[gray[x]];
    }
    if (bitmap.PixelFormat() == px1g)
        std::swap(histogram[1], histogram[255]);
    return histogram;
}

void FloydSteinbergTo1Bit(TPXBitmap& bitmap, const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty())
        return;
    SpreadVisibleColors(bitmap);
    auto target = NewBilevel(bitmap);
    int width = bitmap.Width();
    TGrayRows grays(bitmap);
    TPercentReporter report(onPercent);
    // One more column on each side takes the errors that leave the row.
    std::vector<double> current(size_t(width) + 2), next(size_t(width) + 2);
    for (int y = 0, step = 1; y < bitmap.Height(); ++y, step = -step) {
        const uint8_t* gray = grays[y];
        uint8_t* out = target->Scanline(y);
        std::memset(out, 0, size_t(target->RowLen()));
        std::fill(next.begin(), next.end(), 0);
        for (int x = step > 0 ? 0 : width - 1; x >= 0 && x < width; x += step) {
            double* here = &current[size_t(x) + 1];
            double* below = &next[size_t(x) + 1];
            double wanted = gray[x] + *here;
            bool white = std::floor(wanted + 0.5) >= 128;
            if (white)
                SetBufferBit(out, x, true);
            double error = wanted - (white ? 255 : 0);
            here[step] += error * 7 / 16;
            below[-step] += error * 3 / 16;
            below[0] += error * 5 / 16;
            below[step] += error * 1 / 16;
        }
        std::swap(current, next);
        report.BitmapRow(y, bitmap.Height());
    }
    bitmap.TakePixels(*target);
}

}
