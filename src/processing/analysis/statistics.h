// Averages, histograms and dominant colours. Regions exclude their right and bottom, and are clipped to the
// bitmap. If there is a mask, the bitmap was cut out of the image along the mask's box: x and y begin at 0,
// and the box tells where it came from.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "platform/graphics/colors.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;
class TPXMask;

struct THistogramItem {
    uint32_t R = 0;
    uint32_t G = 0;
    uint32_t B = 0;
    uint32_t Gray = 0;
    uint32_t Hue = 0;
};
using TPXHistogram = std::vector<THistogramItem>;

struct TChannelAverages {
    int Red = 128;
    int Green = 128;
    int Blue = 128;
};
// Returns the means of a whole bitmap of any pixel format on a scale of 0 to 255, or 128 if nothing is
// visible.
TChannelAverages CalcAverageRGBAll(const TPXBitmap& bitmap);

TRGB CalcAverageColor(const TPXBitmap& bitmap, const TRect& region, const TPXMask* mask = nullptr);

struct TSampledColor {
    TRGB Color;
    int HueSpread = 0;
};
// Takes about `sampleCount` pixels. With `inEllipse`, only those in the region's ellipse count.
TSampledColor CalcAverageColorSampled(const TPXBitmap& bitmap, const TRect& region, int sampleCount,
                                      bool inEllipse = false, const TPXMask* mask = nullptr);
TRGB EstimateBackgroundColor(const TPXBitmap& bitmap);

// Counts red, green, blue and grey by value. There are 360 bins if only hues are counted, else as many as a
// sample has values. Here, the mask lies over the bitmap itself.
TPXHistogram CalcHistogram(const TPXBitmap& bitmap, const TRect& region, THistogramKind content,
                           const TPXMask* mask = nullptr);
int CountImageColors(const TPXBitmap& bitmap, const TRect& region);

// The sums of the greys of a px24RGB image, or of the white pixels of a px1g one, by row and by column.
struct TDensityProfiles {
    std::vector<int> Rows;
    std::vector<int> Columns;
};
TDensityProfiles CalcDensityProfiles(const TPXBitmap& bitmap, const TRect& region,
                                     const TPercentEvent& onPercent = {});

struct TColorShare {
    TColor Color = clNone;
    double Percentage = -1; // -1: there is no such colour
};
struct TColorFilter {
    double ExcludeLighterThan = -1; // lightness of 0 to 255; -1: none
    double ExcludeDarkerThan = -1;
    std::span<const TColor> ExcludeColors;
};
// Returns the most frequent colours of a px24RGB or px1g region, at most `count`.
std::vector<TColorShare> FindDominantColors(const TPXBitmap& bitmap, const TRect& region, int count,
                                            const TColorFilter& filter = {});

}
