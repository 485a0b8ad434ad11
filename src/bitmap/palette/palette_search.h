// Finds the nearest entry of a palette, by squared distance.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "foundation/definitions/records.h"

namespace pixolan {

class TPaletteSearch {
public:
    explicit TPaletteSearch(std::span<const TRGB> palette);

    // Callable from several threads at once.
    int IndexOf(TRGB color) const;

private:
    struct TEntry {
        TRGB Color;
        int Index;
    };

    int Search(TRGB color) const;

    std::vector<TEntry> fEntries;          // sorted by green
    std::array<int, 256> fFirstNotBelow{}; // the first entry for each value of green
    // The latest answers: the 8 bits of the colour that don't follow from the slot, and the index + 1.
    mutable std::vector<std::atomic<uint32_t>> fKnown;
};

}
