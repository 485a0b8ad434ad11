// Contrast, intensity and negatives. Regions leave out their right and bottom and are clipped to the bitmap.
#pragma once

#include <cstdint>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// Amounts for the three channels.
struct TChannelValues {
    int Red = 0;
    int Green = 0;
    int Blue = 0;
};

TPXChannels ChannelSet(bool red, bool green, bool blue);

// px24RGB, px32RGB and px48RGB; other formats stay as they are.
void AdjustContrastBitmap(TPXBitmap& bitmap, const TRect& region, const TChannelValues& averages,
                          double contrast, const TPercentEvent& onPercent = {});
void AdjustIntensityRGB(TPXBitmap& bitmap, const TRect& region, const TChannelValues& changes,
                        const TPercentEvent& onPercent = {});

// The negative, for every pixel format. No channel stands for all three.
void InvertBitmapColors(TPXBitmap& bitmap, const TRect& region, TPXChannels channels,
                        const TPercentEvent& onPercent = {});
void InvertBytes(uint8_t* bytes, int64_t count);
// Every bit of every row: the fast swap of black and white in 1-bit images.
void InvertBitmapBits(TPXBitmap& bitmap);

}
