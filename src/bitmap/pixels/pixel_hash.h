#pragma once

#include <cstddef>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;

// Hashes all pixels and their palette, without the alpha channel. The hash is made quickly, and only valid
// while the program runs.
size_t HashOfPixels(const TPXBitmap& bitmap);
// Hashes only the pixels of `area`, whose left must be a multiple of 8.
size_t HashOfPixels(const TPXBitmap& bitmap, const TRect& area);
// Hashes all pixels with their palette and the alpha channel.
size_t HashOfPicture(const TPXBitmap& bitmap);

}
