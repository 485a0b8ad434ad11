// Automatic enhancement of whole px24RGB bitmaps. Other formats stay unchanged.
#pragma once

#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

// Compares every pixel of a small copy with all others. Nearer ones count more. The image then follows its
// copy. A channel without differences stays unchanged (color_equalization.cpp).
struct TColorEqualization {
    int SubsampledSize = 60; // about the width of the copy; the time grows with its fourth power
    int Slope = 20;          // degrees
    int Cut = 300;           // the largest difference that counts, in percent of 255
    int Neighbour = 2;       // columns of the copy to each side that a pixel follows

    bool IsValid() const { return SubsampledSize > 0; }
};
void EqualizeColorsBitmap(TPXBitmap& bitmap, const TColorEqualization& options,
                          const TPercentEvent& onPercent = {});

// Compares each pixel with its surroundings, at several scales. A channel without differences stays unchanged
// (retinex.cpp).
struct TRetinex {
    int ScaleCount = 3;
    int ScaleCurve = 2;     // how more than two scales are spread; 0: mostly low, 1: mostly high, 2: evenly
    double Variance = 1.8;  // standard deviations from the mean to black and to white
    int ScaleHigh = 200;    // pixels
    bool Luminance = false; // colours keep their chroma

    bool IsValid() const {
        const bool takesPowers = ScaleCount > 2 && (ScaleCurve == 0 || ScaleCurve == 1);
        return ScaleCount > 0 && !(takesPowers && ScaleHigh <= 2);
    }
};
void RetinexBitmap(TPXBitmap& bitmap, const TRetinex& options, const TPercentEvent& onPercent = {});

// Brightens pixels that are darker than their surroundings, and restrains brighter ones
// (adaptive_luminance.cpp).
struct TAdaptiveLuminance {
    double Gamma = 0.35;  // above 0; less is darker
    int Saturation = 130; // percent

    // Raises EPXException if a value is invalid.
    void Check() const;
};
void AdaptLuminanceBitmap(TPXBitmap& bitmap, const TAdaptiveLuminance& options,
                          const TPercentEvent& onPercent = {});

}
