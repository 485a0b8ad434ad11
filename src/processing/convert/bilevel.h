// Black and white: a set bit is white, a clear one black.
#pragma once

#include <array>
#include <cstdint>

#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;
class TPXMask;

// The statistic of a window with which a pixel is compared.
enum TPXThreshMode : uint8_t { pxtMean, pxtMedian, pxtMeanMinMax };

// Thresholds that are calculated from the image.
constexpr int ThresholdMeanGray = -1; // or the level between ink and paper of a scanned page
constexpr int ThresholdMaximumEntropy = -2;

// Uses an 8 x 8 ordered matrix, in place. Only px24RGB bitmaps are changed.
void DitherToBWOrdered(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});

// Greys below the threshold become black. Returns the threshold that was used, or -1 if the image was px1g
// already.
int ConvertToBilevelThreshold(TPXBitmap& bitmap, int threshold, const TPercentEvent& onPercent = {});

// Does the same from any pixel format to a px1g bitmap of the source's size.
int ThresholdToBilevel(const TPXBitmap& source, TPXBitmap& target, int threshold,
                       const TPercentEvent& onPercent = {});

// Counts the greys of a region. Its right and bottom are excluded; 0 stands for the bitmap's width or height.
// In a 1-bit image, black pixels count as level 0 and white ones as level 1.
std::array<uint32_t, 256> CalcLuminanceHistogram(const TPXBitmap& bitmap, const TRect& region = {});

// Diffuses errors in place. Every second row is processed from right to left.
void FloydSteinbergTo1Bit(TPXBitmap& bitmap, const TPercentEvent& onPercent = {});

// Compares each pixel with the statistic of a square window, minus `offset`. `windowSize` is its side in
// pixels. Source and target may be the same bitmap.
void LocalThresholdTo1Bit(const TPXBitmap& source, TPXBitmap& target, int windowSize, TPXThreshMode mode,
                          int offset, const TPercentEvent& onPercent = {});

}
