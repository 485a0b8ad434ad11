// The EXIF orientation, by which cameras note how a stored picture is to be turned.
#pragma once

#include "platform/geometry.h"

namespace pixolan {

// Whether a picture changes its width for its height when it is turned upright.
constexpr bool LiesOnItsSide(int orientation) {
    return orientation >= 5 && orientation <= 8;
}

// Returns the size of a stored picture once it is turned upright, or that of an upright one as it is stored.
constexpr TSize SizeTurnedUpright(TSize size, int orientation) {
    return LiesOnItsSide(orientation) ? TSize{size.Height, size.Width} : size;
}

}
