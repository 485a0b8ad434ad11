// Sorting of things that only their owner can compare and exchange.
#pragma once

#include <functional>

namespace pixolan {

// A quick sort of the indices 0 to `count` - 1. `compare` answers as comparisons do: negative, 0 or positive.
// The order of equal items is not kept.
void SortByCallbacks(int count, const std::function<int(int, int)>& compare,
                     const std::function<void(int, int)>& exchange);

}
