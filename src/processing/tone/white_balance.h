// White balance over whole px24RGB bitmaps; other formats stay as they are.
#pragma once

#include <array>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

struct TChannelFactors {
    double Blue = 1;
    double Green = 1;
    double Red = 1;
};
TChannelFactors CalcChannelMeans(const TPXBitmap& bitmap);

// In the order of the pixel format; 65535 and 0 where it has no such channels.
struct TChannelLimits {
    std::array<int, 3> Min{65535, 65535, 65535};
    std::array<int, 3> Max{};
};
TChannelLimits CalcChannelMinMax(const TPXBitmap& bitmap);

void ApplyChannelGainsBitmap(TPXBitmap& bitmap, const TChannelFactors& gains,
                             const TPercentEvent& onPercent = {});
// Makes the mean colour grey.
void WhiteBalanceGrayWorldBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});
// Gives that pixel the largest level of each channel. Nothing for a point outside.
void WhiteBalanceWhiteAtBitmap(TPXBitmap& bitmap, TPoint white, const TPercentEvent& onPercent = {});
// Makes the mean of the light and nearly neutral pixels white.
void WhiteBalanceAutoWhiteBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});
// Stretches each channel over the whole range; a constant one stays. Also for px48RGB.
void AdjustGainOffsetBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});

// Under D65, with its largest channel at 255. In steps of 100, from 1000 to 40000 K; 6600 K is nearly white.
TRGB BlackBodyColor(int kelvin);
// As if lit by such a body. The region leaves out its right and bottom.
void AdjustTemperatureBitmap(TPXBitmap& bitmap, const TRect& region, int kelvin,
                             const TPercentEvent& onPercent = {});

}
