// Transparent colours, keying out a backdrop, and soft alpha edges. Regions exclude their right and bottom,
// and are clipped to the bitmap.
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
    double Tolerance = 0; // three times the largest chroma distance that still counts as the key
    int Saturation = 0;   // 0 to 99: the highest one of a greyish key, the lowest one of others
    int FeatherEdges = 0; // pixels
    int HueReduction = 0; // 1 to 5 removes the key's light from the other colours; 0 keeps it
    bool RemoveNoise = false;
};

// Returns three times the largest chroma distance from the key in a region. Without a mask, all its pixels
// count.
double EstimateChromaTolerance(const TPXBitmap& bitmap, const TPXMask* mask, const TRect& region, TRGB key);

struct TGuessedKey {
    TRGB Color;
    double Tolerance = 0;
};
// Guesses the backdrop's colour from a grid of 3 x 3 places.
TGuessedKey DetectChromaKeyColor(const TPXBitmap& bitmap, bool wantTolerance);

// Makes all pixels that match the key transparent. The bitmap is px24RGB.
void ChromaKeyToAlpha(TPXBitmap& bitmap, const TChromaKey& key, const TPercentEvent& onPercent = {});
// Sets these pixels to `value` in the mask, or all others with `invert`. The image isn't changed.
void ChromaKeyToMask(const TPXBitmap& bitmap, const TChromaKey& key, TPXMask& mask, int value, bool invert,
                     const TPercentEvent& onPercent = {});
// Sets the alpha of these pixels inside a rectangle, or inside the ellipse in it. Of the key, only colour,
// tolerance, saturation and feather are used.
void RemoveChromaKeyInRect(TPXBitmap& bitmap, const TRect& region, bool inEllipse, const TChromaKey& key,
                           uint8_t alpha);

// `depth` is in units of `scale` pixels of the bitmap.
void FeatherAlphaEdgesRect(TPXBitmap& bitmap, const TRect& region, int depth, bool smooth, double scale = 1);

// Sets the alpha of all pixels whose channels lie within the two colours.
void SetTransparentColorRange(TPXBitmap& bitmap, const TRect& region, TRGB minColor, TRGB maxColor, int alpha,
                              const TPercentEvent& onPercent = {});

}
