// Resampling of 1-bit images, and into them.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "processing/rows/percent.h"

namespace pixolan {

// A part of a picture that gets the size `To`, and the pixel of the result with which the target begins.
struct TStretch {
    TPXRectangle From;
    TSize To;
    TPoint Corner = {};
};

inline TStretch WholeStretch(const TPXBaseBitmap& source, const TPXBaseBitmap& target) {
    return {{0, 0, source.GetWidth(), source.GetHeight()}, {target.GetWidth(), target.GetHeight()}};
}

// Writes the mean of each block of bits as a grey px24RGB pixel.
void Resample1BitToGray24(const TPXBaseBitmap& source, const TStretch& stretch, TPXBaseBitmap& target);

// Does the same with a filter that mixes pixels, and into px8g. The target must be allocated.
void Resample1BitToGray8(const TPXBaseBitmap& source, const TStretch& stretch, TResampleFilter filter,
                         TPXBaseBitmap& target);

// Interpolates linearly, or takes the mean of blocks if both sides get smaller. The target is px24RGB.
void ResampleLinear1BitToGray24(const TPXBaseBitmap& source, TPXBaseBitmap& target,
                                const TPercentEvent& onPercent = {});

// Makes a target pixel black if any pixel of its block is black (white with `keepWhite`), so that thin lines
// survive. Sources are px1g or px24RGB, and the target becomes px1g.
void ProjectResample(const TPXBaseBitmap& source, const TStretch& stretch, TPXBaseBitmap& target,
                     bool keepWhite, const TPercentEvent& onPercent = {});

}
