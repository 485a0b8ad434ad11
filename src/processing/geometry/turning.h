// Exact turns and mirror images, for every pixel format.
#pragma once

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

enum class TQuarter : uint8_t { Clockwise, CounterClockwise };

// A new bitmap with the source's pixels, format and palette, without its alpha channel.
std::unique_ptr<TPXBitmap> TurnedQuarter(const TPXBitmap& source, TQuarter direction);

// Pixels only, in place; the alpha channel stays.
void MirrorColumns(TPXBitmap& bitmap);
void MirrorRows(TPXBitmap& bitmap);

// How many times 90 degrees counter-clockwise (0 to 3) an angle is; -1 for any other.
int QuarterTurnsOf(double angle);

}
