// Exact turns and mirror images, for every pixel format.
#pragma once

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

enum class TQuarter : uint8_t { Clockwise, CounterClockwise };

// Returns a new bitmap with the source's pixels, format and palette, without its alpha channel.
std::unique_ptr<TPXBitmap> TurnedQuarter(const TPXBitmap& source, TQuarter direction);

// These mirror only the pixels, in place. The alpha channel stays unchanged.
void MirrorColumns(TPXBitmap& bitmap);
void MirrorRows(TPXBitmap& bitmap);

// Returns how many times 90 degrees counter-clockwise an angle is (0 to 3), or -1 for any other angle.
int QuarterTurnsOf(double angle);

}
