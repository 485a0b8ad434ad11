#pragma once

#include <cstddef>

namespace pixolan {

class TPXBitmap;

// Of all pixels, without alpha. Quickly made, and good for as long as the program runs.
size_t HashOfPixels(const TPXBitmap& bitmap);

}
