// Removing isolated pixels and specks. Regions exclude their right and bottom, and are clipped to the bitmap.
#pragma once

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// Clusters of at most `maxPixels` pixels take the colour of their surroundings. With `diagonals`, pixels that
// touch only at a corner are connected, too.
void RemoveIsolatedPixels1Bit(TPXBitmap& bitmap, const TRect& region, bool noiseIsWhite, int maxPixels,
                              bool diagonals, const TPercentEvent& onPercent = {});
// Takes px24RGB, and removes clusters of any colour.
void RemoveIsolatedPixelsBitmap(TPXBitmap& bitmap, const TRect& region, int maxPixels, bool diagonals,
                                const TPercentEvent& onPercent = {});

// The k-fill filter for 1-bit images and alpha channels, with windows of 3 to MaxWindow pixels.
struct TKFill {
    bool CheckConnectivity = true;
    bool StrictOffFill = true;
    bool Invert = false;
    int MaxWindow = 3;
    int Iterations = 1;
};
void KFillBitmap(TPXBitmap& bitmap, const TKFill& options);

}
