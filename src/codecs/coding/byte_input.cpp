/*
 * Hands out bytes from a buffer of 16384 that is refilled when it has been used up. The stream's
 * own position therefore runs ahead of the callers until the destructor corrects it.
 */
#include "codecs/coding/byte_input.h"

#include <algorithm>
#include <cstring>

#include "codecs/guard.h"

namespace pixolan {

static constexpr int64_t BufferSize = 16384;

TByteInput::TByteInput(TStream& stream, int64_t limit)
    : fStream(stream), fUnread(std::clamp<int64_t>(limit, 0, pixolan::BytesLeft(stream))),
      fBuffer(std::make_unique_for_overwrite<uint8_t[]>(BufferSize)) {}

TByteInput::~TByteInput() {
    // With 16384 bytes buffered and 100 taken, this goes back by 16284.
    fStream.SetPosition(fStream.Position() - (fEnd - fNext));
}

// Overwrites the buffer, so callers first make sure that fNext has reached fEnd.
bool TByteInput::Refill() {
    const int64_t count = fStream.Read(fBuffer.get(), std::min(fUnread, BufferSize));
    fUnread -= count;
    fNext = fBuffer.get();
    fEnd = fNext + count;
    return count > 0;
}

bool TByteInput::Read(void* buffer, int64_t count) {
    auto* target = static_cast<uint8_t*>(buffer);
    while (count > 0) {
        if (fNext == fEnd && !Refill())
            return false;
        const int64_t part = std::min<int64_t>(count, fEnd - fNext);
        std::memcpy(target, fNext, size_t(part));
        fNext += part;
        target += part;
        count -= part;
    }
    return true;
}

}
