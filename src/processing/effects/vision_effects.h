// Operations of the vision library. If it is missing, all of them raise EPXException.
#pragma once

#include <optional>
#include <span>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;

// Bends the picture, with its alpha, so that each point of `from` moves to that of `to`: four points by a
// perspective, more by a spline. Uncovered places get `fillColor`, or without it the nearest pixel of the
// border. px1g and px8p pictures become px24RGB.
void WarpBitmapByPoints(TPXBitmap& bitmap, std::span<const TDPoint> from, std::span<const TDPoint> to,
                        std::optional<TColor> fillColor);

// Takes px24RGB. Replaces the pixels that are marked in `mask`, a px8g image of the same size, with means of
// the pixels within `radius` of them. Method 0 continues edges into the hole, and 1 fills it from its rim
// inwards.
void InpaintBitmap(TPXBitmap& bitmap, TPXBitmap& mask, int radius, int method);

// Takes px24RGB. The result for a pixel depends on pixels up to DenoiseReach away.
void DenoiseBitmap(TPXBitmap& bitmap, double strength);
inline constexpr int DenoiseReach = 13;

}
