// Replaces colours in px24RGB bitmaps. Regions exclude their right and bottom, and are clipped to the bitmap.
// Ranges include both ends.
#pragma once

#include <optional>
#include <span>

#include "foundation/colors/color_spaces.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

void CastColorRangeBitmap(TPXBitmap& bitmap, const TRect& region, TRGB first, TRGB last, TRGB replacement,
                          const TPercentEvent& onPercent = {});

// The hue is 0..359 and doesn't wrap around. Saturation and value are 0..99.
struct THSVRange {
    THSV First, Last;
};
// Returns the number of pixels within the range.
int64_t CountHSVRange(const TPXBitmap& bitmap, const TRect& region, const THSVRange& range,
                      const TPercentEvent& onPercent = {});
// Does the same, and gives the pixels within the range and all others a new colour. Without one they stay
// unchanged.
int64_t ReplaceHSVRange(TPXBitmap& bitmap, const TRect& region, const THSVRange& range,
                        std::optional<TRGB> matchColor, std::optional<TRGB> nonMatchColor,
                        const TPercentEvent& onPercent = {});

// The entries of the map share the greys evenly, beginning with black. An empty map changes nothing.
void MapGrayToColorBitmap(TPXBitmap& bitmap, const TRect& region, std::span<const TRGB> map);

// Darkens everything that is strongly red, so the region should hold only the eye.
void RemoveRedEyesBitmap(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent = {});

}
