// Whole pictures that many threads decode at once take much memory, though only little of each is wanted, or
// nothing any more. So each takes its share first, and large ones wait for each other.
#pragma once

#include <cstdint>
#include <functional>

namespace pixolan {

class TMemoryShare {
public:
    // Waits until all shares stay below `most` bytes, unless there is no other. No longer than `goesOn`
    // answers true.
    TMemoryShare(int64_t bytes, int64_t most, const std::function<bool()>& goesOn);
    ~TMemoryShare();
    TMemoryShare(const TMemoryShare&) = delete;
    TMemoryShare& operator=(const TMemoryShare&) = delete;

private:
    const int64_t fBytes;
};

}
