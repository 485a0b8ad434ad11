/*
 * Builds the raising stream methods on the virtual `Read`, `Write`, `SetPosition` and `Size`, and
 * implements the stream that lives in memory. `ReadBuffer` and `WriteBuffer` turn a short count
 * into EStreamError, and both forms of `CopyFrom` rest on them. In memory the position may lie
 * behind the end: `Read` then gets nothing, while `Write` fills the gap first.
 */
#include "platform/files/streams.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <new>

#include "platform/memory.h"

namespace pixolan {

void TStream::SetSize(int64_t) {
    throw EStreamError("The size of this stream can't be changed");
}

int64_t TStream::Seek(int64_t offset, TSeekOrigin origin) {
    int64_t base = origin == soBeginning ? 0 : origin == soCurrent ? Position() : Size();
    int64_t position;
    if (__builtin_add_overflow(base, offset, &position) || position < 0)
        throw EStreamError("Stream position out of range");
    SetPosition(position);
    return position;
}

void TStream::ReadBuffer(void* buffer, int64_t count) {
    if (count < 0 || Read(buffer, count) != count)
        throw EStreamError("Stream read error");
}

void TStream::WriteBuffer(const void* buffer, int64_t count) {
    if (count < 0 || Write(buffer, count) != count)
        throw EStreamError("There is no room left, or the device has failed");
}

// `count` may come from a damaged file. Reserved memory costs nothing until it is written to, but moving what
// was read to a larger block does.
QByteArray TStream::ReadBytes(int64_t count) {
    constexpr int64_t FirstBlock = 64 * 1024;
    QByteArray bytes;
    if (count > FirstBlock && IsMemoryAvailable(count)) {
        bytes.reserve(count);
        PreferLargePages(bytes.data(), count);
    }
    // The first two blocks have 64 KiB, and from then on each may be as large as all before it
    // together. For 200 KiB the reads are 64, 64 and 72 KiB, so a false length costs little more
    // than the data that exist.
    for (int64_t block = FirstBlock; count > 0; block = bytes.size()) {
        const int64_t wanted = std::min(block, count);
        const qsizetype before = bytes.size();
        bytes.resize(before + wanted);
        const int64_t got = Read(bytes.data() + before, wanted);
        count -= got;
        if (got < wanted) {
            bytes.truncate(before + got);
            bytes.squeeze();
            break;
        }
    }
    return bytes;
}

void TStream::CopyFrom(TStream& source, int64_t count) {
    // A count of zero or less copies nothing. A source that is too short raises after the earlier
    // blocks have been written.
    QByteArray block(std::clamp<int64_t>(count, 0, 256 * 1024), Qt::Uninitialized);
    while (count > 0) {
        int64_t part = std::min<int64_t>(count, block.size());
        source.ReadBuffer(block.data(), part);
        WriteBuffer(block.constData(), part);
        count -= part;
    }
}

int64_t TStream::CopyFrom(TStream& source) {
    int64_t size = source.Size();
    source.SetPosition(0);
    CopyFrom(source, size);
    return size;
}

int64_t TMemoryStream::Read(void* buffer, int64_t count) {
    // With 10 bytes and position 7, a count of 5 gets 3. Position 12 gives -2, which is clamped to
    // 0.
    int64_t got = std::clamp<int64_t>(Size() - fPosition, 0, std::max<int64_t>(count, 0));
    if (got > 0)
        memcpy(buffer, fBytes.constData() + fPosition, size_t(got));
    fPosition += got;
    return got;
}

int64_t TMemoryStream::Write(const void* buffer, int64_t count) {
    if (count <= 0)
        return 0;
    int64_t end;
    if (__builtin_add_overflow(fPosition, count, &end))
        throw std::bad_alloc();
    // `SetSize` fills the gap with zeros. `Resize` below doesn't clear the new bytes, as `memcpy`
    // overwrites them all.
    if (fPosition > Size())
        SetSize(fPosition);
    if (end > Size())
        Resize(end);
    memcpy(fBytes.data() + fPosition, buffer, size_t(count));
    fPosition = end;
    return count;
}

void TMemoryStream::SetPosition(int64_t position) {
    if (position < 0)
        throw EStreamError("Stream position out of range");
    fPosition = position;
}

// A long stream grows in large steps, however small the written pieces are. Each step is compared with the
// available memory.
void TMemoryStream::Resize(int64_t size) {
    constexpr int64_t Step = 64 << 20;
    if (size > Step && size > fBytes.capacity()) {
        // Bytes that this stream holds alone are in use already, so they aren't counted twice. A
        // shared array stays with its other owner, and the copy counts in full.
        const int64_t moved = fBytes.isDetached() ? fBytes.size() : 0;
        if (size > INT64_MAX - Step || size + Step - moved > AvailableMemory())
            throw std::bad_alloc();
        fBytes.reserve(size + Step);
    }
    fBytes.resize(size);
}

void TMemoryStream::SetSize(int64_t size) {
    int64_t before = Size();
    Resize(std::max<int64_t>(size, 0));
    if (size > before)
        memset(fBytes.data() + before, 0, size_t(size - before));
    // A position behind the new end is pulled back to it.
    fPosition = std::min(fPosition, Size());
}

void TMemoryStream::Clear() {
    fBytes.clear();
    fPosition = 0;
}

}
