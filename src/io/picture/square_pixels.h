// Pictures whose pixels aren't square, such as faxes
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "params/io_params.h"

namespace pixolan {

// Stretches the shorter side until both resolutions are the same, also in the parameters.
void MakeSquarePixels(TPXBitmap& bitmap, TIOParams& params, bool filtered);

// Makes the pixels square without losing any. `pixelHeight` is their height relative to their width. The rows
// of a fax are repeated, so that it becomes one of fine resolution. Returns the factors by which the width
// and the height have grown.
TDPoint EnlargeToSquarePixels(TPXBitmap& bitmap, double pixelHeight);

// Does the same for a picture whose parameters have the resolution of its file. The resolution follows the
// change, also when it is undone.
TDPoint EnlargeWithResolution(TPXBitmap& bitmap, double pixelHeight);

// Does the same before the picture is turned by `angle` degrees. For quarter turns a fax can stay as it is.
void MakeSquareToTurn(TPXBitmap& bitmap, double pixelHeight, double angle);

}
