// Sixteen source rows at a time are narrowed, one in each lane, into a ring that stays in the cache. Target
// rows are mixed from that ring. The source is read once and the target written once.
#include "processing/resample/resample_bytes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <vector>

#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

// Both the number of rows handled together and the side of a tile. Transpose relies on it being
// 16.
constexpr int Lanes = 16;
constexpr int ColumnsAtOnce = 4 * Lanes; // their source samples fit into the first-level cache

using TBytes [[gnu::vector_size(Lanes)]] = uint8_t;
using TFloats [[gnu::vector_size(32)]] = float;
using TIntegers [[gnu::vector_size(32)]] = int32_t;
using TTile = std::array<TBytes, Lanes>;

// One byte column of sixteen rows as floats, in two halves of eight.
struct alignas(64) TSamples {
    TFloats Low, High;
};

// Exchanges rows and columns by interleaving the two halves four times.
[[gnu::always_inline]] inline void Transpose(TTile& tile) {
#pragma GCC unroll 4
    // A round rotates the eight bits of a byte's position, row before column, left by one. Four
    // rounds thus swap row and column: the byte in row 1, column 0 moves through the rows 2, 4 and
    // 8 to row 0, column 1.
    for (int round = 0; round < 4; ++round) {
        const TTile old = tile;
#pragma GCC unroll 8
        for (size_t i = 0; i < Lanes / 2; ++i) {
            const TBytes a = old[i], b = old[i + Lanes / 2];
            tile[2 * i] =
                __builtin_shufflevector(a, b, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
            tile[2 * i + 1] =
                __builtin_shufflevector(a, b, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31);
        }
    }
}

// Written out, as compilers turn this form into one instruction.
[[gnu::always_inline]] inline TSamples Widened(const void* bytes) {
    const auto* p = static_cast<const uint8_t*>(bytes);
    const TIntegers low{p[0], p[1], p[2], p[3], p[4], p[5], p[6], p[7]};
    const TIntegers high{p[8], p[9], p[10], p[11], p[12], p[13], p[14], p[15]};
    return {__builtin_convertvector(low, TFloats), __builtin_convertvector(high, TFloats)};
}

[[gnu::always_inline]] inline void AddWeighted(TSamples& sum, const TSamples& samples, float weight) {
    sum.Low += samples.Low * weight;
    sum.High += samples.High * weight;
}

[[gnu::always_inline]] inline TBytes Levels(const TSamples& sum, float divisor) {
    // The conversion to integers cuts off fractions, so the rounding constant is added before it.
    std::array<TIntegers, 2> whole{
        __builtin_convertvector(sum.Low / divisor + AboveRounding<uint8_t>, TIntegers),
        __builtin_convertvector(sum.High / divisor + AboveRounding<uint8_t>, TIntegers)};
    // Negative weights can push a sum out of range. It has to be limited before narrowing, which
    // would turn 260 into 4.
    for (TIntegers& half : whole) {
        half = half > 0 ? half : 0;
        half = half > 255 ? 255 : half;
    }
    const auto wide = std::bit_cast<std::array<int32_t, Lanes>>(whole);
    std::array<uint8_t, Lanes> narrow;
    for (size_t i = 0; i < Lanes; ++i)
        narrow[i] = uint8_t(wide[i]);
    return std::bit_cast<TBytes>(narrow);
}

// Sixteen rows of bytes that have room for a whole tile after their end.
struct TRowGroup {
    uint8_t* First;
    // Distance in bytes between the starts of two neighbouring rows.
    int64_t Step;
};

PX_WIDE_VECTORS void IntoLanes(TRowGroup rows, int64_t count, TSamples* samples) {
    // Works in whole tiles: for a count of 40, it reads 48 bytes of each row and writes 48
    // samples. Both buffers need that room.
    for (int64_t at = 0; at < count; at += Lanes) {
        TTile tile;
#pragma GCC unroll 16
        for (int row = 0; row < Lanes; ++row)
            std::memcpy(&tile[size_t(row)], rows.First + row * rows.Step + at, Lanes);
        Transpose(tile);
        // After the transposition, entry i of the tile holds byte at + i of all sixteen rows.
        for (int i = 0; i < Lanes; ++i)
            samples[at + i] = Widened(&tile[size_t(i)]);
    }
}

// The reverse of IntoLanes. Up to 15 bytes are written beyond `count` in each row. Full batches of
// columns fill whole tiles, so this happens just in the last one, where the padding of the ring
// rows takes them.
PX_WIDE_VECTORS void OutOfLanes(const TBytes* levels, int count, TRowGroup rows) {
    for (int at = 0; at < count; at += Lanes) {
        TTile tile;
        std::copy_n(levels + at, Lanes, tile.begin());
        Transpose(tile);
#pragma GCC unroll 16
        for (int row = 0; row < Lanes; ++row)
            std::memcpy(rows.First + row * rows.Step + at, &tile[size_t(row)], Lanes);
    }
}

// `samples` begins with the source column `firstSource`.
PX_WIDE_VECTORS void MixColumns(const TSamples* samples, int firstSource, int channels,
                                std::span<const TTapRange> ranges, const float* weights, TBytes* levels) {
    for (const TTapRange& range : ranges) {
        const TSamples* sample = samples + int64_t(range.First - firstSource) * channels;
        const float* weight = weights + range.Weights;
        TSamples first{}, second{}, third{};
        // Colours are interleaved, so three sums run side by side and the samples advance by a
        // whole pixel.
        if (channels == 3) {
            for (int i = 0; i < range.Count; ++i, sample += 3) {
                AddWeighted(first, sample[0], weight[i]);
                AddWeighted(second, sample[1], weight[i]);
                AddWeighted(third, sample[2], weight[i]);
            }
            *levels++ = Levels(first, range.Divisor);
            *levels++ = Levels(second, range.Divisor);
            *levels++ = Levels(third, range.Divisor);
        } else {
            for (int i = 0; i < range.Count; ++i)
                AddWeighted(first, sample[i], weight[i]);
            *levels++ = Levels(first, range.Divisor);
        }
    }
}

PX_WIDE_VECTORS void MixRows(std::span<const uint8_t* const> rows, const float* weights, float divisor,
                             uint8_t* target, int64_t count) {
    // The ring rows are padded and can be read in whole tiles, but the target gets exactly `count`
    // bytes, since what follows may be pixels outside the part.
    for (int64_t at = 0; at < count; at += Lanes) {
        TSamples sum{};
        for (size_t i = 0; i < rows.size(); ++i)
            AddWeighted(sum, Widened(rows[i] + at), weights[i]);
        const TBytes levels = Levels(sum, divisor);
        if (at + Lanes <= count)
            std::memcpy(target + at, &levels, Lanes);
        else
            std::memcpy(target + at, &levels, size_t(count - at));
    }
}

// A run of source indexes. `End` is excluded.
struct TSourceRun {
    // These extremes make the first Include set both ends.
    int First = INT32_MAX, End = INT32_MIN;

    void Include(int first, int end) {
        First = std::min(First, first);
        End = std::max(End, end);
    }
};

// The source rows of one band in the width of the target. Only rows that are still needed are kept.
class TNarrowedRing {
public:
    // `reach` is how far behind the newest row a requested one may lie.
    TNarrowedRing(const TPXBaseBitmap& source, const TTaps& columns, TSourceRun rows, int reach)
        : fSource(source), fColumns(columns), fChannels(source.BitCount() / 8), fRows(rows),
          fNext(rows.First), fCapacity((reach / Lanes + 2) * Lanes),
          fLineStep(Padded(columns.SourceEnd - columns.SourceFirst)),
          fRowStep(Padded(int(columns.Ranges.size()))), fLines(size_t(fLineStep * Lanes)),
          fRing(fRowStep * fCapacity) {}

    // Narrows sixteen rows at a time, so it may run up to 15 rows ahead of `end`. Rows that were
    // already narrowed cost nothing.
    void NarrowUpTo(int end) {
        for (; fNext < end; fNext += Lanes)
            NarrowNextRows();
    }
    // Valid after NarrowUpTo has passed this row, and until newer rows take its slot. The caller
    // must not go further back than `reach`.
    uint8_t* Row(int sourceRow) { return fRing.Data() + (sourceRow - fRows.First) % fCapacity * fRowStep; }

private:
    // Returns the bytes of a row, rounded up to an odd number of cache lines, so that the rows of a tile
    // don't displace each other in the cache.
    int64_t Padded(int pixels) const { return (((int64_t(pixels) * fChannels + Lanes) / 64 + 1) | 1) * 64; }

    // Copies a source row with the mirrored pixels that the taps need beyond the image.
    void LoadLine(int row, uint8_t* line) const {
        const uint8_t* pixels = ReadRow(fSource, row);
        const int width = fSource.Width(), first = fColumns.SourceFirst, end = fColumns.SourceEnd;
        auto copy = [&](int to, int from, int count) {
            std::memcpy(line + int64_t(to - first) * fChannels, pixels + int64_t(from) * fChannels,
                        size_t(count) * size_t(fChannels));
        };
        // Taps may reach beyond either edge. With a width of 100 and columns from -3 to 104, the
        // columns -3 to -1 and 100 to 103 are mirrored one by one, and 0 to 99 are copied at once.
        const int firstInside = std::clamp(first, 0, width), endInside = std::clamp(end, firstInside, width);
        for (int x = first; x < std::min(0, end); ++x)
            copy(x, MirroredIndex(x, width), 1);
        if (endInside > firstInside)
            copy(firstInside, firstInside, endInside - firstInside);
        for (int x = std::max(width, first); x < end; ++x)
            copy(x, MirroredIndex(x, width), 1);
    }

    void NarrowNextRows() {
        // The last group may have fewer than sixteen rows. Its other lanes then carry old lines,
        // whose results land in ring rows that are not requested.
        for (int i = 0; i < std::min(Lanes, fRows.End - fNext); ++i)
            LoadLine(fNext + i, fLines.data() + i * fLineStep);
        const std::span<const TTapRange> all = fColumns.Ranges;
        for (size_t column = 0; column < all.size(); column += ColumnsAtOnce) {
            const auto ranges = all.subspan(column, std::min<size_t>(ColumnsAtOnce, all.size() - column));
            // The source columns that this batch of taps touches. Just these are widened, which
            // keeps the samples in the cache.
            TSourceRun needed;
            for (const TTapRange& range : ranges)
                needed.Include(range.First, range.First + range.Count);
            const int64_t count = int64_t(needed.End - needed.First) * fChannels;
            // The extra sixteen samples take what IntoLanes writes beyond `count`. The buffer
            // never shrinks, so later batches seldom allocate.
            fSamples.resize(std::max(fSamples.size(), size_t(count + Lanes)));
            IntoLanes({fLines.data() + int64_t(needed.First - fColumns.SourceFirst) * fChannels, fLineStep},
                      count, fSamples.data());
            MixColumns(fSamples.data(), needed.First, fChannels, ranges, fColumns.Weights.data(),
                       fLevels.data());
            OutOfLanes(fLevels.data(), int(ranges.size()) * fChannels,
                       {Row(fNext) + int64_t(column) * fChannels, fRowStep});
        }
    }

    // The source and the taps are referenced, not copied, and must outlive the ring.
    const TPXBaseBitmap& fSource;
    const TTaps& fColumns;
    int fChannels;
    TSourceRun fRows;
    // The first row not yet narrowed. It moves in steps of sixteen from the start of fRows, so a
    // group always begins at a multiple of sixteen in the ring.
    int fNext;
    // A multiple of sixteen, so that a group never wraps around. For a reach of 20 it is (1 + 2) *
    // 16 = 48, which covers these rows and the up to 15 narrowed ahead.
    int fCapacity;
    // Bytes per row in fLines and in the ring. A colour row of 120 pixels has 360 bytes; (360 +
    // 16) / 64 + 1 is 6, made odd 7, so the step is 448. At least 16 bytes of padding remain for
    // whole tiles.
    int64_t fLineStep, fRowStep;
    std::vector<uint8_t> fLines;
    TScratch<uint8_t> fRing;
    std::vector<TSamples> fSamples;
    // The finished batch before it is turned back into rows, with room for three channels.
    std::array<TBytes, ColumnsAtOnce * 3> fLevels{};
};

}

