// Levels that are replaced channel by channel, and how often each occurs.
#pragma once

#include "processing/rows/color_passes.h"

namespace pixolan {

// In the order of the bytes of a pixel: blue, green, red.
using TChannelTables = std::array<TByteTable, 3>;

// `rule(channel, level)` gives the new level.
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

// px24RGB and px32RGB; other formats stay as they are.
void ApplyChannelTables(TPXBitmap& bitmap, const TRect& region, const TChannelTables& tables,
                        const TPercentEvent& onPercent = {});

using TLevelCounts = std::array<int64_t, 256>;

}
