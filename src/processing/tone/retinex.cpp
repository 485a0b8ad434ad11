// Multi-scale retinex with colour restoration.
//
// Planes of the whole image would take twelve times its memory. So the image is processed in strips of
// columns. The rows are blurred once to find the state with which the blur enters each strip; from there, a
// strip can be blurred on its own. Each strip is processed twice, first for the mean and the deviation, then
// for the pixels.
#include <algorithm>
#include <cmath>
#include <limits>

#include "foundation/colors/color_spaces.h"
#include "processing/filters/hidden_colors.h"
#include "processing/rows/row_passes.h"
#include "processing/rows/scratch.h"
#include "processing/tone/enhancement.h"
#include "processing/tone/recursive_gauss.h"
#include "processing/tone/white_balance.h"

namespace pixolan {

namespace {

// Returns the width of the blur for a scale. Three scales up to 200 give about 3, 8 and 36 with
// curve 0, about 199, 194 and 166 with curve 1, and about 2, 69 and 135 with curve 2. One or two
// scales use 100 and 200, whatever the curve. The powers need a ScaleHigh above 2, which
// TRetinex::IsValid ensures.
double SigmaOf(const TRetinex& options, int scale) {
    const double high = options.ScaleHigh, share = double(scale) / options.ScaleCount;
    switch (options.ScaleCount > 2 ? options.ScaleCurve : -1) {
    case 0:
        return 2 + std::pow(high - 2, share);
    case 1:
        return high - std::pow(high - 2, share);
    case 2:
        return 2 + high * share;
    default:
        return scale == 0 ? high / 2 : scale == 1 ? high : 0;
    }
}

// Sums that can be added up over rows and strips. The mean and the deviation follow from them at
// the end, without a second look at the values.
struct TMoments {
    double Sum = 0, Squares = 0;
};

// Works on blue, green and red, or on the luma as a single channel.
template <size_t Channels>
class TRetinexEngine {
public:
    TRetinexEngine(TPXBitmap& bitmap, const TRetinex& options)
        : fBitmap(bitmap), fOptions(options), fWidth(bitmap.Width()), fHeight(bitmap.Height()),
          fStripWidth(BestStripWidth()), fStrips((fWidth - 1) / fStripWidth + 1),
          fEntries(int64_t(options.ScaleCount) * fHeight * fStrips), fBlurred(int64_t(fStripWidth) * fHeight),
          fSurround(int64_t(fStripWidth) * fHeight) {
        // Entry 0 isn't needed, as inputs start at 1. The largest index is 768, the sum of three
        // channels of 256.
        for (size_t level = 1; level < fLogarithms.size(); ++level)
            fLogarithms[level] = std::log(double(level));
    }

    // `changes` names the channels that take the result.
    void Run(const std::array<bool, 3>& changes, const TPercentEvent& onPercent) {
        TPercentReporter report(onPercent);
        report(0);
        // The entries of all scales must exist before the first strip, and must come from the
        // unchanged image.
        for (int scale = 0; scale < fOptions.ScaleCount; ++scale) {
            FindEntries(scale);
            report((scale + 1) * 20.0 / fOptions.ScaleCount);
        }

        TMoments all;
        for (int strip = 0; strip < fStrips; ++strip) {
            FindSurround(strip);
            for (const TMoments& part : GatherRows<TMoments>(
                     AreaOf(strip), [&](TMoments&moments, int y) { AddRow(strip, y, moments); }))
                all = {all.Sum + part.Sum, all.Squares + part.Squares};
            report(20 + (strip + 1) * 40.0 / fStrips);
        }
        // All channels share one mean and one spread, including those that `changes` leaves out.
        const double count = double(fWidth) * fHeight * Channels, mean = all.Sum / count;
        // Rounding can make the variance of nearly equal values slightly negative, and the root
        // needs at least 0.
        const double spread = fOptions.Variance * std::sqrt(std::max(all.Squares / count - mean * mean, 0.0));

        // The planes still hold the last strip, so it comes first.
        for (int strip = fStrips - 1; strip >= 0; --strip) {
            if (strip < fStrips - 1)
                FindSurround(strip);
            ForEachRow(AreaOf(strip), {}, [&](int y) {
                // The mean lands in the middle of the output levels. A spread of 0 would divide by
                // zero, so the range is then 1.
                StoreRow(strip, y, mean - spread, spread != 0 ? 2 * spread : 1, changes);
            });
            report(100 - strip * 40.0 / fStrips);
        }
    }

private:
    using TGauss = TRecursiveGauss<Channels>;
    using TSample = typename TGauss::TSample;
    using TStored = std::array<float, Channels>;

