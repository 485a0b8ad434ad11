// Levels that are calculated from a histogram.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <span>

#include "foundation/colors/color_spaces.h"
#include "foundation/pxsettings.h"
#include "processing/filters/hidden_colors.h"
#include "processing/geometry/cropping.h"
#include "processing/rows/allocation.h"
#include "processing/rows/row_passes.h"
#include "processing/tone/channel_tables.h"
#include "processing/tone/levels.h"

namespace pixolan {

namespace {

// Returns one histogram for each of the levels that `rule(pixel)` returns as an array.
template <typename Pixel, size_t Levels = 256, typename Rule>
auto CountLevels(const TPXBitmap& bitmap, Rule rule) {
    // The array that `rule` returns sets the number of histograms, so it is known at compile time.
    constexpr size_t Histograms = std::tuple_size_v<decltype(rule(Pixel{}))>;
    using TCounts = std::vector<std::array<int64_t, Levels>>; // half a megabyte for 16 bits
    TCounts all(Histograms);
    auto countRow = [&](TCounts& counts, int y) {
        // The first row of a part creates its histograms, filled with zeros. For later rows, this
        // does nothing.
        counts.resize(Histograms);
        for (const Pixel& pixel : PixelsOf<Pixel>(bitmap, y)) {
            const auto levels = rule(pixel);
            for (size_t i = 0; i < levels.size(); ++i)
                ++counts[i][size_t(levels[i])];
        }
    };
    // A part that received no row is still an empty vector and adds nothing.
    for (const TCounts& part : GatherRows<TCounts>(WholeBitmap(bitmap), countRow))
        for (size_t i = 0; i < part.size(); ++i)
            std::transform(part[i].begin(), part[i].end(), all[i].begin(), all[i].begin(), std::plus());
    return all;
}

// ---- Equalising the greys ----

template <typename Pixel>
using TSample = decltype(Pixel::r);

// 256 for TRGB and 65536 for TRGB48. The sum is an int, so the largest sample doesn't overflow.
template <typename Pixel>
constexpr int LevelsOf = std::numeric_limits<TSample<Pixel>>::max() + 1;

// The output levels that the pixels of each input level fill.
template <typename Sample>
struct TLevelSpans {
    std::vector<Sample> Low, High;
};

// Walks through the input levels and hands each as many output levels as its pixels fill. What
// doesn't fill a level is carried over to the next input level. For example, with 100 pixels and
// 256 levels, 50 black pixels give 12800 units, of which 127 portions of 100 are taken. So black
// spans 0 to 127, and the next used level starts at 127. `counts` must add up to `pixels`.
template <typename Pixel>
TLevelSpans<TSample<Pixel>> SpreadLevels(std::span<const int64_t> counts, int64_t pixels) {
    constexpr int Levels = LevelsOf<Pixel>;
    TLevelSpans<TSample<Pixel>> spans;
    int output = 0;
    int64_t waiting = 0; // in units of 1 / Levels pixel; each output level holds `pixels` of them
    // With matching counts, `output` ends at exactly Levels - 1, because the loop leaves one full
    // portion waiting. The limit keeps other counts within the range of a sample.
    const auto reached = [&] { return TSample<Pixel>(std::min(output, Levels - 1)); };
    for (const int64_t count : counts) {
        spans.Low.push_back(reached());
        // With >= in place of >, the last used level would end one above the highest level. An
        // unused level adds nothing, so its low and high are equal.
        for (waiting += count * Levels; waiting > pixels; waiting -= pixels)
            ++output;
        spans.High.push_back(reached());
    }
    return spans;
}

// `rule(channel)` gets a pointer to member and returns the level.
template <typename Pixel, typename Rule>
Pixel MakeColor(Rule rule) {
    Pixel color;
    color.b = rule(&Pixel::b);
    color.g = rule(&Pixel::g);
    color.r = rule(&Pixel::r);
    return color;
}

// Returns the mean of 3 x 3 pixels. Pixels on the border are repeated.
template <typename Pixel>
Pixel MeanAround(const std::array<const Pixel*, 3>& rows, int x, int width) {
    // In a bitmap with a single column, both neighbours are the pixel itself.
    const int left = std::max(x - 1, 0), right = std::min(x + 1, width - 1);
    return MakeColor<Pixel>([&](auto channel) {
        int sum = 0;
        for (const Pixel* row : rows)
            sum += row[left].*channel + row[x].*channel + row[right].*channel;
        // Nine samples of 16 bits fit into an int. The mean is rounded down.
        return TSample<Pixel>(sum / 9);
    });
}

// Builds the spans from the greys, but then sends blue, green and red through them one by one. The
// histogram covers the whole bitmap, and `region` only limits which pixels are written.
template <typename Pixel>
void EqualizeGreys(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent) {
    const int width = bitmap.Width(), height = bitmap.Height();
    // The result is an index into the histogram and the spans, so it is clamped in case the
    // weights don't add up to 100.
    auto greyOf = [weights = PXGlobalSettings().GetColorToGrayCoefficients()](const Pixel& c) {
        const int grey = (c.r * weights.Red + c.g * weights.Green + c.b * weights.Blue) / 100;
        return std::clamp(grey, 0, LevelsOf<Pixel> - 1);
    };
    // The pass reads from `source` and writes to `bitmap`, because MeanAround needs the neighbours
    // as they were before the change.
    TPXBitmap source(bitmap);
    SpreadVisibleColors(source);
    const auto counts = CountLevels<Pixel, LevelsOf<Pixel>>(
        source, [&](const Pixel& color) { return std::array{greyOf(color)}; });
    // The number of pixels must be that of the counted bitmap, not of the region.
    const auto spans = SpreadLevels<Pixel>(counts[0], int64_t(width) * height);

    const TRect area = ClipToBitmap(region, bitmap);
    ForEachRow(area, onPercent, [&](int y) {
        const std::array<const Pixel*, 3> rows{source.Row<Pixel>(std::max(y - 1, 0)), source.Row<Pixel>(y),
                                               source.Row<Pixel>(std::min(y + 1, height - 1))};
        Pixel* out = bitmap.Row<Pixel>(y);
        for (int x = area.Left; x < area.Right; ++x) {
            const Pixel color = rows[1][x];
            // Looks up each channel by its own level, not by the grey of the pixel.
            auto through = [&color](const auto& table) {
                return MakeColor<Pixel>([&](auto channel) { return table[color.*channel]; });
            };
            const int low = spans.Low[size_t(greyOf(color))], high = spans.High[size_t(greyOf(color))];
            // All pixels of this grey go to the same output level, so there is nothing to decide.
            if (low == high) {
                out[x] = through(spans.Low);
                continue;
            }
            // The level is split, and the neighbours decide where this pixel belongs. A plain background,
            // which takes many levels, keeps its colour. Other pixels stay close to the colours around them.
            constexpr int LevelsOfGround = LevelsOf<Pixel> / 16;
            // If black spans 0 to 127 in 8 bits, a pixel whose surroundings have a grey of 60 lies
            // within the span. The span has at least 16 levels, so the pixel takes the mean
            // itself.
            const Pixel mean = MeanAround(rows, x, width);
            if (greyOf(mean) > high)
                out[x] = through(spans.High);
            else if (greyOf(mean) < low)
                out[x] = through(spans.Low);
            else if (high - low >= LevelsOfGround)
                out[x] = mean;
            else
                out[x] = MakeColor<Pixel>([&](auto channel) {
                    // Each channel is kept within the span of its own level. A low is never above
                    // its high, as std::clamp requires.
                    const auto own = color.*channel;
                    return std::clamp(mean.*channel, spans.Low[own], spans.High[own]);
                });
        }
    });
}

// ---- Equalising in part ----

// Each level gets room in proportion to its count to the power of `amount`.
TByteTable PartialEqualization(const TLevelCounts& counts, double amount) {
    const auto most = double(*std::max_element(counts.begin(), counts.end()));
    // Dividing all counts by the same number keeps the ratios of their weights. With a largest
    // count of 2^20, an amount of 2 gives 40 and needs no division, while 6 gives 120, and the
    // largest weight becomes 1.
    const double unit = amount * std::log2(most) < 120 ? 1 : most; // keeps the weights within a float
    std::array<double, 256> sums;
    double total = 0;
    for (size_t level = 0; level < 256; ++level) {
        // Zero to a negative power would be infinite, so unused levels are left out. With an
        // amount of 0 they must count as well: each level then weighs 1, and level 128 gives 255 *
        // 129 / 256, cut to 128.
        if (counts[level] > 0 || amount == 0)
            total += double(float(std::pow(double(counts[level]) / unit, amount)));
        sums[level] = total;
    }
    // With an amount of 1 and two pixels each at levels 10 and 20, level 10 becomes 127 and level
    // 20 becomes 255. The total can be 0 if a strongly negative amount makes the weights vanish in
    // a float. The levels then stay.
    return MakeByteTable([&](int level) {
        return total > 0 ? ClampByte(TruncCoordinate(255 * sums[size_t(level)] / total)) : uint8_t(level);
    });
}

// The saturations come first, then the values. EqualizeSaturationAndValueBitmap relies on this
// order.
std::vector<TLevelCounts> CountSaturationsAndValues(const TPXBitmap& bitmap) {
    return CountLevels<TRGB>(bitmap, [](TRGB color) {
        const THSV hsv = RGBToHSVBytes(color);
        return std::array{hsv.S, hsv.V};
    });
}

// Keeps the hue, and uses the same conversion as CountSaturationsAndValues, so that the tables are
// indexed by the levels that were counted.
void MapSaturationAndValue(TPXBitmap& bitmap, const TByteTable& saturations, const TByteTable& values,
                           const TPercentEvent& onPercent) {
    ChangeColors(bitmap, WholeBitmap(bitmap), onPercent, [&](TRGB& color) {
        const THSV hsv = RGBToHSVBytes(color);
        color = HSVToRGBBytes({hsv.H, saturations[size_t(hsv.S)], values[size_t(hsv.V)]});
    });
}

// ---- Matching ----

// Counts the levels of blue, green and red, by their high bytes in px48RGB.
std::vector<TLevelCounts> CountChannels(const TPXBitmap& bitmap) {
    if (bitmap.PixelFormat() == px48RGB)
        return CountLevels<TRGB48>(bitmap, [](TRGB48 c) { return std::array{c.b >> 8, c.g >> 8, c.r >> 8}; });
    return CountLevels<TRGB>(bitmap, [](TRGB c) { return std::array{c.b, c.g, c.r}; });
}

// Maps each level to the one in `wanted` below which about the same share of pixels lies. Both
// histograms are copies, because they are turned into running sums in place. `own` must contain at
// least one pixel, as its total is a divisor.
TByteTable MatchLevels(TLevelCounts own, TLevelCounts wanted) {
    std::partial_sum(own.begin(), own.end(), own.begin());
    std::partial_sum(wanted.begin(), wanted.end(), wanted.begin());
    return MakeByteTable([&](int level) {
        const int64_t equalized = own[size_t(level)] * 255 / own.back();
        // Multiplying by the total of `wanted` avoids a division. If half of the own pixels lie at
        // or below a level, `equalized` is 127. Of 100 wanted pixels, a sum of 50 then has the
        // distance 12750 - 12700 = 50, and a sum of 40 has 2500.
        auto distance = [&](int64_t sum) { return std::abs(sum * 255 - equalized * wanted.back()); };
        // Of equally near levels, the lowest wins. Unused levels share the sum of the level below
        // them, so they aren't chosen above a used one.
        const auto nearest = std::min_element(
            wanted.begin(), wanted.end(), [&](int64_t a, int64_t b) { return distance(a) < distance(b); });
        return uint8_t(nearest - wanted.begin());
    });
}

}

void HistAutoEqualizeBitmap(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty())
        return;
    if (bitmap.PixelFormat() == px24RGB)
        EqualizeGreys<TRGB>(bitmap, region, onPercent);
    else if (bitmap.PixelFormat() == px48RGB)
        EqualizeGreys<TRGB48>(bitmap, region, onPercent);
}

