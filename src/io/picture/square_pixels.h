// Pictures whose pixels are wider than high, or the other way round, such as faxes.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "params/io_params.h"

namespace pixolan {

// Stretches the shorter side until both resolutions are the same, in the parameters too.
void MakeSquarePixels(TPXBitmap& bitmap, TIOParams& params, bool filtered);

// The same for a picture whose pixels are so high, by their width, and which has to keep all of them. A fax
// gets each row as often as a fine one has it. Returns how much wider and higher the picture is now.
TDPoint EnlargeToSquarePixels(TPXBitmap& bitmap, double pixelHeight);

// The same for the picture that a file's resolution is of. That follows it, also when this is undone.
TDPoint EnlargeWithResolution(TPXBitmap& bitmap, double pixelHeight);

// The same before it is turned by so many degrees, for which only quarter turns leave a fax as it is.
void MakeSquareToTurn(TPXBitmap& bitmap, double pixelHeight, double angle);

}
