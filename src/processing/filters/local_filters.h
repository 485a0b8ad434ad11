// Filters that use a window around each pixel of a px24RGB bitmap. Regions exclude their right and bottom,
// and are clipped to the bitmap.
#pragma once

#include <cstdint>

#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

enum TPXMedFilType : uint8_t { mfMedianFilter, mfSharpen, mfEdgeExtract };

struct TMedianFilter {
    int WindowX = 3;
    int WindowY = 3;
    int Brightness = 0;
    int Contrast = 0;
    int Multiplier = 1;
    int Threshold = 0;
    TPXMedFilType Operation = mfMedianFilter;

    // Returns false for a window without neighbours and for weights that cancel out. Such a filter changes
    // nothing.
    bool IsUsable() const;
};
void MedianFilterBitmap(TPXBitmap& bitmap, const TRect& region, const TMedianFilter& filter,
                        const TPercentEvent& onPercent = {});

struct TWallisFilter {
    int WindowWidth = 2; // percent of the shorter side
    int WindowHeight = 2;
    int Mean = 50;
    int StandardDeviation = 50;
    int InnerGain = 50;
    int Edge = 10;
    int Limit = 50;
    bool Thresholding = false;
};
void WallisFilterBitmap(TPXBitmap& bitmap, const TRect& region, const TWallisFilter& filter,
                        const TPercentEvent& onPercent = {});

void SymmetricNearestNeighbourBitmap(TPXBitmap& bitmap, int radius, const TPercentEvent& onPercent = {});

}
