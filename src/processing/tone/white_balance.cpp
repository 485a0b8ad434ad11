/*
 * White balance runs in two steps: it measures the picture, by means or by limits per channel, and
 * then scales each channel with a table made from the result. SpreadVisibleColors comes before the
 * measuring, so the statistics and the later change see the same pixels. Sums and limits are
 * gathered in parts over the rows and merged afterwards. Channel 0 is blue, 1 green and 2 red
 * throughout. The temperature change measures nothing and takes its factors from the colour of the
 * light.
 */
#include "processing/tone/white_balance.h"

#include <algorithm>

#include "foundation/colors/color_spaces.h"
#include "processing/filters/hidden_colors.h"
#include "processing/rows/row_passes.h"
#include "processing/tone/channel_tables.h"

namespace pixolan {

namespace {

struct TColorSum {
    int64_t Blue = 0, Green = 0, Red = 0;
    int64_t Count = 0;

    // Needs a Count above 0, which both callers make sure of; 0 / 0 would give NaN.
    TChannelFactors Mean() const {
        const auto count = double(Count);
        return {double(Blue) / count, double(Green) / count, double(Red) / count};
    }
};

// Sums up the pixels of a px24RGB bitmap that `counts(color)` accepts.
template <typename Counts>
TColorSum SumColors(const TPXBitmap& bitmap, Counts counts) {
    // Adds to the sum it is given, because a part may cover many rows. The sums have 64 bits, as
    // 32 signed bits would overflow after about 8.4 million pixels of level 255.
    auto addRow = [&](TColorSum& sum, int y) {
        for (const TRGB& c : PixelsOf<TRGB>(bitmap, y))
            if (counts(c))
                sum = {sum.Blue + c.b, sum.Green + c.g, sum.Red + c.r, sum.Count + 1};
    };
    TColorSum all;
    for (const TColorSum& part : GatherRows<TColorSum>(WholeBitmap(bitmap), addRow))
        all = {all.Blue + part.Blue, all.Green + part.Green, all.Red + part.Red, all.Count + part.Count};
    return all;
}

// Whether the colour is light and nearly neutral, and doesn't have the hue of pale skin, leaves or sky.
bool MayBeWhite(TRGB color) {
    // Largest plus smallest channel is twice the lightness: 200, 180, 160 gives 360 and goes on,
    // while 190, 180, 160 gives 350 and is refused. This cheap test spares dark pixels the
    // conversion to HSL.
    if (std::max({color.r, color.g, color.b}) + std::min({color.r, color.g, color.b}) <= 357) // 0.7 of 510
        return false;
    const THSL hsl = TRGBToHSL(color);
    auto hueWithin = [&](double first, double last) { return hsl.H >= first && hsl.H <= last; };
    return hsl.S < 0.3 && !hueWithin(0.01, 0.04) && !hueWithin(0.35, 0.5) && !hueWithin(0.57, 0.59);
}

template <typename Sample>
TChannelLimits FindLimits(const TPXBitmap& bitmap) {
    auto addRow = [&](TChannelLimits& limits, int y) {
        // The pixel loop works on a local copy, and the result is written through the reference
        // once per row.
        TChannelLimits found = limits;
        for (const auto& pixel : PixelsOf<std::array<Sample, 3>>(bitmap, y))
#pragma GCC unroll 3
            for (size_t i = 0; i < 3; ++i) {
                found.Min[i] = std::min<int>(found.Min[i], pixel[i]);
                found.Max[i] = std::max<int>(found.Max[i], pixel[i]);
            }
        limits = found;
    };
    TChannelLimits all;
    for (const TChannelLimits& part : GatherRows<TChannelLimits>(WholeBitmap(bitmap), addRow))
        for (size_t i = 0; i < 3; ++i) {
            all.Min[i] = std::min(all.Min[i], part.Min[i]);
            all.Max[i] = std::max(all.Max[i], part.Max[i]);
        }
    return all;
}

}

TChannelFactors CalcChannelMeans(const TPXBitmap& bitmap) {
    // The zeros make WhiteBalanceGrayWorldBitmap use gains of 1.
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty())
        return {0, 0, 0};
    return SumColors(bitmap, [](TRGB) { return true; }).Mean();
}

TChannelLimits CalcChannelMinMax(const TPXBitmap& bitmap) {
    if (bitmap.PixelFormat() == px48RGB)
        return FindLimits<uint16_t>(bitmap);
    return bitmap.PixelFormat() == px24RGB ? FindLimits<uint8_t>(bitmap) : TChannelLimits{};
}

