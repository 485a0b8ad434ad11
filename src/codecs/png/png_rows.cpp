/*
 * Filters and unfilters PNG rows with vectors of eight bytes. For writing, the rows are split into
 * bands that threads filter and compress separately; the pieces are then joined in order into one
 * zlib stream with a combined checksum. For reading, the image chunks are gathered, checked and
 * inflated into one block, in which NextRow undoes the filters row by row. Vector steps may run
 * past the end of a row, so buffers have spare bytes there. Zeros stand in for the missing row
 * above the first.
 */
#include "codecs/png/png_rows.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include <QtEndian>
#include <libdeflate.h>
#include <zlib.h>

#include "codecs/coding/deflate.h"
#include "codecs/guard.h"
#include "codecs/jobs.h"
#include "foundation/storage/zlib_streams.h"
#include "platform/memory.h"

namespace pixolan {

namespace {

// Each byte is stored as its difference to a guess from the bytes on its left, above it, and above the left
// one.
enum TFilter : uint8_t { pfNone, pfSub, pfUp, pfAverage, pfPaeth };

// The distance to the same byte of the left pixel: 6 for three samples of 16 bits. One bit per
// pixel would give 0, so it is raised to 1.
int PixelBytes(const TPngHeader& header) {
    return std::max(header.Samples() * header.BitDepth / 8, 1);
}

// Eight bytes, widened so that sums fit.
using TBytes [[gnu::vector_size(16)]] = uint8_t;
using TSamples [[gnu::vector_size(16)]] = int16_t;
constexpr int Lanes = 8;

// Reads exactly 8 bytes, at any alignment. The shuffle puts a zero after each, so that a lane
// holds 0 to 255.
TSamples Load(const uint8_t* bytes) {
    using TWords [[gnu::vector_size(16)]] = uint64_t;
    uint64_t word;
    std::memcpy(&word, bytes, Lanes);
    return TSamples(__builtin_shufflevector(TBytes(TWords{word, 0}), TBytes{}, 0, 16, 1, 17, 2, 18, 3, 19, 4,
                                            20, 5, 21, 6, 22, 7, 23));
}

// Keeps the low byte of each lane, so results wrap around at 256, as the format requires: 3 - 5 is
// stored as 254. Only the first `Count` bytes are written.
template <int Count>
void Store(uint8_t* bytes, TSamples samples) {
    using TNarrow [[gnu::vector_size(Lanes)]] = uint8_t;
    const auto word = std::bit_cast<uint64_t>(__builtin_convertvector(samples, TNarrow));
    std::memcpy(bytes, &word, Count);
}

TSamples Abs(TSamples value) {
    return value > -value ? value : -value;
}

template <TFilter Filter>
TSamples Guess(TSamples left, TSamples above, TSamples aboveLeft) {
    if constexpr (Filter == pfSub)
        return left;
    else if constexpr (Filter == pfUp)
        return above;
    else if constexpr (Filter == pfAverage)
        return (left + above) >> 1;
    // The distances of left + above - aboveLeft to its three terms, simplified. For left 100,
    // above 50 and aboveLeft 60 they are 10, 40 and 30, so left wins. Ties go to left, then to
    // above.
    const TSamples toLeft = Abs(above - aboveLeft), toAbove = Abs(left - aboveLeft),
                   toCorner = Abs(left - aboveLeft + (above - aboveLeft));
    return ((toLeft <= toAbove) & (toLeft <= toCorner)) ? left : toAbove <= toCorner ? above : aboveLeft;
}

// ---- Writing ----

// Rows have `Lanes` zeros before them, and as much room after them.
template <TFilter Filter>
void ApplyFilter(const uint8_t* row, const uint8_t* above, int64_t count, int pixelBytes, uint8_t* filtered) {
    // The last step may cover up to 7 bytes beyond `count`, so `filtered` needs room for them too.
    for (int64_t i = 0; i < count; i += Lanes)
        Store<Lanes>(filtered + i, Load(row + i) - Guess<Filter>(Load(row + i - pixelBytes), Load(above + i),
                                                                 Load(above + i - pixelBytes)));
}

// Estimates the compressed size: small differences compress best.
int64_t Cost(const uint8_t* filtered, int64_t count) {
    int64_t sum = 0, i = 0;
    while (i + Lanes <= count) {
        TSamples sums = {};
        // A lane holds at most 32767. Each difference adds up to 128, so 255 rounds reach 32640,
        // and one more could overflow. The shifts make the byte signed: 255 counts as -1 and costs
        // 1.
        for (int round = 0; round < 255 && i + Lanes <= count; ++round, i += Lanes)
            sums += Abs(Load(filtered + i) << 8 >> 8);
        for (int lane = 0; lane < Lanes; ++lane)
            sum += sums[lane];
    }
    for (; i < count; ++i)
        sum += std::abs(int8_t(filtered[i]));
    return sum;
}

// Compresses one band after the other, on one thread.
class TBandEncoder {
public:
    TBandEncoder(const TPngHeader& header, const TPngEncoding& encoding, const TPngRowSource& source)
        : fEncoding(encoding), fSource(source), fRowBytes(header.RowBytes()),
          fPixelBytes(PixelBytes(header)) {}

