// Growing and shrinking shapes. Regions leave out their right and bottom and are clipped to the bitmap.
#pragma once

#include <cstdint>

#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

enum class TMorphology : uint8_t { Maximum, Minimum, Opening, Closing };

// px1g and px24RGB. The window reaches `windowSize` pixels to every side, and no further than the region.
void ApplyMinMaxFilter(TPXBitmap& bitmap, const TRect& region, int windowSize, TMorphology kind,
                       const TPercentEvent& onPercent = {});

}
