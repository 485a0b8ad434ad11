// Finds the nearest palette entries of many colours.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "foundation/pxxDefs.h"

namespace pixolan {

// Compares squared distances, and takes the first of equal ones. The palette must outlive the object.
class TNearestColors {
public:
    explicit TNearestColors(std::span<const TRGB> palette) : fPalette(palette) {}

    int operator()(TRGB color);

private:
    // Colours are sorted into 16 x 16 x 16 cubes; each keeps the entries that can be the nearest to one of
    // its colours.
    void FindCandidates(size_t cube);

    std::span<const TRGB> fPalette;
    std::array<std::vector<uint16_t>, 4096> fCandidates;
};

}
