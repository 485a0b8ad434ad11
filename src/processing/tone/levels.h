// Histograms and levels. Regions leave out their right and bottom and are clipped to the bitmap.
#pragma once

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

void HistEqualizeBitmap(TPXBitmap& bitmap, const TRect& region, TRGB low, TRGB high,
                        const TPercentEvent& onPercent = {});
void HistAutoEqualizeBitmap(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent = {});

struct TLevels {
    int Shadow = 0;
    int MidTone = 128;
    int Highlight = 255;
    int OutShadow = 0;
    int OutHighlight = 255;
};
void AdjustLevelsBitmap(TPXBitmap& bitmap, const TRect& region, const TLevels& levels,
                        const TPercentEvent& onPercent = {});

struct TThresholdColors {
    TRGB DownLimit, UpLimit;
    TRGB DownValue, UpValue;
};
void ThresholdBitmap(TPXBitmap& bitmap, const TRect& region, const TThresholdColors& colors,
                     const TPercentEvent& onPercent = {});

// Gives the target the distribution of the reference's colours.
void MatchHistogramToReference(const TPXBitmap& reference, TPXBitmap& target);

}
