#include "foundation/palettes.h"

#include <cstdlib>

namespace pixolan {

bool ColorsWithinTolerance(TRGB a, TRGB b, int tolerance) {
    return std::abs(a.r - b.r) <= tolerance && std::abs(a.g - b.g) <= tolerance &&
           std::abs(a.b - b.b) <= tolerance;
}

int NearestPaletteIndex(std::span<const TRGB> palette, TRGB color) {
    int nearest = -1, smallest = 3 * 256 * 256;
    for (size_t i = 0; i < palette.size(); ++i) {
        int r = palette[i].r - color.r, g = palette[i].g - color.g, b = palette[i].b - color.b;
        int distance = r * r + g * g + b * b;
        if (distance < smallest) {
            smallest = distance;
            nearest = int(i);
        }
    }
    return nearest;
}

}
