/*
 * Maps levels through tables, one for each channel. Every function first works out the result for
 * all 256 levels, and ApplyChannelTables then changes the pixels, so even a costly rule runs only
 * once per level and channel.
 */
#include "processing/tone/levels.h"

#include <algorithm>
#include <cmath>

#include "foundation/colors/color_spaces.h"
#include "processing/tone/channel_tables.h"

namespace pixolan {

void HistEqualizeBitmap(TPXBitmap& bitmap, const TRect& region, TRGB low, TRGB high,
                        const TPercentEvent& onPercent) {
    // `high` becomes a divisor below, so it must not be 0.
    for (uint8_t* level : {&high.b, &high.g, &high.r})
        *level = std::max<uint8_t>(*level, 1);
    if (low == high)
        return;
    auto stretch = [](int level, int range) { return ClampByte(RoundToEven(level * 255.0 / range)); };
    const auto tables = MakeChannelTables([&](int channel, int level) {
        // With a low of 55 and a high of 100, level 105 first becomes 64 and then 163. Levels
        // below `low` become 0.
        const int black = ChannelOf(low, channel);
        return stretch(stretch(level - black, std::max(255 - black, 1)), ChannelOf(high, channel));
    });
    ApplyChannelTables(bitmap, region, tables, onPercent);
}

static double GammaOfMidTone(int midTone) {
    const double share = 2.0 * midTone / 255;
    // The limits keep the gamma between 0.01 and 9.99, as its reciprocal is the exponent. A middle
    // tone of 64 gives about 5.5.
    return midTone < 128 ? std::min(9.99, 1 + 9 * (1 - share)) : std::max(0.01, 2 - share);
}

void AdjustLevelsBitmap(TPXBitmap& bitmap, const TRect& region, const TLevels& levels,
                        const TPercentEvent& onPercent) {
    // The difference is a divisor below.
    if (levels.Shadow == levels.Highlight)
        return;
    const double inRange = double(levels.Highlight) - levels.Shadow;
    const double outRange = double(levels.OutHighlight) - levels.OutShadow;
    const TByteTable table = MakeByteTable([&](int level) {
        const double above = double(level) - levels.Shadow;
        // A middle tone of 128 is linear: from 50 to 200, level 100 becomes 85. The power needs a
        // base of at least 0, as a negative one would give no number.
        const double stretched =
            levels.MidTone == 128
                ? above * outRange / inRange
                : std::pow(std::max(above / inRange, 0.0), 1 / GammaOfMidTone(levels.MidTone)) * outRange;
        return ClampByte(RoundCoordinate(stretched + levels.OutShadow));
    });
    ApplyChannelTables(bitmap, region, {table, table, table}, onPercent);
}

void ThresholdBitmap(TPXBitmap& bitmap, const TRect& region, const TThresholdColors& colors,
                     const TPercentEvent& onPercent) {
    // Without this, black would still become DownValue, because the lower limit is inclusive.
    if (colors.DownLimit == TRGB{} && colors.UpLimit == TRGB{255, 255, 255})
        return;
    const auto tables = MakeChannelTables([&](int channel, int level) {
        if (level <= ChannelOf(colors.DownLimit, channel))
            return ChannelOf(colors.DownValue, channel);
        return level > ChannelOf(colors.UpLimit, channel) ? ChannelOf(colors.UpValue, channel)
                                                          : uint8_t(level);
    });
    ApplyChannelTables(bitmap, region, tables, onPercent);
}

void ThresholdLevelsBitmap(TPXBitmap& bitmap, const TRect& region, int low, int high, TPXChannels channels,
                           const TPercentEvent& onPercent) {
    constexpr TPXChannel ChannelOfByte[] = {pxcBlue, pxcGreen, pxcRed};
    const auto tables = MakeChannelTables([&](int channel, int level) {
        if (!channels.Has(ChannelOfByte[channel]))
            return uint8_t(level);
        // With a low of 51 and a high of 204, level 100 is lifted to 131 and then scaled to 104.
        const uint8_t lifted = ClampByte(TruncCoordinate(level + (255.0 - level) * low / 255));
        return lifted > low ? uint8_t(int64_t(lifted) * (high == 0 ? 1 : high) / 255) : lifted;
    });
    ApplyChannelTables(bitmap, region, tables, onPercent);
}

}
