// How much two pictures differ.
#pragma once

#include <cstdint>
#include <optional>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

enum TPXCmpMode : uint8_t { pxcmpRMSE, pxcmpHamming, pxcmpCovariance };
enum TPXCompareMethod : uint8_t { pxcwGrayScale, pxcwColorMetric };

struct TErrorRange {
    double Min = 0;
    double Max = 0;
};
// The smallest and the largest value over the three channels.
struct TImageErrors {
    TErrorRange PeakSignalToNoise;
    TErrorRange MeanSquare;
    TErrorRange RootMeanSquare;
    TErrorRange PeakAbsolute;
    TErrorRange MeanAbsolute;
    bool Equal = false;
};
// Compares px24RGB pictures of one size. Returns nothing for others.
std::optional<TImageErrors> CalcImageErrorStats(const TPXBitmap& first, const TPXBitmap& second);

struct TCompareOptions {
    bool CheckAlpha = false;
    double Coverage = 1; // share of the pixels that are compared, above 0
    TPXCompareMethod Method = pxcwGrayScale;
    TPXBitmap* Differences = nullptr; // becomes a grey map: 0 equal, 255 most different or not compared
    double StopBelow = 0;             // the search may end with any value below this
};
// Returns 0 to 1, where 1 means equal pictures.
double CompareBitmaps(const TPXBitmap& first, const TPXBitmap& second, const TCompareOptions& options);
// The rectangles lie inside their bitmaps and exclude their right and bottom.
double CompareBitmapRects(const TPXBitmap& first, const TRect& firstRect, const TPXBitmap& second,
                          const TRect& secondRect, const TCompareOptions& options);
// Returns 0 for equal distributions, except with pxcmpCovariance, which gives the covariance.
double CompareBitmapHistograms(const TPXBitmap& first, const TPXBitmap& second, TPXCmpMode mode,
                               bool grayScale);

}