// Only the value is equalised; the saturation passes through a table that changes nothing. Lower
// amounts than about -0.999 count as that, whereas EqualizeSaturationAndValueBitmap takes its
// amounts as they are.
void EqualizeValueBitmap(TPXBitmap& bitmap, double amount, const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty())
        return;
    // Comes before the count, so that the histogram describes the pixels that are mapped
    // afterwards.
    SpreadVisibleColors(bitmap);
    const auto values = CountLevels<TRGB>(bitmap, [](TRGB c) {
        return std::array{std::max({c.r, c.g, c.b})};
    });
    MapSaturationAndValue(bitmap, MakeByteTable([](int level) { return uint8_t(level); }),
                          PartialEqualization(values[0], std::max(amount, double(-0.999f))), onPercent);
}

void EqualizeSaturationAndValueBitmap(TPXBitmap& bitmap, double saturation, double value,
                                      const TPercentEvent& onPercent) {
    if (bitmap.PixelFormat() != px24RGB || bitmap.IsEmpty())
        return;
    SpreadVisibleColors(bitmap);
    const auto counts = CountSaturationsAndValues(bitmap);
    MapSaturationAndValue(bitmap, PartialEqualization(counts[0], saturation),
                          PartialEqualization(counts[1], value), onPercent);
}