void ResampleBytes(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TTaps& columns,
                   const TTaps& rows, const TRect& part, const TPercentEvent& onPercent) {
    const int height = source.Height(), channels = source.BitCount() / 8;
    const int bands =
        GetImageProcThreadCount(std::max(source.Width(), part.Width()), std::max(height, part.Height()));
    RunRowsInBands(part.Top, part.Bottom, bands, [&](int band, int first, int end) {
        TSourceRun needed;
        int reach = 0;
        // Measures how far back the taps of a target row lie behind the newest row so far. For
        // taps on the rows 4 to 7, the first pass moves End to 8, and the second finds 8 - 4 = 4.
        for (int y = first; y < end; ++y)
            for (int pass = 0; pass < 2; ++pass) // `reach` is right once the newest row is known
                for (int i = 0; i < rows[y].Count; ++i) {
                    const int row = MirroredIndex(rows[y].First + i, height);
                    needed.Include(row, row + 1);
                    reach = std::max(reach, needed.End - row);
                }
        if (reach == 0) // no tap has a weight
            needed = {0, 0};
        // Each band has its own ring. Source rows near a border are narrowed by both bands, but no
        // band waits for another.
        TNarrowedRing ring(source, columns, needed, reach);
        TPercentReporter report(onPercent);
        std::vector<const uint8_t*> taps;
        for (int y = first; y < end; ++y) {
            const TTapRange& range = rows[y];
            taps.clear();
            for (int i = 0; i < range.Count; ++i) {
                const int row = MirroredIndex(range.First + i, height);
                // Mirrored taps can go back to earlier rows, where this does nothing. The pointers
                // collected so far stay valid, as the ring holds `reach` rows.
                ring.NarrowUpTo(row + 1);
                taps.push_back(ring.Row(row));
            }
            // The ring holds just the columns of the part, so its first byte belongs to part.Left.
            MixRows(taps, rows.Weights.data() + range.Weights, range.Divisor,
                    target.Scanline(y) + int64_t(part.Left) * channels, int64_t(part.Width()) * channels);
            // One band reports for all, so the progress shown is its own share of the rows.
            if (band == 0)
                report.BitmapRow(y + 1 - first, end - first);
        }
    });
}

}
