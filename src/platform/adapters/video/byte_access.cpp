// The library reads and writes through a TStream, and opens no file itself. No exception may pass through its
// C code.
#include "platform/adapters/video/ffmpeg.h"
#include "platform/files/streams.h"

namespace pixolan {

static int Read(void* stream, uint8_t* buffer, int size) try {
    const int64_t count = static_cast<TStream*>(stream)->Read(buffer, size);
    return count > 0 ? int(count) : AVERROR_EOF;
} catch (...) {
    return AVERROR(EIO);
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
                av_freep(&access->buffer);
                avio_context_free(&access);
            }};
}

}
