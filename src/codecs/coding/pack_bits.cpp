/*
 * Expands PackBits packets into one row and moves the caller's span forward, so that the next call
 * continues with the next row.
 */
#include "codecs/coding/pack_bits.h"

#include <algorithm>

namespace pixolan {

int64_t DecodePackBits(std::span<const uint8_t>& packed, std::span<uint8_t> row) {
    const uint8_t *next = packed.data(), *end = next + packed.size();
    uint8_t *target = row.data(), *rowEnd = target + row.size();
    while (target != rowEnd && next != end) {
        // The sign chooses: 2 copies the next three bytes, -2 repeats the next byte three times,
        // and -128 does nothing.
        const int header = int8_t(*next++);
        if (header >= 0) {
            const ptrdiff_t count = std::min<ptrdiff_t>(header + 1, end - next);
            target = std::copy_n(next, std::min(count, rowEnd - target), target);
            next += count;
        } else if (header != -128 && next != end) {
            target = std::fill_n(target, std::min<ptrdiff_t>(1 - header, rowEnd - target), *next++);
        }
    }
    packed = {next, end};
    return target - row.data();
}

}
