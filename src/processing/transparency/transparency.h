// Transparent colours, keying out a backdrop, and soft alpha edges.
// Regions leave out their right and bottom and are clipped to the bitmap.
#pragma once

#include <cstdint>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;
class TPXMask;

// Two colour differences of 0 to 1, centred on 0.5.
struct TChroma {
    double Cb = 0;
    double Cr = 0;
};
TChroma CalcColorChroma(TRGB color);

struct TChromaKey {
    TRGB Color;
    double Tolerance = 0; // three times the chroma distance that still counts as the key
    int Saturation =
        0; // 0 to 99; for greyish keys the highest, for others the lowest one that counts as the key
    int FeatherEdges = 0; // pixels
    int HueReduction = 0; // 1 to 5 takes the key's light off the rest; 0 leaves it
    bool RemoveNoise = false;
};

// Three times the largest chroma distance from the key in a region. Without a mask all its pixels count.
double EstimateChromaTolerance(const TPXBitmap& bitmap, const TPXMask* mask, const TRect& region, TRGB key);

struct TGuessedKey {
    TRGB Color;
    double Tolerance = 0;
};
// The backdrop's colour, guessed from a grid of 3 x 3 places.
TGuessedKey DetectChromaKeyColor(const TPXBitmap& bitmap, bool wantTolerance);

// Makes the key's pixels transparent in the whole px24RGB bitmap.
void ChromaKeyToAlpha(TPXBitmap& bitmap, const TChromaKey& key, const TPercentEvent& onPercent = {});
// Marks them in the mask with `value`, or all others with `invert`. The image is not changed.
void ChromaKeyToMask(const TPXBitmap& bitmap, const TChromaKey& key, TPXMask& mask, int value, bool invert,
                     const TPercentEvent& onPercent = {});
// Gives them an alpha value inside a rectangle or the ellipse in it. Uses color, tolerance, saturation and
// feather.
void RemoveChromaKeyInRect(TPXBitmap& bitmap, const TRect& region, bool inEllipse, const TChromaKey& key,
                           uint8_t alpha);

// The bitmap has `scale` pixels for each one of the depth.
void FeatherAlphaEdgesRect(TPXBitmap& bitmap, const TRect& region, int depth, bool smooth, double scale = 1);

// Gives the pixels whose channels all lie within the two colours the alpha value.
void SetTransparentColorRange(TPXBitmap& bitmap, const TRect& region, TRGB minColor, TRGB maxColor, int alpha,
                              const TPercentEvent& onPercent = {});

}
