// Connected areas: the magic wand, outlines of masks.
#pragma once

#include <vector>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;
class TPXMask;

// The pixels that a seed stands for.
struct TWandSeed {
    TPoint Point;
    int Tolerance = 0;  // for each channel
    int SampleSize = 1; // side of the square whose average is the reference colour
    bool MaxFilter = false;
    bool CheckAlpha = false;
};
// The polygon around the connected area.
std::vector<TPoint> MagicWandOutline(const TPXBitmap& bitmap, const TWandSeed& seed);
void MagicWandFloodMask(const TPXBitmap& bitmap, const TWandSeed& seed, TPXMask& mask, int value);
// Every matching pixel of the image. The seed lies inside it.
void SelectColorRangeMask(const TPXBitmap& bitmap, const TWandSeed& seed, TPXMask& mask, int value);

// The outlines of a mask's set pixels inside a rectangle that includes its right and bottom, `scale` times
// enlarged.
std::vector<std::vector<TPoint>> TraceMaskOutlines(const TPXMask& mask, const TRect& rect, int scale);

}
