// The library reads and writes through a TStream, and opens no file itself. No exception may pass through its
// C code.
#include <algorithm>

#include "platform/adapters/video/ffmpeg.h"
#include "platform/files/streams.h"

namespace pixolan {

static int Read(void* stream, uint8_t* buffer, int size) try {
    const int64_t count = static_cast<TStream*>(stream)->Read(buffer, size);
    // The library wants the end of the data told by an error code, not by 0.
    return count > 0 ? int(count) : AVERROR_EOF;
} catch (...) {
    return AVERROR(EIO);
}

// Moves the stream on as a read would, but leaves the buffer as it is. With 100 bytes left, a
// request for 4096 returns 100, and the next one AVERROR_EOF.
static int Skip(void* opaque, uint8_t*, int size) try {
    TStream& stream = *static_cast<TStream*>(opaque);
    const int64_t position = stream.Position(), count = std::min<int64_t>(size, stream.Size() - position);
    if (count <= 0)
        return AVERROR_EOF;
    stream.SetPosition(position + count);
    return int(count);
} catch (...) {
    return AVERROR(EIO);
}

static int ReadHead(void* stream, uint8_t* buffer, int size) {
    constexpr int HeadSize = 4096;
    const int count = Read(stream, buffer, std::min(size, HeadSize));
    // Of 10000 wanted bytes, 4096 are read and 5904 skipped, and the result is 10000. A failed
    // skip counts as 0, so the head still arrives.
    return count < HeadSize ? count : count + std::max(Skip(stream, nullptr, size - count), 0);
}

// Only some versions of the library declare the bytes as constant.
template <typename TByte>
static int Write(void* stream, TByte* buffer, int size) try {
    return static_cast<TStream*>(stream)->Write(buffer, size) == size ? size : AVERROR(ENOSPC);
} catch (...) {
    return AVERROR(EIO);
}

static int64_t Seek(void* opaque, int64_t offset, int whence) try {
    TStream& stream = *static_cast<TStream*>(opaque);
    if (whence & AVSEEK_SIZE)
        return stream.Size();
    // With this flag left in, SEEK_SET and SEEK_CUR would not be recognised, and the offset would
    // count from the end.
    whence &= ~AVSEEK_FORCE;
    return stream.Seek(offset, whence == SEEK_SET ? soBeginning : whence == SEEK_CUR ? soCurrent : soEnd);
} catch (...) {
    return AVERROR(EINVAL);
}

TByteAccess AccessStream(TStream& stream, bool forWriting) {
    constexpr int BufferSize = 64 << 10;
    auto* buffer = static_cast<uint8_t*>(av_malloc(BufferSize));
    return {avio_alloc_context(buffer, BufferSize, forWriting, &stream, Read, Write, Seek),
            [](AVIOContext* access) {
                // The library may have replaced the buffer allocated above, so the context's
                // present one is freed. avio_context_free doesn't do that.
                av_freep(&access->buffer);
                avio_context_free(&access);
            }};
}

void SkipInsteadOfReading(AVIOContext& access) {
    // Ends the direct mode that ReadOnlyHeads sets, so requests go through the buffer again.
    access.direct = 0;
    access.read_packet = Skip;
}

void ReadOnlyHeads(AVIOContext& access) {
    access.direct = 1; // so that each packet is asked for by itself
    access.read_packet = ReadHead;
}

}
