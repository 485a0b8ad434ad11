/*
 * Keeps one sum of claimed bytes for the whole process, which the constructor raises after polling
 * for room and the destructor lowers.
 */
#include "platform/memory_share.h"

#include <atomic>
#include <chrono>
#include <thread>

namespace pixolan {

static std::atomic<int64_t> gTaken = 0;

TMemoryShare::TMemoryShare(int64_t bytes, int64_t most, const std::function<bool()>& goesOn) : fBytes(bytes) {
    constexpr std::chrono::milliseconds Pause{10};
    int64_t taken = gTaken;
    // A share larger than `most` still passes once nothing is taken, or it would wait forever.
    const auto isTooMuch = [&] { return taken > 0 && taken + bytes > most && goesOn(); };
    while (isTooMuch() || !gTaken.compare_exchange_weak(taken, taken + bytes)) {
        std::this_thread::sleep_for(Pause);
        taken = gTaken;
    }
}

TMemoryShare::~TMemoryShare() {
    gTaken -= fBytes;
}

}
