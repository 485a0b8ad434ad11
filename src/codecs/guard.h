// Protects the codecs against hostile files. Every number in a file is a claim until it has been compared
// with what the file really holds.
//
// How all codecs are called:
// - A reader takes the stream at the image's first byte, the bitmap, the parameters and the progress record.
//   Without a bitmap (nullptr) it only fills the parameters. Where the picture has alpha, it comes back in
//   `alphaMask`; a caller that passes nullptr there doesn't want it.
// - A writer takes the stream, the bitmap, the parameters and the progress record.
// - A codec that fails sets the progress record's abort flag. What was decoded until then stays in the
// bitmap.
// - Content tests and counters leave the stream's position as it was. They raise nothing but the EFileError
//   of a device that fails.
#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <memory>

#include <QByteArray>

#include "foundation/pxxDefs.h"
#include "platform/files/streams.h"

struct z_stream_s;

namespace pixolan {

class TPXBitmap;

// Raised inside the codecs for data that can't be decoded. `format` is the name that users know ("PNG").
class EImageDataError : public EPXException {
public:
    EImageDataError(const char* format, const QString& reason);
};

// Some codecs call others and ignore data that these can't read, but they must not ignore a device that
// fails. While an object of this class lives on the thread, RunCodec lets an EFileError through.
class TInsideCodec {
public:
    TInsideCodec();
    ~TInsideCodec();
    TInsideCodec(const TInsideCodec&) = delete;
    TInsideCodec& operator=(const TInsideCodec&) = delete;
};

// Runs the body of a codec. An exception sets the abort flag, and its text is reported. Returns false when
// the flag is set afterwards.
bool RunCodec(TProgressRec& progress, const std::function<void()>& body);

// Runs a content test or a counter and puts the stream back where it was. Returns `otherwise` after an
// exception, except when a device has failed: the EFileError is passed on, as nobody knows what the file
// holds.
template <typename T, typename F>
T PeekStream(TStream& stream, T otherwise, F&& body) {
    int64_t start = stream.Position();
    T result = otherwise;
    const TInsideCodec inside;
    try {
        result = body();
    } catch (const EFileError&) {
        stream.SetPosition(start);
        throw;
    } catch (const std::exception&) {
    }
    stream.SetPosition(start);
    return result;
}

// ---- Sizes ----

// The most bytes of samples that one byte of a coding can stand for, by the coding's own rules.
constexpr int64_t ExpansionNone = 1;
constexpr int64_t ExpansionRunLength = 128; // runs of up to 256 in two bytes
constexpr int64_t ExpansionJPEG = 512;      // Huffman codes: a bit for 8 x 8 samples of the largest component
constexpr int64_t ExpansionDeflate = 1032;  // 258 bytes in two bits
constexpr int64_t ExpansionLZW = 2731;      // a string as long as the table in twelve bits
// For codings that can declare the rest of a picture empty in a few bytes: wavelets, arithmetic codes, runs
// with an end mark.
constexpr int64_t ExpansionUnlimited = 0;

// Describes the data that a file has for its pixels.
struct TImageData {
    TImageData(int64_t bytes, int64_t bitsPerPixel = 0, int64_t expansion = ExpansionLZW)
        : Bytes(bytes), BitsPerPixel(bitsPerPixel), Expansion(expansion) {}

    int64_t Bytes;
    int64_t BitsPerPixel; // of the file's own samples, whatever the bitmap takes; 0: as in the bitmap
    int64_t Expansion;

    // The most bytes of samples that a header may promise with this data.
    double MostSampleBytes() const;
};

// Raises EImageDataError when a picture of this size can't be real or can't be held: a side below 1, more
// than the address space of a bitmap, or more samples than the data could ever describe. The text names the
// format, what was found, and the limit. Pictures of an ordinary size always pass, since what is left of a
// truncated file should still show.
void CheckImageSize(const char* format, int64_t width, int64_t height, TPXPixelFormat pixelFormat,
                    const TImageData& data);

// Makes the same check, then allocates the bitmap. Raises EImageDataError when there is no memory for it.
// `fillValue` as in TPXBitmap::Allocate.
void AllocateImage(TPXBitmap& bitmap, const char* format, int64_t width, int64_t height,
                   TPXPixelFormat pixelFormat, const TImageData& data, double fillValue = -1);

// For writers: raises EImageDataError for an empty bitmap, and for a side that the format has no room for.
void CheckWrittenSize(const char* format, const TPXBitmap& bitmap, int longestSide = INT32_MAX);

// ---- Reading ----

// Returns the error that a reader raises when it leaves a partial picture.
EImageDataError DataEndsInRow(const char* format, int row, int height);

int64_t BytesLeft(TStream& stream);

// Reads exactly `count` bytes. Raises EImageDataError when the stream holds fewer; the first function does so
// before it takes any memory.
QByteArray ReadExactly(TStream& stream, int64_t count, const char* format);
void ReadExactly(TStream& stream, void* buffer, int64_t count, const char* format);

// For callbacks of libraries, which no exception may leave: they return 0 instead. A reader's exception is
// kept in `error`, for the caller of the library to raise.
int64_t ReadOrNothing(TStream& stream, void* bytes, int64_t count, std::exception_ptr& error) noexcept;
int64_t WriteOrNothing(TStream& stream, const void* bytes, int64_t count) noexcept;

// ---- Deflate ----

// Decompresses zlib data as far as the caller wants. The data must outlive this object.
class TInflater {
public:
    TInflater(const void* data, int64_t size);
    ~TInflater();
    TInflater(const TInflater&) = delete;
    TInflater& operator=(const TInflater&) = delete;

    // Returns the number of bytes read, which is smaller than `size` where the data ends or is damaged.
    int64_t Read(void* output, int64_t size);
    // Whether all data has been read and none of it was damaged.
    bool IsComplete();

private:
    std::unique_ptr<z_stream_s> fState;
    int fResult = 0;
    const uint8_t* fInput;
    int64_t fInputLeft;
};

// Decompresses texts and profiles whose size isn't in the file. `room` is how many bytes this piece and those
// after it may have together, and is reduced by the bytes of this piece. Returns nothing when the data is
// damaged, or too long for the room, which is then used up.
constexpr int64_t MaxInflatedMetadata = 64 << 20;
QByteArray InflateBounded(const void* data, int64_t size, int64_t& room);

// ---- Nesting ----

// Counts one level of a structure that contains itself (directories, sequences, groups) for as long as it
// lives. Raises EImageDataError when the file nests deeper than `limit`.
class TNestingLevel {
public:
    TNestingLevel(int& depth, int limit, const char* format);
    ~TNestingLevel() { --fDepth; }
    TNestingLevel(const TNestingLevel&) = delete;
    TNestingLevel& operator=(const TNestingLevel&) = delete;

private:
    int& fDepth;
};

}
