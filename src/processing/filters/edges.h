// Edge detection.
#pragma once

#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// Works in place, in any pixel format.
void SobelBitmap(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});

struct TShenCastan {
    double Ratio = 0.99;
    double Smooth = 0.9; // 0 to 0.999
    int WindowSize = 7;  // at most 50
    int ThinFactor = 0;
    bool Hysteresis = true;
};
// Converts px24RGB to px1g. Both may be the same bitmap.
void ShenCastanEdges(const TPXBitmap& source, TPXBitmap& target, const TShenCastan& options,
                     const TPercentEvent& onPercent = {});

}
