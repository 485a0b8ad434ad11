// Comparing colours, and pixels as plain bytes.
#pragma once

#include <span>

#include "foundation/definitions/records.h"

namespace pixolan {

class TBitmap;

// Whether no channel differs by more than `tolerance`.
bool ColorsWithinTolerance(TRGB a, TRGB b, int tolerance);
// Returns the entry with the smallest squared distance, the first of equals, or -1 for an empty palette.
int NearestPaletteIndex(std::span<const TRGB> palette, TRGB color);

// Returns the rows of a 24-bit or 32-bit bitmap from the top, without gaps. Raises EPXException for other
// formats.
TPXArrayOfByte BitmapToByteArray(const TBitmap& bitmap);

}