void ApplyChannelGainsBitmap(TPXBitmap& bitmap, const TChannelFactors& gains,
                             const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB)
        return;
    const double factors[] = {gains.Blue, gains.Green, gains.Red};
    // Results are cut, not rounded, and levels above 255 are clamped, so a strong gain loses
    // differences in the highlights.
    const auto tables = MakeChannelTables(
        [&](int channel, int level) { return ClampByte(TruncCoordinate(level * factors[channel])); });
    ApplyChannelTables(bitmap, WholeBitmap(bitmap), tables, onPercent);
}

void WhiteBalanceGrayWorldBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent) {
    SpreadVisibleColors(bitmap);
    const TChannelFactors means = CalcChannelMeans(bitmap);
    // The channel with the largest mean keeps its levels and the others are raised to it. Means of
    // 100, 120 and 150 give gains of 1.5, 1.25 and 1. A channel with a mean of 0 has nothing to
    // scale and gets 1.
    auto gain = [largest = std::max({means.Blue, means.Green, means.Red})](double mean) {
        return mean == 0 ? 1 : largest / mean;
    };
    ApplyChannelGainsBitmap(bitmap, {gain(means.Blue), gain(means.Green), gain(means.Red)}, onPercent);
}

void WhiteBalanceWhiteAtBitmap(TPXBitmap& bitmap, TPoint white, const TPercentEvent& onPercent) {
    // The point must be checked before Pixels reads it below.
    if (bitmap.PixelFormat() != px24RGB || !WholeBitmap(bitmap).Contains(white))
        return;
    SpreadVisibleColors(bitmap);
    const TChannelLimits limits = CalcChannelMinMax(bitmap);
    // The colour is read after SpreadVisibleColors, like the limits. A largest level of 250 and a
    // pixel level of 200 give a gain of 1.25. A pixel level of 0 is divided as 1 and stays 0 after
    // the scaling.
    auto gain = [&, color = bitmap.Pixels(white.X, white.Y)](int channel) {
        return double(limits.Max[size_t(channel)]) / std::max<int>(1, ChannelOf(color, channel));
    };
    ApplyChannelGainsBitmap(bitmap, {gain(0), gain(1), gain(2)}, onPercent);
}

void WhiteBalanceAutoWhiteBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB)
        return;
    SpreadVisibleColors(bitmap);
    const TColorSum whites = SumColors(bitmap, MayBeWhite);
    if (whites.Count == 0)
        return;
    const TChannelFactors means = whites.Mean();
    // MayBeWhite accepts only pixels whose channels are all at least 103, because 357 less 255 is
    // 102. So the means can't be 0, and no gain exceeds about 2.5.
    ApplyChannelGainsBitmap(bitmap, {255 / means.Blue, 255 / means.Green, 255 / means.Red}, onPercent);
}

void AdjustGainOffsetBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent) {
    SpreadVisibleColors(bitmap);
    const TChannelLimits limits = CalcChannelMinMax(bitmap);
    // With limits of 50 and 200, level 125 becomes 75 * 255 / 150 = 127. `full` has 64 bits
    // because 65535 * 65535 doesn't fit into an int. A range of 0 or less means a constant channel
    // or no measured pixels.
    auto stretch = [&](size_t channel, int level, int64_t full) {
        const int range = limits.Max[channel] - limits.Min[channel];
        return range <= 0 ? level : int((level - limits.Min[channel]) * full / range);
    };
    if (bitmap.PixelFormat() == px24RGB) {
        // The tables also cover levels that the picture doesn't have. Those outside the limits
        // land below 0 or above 255 and need the clamping.
        const auto tables = MakeChannelTables(
            [&](int channel, int level) { return ClampByte(stretch(size_t(channel), level, 255)); });
        ApplyChannelTables(bitmap, WholeBitmap(bitmap), tables, onPercent);
    } else if (bitmap.PixelFormat() == px48RGB) {
        // Here only levels from the picture itself are stretched. They lie within the limits, so
        // the result fits into 16 bits without clamping.
        ForEachRow(WholeBitmap(bitmap), onPercent, [&](int y) {
            for (auto& pixel : PixelsOf<std::array<uint16_t, 3>>(bitmap, y))
                for (size_t channel = 0; channel < 3; ++channel)
                    pixel[channel] = uint16_t(stretch(channel, pixel[channel], 65535));
        });
    }
}

void AdjustTemperatureBitmap(TPXBitmap& bitmap, const TRect& region, int kelvin,
                             const TPercentEvent& onPercent) {
    const TRGB light = BlackBodyColor(kelvin);
    // A factor of at most 255 / 255 can only darken, so nothing needs clamping. With light of 128
    // in a channel, level 200 becomes 100.
    const auto tables = MakeChannelTables(
        [&](int channel, int level) { return uint8_t(level * ChannelOf(light, channel) / 255); });
    ApplyChannelTables(bitmap, region, tables, onPercent);
}

}
