// Draws a picture on a page with as many pixels as suit it and the device.
#pragma once

#include "foundation/definitions/enumerations.h"

namespace pixolan {

class TCanvas;
class TPXBitmap;
struct TRect;

// Stretches the picture to `box`, which is in dots of the canvas. `filter` is used where pixels are mixed.
void DrawPicture(TCanvas& canvas, double dpi, const TRect& box, const TPXBitmap& picture,
                 TResampleFilter filter, double gammaCorrection);

}
