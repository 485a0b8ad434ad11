// The line around an image layer.
#pragma once

#include "platform/geometry.h"
#include "platform/graphics/colors.h"

namespace pixolan {

class TPXBitmap;

// Draws the line inside `rect`, whose right and bottom are exclusive. Returns false if there is nothing to
// draw.
bool DrawLayerBorder(TPXBitmap& dest, const TRect& rect, TColor color, int width);

}
