// Thumbnails are made from whole pictures on many threads at once. To limit the memory, large pictures wait
// for each other.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace pixolan {

class TMemoryShare;

// While an object of this class lives, AllocateImage on its thread waits until the large pictures of all such
// threads take little enough memory, or until `goesOn` returns false.
class TDecodingBesideOthers {
public:
    explicit TDecodingBesideOthers(std::function<bool()> goesOn);
    ~TDecodingBesideOthers();
    TDecodingBesideOthers(const TDecodingBesideOthers&) = delete;
    TDecodingBesideOthers& operator=(const TDecodingBesideOthers&) = delete;

    // Does nothing on threads without such an object.
    static void WaitForTurn(int64_t bytes);

private:
    const std::function<bool()> fGoesOn;
    std::unique_ptr<TMemoryShare> fShare;
};

}
