#pragma once

#include <cstddef>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

// Of all pixels and their palette, without the alpha channel. Quickly made, and good for as long as the
// program runs.
size_t HashOfPixels(const TPXBitmap& bitmap);
// Of a part of the pixels alone. Its left is a multiple of 8.
size_t HashOfPixels(const TPXBitmap& bitmap, const TRect& area);
// The same with the alpha channel.
size_t HashOfPicture(const TPXBitmap& bitmap);

}
