// Buffers between code that reads or writes a few bytes at a time and the stream underneath.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include <QByteArray>

#include "platform/files/streams.h"

namespace pixolan {

// Reads ahead, so that seeks within the buffer cost nothing. The wrapped stream must outlive the reader. Its
// position is undefined until the reader is destroyed, which moves it to where the reading stopped. Bytes
// that are appended to the wrapped stream meanwhile aren't seen.
class TPXBufferedReadStream : public TStream {
public:
    // With `useRelativePosition`, positions count from the present position of `input`. A buffer of 0 bytes
    // passes every call through, with absolute positions.
    TPXBufferedReadStream(TStream& input, int bufferSize, bool useRelativePosition);
    ~TPXBufferedReadStream() override;

    int64_t Read(void* buffer, int64_t count) override;
    int64_t Write(const void* buffer, int64_t count) override; // always raises EPXException
    int64_t Position() const override;
    void SetPosition(int64_t position) override;
    int64_t Size() const override;
    // Never leaves the stream: positions outside become the beginning or the end. From the end, an offset of
    // either sign counts backwards.
    int64_t Seek(int64_t offset, TSeekOrigin origin) override;

    // Whether the last Read asked for more bytes than were left, or the last Seek reached the end.
    bool OverPosition() const { return fOverPosition; }
    const TStream& Input() const { return fStream; }

private:
    void Refill();

    TStream& fStream;
    int64_t fBufferSize;
    std::unique_ptr<uint8_t[]> fMemory;
    int64_t fBuffered = 0;    // bytes in the window
    int64_t fPositionBuf = 0; // index of the next byte in the window
    int64_t fPosition;        // position of the next byte in the wrapped stream
    int64_t fSize;
    int64_t fRelativePosition;
    bool fOverPosition = false;
};

// Collects small writes. Seeking and asking for position or size write out the buffer.
class TPXBufferedWriteStream : public TStream {
public:
    TPXBufferedWriteStream(TStream& output, int bufferSize);
    // Writes out the buffer. Call Flush before to learn whether that worked.
    ~TPXBufferedWriteStream() override;

    int64_t Read(void* buffer, int64_t count) override; // always raises EPXException
    // Returns `count`, or 0 once the wrapped stream has taken fewer bytes than it was given.
    int64_t Write(const void* buffer, int64_t count) override;
    int64_t Position() const override;
    void SetPosition(int64_t position) override;
    int64_t Size() const override;
    int64_t Seek(int64_t offset, TSeekOrigin origin) override;

    // Returns false if bytes were lost, now or earlier.
    bool Flush() const;

private:
    TStream& fStream;
    int64_t fBufferSize;
    std::unique_ptr<uint8_t[]> fMemory;
    mutable int64_t fBufferPos = 0; // bytes in the buffer
    mutable bool fFailed = false;
};

// Read a number; `swap` is for big-endian files. Return 0 if the stream ends too early.
uint16_t StreamReadWordSwap(TStream& stream, bool swap);
uint32_t StreamReadDWordSwap(TStream& stream, bool swap);
uint64_t StreamReadInt64Swap(TStream& stream, bool swap);

// Writes a zero byte if the position is odd, and returns the position afterwards. Sets `aborting` if the byte
// can't be written, and never clears it.
int64_t StreamWritePadByte(TStream& stream, std::atomic<bool>& aborting);

// Writes the text and CR LF.
void StreamWriteAnsiLine(TStream& stream, const QByteArray& text);

}
