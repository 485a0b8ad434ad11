// What one piece of work may cost in all. Each thing that a hostile file asks for can be modest while their
// sum isn't: so the sum is counted, and asked about before the work is done.
//
//   TBudget memory(AvailableMemory());
//   while (...)
//       if (!memory.Take(block.size()))
//           throw std::bad_alloc();
#pragma once

#include <cstdint>

namespace pixolan {

class TBudget {
public:
    // In whatever the caller counts: pixels to paint, bytes, tables.
    explicit TBudget(int64_t most) : fLeft(most) {}

    // False when `amount` is more than what is left, and from then on always.
    bool Take(int64_t amount) {
        fLeft = amount <= fLeft ? fLeft - amount : -1;
        return fLeft >= 0;
    }
    bool IsSpent() const { return fLeft < 0; }

private:
    int64_t fLeft;
};

}
