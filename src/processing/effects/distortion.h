// Lenses, waves, reflections and other distortions. Regions leave out their right and bottom and are clipped
// to the bitmap.
#pragma once

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "platform/graphics/colors.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

struct TBumpLight {
    TPoint Center;
    TSize Lamp;
    int Percentage = 50;
    TRGB Color{};
};
void BumpMappingBitmap(TPXBitmap& bitmap, const TRect& region, const TBumpLight& light,
                       const TPercentEvent& onPercent = {});

void LensBitmap(TPXBitmap& bitmap, TPoint center, TSize size, double refraction,
                const TPercentEvent& onPercent = {});

struct TWave {
    int Amplitude = 0;
    int WaveLength = 0;
    int Phase = 0;
    bool Reflective = false;
};
void WaveBitmap(TPXBitmap& bitmap, const TWave& wave, const TPercentEvent& onPercent = {});
void SwirlBitmap(TPXBitmap& bitmap, TPoint center, int radius, double twists,
                 const TPercentEvent& onPercent = {});

struct TStretchCurve {
    double A = 0;
    double B = 0;
    double C = 0;
    double D = 1;
};
void RadialStretchBitmap(TPXBitmap& bitmap, const TStretchCurve& red, const TStretchCurve& green,
                         const TStretchCurve& blue, const TPercentEvent& onPercent = {});
void RoundBitmapCorners(TPXBitmap& bitmap, TSize round);

struct TReflection {
    int MinAlpha = 0;
    int MaxAlpha = 70;
    int Percentage = 70;
};
void ReflectBitmap(TPXBitmap& bitmap, const TReflection& reflection, TColor background);
void WarpBitmap(TPXBitmap& bitmap, TPoint origin, TPoint target, int brushSize);

}
