/*
 * Works out, along one axis, which source pixels each target pixel mixes and how strongly.
 * KernelTaps samples the filter's kernel around the place of each target index and appends the
 * weights to one shared vector, where a range marks each run and holds its divisor. KernelShares
 * builds on these taps: it folds indexes beyond the edges back into the image and divides the
 * weights, so that its shares need no further scaling.
 */
#include "processing/resample/resample_taps.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "processing/rows/bands.h"

namespace pixolan {

namespace {

double Sinc(double x) {
    // Without this case, the quotient below would be 0 / 0.
    if (x == 0)
        return 1;
    x *= std::numbers::pi;
    return std::sin(x) / x;
}

}

double ResampleKernelSupport(TResampleFilter filter) {
    switch (filter) {
    case rfBell:
        return 1.5;
    case rfBSpline:
    case rfMitchell:
        return 2;
    case rfLanczos3:
        return 3;
    default:
        return 1;
    }
}

double ResampleKernel(TResampleFilter filter, double x) {
    double a = std::fabs(x);
    switch (filter) {
    case rfHermite:
        return a < 1 ? (2 * a - 3) * a * a + 1 : 0;
    case rfBell:
        return a < 0.5 ? 0.75 - a * a : a < 1.5 ? 0.5 * (a - 1.5) * (a - 1.5) : 0;
    case rfBSpline:
        return a < 1 ? 0.5 * a * a * a - a * a + 2.0 / 3 : a < 2 ? (2 - a) * (2 - a) * (2 - a) / 6 : 0;
    case rfLanczos3:
        return a < 3 ? Sinc(a) * Sinc(a / 3) : 0;
    case rfMitchell:
        return a < 1   ? (7 * a * a * a - 12 * a * a + 16.0 / 3) / 6
               : a < 2 ? (-7.0 / 3 * a * a * a + 12 * a * a - 20 * a + 32.0 / 3) / 6
                       : 0;
    case rfNearest:
        // Only one end of the interval counts. A centre of 2.5 in an image that isn't reduced thus
        // takes pixel 2 (x = 0.5) and not pixel 3 (x = -0.5).
        return x > -0.5 && x <= 0.5 ? 1 : 0;
    default:
        return a < 1 ? 1 - a : 0;
    }
}

TTaps KernelTaps(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end) {
    // A length of 1 would make the second form divide by 0, or give a scale of 0, by which the
    // centre is divided later.
    double scale = sourceLength == 1 || targetLength == 1 ? double(targetLength) / sourceLength
                                                          : double(targetLength - 1) / (sourceLength - 1);
    double shrink = std::min(scale, 1.0); // the kernel gets wider as the image gets smaller
    double width = ResampleKernelSupport(filter) / shrink;

    TTaps taps;
    taps.Begin = begin;
    taps.Ranges.reserve(size_t(end - begin));
    taps.SourceFirst = sourceLength;
    taps.SourceEnd = 0;
    std::vector<float> weights;
    for (int i = begin; i < end; ++i) {
        double center = i / scale;
        int first = int(std::floor(center - width));
        int last = int(std::ceil(center + width));
        // The factor `shrink` makes up for the wider kernel, so the weights add up to about
        // `unit`. If all are rounded to 0, units of 4096, 65536 and so on up to 1 << 24 are tried.
        double unit = 256;
        do {
            weights.clear();
            for (int j = first; j <= last; ++j)
                weights.push_back(
                    float(RoundToEven(ResampleKernel(filter, (center - j) * shrink) * unit * shrink)));
            unit *= 16;
        } while (unit <= 1 << 24 &&
                 std::all_of(weights.begin(), weights.end(), [](float w) { return w == 0; }));

        // Only zeros at both ends go, as a range has no gaps. Reducing 9 pixels to 5 with
        // rfTriangle gives index 1 the weights 0, 64, 128, 64, 0 for the pixels 0 to 4, of which 1
        // to 3 stay.
        size_t skipped = 0;
        while (skipped < weights.size() && weights[skipped] == 0)
            ++skipped;
        while (weights.size() > skipped && weights.back() == 0)
            weights.pop_back();
        TTapRange range{first + int(skipped), int(weights.size() - skipped), taps.Weights.size()};
        float sum = 0;
        for (size_t k = skipped; k < weights.size(); ++k)
            sum += weights[k];
        // The true sum evens out what rounding changed. 256 only prevents a division by 0.
        range.Divisor = sum == 0 ? 256 : sum;
        taps.Weights.insert(taps.Weights.end(), weights.begin() + ptrdiff_t(skipped), weights.end());
        taps.SourceFirst = std::min(taps.SourceFirst, range.First);
        taps.SourceEnd = std::max(taps.SourceEnd, range.First + range.Count);
        taps.Ranges.push_back(range);
    }
    return taps;
}

TShares KernelShares(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end) {
    const TTaps taps = KernelTaps(filter, sourceLength, targetLength, begin, end);
    TShares shares(begin);
    for (const TTapRange& range : taps.Ranges) {
        // Mirroring can name a pixel twice, and both shares stay, as their weights add up when
        // they are used.
        for (int i = 0; i < range.Count; ++i)
            shares.Add(MirroredIndex(range.First + i, sourceLength),
                       taps.Weights[range.Weights + size_t(i)] / range.Divisor);
        shares.EndPixel();
    }
    return shares;
}

}
