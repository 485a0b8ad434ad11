// Numbers colours in the order in which they first occur.
#pragma once

#include <bit>
#include <cstdint>
#include <vector>

#include "foundation/definitions/records.h"

namespace pixolan {

// For TRGB and TRGBA.
template <typename TColor>
class TColorTable {
public:
    explicit TColorTable(int capacity)
        : fCapacity(size_t(capacity)), fSlots(std::bit_ceil(size_t(capacity) * 4 + 1)) {}

    // Returns -1 for a colour that is not in the table.
    int IndexOf(TColor color) const { return fSlots[Find(color)] - 1; }

    // Returns false when there is no room for a new colour.
    bool Add(TColor color) {
        int& slot = fSlots[Find(color)];
        if (slot != 0)
            return true;
        if (fColors.size() == fCapacity)
            return false;
        fColors.push_back(color);
        slot = int(fColors.size());
        return true;
    }

    const std::vector<TColor>& Colors() const { return fColors; }

private:
    // Returns the slot where the colour is or would be. At least three of four slots are empty.
    size_t Find(TColor color) const {
        uint32_t key = uint32_t(color.r) << 16 | uint32_t(color.g) << 8 | color.b;
        if constexpr (requires { color.a; })
            key |= uint32_t(color.a) << 24;
        size_t i = (key * 2654435761u >> 8) & (fSlots.size() - 1);
        while (fSlots[i] != 0 && fColors[size_t(fSlots[i] - 1)] != color)
            i = (i + 1) & (fSlots.size() - 1);
        return i;
    }

    size_t fCapacity;
    std::vector<int> fSlots; // numbers from 1 on, 0 for none
    std::vector<TColor> fColors;
};

class TColorNumbers : public TColorTable<TRGB> {
public:
    using TColorTable::TColorTable;
};

}
