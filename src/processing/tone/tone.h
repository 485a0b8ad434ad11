// Contrast, intensity and negatives. Regions exclude their right and bottom, and are clipped to the bitmap.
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

// These take px24RGB, px32RGB and px48RGB. Other formats stay unchanged.
void AdjustContrastBitmap(TPXBitmap& bitmap, const TRect& region, const TChannelValues& averages,
                          double contrast, const TPercentEvent& onPercent = {});
void AdjustIntensityRGB(TPXBitmap& bitmap, const TRect& region, const TChannelValues& changes,
                        const TPercentEvent& onPercent = {});

// Makes a negative in every pixel format. An empty set stands for all three channels.
void InvertBitmapColors(TPXBitmap& bitmap, const TRect& region, TPXChannels channels,
                        const TPercentEvent& onPercent = {});
void InvertBytes(uint8_t* bytes, int64_t count);
// Inverts every bit of every row, which is the fast way to swap black and white in 1-bit images.
void InvertBitmapBits(TPXBitmap& bitmap);

}
