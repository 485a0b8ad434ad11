#include "foundation/storage/zlib_streams.h"

#include <algorithm>
#include <array>
#include <new>
#include <stdexcept>

#include <QtEndian>
#include <libdeflate.h>
#define ZLIB_CONST
#include <zlib.h>

#include "foundation/tasks/thread_pool.h"

namespace pixolan {

void TZlibStream::SetPosition(int64_t position) {
    if (position != fPosition)
        throw EStreamError("A compressed stream cannot seek");
}

// Compressing

static constexpr int WindowBits = 15;
static constexpr int64_t Window = 1 << WindowBits;

QByteArray DeflatePiece(std::span<const uint8_t> data, int64_t known, int level, int strategy, bool isLast) {
    constexpr int MemoryLevel = 8, FlushBytes = 16;
    z_stream state = {};
    if (deflateInit2(&state, level, Z_DEFLATED, -WindowBits, MemoryLevel, strategy) != Z_OK)
        throw std::bad_alloc();
    const std::unique_ptr<z_stream, decltype(&deflateEnd)> end(&state, deflateEnd);
    if (known = std::min(known, Window); known > 0)
        deflateSetDictionary(&state, data.data() - known, uInt(known));
    QByteArray piece(qsizetype(deflateBound(&state, data.size()) + FlushBytes), Qt::Uninitialized);
    state.next_in = data.data();
    state.avail_in = uInt(data.size());
    state.next_out = reinterpret_cast<Bytef*>(piece.data());
    state.avail_out = uInt(piece.size());
    if (deflate(&state, isLast ? Z_FINISH : Z_SYNC_FLUSH) < 0 || state.avail_out == 0)
        throw std::length_error("Deflate data is longer than its bound");
    piece.chop(state.avail_out);
    return piece;
}

static constexpr size_t PieceBytes = 1 << 20;

TDeflatingStream::TDeflatingStream(TStream& target, bool compresses)
    : TZlibStream(target), fLevel(compresses ? Z_DEFAULT_COMPRESSION : Z_NO_COMPRESSION),
      fMostWaiting(PieceBytes * size_t(GetProcessorCoreCount())) {}

void TDeflatingStream::Deflate(bool isLast) {
    const std::span waiting = std::span<const uint8_t>(fData).subspan(fKnown);
    const size_t count = std::max<size_t>((waiting.size() + PieceBytes - 1) / PieceBytes, 1);
    std::vector<QByteArray> pieces(count);
    RunInBandCount(int(count), int(count), [&](int piece, int, int) {
        const size_t first = size_t(piece) * PieceBytes;
        pieces[size_t(piece)] = DeflatePiece(
            waiting.subspan(first, std::min(PieceBytes, waiting.size() - first)), int64_t(fKnown + first),
            fLevel, Z_DEFAULT_STRATEGY, isLast && size_t(piece) == count - 1);
    });
    if (fPosition == int64_t(waiting.size()))
        fCompressed.WriteBytes("\x78\x9C"); // Deflate with a window of 32 KB
    for (const QByteArray& piece : pieces)
        fCompressed.WriteBytes(piece);
    fChecksum = libdeflate_adler32(fChecksum, waiting.data(), waiting.size());
    fData.erase(fData.begin(), fData.end() - std::min<int64_t>(Window, int64_t(fData.size())));
    fKnown = fData.size();
}

int64_t TDeflatingStream::Write(const void* buffer, int64_t count) {
    count = std::max<int64_t>(count, 0);
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    for (int64_t left = count; left > 0;) {
        if (fData.size() - fKnown == fMostWaiting)
            Deflate(false);
        const int64_t taken = std::min(left, int64_t(fKnown + fMostWaiting - fData.size()));
        fData.insert(fData.end(), bytes, bytes + taken);
        fPosition += taken;
        bytes += taken;
        left -= taken;
    }
    return count;
}

void TDeflatingStream::Finish() {
    Deflate(true);
    fCompressed.WriteValue(qToBigEndian(fChecksum));
}

// Expanding

static constexpr int64_t LargestPiece = 1 << 30;  // zlib counts in 32 bits
static constexpr int64_t LargestExpansion = 1032; // 258 bytes from two bits

struct TInflatingStream::TState {
    z_stream Zlib{};
    std::array<Bytef, 1 << 16> Buffer;
};

TInflatingStream::TInflatingStream(TStream& source, int64_t count)
    : TZlibStream(source), fState(std::make_unique<TState>()), fLeft(count),
      fLargestSize(count * LargestExpansion) {
    constexpr int AlsoGzip = 32;
    if (inflateInit2(&fState->Zlib, WindowBits + AlsoGzip) != Z_OK)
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
    if (uint8_t more; Read(&more, 1) != 0 || !fHasEnded)
        return false;
    fCompressed.Seek(-int64_t(std::exchange(fState->Zlib.avail_in, 0)), soCurrent);
    return true;
}

}
