// Near colours.
#pragma once

#include <span>

#include "foundation/records.h"

namespace pixolan {

// Whether no channel differs by more than `tolerance`.
bool ColorsWithinTolerance(TRGB a, TRGB b, int tolerance);
// The entry with the smallest squared distance, the first of equals; -1 for an empty palette.
int NearestPaletteIndex(std::span<const TRGB> palette, TRGB color);

}
