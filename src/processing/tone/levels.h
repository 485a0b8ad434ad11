// Histograms and levels. Regions exclude their right and bottom, and are clipped to the bitmap. Bitmaps of
// pixel formats that aren't named stay unchanged.
#pragma once

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// ---- By given levels: px24RGB, px32RGB and px48RGB (levels.cpp) ----

// Stretches the range from `low` to 255 over all levels, and then the range from 0 to `high` of the result.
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

// Raises black to `low`, and scales the levels above it by `high` / 255.
void ThresholdLevelsBitmap(TPXBitmap& bitmap, const TRect& region, int low, int high, TPXChannels channels,
                           const TPercentEvent& onPercent = {});

// ---- By the histogram of the whole bitmap: px24RGB (equalization.cpp) ----

// Takes px48RGB, too.
void HistAutoEqualizeBitmap(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent = {});

// An amount of 0 leaves the levels nearly unchanged, 1 equalises fully, and a negative one does the opposite.
void EqualizeValueBitmap(TPXBitmap& bitmap, double amount, const TPercentEvent& onPercent = {});
void EqualizeSaturationAndValueBitmap(TPXBitmap& bitmap, double saturation, double value,
                                      const TPercentEvent& onPercent = {});

// Gives the target, px24RGB or px48RGB, the colour distribution of the reference. A black border of the
// reference doesn't count, nor do the rows by which its shape is taller than the target's.
void MatchHistogramToReference(const TPXBitmap& reference, TPXBitmap& target);

}
