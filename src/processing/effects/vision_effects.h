// What the vision library does with pictures. Where it is missing, all of these raise EPXException.
#pragma once

#include <optional>
#include <span>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXBitmap;

// Bends the picture, with its alpha, so that each point of `from` comes to lie on that of `to`: four by a
// perspective, more by a spline. What is uncovered gets `fillColor`, or without one the nearest pixel of the
// border. px1g and px8p become px24RGB.
void WarpBitmapByPoints(TPXBitmap& bitmap, std::span<const TDPoint> from, std::span<const TDPoint> to,
                        std::optional<TColor> fillColor);

// px24RGB. Makes up the pixels that `mask`, px8g of the same size, marks, from those within `radius` of them.
// Method 0 continues edges into the hole, 1 fills it from its rim inwards.
void InpaintBitmap(TPXBitmap& bitmap, TPXBitmap& mask, int radius, int method);

// px24RGB. A pixel depends on those up to DenoiseReach away.
void DenoiseBitmap(TPXBitmap& bitmap, double strength);
inline constexpr int DenoiseReach = 13;

}
