// Thumbnails are made on many threads at once, each of a whole picture: large ones wait for each other.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace pixolan {

class TMemoryShare;

// While it lives, AllocateImage waits on this thread until the pictures that such threads hold are few
// enough, but no longer than `goesOn` answers true.
class TDecodingBesideOthers {
public:
    explicit TDecodingBesideOthers(std::function<bool()> goesOn);
    ~TDecodingBesideOthers();
    TDecodingBesideOthers(const TDecodingBesideOthers&) = delete;
    TDecodingBesideOthers& operator=(const TDecodingBesideOthers&) = delete;

    // Does nothing on other threads.
    static void WaitForTurn(int64_t bytes);

private:
    const std::function<bool()> fGoesOn;
    std::unique_ptr<TMemoryShare> fShare;
};

}
