// Tables that replace the levels of each channel, and counts of levels.
#pragma once

#include "processing/rows/color_passes.h"

namespace pixolan {

// In the order of the bytes of a pixel: blue, green, red.
using TChannelTables = std::array<TByteTable, 3>;

// `rule(channel, level)` returns the new level.
template <typename Rule>
TChannelTables MakeChannelTables(Rule rule) {
    TChannelTables tables;
    for (int channel = 0; channel < 3; ++channel)
        tables[channel] = MakeByteTable([&](int level) { return rule(channel, level); });
    return tables;
}

constexpr uint8_t ChannelOf(TRGB color, int channel) {
    return channel == 0 ? color.b : channel == 1 ? color.g : color.r;
}

constexpr uint8_t MapLevel(const TByteTable& table, uint8_t level) {
    return table[level];
}

// Interpolates between the levels of the table, so that a dark picture that is made brighter keeps as many
// levels as before.
constexpr uint16_t MapLevel(const TByteTable& table, uint16_t level) {
    constexpr int Step = 65535 / 255;
    const size_t below = level / Step;
    const int beyond = level % Step;
    return uint16_t(table[below] * (Step - beyond) + (beyond > 0 ? table[below + 1] * beyond : 0));
}

// Takes px24RGB, px32RGB and px48RGB. Other formats stay unchanged.
void ApplyChannelTables(TPXBitmap& bitmap, const TRect& region, const TChannelTables& tables,
                        const TPercentEvent& onPercent = {});

using TLevelCounts = std::array<int64_t, 256>;

}
