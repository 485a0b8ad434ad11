// The turns and mirror images that cameras only note in the file.
#pragma once

#include "foundation/definitions/orientation.h"

namespace pixolan {

class TPXBitmap;

// Turns the picture and its alpha channel upright for an EXIF orientation of 2 to 8, whatever the pixel
// format.
void ApplyExifOrientation(TPXBitmap& bitmap, int orientation);
// Turns an upright picture to how a file of that orientation stores it.
void UndoExifOrientation(TPXBitmap& bitmap, int orientation);

}
