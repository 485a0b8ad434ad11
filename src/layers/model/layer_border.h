// The line around an image layer.
#pragma once

#include "platform/geometry.h"
#include "platform/graphics/colors.h"

namespace pixolan {

class TPXBitmap;

// Inside `rect`, which leaves out its right and bottom. False when there is nothing to draw.
bool DrawLayerBorder(TPXBitmap& dest, const TRect& rect, TColor color, int width);

}
