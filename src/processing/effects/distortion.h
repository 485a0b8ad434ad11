// Lenses, waves, reflections and other distortions. Regions exclude their right and bottom, and are clipped
// to the bitmap. Bitmaps of pixel formats that aren't named stay unchanged.
#pragma once

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// ---- Moving pixels (distortion.cpp) ----

// Takes px24RGB with its alpha. A refraction of 1 or more magnifies, and one of -1 or less reduces.
void LensBitmap(TPXBitmap& bitmap, TPoint center, TSize size, double refraction,
                const TPercentEvent& onPercent = {});

// Rings around the centre. For px8g, px24RGB, pxCMYK and px32RGB, with their alpha.
struct TWave {
    int Amplitude = 0;       // pixels
    int WaveLength = 0;      // pixels from a crest to a trough
    int Phase = 0;           // degrees
    bool Reflective = false; // each ring shows the whole image
};
void WaveBitmap(TPXBitmap& bitmap, const TWave& wave, const TPercentEvent& onPercent = {});

// Takes any format and makes it px24RGB. The circle shrinks until it lies inside the image. -1 stands for the
// centre of the image, and for the largest radius. `twists` is the number of whole turns at the centre.
void SwirlBitmap(TPXBitmap& bitmap, TDPoint center, double radius, double twists,
                 const TPercentEvent& onPercent = {});

// For px24RGB. A pixel shows what lies A r^3 + B r^2 + C r + D times as far from the centre, where r is 1 at
// the nearer border. The alpha follows the blue channel.
struct TStretchCurve {
    double A = 0;
    double B = 0;
    double C = 0;
    double D = 1;
};
void RadialStretchBitmap(TPXBitmap& bitmap, const TStretchCurve& red, const TStretchCurve& green,
                         const TStretchCurve& blue, const TPercentEvent& onPercent = {});

// Makes one drag of a square brush, in px24RGB and px32RGB.
void WarpBitmap(TPXBitmap& bitmap, TPoint origin, TPoint target, int brushSize);

// ---- Light and outline (finishing.cpp) ----

// The light for a px24RGB image that is lit as a relief of its greys.
struct TBumpLight {
    TPoint Center;
    TSize Lamp;          // how far the light reaches
    int Percentage = 50; // share of the image's own colour that remains
    TRGB Color{};
};
void BumpMappingBitmap(TPXBitmap& bitmap, const TRect& region, const TBumpLight& light,
                       const TPercentEvent& onPercent = {});

// Makes the corners transparent, in any format.
void RoundBitmapCorners(TPXBitmap& bitmap, TSize round);

// Doubles the height of a px24RGB image with a mirror image that fades.
struct TReflection {
    int MinAlpha = 0;
    int MaxAlpha = 70;
    int Percentage = 70; // share of the mirror image that is visible
};
void ReflectBitmap(TPXBitmap& bitmap, const TReflection& reflection, const TPercentEvent& onPercent = {});

}