    // Returns raw Deflate data that ends at a whole byte, and the checksum of the uncompressed data.
    QByteArray Encode(int firstRow, int endRow, bool isLast, uint32_t& checksum);

private:
    void FilterRows(int firstRow, int endRow);
    void FilterRow(const uint8_t* row, const uint8_t* above, uint8_t* target);

    // The encoding and the source must outlive the encoder. Encoders on several threads call the
    // same source at once.
    const TPngEncoding& fEncoding;
    const TPngRowSource& fSource;
    int64_t fRowBytes;
    int fPixelBytes;
    std::vector<uint8_t> fFiltered;
    // Takes the bytes that ApplyFilter writes past the row's end, for which `fFiltered` has no
    // room.
    std::vector<uint8_t> fTrial;
};

void TBandEncoder::FilterRow(const uint8_t* row, const uint8_t* above, uint8_t* target) {
    constexpr int FirstFilterBit = 0x08;
    constexpr decltype(&ApplyFilter<pfSub>) filters[] = {nullptr, ApplyFilter<pfSub>, ApplyFilter<pfUp>,
                                                         ApplyFilter<pfAverage>, ApplyFilter<pfPaeth>};
    int64_t least = INT64_MAX;
    for (int filter = pfNone; filter <= pfPaeth; ++filter) {
        // Bit 0x08 allows pfNone, 0x10 pfSub, and so on up to 0x80 for pfPaeth. At least one must
        // be set, or the target isn't filled.
        if (!(fEncoding.Filters & FirstFilterBit << filter))
            continue;
        if (filter != pfNone)
            filters[filter](row, above, fRowBytes, fPixelBytes, fTrial.data());
        const uint8_t* filtered = filter == pfNone ? row : fTrial.data();
        // A single allowed filter needs no estimate. With equal costs, the lower number wins.
        const int64_t cost = fEncoding.Filters == FirstFilterBit << filter ? 0 : Cost(filtered, fRowBytes);
        if (cost < least) {
            least = cost;
            target[0] = uint8_t(filter);
            std::copy_n(filtered, fRowBytes, target + 1);
        }
    }
}

void TBandEncoder::FilterRows(int firstRow, int endRow) {
    // The zeros serve as the row above the picture and as the pixels left of each row. After each
    // row the buffers are swapped, so that it becomes `above` for the next.
    std::vector<uint8_t> row(size_t(fRowBytes + 2 * Lanes)), above(row.size());
    fTrial.resize(row.size());
    fFiltered.resize(size_t((endRow - firstRow) * (fRowBytes + 1)));
    if (firstRow > 0)
        fSource(firstRow - 1, above.data() + Lanes);
    for (int y = firstRow; y < endRow; ++y, row.swap(above)) {
        fSource(y, row.data() + Lanes);
        FilterRow(row.data() + Lanes, above.data() + Lanes,
                  fFiltered.data() + (y - firstRow) * (fRowBytes + 1));
    }
}

// The compressor also sees the rows before the band, and may repeat them as if it had compressed all rows.
QByteArray TBandEncoder::Encode(int firstRow, int endRow, bool isLast, uint32_t& checksum) {
    constexpr int Window = 1 << 15;
    // Enough rows to fill the window: with 3000 bytes per row, 32768 / 3001 + 1 = 11 rows, or
    // 33011 bytes. Filtering them again gives the same bytes as in the band before, because the
    // choice of filter depends only on a row and the one above it.
    const int rowsBefore = int(std::min<int64_t>(firstRow, Window / (fRowBytes + 1) + 1));
    FilterRows(firstRow - rowsBefore, endRow);
    const int64_t before = rowsBefore * (fRowBytes + 1);
    const auto band = std::span<const uint8_t>(fFiltered).subspan(size_t(before));
    // Leaves out the rows before the band, so that the checksums of all bands can be combined.
    checksum = libdeflate_adler32(1, band.data(), band.size());
    const int strategy = fEncoding.Filters == 0x08 ? Z_DEFAULT_STRATEGY : Z_FILTERED;
    return DeflatePiece(band, before, fEncoding.CompressionLevel, strategy, isLast);
}

// ---- Reading ----

// Works on one pixel at a time, since each needs the one on its left. Reads up to `Lanes` bytes past the
// row.
template <TFilter Filter, int PixelBytes>
void AddGuesses(uint8_t* row, const uint8_t* above, int64_t count) {
    TSamples left = {}, aboveLeft = {}, stored = Load(row);
    for (int64_t i = 0; i < count; i += PixelBytes) {
        const TSamples up = Load(above + i);
        // Addition wraps around too: a stored 250 and a guess of 10 give 4. Lanes beyond the pixel
        // hold junk, which never reaches the row.
        left = (stored + Guess<Filter>(left, up, aboveLeft)) & 0xFF;
        aboveLeft = up;
        // Read before the write that overlaps it, to avoid waiting for that write.
        stored = Load(row + i + PixelBytes);
        Store<PixelBytes>(row + i, left);
    }
}

template <int PixelBytes>
void UndoFilter(uint8_t filter, uint8_t* row, const uint8_t* above, int64_t count) {
    if (filter == pfSub) {
        AddGuesses<pfSub, PixelBytes>(row, above, count);
    } else if (filter == pfAverage) {
        AddGuesses<pfAverage, PixelBytes>(row, above, count);
    } else if (filter == pfPaeth) {
        AddGuesses<pfPaeth, PixelBytes>(row, above, count);
    } else if (filter == pfUp) {
        // Nothing depends on the left pixel here, so eight bytes go at once. The rest go singly,
        // since a full store would overwrite the next row's filter number.
        int64_t i = 0;
        for (; i + Lanes <= count; i += Lanes)
            Store<Lanes>(row + i, Load(row + i) + Load(above + i));
        for (; i < count; ++i)
            row[i] += above[i];
    }
}

// Returns the data of consecutive IDAT chunks. Empty when one is damaged.
QByteArray ReadImageChunks(TStream& stream) {
    constexpr int HeadSize = 8, ChecksumSize = 4;
    // Goes back to the head of the first chunk, so that the loop can treat it like the others.
    stream.Seek(-HeadSize, soCurrent);
    const int64_t end = stream.Size();
    QByteArray data;
    data.reserve(std::min<int64_t>(end - stream.Position(), 256 << 20));
    PreferLargePages(data.data(), data.capacity());
    for (bool isImage = true;;) {
        const QByteArray head = stream.ReadBytes(HeadSize);
        if (head.size() < HeadSize)
            return data;
        const int64_t size = qFromBigEndian<uint32_t>(head.constData()), at = data.size();
        // Stays false after the first other chunk, so a later IDAT isn't added. The loop then just
        // moves the stream past IEND.
        isImage &= head.endsWith("IDAT");
        if (!isImage) {
            stream.SetPosition(std::min(stream.Position() + size + ChecksumSize, end));
            if (head.endsWith("IEND"))
                return data;
            continue;
        }
        if (size + ChecksumSize > end - stream.Position())
            return {};
        data.resize(at + size + ChecksumSize);
        // The checksum is read along with the data and then cut off, so the next chunk's data
        // takes its place.
        stream.ReadBuffer(data.data() + at, size + ChecksumSize);
        const uint32_t checksum =
            libdeflate_crc32(libdeflate_crc32(0, "IDAT", 4), data.constData() + at, size_t(size));
        if (checksum != qFromBigEndian<uint32_t>(data.constData() + at + size))
            return {};
        data.chop(ChecksumSize);
    }
}

}

void CompressPngRows(const TPngHeader& header, const TPngEncoding& encoding, int threads,
                     const TPngRowSource& source, const std::function<bool(const QByteArray&, int)>& take) {
    constexpr int64_t BandBytes = 1 << 20;
    // Rows of 12001 bytes give 87 + 1 = 88 rows per band. A height of 3000 then makes 35 bands,
    // the last with 8 rows.
    const int64_t storedRow = header.RowBytes() + 1, bandRows = BandBytes / storedRow + 1;
    const int64_t bands = (header.Height + bandRows - 1) / bandRows;
    auto endRow = [&](int64_t band) { return int(std::min((band + 1) * bandRows, header.Height)); };
    std::vector<TBandEncoder> encoders(size_t(threads), {header, encoding, source});
    // Each job writes only the element of its band, so the threads need no lock.
    std::vector<uint32_t> checksums(static_cast<size_t>(bands));
    uLong checksum = 1;
    RunJobsInOrder(
        threads, bands,
        [&](int thread, int64_t band) {
            return encoders[size_t(thread)].Encode(int(band * bandRows), endRow(band), band == bands - 1,
                                                   checksums[size_t(band)]);
        },
        [&](int64_t band, QByteArray piece) {
            const int rows = endRow(band) - int(band * bandRows);
            checksum = adler32_combine(checksum, checksums[size_t(band)], rows * storedRow);
            // A picture with a single band gets both the head and the trailer in one piece.
            if (band == 0)
                piece.prepend("\x78\x9C"); // Deflate with a window of 32 KB
            if (const uint32_t trailer = qToBigEndian(uint32_t(checksum)); band == bands - 1)
                piece.append(reinterpret_cast<const char*>(&trailer), sizeof trailer);
            return take(piece, rows);
        });
}

bool TPngWholeRows::Read(TStream& stream, const TPngHeader& header) {
    constexpr int64_t MostBytes = 512 << 20;
    fRowBytes = header.RowBytes();
    fPixelBytes = PixelBytes(header);
    const int64_t size = (fRowBytes + 1) * header.Height, start = stream.Position();
    // NextRow relies on 8 bits per sample, as it only knows pixels of 1 to 4 bytes.
    if (header.Interlaced || header.BitDepth != 8 || size > MostBytes || !IsMemoryAvailable(3 * size))
        return false;
    if (Inflate(stream, size))
        return true;
    fRows.reset();
    stream.SetPosition(start);
    return false;
}

bool TPngWholeRows::Inflate(TStream& stream, int64_t size) {
    const QByteArray data = ReadImageChunks(stream);
    // Turns down an impossible size before memory is taken for it. Empty data from ReadImageChunks
    // fails here too.
    if (size > data.size() * ExpansionDeflate)
        return false;
    const int64_t storedRow = fRowBytes + 1;
    fRows.reset(TakeMemory(storedRow + size + Lanes, false));
    if (!fRows)
        throw std::bad_alloc();
    // The block holds a row of zeros, the picture's rows, and 8 more zeros that AddGuesses may
    // read after the last row.
    fNext = std::fill_n(fRows.get(), storedRow, 0);
    std::fill_n(fNext + size, Lanes, 0);
    if (InflateWhole({reinterpret_cast<const uint8_t*>(data.constData()), size_t(data.size())},
                     {fNext, size_t(size)}) != size)
        return false;
    // Checking all filters beforehand means that NextRow needs no way to fail.
    for (int64_t at = 0; at < size; at += storedRow)
        if (fNext[at] > pfPaeth)
            return false;
    return true;
}

// Works in place and needs the row above already restored, so rows can't be skipped. Call it at
// most once per row, after Read has returned true. The result points into this object's memory.
const uint8_t* TPngWholeRows::NextRow() {
    constexpr decltype(&UndoFilter<1>) byPixelBytes[] = {UndoFilter<1>, UndoFilter<2>, UndoFilter<3>,
                                                         UndoFilter<4>};
    uint8_t* row = fNext + 1;
    byPixelBytes[fPixelBytes - 1](*fNext, row, row - (fRowBytes + 1), fRowBytes);
    fNext = row + fRowBytes;
    return row;
}

}
