/*
 * Finds the nearest palette entry for a colour and remembers recent answers. The constructor sorts
 * the entries by green and notes where each green value starts. IndexOf looks in a table of 65536
 * slots first, and on a miss calls Search and stores its result, so later calls from other threads
 * can use it too.
 */
#include "bitmap/palette/palette_search.h"

#include <algorithm>

namespace pixolan {

TPaletteSearch::TPaletteSearch(std::span<const TRGB> palette) : fKnown(1 << 16) {
    for (int i = 0; i < int(palette.size()); ++i)
        fEntries.push_back({palette[size_t(i)], i});
    std::stable_sort(fEntries.begin(), fEntries.end(),
                     [](const TEntry& a, const TEntry& b) { return a.Color.g < b.Color.g; });
    // With greens 10, 10 and 40, values 0 to 10 start at entry 0, 11 to 40 at entry 2, and 41
    // upwards at 3, the count, which Search rejects as out of range.
    for (int green = 0, entry = 0; green < 256; ++green) {
        while (entry < int(fEntries.size()) && fEntries[size_t(entry)].Color.g < green)
            ++entry;
        fFirstNotBelow[size_t(green)] = entry;
    }
}

int TPaletteSearch::IndexOf(TRGB color) const {
    // An odd factor maps 24 bits one to one to 24 bits.
    uint32_t key = (uint32_t(color.r) << 16 | uint32_t(color.g) << 8 | color.b) * 0x9E3779B1u & 0xFFFFFF;
    std::atomic<uint32_t>& known = fKnown[key >> 8];
    uint32_t answer = known.load(std::memory_order_relaxed), rest = key & 0xFF;
    if (answer != 0 && answer >> 24 == rest)
        return int(answer & 0xFFFFFF) - 1;
    int index = Search(color);
    // Adding 1 keeps 0 free to mean an empty slot. Check bits and answer share one atomic word, so
    // a thread can't read halves of two answers.
    known.store(rest << 24 | uint32_t(index + 1), std::memory_order_relaxed);
    return index;
}

// Searches from the colour's green outwards, up and down in turn, until the distance in green alone is larger
// than the best distance.
int TPaletteSearch::Search(TRGB color) const {
    const int count = int(fEntries.size());
    int best = 0, smallest = INT32_MAX;
    auto isWorthLooking = [&](int at) {
        if (at < 0 || at >= count)
            return false;
        const TRGB entry = fEntries[size_t(at)].Color;
        const int green = entry.g - color.g, blue = entry.b - color.b, red = entry.r - color.r;
        // Entries further on in this direction differ at least as much in green, so the direction
        // is finished.
        if (green * green >= smallest)
            return false;
        if (const int distance = green * green + blue * blue + red * red; distance < smallest) {
            smallest = distance;
            best = fEntries[size_t(at)].Index;
        }
        return true;
    };
    int up = fFirstNotBelow[color.g], down = up - 1;
    for (bool goesUp = true, goesDown = true; goesUp || goesDown;) {
        goesUp = goesUp && isWorthLooking(up++);
        goesDown = goesDown && isWorthLooking(down--);
    }
    return best;
}

}
