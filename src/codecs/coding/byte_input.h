// Input for decoders that take their data a byte at a time.
#pragma once

#include <cstdint>
#include <memory>

namespace pixolan {

class TStream;

// Reads ahead. The destructor puts the stream after the last byte that was taken.
class TByteInput {
public:
    static constexpr int End = -1;

    // Takes at most `limit` bytes from the stream's position on.
    explicit TByteInput(TStream& stream, int64_t limit = INT64_MAX);
    ~TByteInput();
    TByteInput(const TByteInput&) = delete;
    TByteInput& operator=(const TByteInput&) = delete;

    // Both functions return a byte or End.
    int Peek() { return fNext != fEnd || Refill() ? *fNext : End; }
    int Next() { return fNext != fEnd || Refill() ? *fNext++ : End; }
    // Returns false when the data ends early; the bytes up to there have been copied.
    [[nodiscard]] bool Read(void* buffer, int64_t count);

    int64_t BytesLeft() const { return fUnread + (fEnd - fNext); }

private:
    bool Refill();

    TStream& fStream;
    int64_t fUnread; // in the stream, up to the limit
    std::unique_ptr<uint8_t[]> fBuffer;
    const uint8_t* fNext = nullptr;
    const uint8_t* fEnd = nullptr;
};

}
