// The EXIF orientation, by which cameras note how a stored picture is to be turned.
#pragma once

#include "platform/geometry.h"

namespace pixolan {

// Whether width and height are exchanged when a picture is turned upright.
constexpr bool LiesOnItsSide(int orientation) {
    return orientation >= 5 && orientation <= 8;
}

// Converts the size of a stored picture to that of the upright one, and the other way round.
constexpr TSize SizeTurnedUpright(TSize size, int orientation) {
    return LiesOnItsSide(orientation) ? TSize{size.Height, size.Width} : size;
}

}
