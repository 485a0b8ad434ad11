/*
 * Finds the palette index closest to a colour by comparing only the entries listed for the
 * colour's cube, a list that the first lookup in that cube builds, so that a lookup changes the
 * object.
 */
#include "processing/convert/nearest_colors.h"

#include <algorithm>

namespace pixolan {

int TNearestColors::operator()(TRGB color) {
    size_t cube = size_t((color.r >> 4) << 8 | (color.g >> 4) << 4 | color.b >> 4);
    if (fCandidates[cube].empty())
        FindCandidates(cube);
    int best = 0;
    int bestDistance = INT32_MAX;
    for (uint16_t index : fCandidates[cube]) {
        TRGB entry = fPalette[index];
        int r = entry.r - color.r, g = entry.g - color.g, b = entry.b - color.b;
        int distance = r * r + g * g + b * b;
        if (distance < bestDistance) {
            bestDistance = distance;
            best = index;
        }
    }
    return best;
}

void TNearestColors::FindCandidates(size_t cube) {
    std::array<int, 3> low{int(cube >> 8) << 4, int(cube >> 4 & 15) << 4, int(cube & 15) << 4};
    std::vector<int> nearest;
    int reach = INT32_MAX; // no colour of the cube is further away from its nearest entry
    for (TRGB entry : fPalette) {
        int closest = 0, farthest = 0;
        for (size_t c = 0; c < 3; ++c) {
            int value = c == 0 ? entry.r : c == 1 ? entry.g : entry.b;
            int below = low[c] - value, above = value - (low[c] + 15);
            // A red of 200 against a cube from 160 to 175 has a gap of 25 and a span of 40.
            int gap = std::max({0, below, above});
            int span = std::max(std::abs(value - low[c]), std::abs(value - low[c] - 15));
            closest += gap * gap;
            farthest += span * span;
        }
        nearest.push_back(closest);
        reach = std::min(reach, farthest);
    }
    // The entry that set the reach passes this test itself, so the list stays empty only for an
    // empty palette.
    for (size_t i = 0; i < nearest.size(); ++i)
        if (nearest[i] <= reach)
            fCandidates[cube].push_back(uint16_t(i));
}

}
