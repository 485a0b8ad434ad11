// Whole pictures that many threads decode at once take much memory, even if only a small part of each is
// needed, or nothing any more. So each thread takes its share first, and large pictures wait for each other.
#pragma once

#include <cstdint>
#include <functional>

namespace pixolan {

class TMemoryShare {
public:
    // Waits until all shares together stay below `most` bytes, or there is no other share, or `goesOn`
    // returns false.
    TMemoryShare(int64_t bytes, int64_t most, const std::function<bool()>& goesOn);
    ~TMemoryShare();
    TMemoryShare(const TMemoryShare&) = delete;
    TMemoryShare& operator=(const TMemoryShare&) = delete;

private:
    const int64_t fBytes;
};

}
