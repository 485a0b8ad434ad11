// Blurring and sharpening. Regions exclude their right and bottom, and are clipped to the bitmap.
#pragma once

#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;
class TPXBaseBitmap;

// Takes px8g and px24RGB, and blurs the whole bitmap with its alpha. `radius` is the standard deviation in
// pixels.
void GaussianBlurBitmap(TPXBitmap& bitmap, double radius, const TPercentEvent& onPercent = {});
void GaussianBlurGray8Rect(TPXBaseBitmap& bitmap, const TRect& region, double radius);

void SharpenBitmap(TPXBitmap& bitmap, const TRect& region, int intensity, int neighbourhood,
                   const TPercentEvent& onPercent = {});

struct TUnsharpMask {
    double Radius = 1;
    double Amount = 1;
    double Threshold = 0;
};
void UnsharpMaskBitmap(TPXBitmap& bitmap, const TRect& region, const TUnsharpMask& mask,
                       const TPercentEvent& onPercent = {});

// Both take whole bitmaps. MotionBlurBitmap blurs the alpha, too.
void AutoSharpBitmap(TPXBitmap& bitmap, int intensity, double rate, const TPercentEvent& onPercent = {});
void MotionBlurBitmap(TPXBitmap& bitmap, double angle, int radius, int sigma,
                      const TPercentEvent& onPercent = {});

}
