/*
 * Runs zlib over another stream, with a 64 KiB buffer for the compressed side. Writing passes
 * plain bytes through `Deflate` into the target, and `Finish` must follow the last write. Reading
 * refills the buffer from the source and expands straight into the caller's memory. The position
 * counts plain bytes in both directions.
 */
#include "platform/files/zlib_streams.h"

#include <algorithm>
#include <array>
#include <new>

#define ZLIB_CONST
#include <zlib.h>

namespace pixolan {

namespace {

constexpr int64_t LargestPiece = 1 << 30;  // zlib counts in 32 bits
constexpr int64_t LargestExpansion = 1032; // 258 bytes from two bits

}

struct TZlibStream::TState {
    z_stream Zlib{};
    std::array<Bytef, 1 << 16> Buffer;
};

TZlibStream::TZlibStream(TStream& compressed) : fCompressed(compressed), fState(std::make_unique<TState>()) {}

TZlibStream::~TZlibStream() = default;

void TZlibStream::SetPosition(int64_t position) {
    if (position != fPosition)
        throw EStreamError("A compressed stream cannot seek");
}

// Compressing

TDeflatingStream::TDeflatingStream(TStream& target, bool compresses) : TZlibStream(target) {
    if (deflateInit(&fState->Zlib, compresses ? Z_DEFAULT_COMPRESSION : Z_NO_COMPRESSION) != Z_OK)
        throw std::bad_alloc();
}

TDeflatingStream::~TDeflatingStream() {
    deflateEnd(&fState->Zlib);
}

void TDeflatingStream::Deflate(int flush) {
    auto& [zlib, buffer] = *fState;
    // A full buffer may mean that more output is waiting, so this goes on until some room is left.
    // By then zlib has also taken all of its input.
    do {
        zlib.next_out = buffer.data();
        zlib.avail_out = uInt(buffer.size());
        deflate(&zlib, flush);
        fCompressed.WriteBuffer(buffer.data(), zlib.next_out - buffer.data());
    } while (zlib.avail_out == 0);
}

int64_t TDeflatingStream::Write(const void* buffer, int64_t count) {
    // 2.5 GiB go through in pieces of 1, 1 and 0.5 GiB.
    for (int64_t done = 0; done < count; done += LargestPiece) {
        fState->Zlib.next_in = static_cast<const Bytef*>(buffer) + done;
        fState->Zlib.avail_in = uInt(std::min(count - done, LargestPiece));
        Deflate(Z_NO_FLUSH);
    }
    count = std::max<int64_t>(count, 0);
    fPosition += count;
    return count;
}

void TDeflatingStream::Finish() {
    Deflate(Z_FINISH);
}

// Expanding

TInflatingStream::TInflatingStream(TStream& source, int64_t count)
    : TZlibStream(source), fLeft(count), fLargestSize(count * LargestExpansion) {
    if (inflateInit(&fState->Zlib) != Z_OK)
        throw std::bad_alloc();
}

TInflatingStream::~TInflatingStream() {
    inflateEnd(&fState->Zlib);
}

int64_t TInflatingStream::Read(void* target, int64_t count) {
    auto& [zlib, buffer] = *fState;
    int64_t done = 0;
    for (int status = Z_OK; status == Z_OK && done < count;) {
        if (zlib.avail_in == 0) {
            zlib.next_in = buffer.data();
            // `fLeft` keeps the reads within the `count` of the constructor. When it is used up,
            // `inflate` gets no more input, and its status ends the loop as soon as it can't go
            // on.
            zlib.avail_in = uInt(fCompressed.Read(buffer.data(), std::min(fLeft, int64_t(buffer.size()))));
            fLeft -= zlib.avail_in;
        }
        zlib.next_out = static_cast<Bytef*>(target) + done;
        zlib.avail_out = uInt(std::min(count - done, LargestPiece));
        status = inflate(&zlib, Z_NO_FLUSH);
        fHasEnded = status == Z_STREAM_END;
        done = zlib.next_out - static_cast<Bytef*>(target);
    }
    fPosition += done;
    return done;
}

bool TInflatingStream::Finish() {
    // Asking for one more byte makes `inflate` reach the checksum even when all plain bytes were
    // read before.
    if (uint8_t more; Read(&more, 1) != 0 || !fHasEnded)
        return false;
    // The buffer may hold bytes from behind the compressed data. If 30 are unused, the source goes
    // back by 30.
    fCompressed.Seek(-int64_t(std::exchange(fState->Zlib.avail_in, 0)), soCurrent);
    return true;
}

}
