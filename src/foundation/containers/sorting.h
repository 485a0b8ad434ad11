// Sorting of items that only their owner can compare and exchange.
#pragma once

#include <functional>

namespace pixolan {

// Sorts the items 0 to `count` - 1 with a quicksort. `compare` returns a negative value, 0 or a positive one.
// Equal items may change their order.
void SortByCallbacks(int count, const std::function<int(int, int)>& compare,
                     const std::function<void(int, int)>& exchange);

}
