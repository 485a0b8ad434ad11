// Averages, histograms and dominant colours. Regions leave out their right and bottom and are clipped to the
// bitmap. Where there is a mask, a region that was cut out of the image is passed with x and y from 0, and
// the mask's box tells where it came from.
#pragma once

#include <cstdint>
#include <vector>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"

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
// Means of a whole bitmap of any pixel format on a scale of 0 to 255; 128 for an empty one.
TChannelAverages CalcAverageRGBAll(const TPXBitmap& bitmap);

TRGB CalcAverageColor(const TPXBitmap& bitmap, const TRect& region, const TPXMask* mask = nullptr);

struct TSampledColor {
    TRGB Color;
    int HueSpread = 0;
};
// From about `sampleCount` pixels; `inEllipse` takes those of the region's ellipse only.
TSampledColor CalcAverageColorSampled(const TPXBitmap& bitmap, const TRect& region, int sampleCount,
                                      bool inEllipse = false, const TPXMask* mask = nullptr);
TRGB EstimateBackgroundColor(const TPXBitmap& bitmap);

TPXHistogram CalcHistogram(const TPXBitmap& bitmap, const TRect& region, THistogramKind content,
                           const TPXMask* mask = nullptr);
int CountImageColors(const TPXBitmap& bitmap, const TRect& region);

// Dark pixels by row and by column.
struct TDensityProfiles {
    std::vector<int> Rows;
    std::vector<int> Columns;
};

}
