// Shadows and glows. They follow the shape in the alpha channel; a bitmap without one gets an opaque one.
#pragma once

#include "foundation/pxxDefs.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

struct TShadow {
    int OffsetX = 0;
    int OffsetY = 0;
    double Radius = 0;
    TRGB Color{};
    int Reduction = 1; // the mask is reduced by this for the blur, whose reach in pixels is limited
};

// Returns by how many pixels a soft shadow enlarges the width and the height.
int CalcShadowExtent(int offsetX, int offsetY, double radius);

struct TSoftShadowOptions {
    int Intensity = 100;    // percent
    bool AdaptSize = true;  // enlarge the bitmap by the extent of the shadow
    int AlphaThreshold = 0; // pixels of the shape with less alpha cast no shadow
    bool CutOut = false;    // no shadow shows through holes and translucent parts of the shape
};
void ApplySoftShadow(TPXBitmap& bitmap, const TShadow& shadow, const TSoftShadowOptions& options,
                     const TPercentEvent& onPercent = {});
void ApplyInnerShadow(TPXBitmap& bitmap, const TShadow& shadow, const TPercentEvent& onPercent = {});

}