    // The total memory is smallest if the entries take as much as the planes of a strip.
    int BestStripWidth() const {
        // For each row, the planes take 2 * width samples, and the entries take one for each scale
        // and strip. Both are equal at this root; the height cancels out. An image 6000 wide with
        // three scales gets strips of 329 columns, and thus 19 of them.
        const double best = std::sqrt(double(fWidth) * fOptions.ScaleCount * sizeof(typename TGauss::TEntry) /
                                      (2 * sizeof(TStored)));
        // Adding 1 rounds up, and a narrow image becomes a single strip.
        return int(std::min<double>(best + 1, fWidth));
    }

    TRect AreaOf(int strip) const {
        // The last strip may be narrower than the others.
        return {strip * fStripWidth, 0, std::min(fWidth, (strip + 1) * fStripWidth), fHeight};
    }
    typename TGauss::TEntry* EntriesOf(int scale, int y) {
        // The entries of a row lie side by side, because Blur fills them as one span.
        return fEntries.Data() + (int64_t(scale) * fHeight + y) * fStrips;
    }
    // The planes of a strip are stored column by column.
    TStored* ColumnOf(TScratch<TStored>& plane, int column) const {
        // So AddBlurredColumns reads and writes memory in sequence.
        return plane.Data() + int64_t(column) * fHeight;
    }

    // Returns 1 to 256, so that each input has a logarithm.
    static TSample InputOf(TRGB color) {
        if constexpr (Channels == 1)
            return {TRGBToYCbCr(color).Y + 1.0};
        else
            return {color.b + 1.0, color.g + 1.0, color.r + 1.0};
    }

    void ReadInputs(int y, int left, std::span<TSample> line) const {
        const TRGB* colors = fBitmap.Row<TRGB>(y) + left;
        std::transform(colors, colors + line.size(), line.begin(), InputOf);
    }

    // Blurs whole rows only for the entries; the blurred line itself is dropped. Blur uses a
    // buffer within its object, so each band has its own.
    void FindEntries(int scale) {
        RunInBands(fWidth, fHeight, [&](int, int first, int end) {
            TGauss gauss(SigmaOf(fOptions, scale));
            std::vector<TSample> line(static_cast<size_t>(fWidth));
            for (int y = first; y < end; ++y) {
                ReadInputs(y, 0, line);
                gauss.Blur(line, size_t(fStripWidth), {EntriesOf(scale, y), size_t(fStrips)});
            }
        });
    }

    // Calculates the mean logarithm of the strip's blurs.
    void FindSurround(int strip) {
        const TRect area = AreaOf(strip);
        // The scales are added to this plane, so it must start at zero for each strip.
        std::fill_n(fSurround.Data(), int64_t(area.Width()) * fHeight, TStored{});
        for (int scale = 0; scale < fOptions.ScaleCount; ++scale) {
            // The rows of the strip must be finished before its columns are blurred. Both steps
            // belong in the same round, because the next scale overwrites fBlurred.
            RunInBands(area.Width(), fHeight,
                       [&](int, int first, int end) { BlurRows(strip, scale, first, end); });
            RunInBands(fHeight, area.Width(),
                       [&](int, int first, int end) { AddBlurredColumns(scale, first, end); });
        }
    }

    void BlurRows(int strip, int scale, int first, int end) {
        // The width must be the one that FindEntries used for this scale, since the entries are
        // states of that very recursion.
        const TGauss gauss(SigmaOf(fOptions, scale));
        std::vector<TSample> line(size_t(AreaOf(strip).Width()));
        for (int y = first; y < end; ++y) {
            ReadInputs(y, AreaOf(strip).Left, line);
            gauss.BlurAgain(line, EntriesOf(scale, y)[strip]);
            for (size_t x = 0; x < line.size(); ++x)
                for (size_t c = 0; c < Channels; ++c)
                    ColumnOf(fBlurred, int(x))[y][c] = float(line[x][c]);
        }
    }

