// Black and white: a set bit is white, a clear one black.
#pragma once

#include <array>
#include <cstdint>

#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;
class TPXMask;

// The statistic of a window that a pixel is compared with.
enum TPXThreshMode : uint8_t { pxtMean, pxtMedian, pxtMeanMinMax };

// Thresholds that are worked out from the image.
constexpr int ThresholdMeanGray = -1; // of a page that is nearly all paper, what parts the ink from that
constexpr int ThresholdMaximumEntropy = -2;

// 8 x 8 ordered matrix, in place. px24RGB only, others stay as they are.
void DitherToBWOrdered(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});

// Greys below the threshold become black. Returns the threshold that was used; -1 for an image that was px1g
// already.
int ConvertToBilevelThreshold(TPXBitmap& bitmap, int threshold, const TPercentEvent& onPercent = {});

// The same from any pixel format into a px1g bitmap of the source's size.
int ThresholdToBilevel(const TPXBitmap& source, TPXBitmap& target, int threshold,
                       const TPercentEvent& onPercent = {});

// Greys of a region, which leaves out its right and bottom; 0 there stands for the bitmap's width or height.
// A 1-bit image counts its black pixels in level 0 and its white ones in level 1.
std::array<uint32_t, 256> CalcLuminanceHistogram(const TPXBitmap& bitmap, const TRect& region = {});

// Error diffusion from left to right and back, in place.
void FloydSteinbergTo1Bit(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});

// Compares each pixel with the statistic of a window of `windowSize` pixels a side, less `offset`. Source and
// target may be the same bitmap.
void LocalThresholdTo1Bit(const TPXBitmap& source, TPXBitmap& target, int windowSize, TPXThreshMode mode,
                          int offset, const TPercentEvent& onPercent = {});

}
