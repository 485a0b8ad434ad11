// White balance over whole px24RGB bitmaps.
#pragma once

#include <array>

#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

struct TChannelFactors {
    double Blue = 1;
    double Green = 1;
    double Red = 1;
};
void ApplyChannelGainsBitmap(TPXBitmap& bitmap, const TChannelFactors& gains,
                             const TPercentEvent& onPercent = {});
void WhiteBalanceGrayWorldBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});
TChannelFactors CalcChannelMeans(const TPXBitmap& bitmap);

// In the order of the pixel format; 65535 and 0 where it has no such channels.
struct TChannelLimits {
    std::array<int, 3> Min{65535, 65535, 65535};
    std::array<int, 3> Max{};
};
TChannelLimits CalcChannelMinMax(const TPXBitmap& bitmap);

}
