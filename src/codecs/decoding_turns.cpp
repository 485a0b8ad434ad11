#include "codecs/decoding_turns.h"

#include <utility>

#include "platform/memory_share.h"

namespace pixolan {

static thread_local TDecodingBesideOthers* gOfThisThread = nullptr;

TDecodingBesideOthers::TDecodingBesideOthers(std::function<bool()> goesOn) : fGoesOn(std::move(goesOn)) {
    gOfThisThread = this;
}

TDecodingBesideOthers::~TDecodingBesideOthers() {
    gOfThisThread = nullptr;
}

void TDecodingBesideOthers::WaitForTurn(int64_t bytes) {
    constexpr int64_t Small = 16 << 20, Most = 640 << 20;
    // A thread that has a share already doesn't wait for more: it could wait for ever.
    if (TDecodingBesideOthers* const own = gOfThisThread; own && !own->fShare && bytes > Small)
        own->fShare = std::make_unique<TMemoryShare>(bytes, Most, own->fGoesOn);
}

}
