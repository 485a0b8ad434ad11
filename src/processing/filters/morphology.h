// Growing and shrinking of shapes. Regions exclude their right and bottom, and are clipped to the bitmap.
#pragma once

#include <cstdint>

#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

enum class TMorphology : uint8_t { Maximum, Minimum, Opening, Closing };

// Takes px1g and px24RGB. The window reaches `windowSize` pixels in every direction, but not beyond the
// region.
void ApplyMinMaxFilter(TPXBitmap& bitmap, const TRect& region, int windowSize, TMorphology kind,
                       const TPercentEvent& onPercent = {});

}
