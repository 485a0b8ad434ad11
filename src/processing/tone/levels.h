// Histograms and levels. Regions leave out their right and bottom and are clipped to the bitmap. A bitmap of
// another pixel format than the one named stays as it is.
#pragma once

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// ---- By given levels: px24RGB, px32RGB and px48RGB (levels.cpp) ----

// Stretches `low` to 255 over the whole range, and then 0 to `high` of the result.
void HistEqualizeBitmap(TPXBitmap& bitmap, const TRect& region, TRGB low, TRGB high,
                        const TPercentEvent& onPercent = {});

struct TLevels {
    int Shadow = 0;
    int MidTone = 128; // below 128 brightens
    int Highlight = 255;
    int OutShadow = 0;
    int OutHighlight = 255;
};
void AdjustLevelsBitmap(TPXBitmap& bitmap, const TRect& region, const TLevels& levels,
                        const TPercentEvent& onPercent = {});

// Channels up to DownLimit become DownValue, those above UpLimit become UpValue.
struct TThresholdColors {
    TRGB DownLimit, UpLimit;
    TRGB DownValue, UpValue;
};
void ThresholdBitmap(TPXBitmap& bitmap, const TRect& region, const TThresholdColors& colors,
                     const TPercentEvent& onPercent = {});

// Lifts black to `low`, and scales what lies above it by `high` / 255.
void ThresholdLevelsBitmap(TPXBitmap& bitmap, const TRect& region, int low, int high, TPXChannels channels,
                           const TPercentEvent& onPercent = {});

// ---- By the histogram of the whole bitmap: px24RGB (equalization.cpp) ----

// Also px48RGB.
void HistAutoEqualizeBitmap(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent = {});

// Amounts of 0 leave the levels nearly as they are, 1 equalises fully, negative ones do the opposite.
void EqualizeValueBitmap(TPXBitmap& bitmap, double amount, const TPercentEvent& onPercent = {});
void EqualizeSaturationAndValueBitmap(TPXBitmap& bitmap, double saturation, double value,
                                      const TPercentEvent& onPercent = {});

// Gives the target, px24RGB or px48RGB, the distribution of the reference's colours. A black border of the
// reference does not count, nor do the rows that make it taller than the target's shape.
void MatchHistogramToReference(const TPXBitmap& reference, TPXBitmap& target);

}
