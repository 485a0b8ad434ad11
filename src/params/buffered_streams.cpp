/*
 * Puts a memory buffer in front of a stream, for reading or for writing, and adds helpers for
 * numbers, pad bytes and text lines. The reader keeps its own position and a window of bytes, and
 * moves the wrapped stream only when the window can't serve a call. The writer gathers bytes until
 * its buffer is full or a call needs the true position or size. A failed write is remembered, and
 * the writer then takes no more bytes.
 */
#include "params/buffered_streams.h"

#include <algorithm>
#include <cstring>

#include <QtEndian>

#include "foundation/definitions/errors.h"

namespace pixolan {

TPXBufferedReadStream::TPXBufferedReadStream(TStream& input, int bufferSize, bool useRelativePosition)
    : fStream(input), fBufferSize(std::max(bufferSize, 0)), fPosition(input.Position()), fSize(input.Size()),
      fRelativePosition(useRelativePosition ? fPosition : 0) {
    if (fBufferSize > 0)
        fMemory = std::make_unique_for_overwrite<uint8_t[]>(size_t(fBufferSize));
}

TPXBufferedReadStream::~TPXBufferedReadStream() {
    // Without a buffer the wrapped stream has moved by itself and fPosition is still the starting
    // position, so setting it would undo the reading.
    if (fBufferSize > 0)
        fStream.SetPosition(fPosition);
}

void TPXBufferedReadStream::Refill() {
    fStream.SetPosition(fPosition);
    // The window ends at the size that was found at construction.
    fBuffered = fStream.Read(fMemory.get(), std::min(fSize - fPosition, fBufferSize));
    fPositionBuf = 0;
}

int64_t TPXBufferedReadStream::Read(void* buffer, int64_t count) {
    if (fBufferSize == 0)
        return fStream.Read(buffer, count);

    // Subtracting avoids the overflow that fPosition + count could cause.
    fOverPosition = count > fSize - fPosition;
    if (fOverPosition)
        count = fSize - fPosition;
    auto* target = static_cast<uint8_t*>(buffer);
    if (count == 1 && fPositionBuf < fBuffered) {
        *target = fMemory[size_t(fPositionBuf++)];
        fPosition++;
        return 1;
    }

    int64_t done = 0;
    while (done < count) {
        // Each round copies from the window, reads a large rest directly, or refills. With a
        // buffer of 100 bytes and 30 left in the window, a Read of 250 copies 30 and reads 220
        // directly; a Read of 50 copies 30, refills and copies 20.
        int64_t piece = std::min(count - done, fBuffered - fPositionBuf);
        if (piece > 0) {
            std::memcpy(target + done, fMemory.get() + fPositionBuf, size_t(piece));
            fPositionBuf += piece;
        } else if (count - done >= fBufferSize) {
            fStream.SetPosition(fPosition);
            piece = fStream.Read(target + done, count - done);
            // The window no longer adjoins fPosition, and Seek would compute wrong indexes from
            // it.
            fBuffered = fPositionBuf = 0;
            if (piece <= 0)
                break;
        } else {
            // The piece is still 0 here, so the position stays, and the next round copies from the
            // new window.
            Refill();
            if (fBuffered <= 0)
                break;
        }
        fPosition += piece;
        done += piece;
    }
    return done;
}

int64_t TPXBufferedReadStream::Write(const void*, int64_t) {
    throw EPXException("TPXBufferedReadStream cannot write!");
}

int64_t TPXBufferedReadStream::Position() const {
    return fBufferSize == 0 ? fStream.Position() : fPosition - fRelativePosition;
}

void TPXBufferedReadStream::SetPosition(int64_t position) {
    Seek(position, soBeginning);
}

int64_t TPXBufferedReadStream::Size() const {
    return fBufferSize == 0 ? fStream.Size() : fSize - fRelativePosition;
}

int64_t TPXBufferedReadStream::Seek(int64_t offset, TSeekOrigin origin) {
    if (fBufferSize == 0)
        return fStream.Seek(offset, origin);

    // An offset from a damaged file may have any value and must not cause an overflow.
    offset = std::clamp<int64_t>(offset, -(int64_t(1) << 62), int64_t(1) << 62);
    int64_t target = origin == soBeginning ? fRelativePosition + offset
                     : origin == soCurrent ? fPosition + offset
                                           : fSize - std::abs(offset);
    // Reaching the end exactly counts here, while a Read that ends there doesn't set the flag.
    fOverPosition = target >= fSize;
    target = std::clamp<int64_t>(target, 0, fSize);

    // The window starts at fPosition - fPositionBuf. At position 1000 with index 40, a seek to 970
    // gives index 10 and keeps the window.
    int64_t index = target - fPosition + fPositionBuf;
    if (index >= 0 && index < fBuffered)
        fPositionBuf = index;
    else
        fBuffered = fPositionBuf = 0;
    fPosition = target;
    return fPosition - fRelativePosition;
}

// At least one byte is needed, or the loop in Write would never advance.
TPXBufferedWriteStream::TPXBufferedWriteStream(TStream& output, int bufferSize)
    : fStream(output), fBufferSize(std::max(bufferSize, 1)),
      fMemory(std::make_unique_for_overwrite<uint8_t[]>(size_t(fBufferSize))) {}

TPXBufferedWriteStream::~TPXBufferedWriteStream() {
    // An exception that left a destructor would end the program.
    try {
        Flush();
    } catch (const std::exception&) {
    }
}

bool TPXBufferedWriteStream::Flush() const {
    if (fBufferPos > 0) {
        int64_t waiting = fBufferPos;
        // Cleared before writing, so that bytes aren't written twice by a later Flush if this
        // write fails or raises.
        fBufferPos = 0;
        fFailed = fStream.Write(fMemory.get(), waiting) != waiting || fFailed;
    }
    return !fFailed;
}

int64_t TPXBufferedWriteStream::Read(void*, int64_t) {
    throw EPXException("TPXBufferedWriteStream cannot read!");
}

int64_t TPXBufferedWriteStream::Write(const void* buffer, int64_t count) {
    if (fFailed || count <= 0)
        return 0;
    auto* source = static_cast<const uint8_t*>(buffer);
    for (int64_t done = 0; done < count;) {
        // A full buffer is flushed at once, so there is room for at least one byte. With 90 of 100
        // bytes taken, a Write of 250 goes in pieces of 10, 100, 100 and 40, and the last 40 wait.
        int64_t piece = std::min(count - done, fBufferSize - fBufferPos);
        std::memcpy(fMemory.get() + fBufferPos, source + done, size_t(piece));
        fBufferPos += piece;
        done += piece;
        if (fBufferPos == fBufferSize && !Flush())
            return 0;
    }
    return count;
}

int64_t TPXBufferedWriteStream::Position() const {
    // The waiting bytes must count in the position. This is why Flush is const and the buffer
    // state mutable.
    Flush();
    return fStream.Position();
}

void TPXBufferedWriteStream::SetPosition(int64_t position) {
    Flush();
    fStream.SetPosition(position);
}

int64_t TPXBufferedWriteStream::Size() const {
    Flush();
    return fStream.Size();
}

int64_t TPXBufferedWriteStream::Seek(int64_t offset, TSeekOrigin origin) {
    Flush();
    return fStream.Seek(offset, origin);
}

template <typename T>
static T ReadSwapped(TStream& stream, bool swap) {
    // A stream that ends early gives the same 0 as a stored zero, so callers can't tell them
    // apart.
    T value = 0;
    if (!stream.TryReadValue(value))
        return 0;
    return swap ? qbswap(value) : value;
}

uint16_t StreamReadWordSwap(TStream& stream, bool swap) {
    return ReadSwapped<uint16_t>(stream, swap);
}

uint32_t StreamReadDWordSwap(TStream& stream, bool swap) {
    return ReadSwapped<uint32_t>(stream, swap);
}

uint64_t StreamReadInt64Swap(TStream& stream, bool swap) {
    return ReadSwapped<uint64_t>(stream, swap);
}

int64_t StreamWritePadByte(TStream& stream, std::atomic<bool>& aborting) {
    int64_t position = stream.Position();
    if (position % 2 == 0)
        return position;
    char zero = 0;
    // Position 7 gives 8 even if the byte couldn't be written; only `aborting` tells.
    if (stream.Write(&zero, 1) != 1)
        aborting = true;
    return position + 1;
}

void StreamWriteAnsiLine(TStream& stream, const QByteArray& text) {
    stream.WriteBytes(text + "\r\n");
}

}
