// A gradient between two colours on a plain canvas.
#pragma once

#include "platform/graphics/canvas.h"

namespace pixolan {

// Goes from `first` at the left or, when `vertical`, the top edge to `second` at the opposite one. System
// colours are resolved.
void GradientFillRectGDI(TCanvas& canvas, const TRect& rect, TColor first, TColor second, bool vertical);

}
