#pragma once

#include <cstddef>

namespace pixolan {

class TPXBitmap;

// Of all pixels and their palette, without the alpha channel. Quickly made, and good for as long as the
// program runs.
size_t HashOfPixels(const TPXBitmap& bitmap);
// The same with the alpha channel.
size_t HashOfPicture(const TPXBitmap& bitmap);

}
