/*
 * Gives the codecs one way to fail, to take memory and to read. The helpers raise exceptions, and
 * RunCodec around them turns these into a reported text and the abort flag. AllocateImage weighs
 * the size that a header claims against the bytes behind it before it takes memory, and the first
 * ReadExactly does so for a block. TInflater unpacks in steps, and InflateBounded sets a shared
 * limit on what comes out. The count of codec levels is kept per thread, so a codec on another
 * thread starts at 0.
 */
#include "codecs/guard.h"

#include <algorithm>

#include <zlib.h>

#include "bitmap/pxxBitmaps.h"
#include "codecs/decoding_turns.h"
#include "codecs/failure_reasons.h"
#include "platform/memory.h"
#include "platform/text/text.h"

namespace pixolan {

EImageDataError::EImageDataError(const char* format, const QString& reason)
    : EPXException(QString::fromLatin1(format) + ": " + reason) {}

static thread_local int gCodecLevels = 0;

TInsideCodec::TInsideCodec() {
    ++gCodecLevels;
}

TInsideCodec::~TInsideCodec() {
    --gCodecLevels;
}

bool RunCodec(TProgressRec& progress, const std::function<void()>& body) {
    try {
        // Lives inside the try block, so it is gone before a handler below runs. There the count
        // holds only the levels around this call: 0 for the outermost codec, 1 or more for a
        // nested one.
        const TInsideCodec inside;
        body();
        return !progress.Aborting || !*progress.Aborting;
    } catch (const EFileError& error) {
        if (progress.Aborting)
            *progress.Aborting = true;
        if (gCodecLevels > 0)
            throw;
        ReportFailureReason(error.Text());
    } catch (const std::exception& error) {
        ReportCodecError(QString::fromUtf8(error.what()));
    }
    if (progress.Aborting)
        *progress.Aborting = true;
    return false;
}

double TImageData::MostSampleBytes() const {
    // Allows for a large file that was cut off after its first rows.
    constexpr int64_t CutOff = 256;
    // Codings that expand less than 256 times count as 256: 1,000 uncompressed bytes may stand for
    // 256,000. An unlimited coding, whose constant is 0, counts like LZW.
    return double(Bytes) *
           double(std::max(Expansion == ExpansionUnlimited ? ExpansionLZW : Expansion, CutOff));
}

void CheckImageSize(const char* format, int64_t width, int64_t height, TPXPixelFormat pixelFormat,
                    const TImageData& data) {
    // Also keeps the products below within 64 bits: two such sides give 10^14 pixels, which leaves
    // room for the bits of each.
    constexpr int64_t LongestSide = 10'000'000;
    if (width < 1 || height < 1 || width > LongestSide || height > LongestSide)
        throw EImageDataError(format,
                              FormatTextDot("the picture has %d x %d pixels, but each side must have 1 to %d",
                                            width, height, LongestSide));

    constexpr int64_t Ordinary = 64 << 20, LargestBlank = 1 << 30;
    const int bitmapBits = PixelFormatBitCount(pixelFormat);
    if ((width * bitmapBits + 7) / 8 * height <=
        (data.Expansion == ExpansionUnlimited ? LargestBlank : Ordinary))
        return;
    const double samples =
        double(width * height) * double(data.BitsPerPixel ? data.BitsPerPixel : bitmapBits) / 8;
    if (data.Bytes == 0 && data.Expansion == ExpansionUnlimited)
        throw EImageDataError(format, FormatTextDot("%d x %d pixels take %.0f bytes, at most %d are possible",
                                                    width, height, samples, LargestBlank));
    // For example, 10,000 x 10,000 pixels of 24 bits take 300,000,000 bytes. At 2,731 to one, LZW
    // data needs at least 109,850 bytes to pass.
    if (samples > data.MostSampleBytes())
        throw EImageDataError(
            format, FormatTextDot(
                        "%d x %d pixels take %.0f bytes, but the %d bytes of data can't hold more than %.0f",
                        width, height, samples, data.Bytes, data.MostSampleBytes()));
}

void AllocateImage(TPXBitmap& bitmap, const char* format, int64_t width, int64_t height,
                   TPXPixelFormat pixelFormat, const TImageData& data, double fillValue) {
    // Comes first, so that an impossible picture doesn't wait for a turn, and so that both sides
    // fit the int that Allocate takes.
    CheckImageSize(format, width, height, pixelFormat, data);
    TDecodingBesideOthers::WaitForTurn(width * height * PixelFormatBitCount(pixelFormat) / 8);
    if (!bitmap.Allocate(int(width), int(height), pixelFormat, fillValue))
        throw EImageDataError(format, FormatTextDot("no memory for %d x %d pixels, %d bytes are available",
                                                    width, height, AvailableMemory()));
}

void CheckWrittenSize(const char* format, const TPXBitmap& bitmap, int longestSide) {
    if (bitmap.IsEmpty())
        throw EImageDataError(format, "there is no picture to write");
    if (std::max(bitmap.Width(), bitmap.Height()) > longestSide)
        throw EImageDataError(format,
                              FormatTextDot("there is no room for more than %d pixels a side", longestSide));
}

EImageDataError DataEndsInRow(const char* format, int row, int height) {
    return {format, FormatTextDot("the data ends in row %d of %d", row, height)};
}

int64_t BytesLeft(TStream& stream) {
    return std::max<int64_t>(stream.Size() - stream.Position(), 0);
}

static void CheckLeft(TStream& stream, int64_t count, const char* format) {
    int64_t left = BytesLeft(stream);
    if (count < 0 || count > left)
        throw EImageDataError(
            format, FormatTextDot("%d bytes are needed, but the file has only %d left", count, left));
}

QByteArray ReadExactly(TStream& stream, int64_t count, const char* format) {
    CheckLeft(stream, count, format);
    // The memory is taken at once, as growing in steps would copy all of it again.
    if (count > (64 << 20) && count > AvailableMemory())
        throw std::bad_alloc();
    QByteArray bytes(count, Qt::Uninitialized);
    PreferLargePages(bytes.data(), count);
    if (const int64_t read = stream.Read(bytes.data(), count); read != count)
        throw EImageDataError(format, FormatTextDot("only %d of %d bytes could be read", read, count));
    return bytes;
}

void ReadExactly(TStream& stream, void* buffer, int64_t count, const char* format) {
    if (stream.Read(buffer, count) != count)
        throw EImageDataError(format, FormatTextDot("the file ends inside a block of %d bytes", count));
}

int64_t ReadOrNothing(TStream& stream, void* bytes, int64_t count, std::exception_ptr& error) noexcept {
    try {
        return stream.Read(bytes, count);
    } catch (...) {
        // The 0 alone would look like the end of the data. Only `error` tells the caller that
        // reading failed.
        error = std::current_exception();
        return 0;
    }
}

int64_t WriteOrNothing(TStream& stream, const void* bytes, int64_t count) noexcept {
    try {
        return stream.Write(bytes, count);
    } catch (...) {
        return 0;
    }
}

TInflater::TInflater(const void* data, int64_t size)
    : fState(std::make_unique<z_stream_s>()), fInput(static_cast<const uint8_t*>(data)),
      fInputLeft(std::max<int64_t>(size, 0)) {
    constexpr int ZlibOrGzip = MAX_WBITS + 32; // detects which one it is
    // make_unique has zeroed the state, which makes zlib use its own allocator. A failed start
    // stays in fResult, so that Read returns 0 at once.
    fResult = inflateInit2(fState.get(), ZlibOrGzip);
}

TInflater::~TInflater() {
    inflateEnd(fState.get());
}

int64_t TInflater::Read(void* output, int64_t size) {
    constexpr int64_t MostAtOnce = 1 << 30; // zlib counts in 32 bits
    auto* target = static_cast<uint8_t*>(output);
    int64_t done = 0;
    // Any result but Z_OK ends the loop: the end of the stream, damage, or Z_BUF_ERROR when the
    // input has run out. It stays in fResult, so later calls return 0 too.
    while (done < size && fResult == Z_OK) {
        if (fState->avail_in == 0) {
            fState->next_in = const_cast<uint8_t*>(fInput);
            fState->avail_in = uInt(std::min(fInputLeft, MostAtOnce));
            // fInput marks what zlib hasn't been given yet, not what it has used. The unused rest
            // of a portion is counted in avail_in.
            fInput += fState->avail_in;
            fInputLeft -= fState->avail_in;
        }
        const uInt room = uInt(std::min(size - done, MostAtOnce));
        fState->next_out = target + done;
        fState->avail_out = room;
        fResult = inflate(fState.get(), Z_NO_FLUSH);
        done += room - fState->avail_out;
    }
    return done;
}

// May consume a byte of output, so ask only when nothing more is to be read. If there is such a
// byte, the caller hasn't read everything, and the answer is false.
bool TInflater::IsComplete() {
    // The data may end exactly with the last byte that was asked for, its checksum still unread.
    char more;
    return fResult == Z_STREAM_END || (Read(&more, 1) == 0 && fResult == Z_STREAM_END);
}

QByteArray InflateBounded(const void* data, int64_t size, int64_t& room) {
    TInflater inflater(data, size);
    QByteArray output;
    // The output doubles, from 4,096 to 8,192 and 16,384 bytes. With a room of 10,000 the steps
    // are 4,096, 4,096 and 1,808.
    for (int64_t step = 4096; output.size() < room; step = output.size()) {
        const int64_t before = output.size(), wanted = std::min(step, room - before);
        output.resize(before + wanted);
        const int64_t got = inflater.Read(output.data() + before, wanted);
        if (got < wanted) {
            output.resize(before + got);
            break;
        }
    }
    // Comes before the test for damage, so that damaged pieces use up the common room as well.
    room -= output.size();
    return inflater.IsComplete() ? output : QByteArray();
}

TNestingLevel::TNestingLevel(int& depth, int limit, const char* format) : fDepth(depth) {
    // Must come before the count goes up: no destructor runs after a constructor that throws, so
    // the depth would stay one too high.
    if (depth >= limit)
        throw EImageDataError(format, FormatTextDot("structures nest deeper than %d levels", limit));
    ++fDepth;
}

}
