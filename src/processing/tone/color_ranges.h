// Colours that are replaced by others: px24RGB. Regions leave out their right and bottom and are clipped to
// the bitmap. Ranges include both ends.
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

// Hue 0..359, which does not wrap around; saturation and value 0..99.
struct THSVRange {
    THSV First, Last;
};
// The number of pixels within the range.
int64_t CountHSVRange(const TPXBitmap& bitmap, const TRect& region, const THSVRange& range,
                      const TPercentEvent& onPercent = {});
// The same, and gives those within and those without a colour. No colour: they stay.
int64_t ReplaceHSVRange(TPXBitmap& bitmap, const TRect& region, const THSVRange& range,
                        std::optional<TRGB> matchColor, std::optional<TRGB> nonMatchColor,
                        const TPercentEvent& onPercent = {});

// The entries share the greys evenly, from black on. An empty map changes nothing.
void MapGrayToColorBitmap(TPXBitmap& bitmap, const TRect& region, std::span<const TRGB> map);

// Darkens everything that is strongly red, so the region should hold just the eye.
void RemoveRedEyesBitmap(TPXBitmap& bitmap, const TRect& region, const TPercentEvent& onPercent = {});

}
