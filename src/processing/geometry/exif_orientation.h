// The turns and mirror images that cameras only note in the file.
#pragma once

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

// Turns the picture and its alpha channel upright for an EXIF orientation of 2 to 8, whatever the pixel
// format.
void ApplyExifOrientation(TPXBitmap& bitmap, int orientation);
// Turns an upright picture to how a file of that orientation stores it.
void UndoExifOrientation(TPXBitmap& bitmap, int orientation);
// Returns the size of a picture after either function.
constexpr TSize SizeTurnedUpright(TSize size, int orientation) {
    constexpr int FirstOnItsSide = 5, Last = 8;
    return orientation >= FirstOnItsSide && orientation <= Last ? TSize{size.Height, size.Width} : size;
}

}