void MatchHistogramToReference(const TPXBitmap& reference, TPXBitmap& target) {
    if (reference.PixelFormat() != px24RGB || reference.IsEmpty() || target.IsEmpty() ||
        (target.PixelFormat() != px24RGB && target.PixelFormat() != px48RGB))
        return;
    // The height that the reference would have in the target's shape. A reference of 400 x 500 and
    // a target of 800 x 600 give 300, so `cut` is 100 for the top and for the bottom. If the
    // reference is the flatter one, nothing is cut.
    const int64_t fittingHeight = int64_t(reference.Width()) * target.Height() / target.Width();
    const int cut = int(std::max<int64_t>(reference.Height() - fittingHeight, 0) / 2);
    TPXBitmap content(reference, {0, cut, reference.Width() - 1, reference.Height() - cut - 1});
    const TRect bounds = FindAutoCropBounds(content, TRGB{}, 16, 0);
    // Without a wanted pixel, all distances in MatchLevels would be 0, and the target would turn
    // black.
    if (bounds.Right <= bounds.Left || bounds.Bottom <= bounds.Top)
        return;
    content.Crop(bounds);

    const auto own = CountChannels(target), wanted = CountChannels(content);
    const TChannelTables tables{MatchLevels(own[0], wanted[0]), MatchLevels(own[1], wanted[1]),
                                MatchLevels(own[2], wanted[2])};
    if (target.PixelFormat() == px24RGB)
        return ApplyChannelTables(target, WholeBitmap(target), tables);
    // The tables have 256 entries, so 16-bit samples are looked up by their high byte. Afterwards,
    // a channel has at most 256 different levels.
    ForEachRow(WholeBitmap(target), {}, [&](int y) {
        for (TRGB48& c : PixelsOf<TRGB48>(target, y))
            c = TRGBToTRGB48({tables[0][c.b >> 8], tables[1][c.g >> 8], tables[2][c.r >> 8]});
    });
}

}
