/*
 * Drops the canvases that both paths begin with and expresses the remaining places relative to the
 * last one in `before`.
 */
#include "bitmap/pixels/turns.h"

#include <algorithm>

namespace pixolan {

TPXPath PathSince(const TPXPath& before, const TPXPath& now) {
    // Neither path may be empty: its last entry is the present place, which is kept out of the
    // comparison.
    const auto both = std::mismatch(before.begin(), before.end() - 1, now.begin(), now.end() - 1);
    TPXPath since(both.second, now.end());
    for (TPXPlace& place : since)
        place.Way = before.back().Way.inverted() * place.Way;
    return since;
}

}
