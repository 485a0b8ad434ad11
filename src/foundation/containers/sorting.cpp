/*
 * Sorts items it can't see, by a quicksort that knows them by index alone and reaches them through
 * the two callbacks.
 */
#include "foundation/containers/sorting.h"

namespace pixolan {

using TCompare = std::function<int(int, int)>;
using TExchange = std::function<void(int, int)>;

static void SortRange(int low, int high, const TCompare& compare, const TExchange& exchange) {
    while (low < high) {
        int pivot = low + (high - low) / 2;
        int i = low, j = high;
        do {
            // An item equal to the pivot stops both scans, so the first ones stay inside the
            // range.
            while (compare(i, pivot) < 0)
                ++i;
            while (compare(j, pivot) > 0)
                --j;
            if (i <= j) {
                // The pivot is an index, so it follows its item.
                if (pivot == i)
                    pivot = j;
                else if (pivot == j)
                    pivot = i;
                exchange(i++, j--);
            }
        } while (i <= j);
        // The left part is sorted by recursion, the right part by the next round of the loop.
        SortRange(low, j, compare, exchange);
        low = i;
    }
}

void SortByCallbacks(int count, const TCompare& compare, const TExchange& exchange) {
    SortRange(0, count - 1, compare, exchange);
}

}
