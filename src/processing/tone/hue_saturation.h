// Hue, saturation and grey. Regions exclude their right and bottom, and are clipped to the bitmap.
#pragma once

#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// For px24RGB and px32RGB. The hue is in degrees, saturation and lightness are in percent.
struct THSLChange {
    int Hue = 0;
    int Saturation = 0;
    int Lightness = 0;
};
void AdjustHSLBitmap(TPXBitmap& bitmap, const TRect& region, const THSLChange& change,
                     const TPercentEvent& onPercent = {});

struct THSVChange {
    int Hue = 0;
    int Saturation = 0;
    int Value = 0;
};
void AdjustHSVBitmap(TPXBitmap& bitmap, const TRect& region, const THSVChange& change,
                     const TPercentEvent& onPercent = {});

// Takes a whole px24RGB bitmap. 100 percent keeps the colours.
void AdjustSaturationBitmap(TPXBitmap& bitmap, int percentage, const TPercentEvent& onPercent = {});

// Takes px24RGB.
void ConvertRectToGray(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent = {});

}