    void AddBlurredColumns(int scale, int first, int end) {
        // About -744. It stands in for the logarithm of a blurred value that isn't above 0, which
        // would be infinite or undefined.
        const auto logOfNothing = float(std::log(std::numeric_limits<double>::denorm_min()));
        const float share = 1 / float(fOptions.ScaleCount);
        TGauss gauss(SigmaOf(fOptions, scale));
        std::vector<TSample> line(static_cast<size_t>(fHeight));
        for (int x = first; x < end; ++x) {
            const TStored* blurred = ColumnOf(fBlurred, x);
            for (size_t y = 0; y < line.size(); ++y)
                for (size_t c = 0; c < Channels; ++c)
                    line[y][c] = blurred[y][c];
            // The columns are complete within a strip, so they need no entries.
            gauss.Blur(line);
            TStored* surround = ColumnOf(fSurround, x);
            for (size_t y = 0; y < line.size(); ++y)
                for (size_t c = 0; c < Channels; ++c) {
                    const auto value = float(line[y][c]);
                    surround[y][c] += (value > 0 ? std::log(value) : logOfNothing) * share;
                }
        }
    }

    // Compares the pixel with its surroundings, weighted by the channel's share of its colour.
    TSample RetinexOf(TRGB color, int column, int y) {
        const TSample input = InputOf(color);
        const TStored& surround = ColumnOf(fSurround, column)[y];
        double total = 0;
        for (double level : input)
            total += level;
        TSample retinex;
        for (size_t c = 0; c < Channels; ++c) {
            const double own = fLogarithms[size_t(input[c])];
            // The second factor is the logarithm of 128 * own / total. For a grey with inputs of
            // 100, that is 128 / 3, or about 3.75. It falls as the channel's share of the colour
            // shrinks, and is negative below 1 / 128. With the luma alone, `total` equals the
            // input, so the factor is constant.
            retinex[c] = (own - surround[c]) * (fLogarithms[128] + own - fLogarithms[size_t(total)]);
        }
        return retinex;
    }

    void AddRow(int strip, int y, TMoments& moments) {
        const TRect area = AreaOf(strip);
        const TRGB* colors = fBitmap.Row<TRGB>(y) + area.Left;
        for (int x = 0; x < area.Width(); ++x)
            for (double value : RetinexOf(colors[x], x, y))
                moments = {moments.Sum + value, moments.Squares + value * value};
    }

    void StoreRow(int strip, int y, double black, double range, const std::array<bool, 3>& changes) {
        auto levelOf = [=](double retinex) {
            const double level = (retinex - black) * 255 / range;
            // The level is cut, not rounded. The comparison also turns an undefined value into 0.
            return level > 0 ? uint8_t(std::min(level, 255.0)) : uint8_t(0);
        };
        const TRect area = AreaOf(strip);
        TRGB* colors = fBitmap.Row<TRGB>(y) + area.Left;
        for (int x = 0; x < area.Width(); ++x) {
            TRGB& color = colors[x];
            // Needs the old colour, so it comes before the pixel is written.
            const TSample retinex = RetinexOf(color, x, y);
            // Only the luma is replaced, so `changes` plays no part here.
            if constexpr (Channels == 1) {
                TYCbCr parts = TRGBToYCbCr(color);
                parts.Y = levelOf(retinex[0]);
                color = YCbCrToTRGB(parts);
            } else {
                color = {changes[0] ? levelOf(retinex[0]) : color.b,
                         changes[1] ? levelOf(retinex[1]) : color.g,
                         changes[2] ? levelOf(retinex[2]) : color.r};
            }
        }
    }

    // The order of these members matters, as they are initialised in it: the strip width is
    // calculated from the width and the options, and the buffers are sized by the strips. The
    // bitmap and the options are references and must outlive the engine.
    TPXBitmap& fBitmap;
    const TRetinex& fOptions;
    const int fWidth, fHeight;
    const int fStripWidth, fStrips;
    TScratch<typename TGauss::TEntry> fEntries;
    TScratch<TStored> fBlurred, fSurround;
    std::array<double, 3 * 256 + 1> fLogarithms{};
};

}

void RetinexBitmap(TPXBitmap& bitmap, const TRetinex& options, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty() || !options.IsValid())
        return;
    SpreadVisibleColors(bitmap);
    // The limits must describe the pixels that the engine reads, so they are taken after the
    // bitmap's last change before it.
    const TChannelLimits limits = CalcChannelMinMax(bitmap);
    if (limits.Min == limits.Max)
        return;
    // In the order blue, green, red, as StoreRow expects it.
    const std::array hasRange{limits.Min[0] < limits.Max[0], limits.Min[1] < limits.Max[1],
                              limits.Min[2] < limits.Max[2]};
    if (options.Luminance)
        TRetinexEngine<1>(bitmap, options).Run(hasRange, onPercent);
    else
        TRetinexEngine<3>(bitmap, options).Run(hasRange, onPercent);
}

}
