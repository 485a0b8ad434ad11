// Cartoons, coarse pixels and random noise. Regions exclude their right and bottom, and are clipped to the
// bitmap.
#pragma once

#include "platform/geometry.h"
#include "platform/graphics/colors.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

struct TCartoon {
    int Radius = 4;
    int RemoveNoiseSize = 10;
    int ThresholdWindowSize = 4;
    int ThresholdOffset = 4;
    int ContrastLevel = 30;
};
void CartoonifyBitmap(TPXBitmap& bitmap, const TCartoon& cartoon);
void CartoonifyLinesBitmap(TPXBitmap& bitmap, const TCartoon& cartoon, TColor lineColor, bool overlay);

// Takes px24RGB.
void PixelizeBitmap(TPXBitmap& bitmap, const TRect& region, int blockSize,
                    const TPercentEvent& onPercent = {});

void AddRandomNoise(TPXBitmap& bitmap, const TRect& region, double mean, double standardDeviation);
double GaussRandom(double mean, double standardDeviation);

}
