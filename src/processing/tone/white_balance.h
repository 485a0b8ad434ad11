// White balance of whole px24RGB bitmaps. Other formats stay unchanged.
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

// Channels are in the order of the pixel format. The limits are 65535 and 0 if it has no such channels.
struct TChannelLimits {
    std::array<int, 3> Min{65535, 65535, 65535};
    std::array<int, 3> Max{};
};
TChannelLimits CalcChannelMinMax(const TPXBitmap& bitmap);

void ApplyChannelGainsBitmap(TPXBitmap& bitmap, const TChannelFactors& gains,
                             const TPercentEvent& onPercent = {});
// Makes the mean colour grey.
void WhiteBalanceGrayWorldBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});
// Gives the pixel at `white` the largest level of each channel. Does nothing for a point outside.
void WhiteBalanceWhiteAtBitmap(TPXBitmap& bitmap, TPoint white, const TPercentEvent& onPercent = {});
// Makes the mean of the light and nearly neutral pixels white.
void WhiteBalanceAutoWhiteBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});
// Stretches each channel over the whole range. A constant one stays unchanged. Takes px48RGB, too.
void AdjustGainOffsetBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});

// Returns the colour under D65, with its largest channel at 255. It changes in steps of 100 K from 1000 to
// 40000 K; 6600 K is nearly white.
TRGB BlackBodyColor(int kelvin);
// Colours the bitmap as if a black body lit it. The region excludes its right and bottom.
void AdjustTemperatureBitmap(TPXBitmap& bitmap, const TRect& region, int kelvin,
                             const TPercentEvent& onPercent = {});

}
