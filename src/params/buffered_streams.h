// Buffers between code that reads or writes a few bytes at a time and the stream underneath.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include <QByteArray>

#include "platform/files/streams.h"

namespace pixolan {

// Reads ahead. Seeks inside the window cost nothing. The wrapped stream must outlive this one and stands
// anywhere until this one goes; then it stands where the reading stopped. Bytes that are appended to it in
// the meantime aren't seen.
class TPXBufferedReadStream : public TStream {
public:
    // With `useRelativePosition`, positions count from where `input` stands now. A buffer of 0 bytes passes
    // every call through, with absolute positions.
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

    // The last Read asked for more than there was, or the last Seek reached the end.
    bool OverPosition() const { return fOverPosition; }
    const TStream& Input() const { return fStream; }

private:
    void Refill();

    TStream& fStream;
    int64_t fBufferSize;
    std::unique_ptr<uint8_t[]> fMemory;
    int64_t fBuffered = 0;    // bytes in the window
    int64_t fPositionBuf = 0; // index in the window of the next byte
    int64_t fPosition;        // of the next byte, counted in the wrapped stream
    int64_t fSize;
    int64_t fRelativePosition;
    bool fOverPosition = false;
};

// Collects small writes. Seeks, and questions about position and size, write out what waits.
class TPXBufferedWriteStream : public TStream {
public:
    TPXBufferedWriteStream(TStream& output, int bufferSize);
    // Writes out what waits; call Flush first to learn whether that worked.
    ~TPXBufferedWriteStream() override;

    int64_t Read(void* buffer, int64_t count) override; // always raises EPXException
    // The count, or 0 once the stream underneath has taken fewer bytes than it was given.
    int64_t Write(const void* buffer, int64_t count) override;
    int64_t Position() const override;
    void SetPosition(int64_t position) override;
    int64_t Size() const override;
    int64_t Seek(int64_t offset, TSeekOrigin origin) override;

    // False when bytes were lost, now or earlier.
    bool Flush() const;

private:
    TStream& fStream;
    int64_t fBufferSize;
    std::unique_ptr<uint8_t[]> fMemory;
    mutable int64_t fBufferPos = 0; // bytes that wait
    mutable bool fFailed = false;
};

// Numbers in either byte order; `swap` for those of a big-endian file. 0 when the stream ends before the
// number does.
uint16_t StreamReadWordSwap(TStream& stream, bool swap);
uint32_t StreamReadDWordSwap(TStream& stream, bool swap);
uint64_t StreamReadInt64Swap(TStream& stream, bool swap);

// Writes a zero byte when the position is odd, and returns the position afterwards. Sets the flag when the
// byte can't be written, and never clears it.
int64_t StreamWritePadByte(TStream& stream, std::atomic<bool>& aborting);

// The text and a CR LF.
void StreamWriteAnsiLine(TStream& stream, const QByteArray& text);

}
