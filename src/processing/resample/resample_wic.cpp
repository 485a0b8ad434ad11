/*
 * Resamples in two passes with shares that are made beforehand for columns and rows. WICShares
 * makes them for the filters of this group, while ResampleByShares takes those of any filter and
 * picks the sample type and channel count from the pixel format. Each band of target rows is then
 * handled in groups of eight rows and blocks of columns. For every block, the source rows are
 * summed up, the sums are transposed so that one vector holds the same sample of all eight rows,
 * the columns are mixed, and the result is transposed back and stored.
 */
#include "processing/resample/resample_wic.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <span>
#include <type_traits>
#include <vector>

#include "processing/resample/resampling.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"

namespace pixolan {

namespace {

// Is 1 at 0, and 0 at 1 and from 2 on. A centre halfway between two pixels gets the weights
// -0.0625, 0.5625, 0.5625 and -0.0625, which add up to 1.
double CatmullRomWeight(double distance) {
    double d = std::fabs(distance);
    return d < 1 ? (1.5 * d - 2.5) * d * d + 1 : d < 2 ? ((-0.5 * d + 2.5) * d - 4) * d + 2 : 0;
}
}

TShares WICShares(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end) {
    double size = double(sourceLength) / targetLength; // of a target pixel in source pixels
    bool reduced = size > 1;
    TShares shares(begin);
    for (int i = begin; i < end; ++i) {
        double left = i * size;
        // Half a pixel is taken off because pixel `j` covers `j` to `j` + 1, while its index
        // stands for its middle. Enlarging 2 pixels to 4 puts the first centre at -0.25.
        double center = left + size / 2 - 0.5;
        double reach, stretch = 1;
        if (filter == rfWICFant && reduced)
            reach = size / 2 + 0.5;
        else if (filter == rfWICCubic || filter == rfWICCubicHQ)
            reach = 2 * (stretch = filter == rfWICCubicHQ && reduced ? size : 1);
        else
            reach = 1;
        size_t first = shares.All.size();
        double sum = 0;
        for (int j = int(std::ceil(center - reach)); j <= int(std::floor(center + reach)); ++j) {
            double weight;
            // For a reduction with rfWICFant, this is the length of pixel `j` that the target
            // pixel covers. From 5 pixels to 2, the first target pixel covers 0 to 2.5, so the
            // pixels 0 to 2 get 1, 1 and 0.5, and after the division by their sum 0.4, 0.4 and
            // 0.2.
            if (filter == rfWICFant && reduced)
                weight = std::min(j + 1.0, left + size) - std::max(double(j), left);
            else if (filter == rfWICCubic || filter == rfWICCubicHQ)
                weight = CatmullRomWeight((j - center) / stretch);
            else
                weight = 1 - std::fabs(j - center);
            // Pixels that are only touched at their border get 0 or less, or a tiny rest from
            // rounding. The cubic filters must keep their negative weights.
            if (filter == rfWICFant && weight <= 1e-9)
                continue;
            // Beyond the edges, the outermost pixel is repeated, and may thus have several shares
            // of one target pixel.
            shares.Add(std::clamp(j, 0, sourceLength - 1), weight);
            sum += weight;
        }
        // The weights must add up to 1 to keep the brightness. A cubic kernel stretched by 3, for
        // example, has a sum of about 3.
        for (size_t k = first; k < shares.All.size(); ++k)
            shares.All[k].Weight = float(shares.All[k].Weight / sum);
        shares.EndPixel();
    }
    return shares;
}

namespace {

// Eight target rows are calculated together, one in each lane. A block of their columns is finished before
// the next one, so that its sums stay in the first-level cache.
constexpr int TargetRowsAtOnce = 8;
constexpr int BlockColumns = 128;

using TRowLanes [[gnu::vector_size(32)]] = float;

// One sample of each of the eight rows. The alignment holds for processors without such long vectors, too.
struct alignas(32) TRowSamples {
    TRowLanes Lanes;
};
using TTileOfSums = std::array<TRowSamples, TargetRowsAtOnce>;

// Some target columns, and the span of source columns that their shares touch. Only this span is
// summed up for the block.
struct TColumnBlock {
    int Begin, End; // target columns
    int FirstSource, SourceEnd;
};

std::vector<TColumnBlock> BlocksOf(const TShares& columns, int begin, int end) {
    std::vector<TColumnBlock> blocks;
    for (int x = begin; x < end; x += BlockColumns) {
        // The source span starts out inverted, so that the first share sets both ends. The target
        // columns 100 to 400 become blocks from 100, 228 and 356, the last of which has only 44
        // columns.
        TColumnBlock block{x, std::min(x + BlockColumns, end), INT32_MAX, 0};
        for (int column = block.Begin; column < block.End; ++column)
            for (const TShare& tap : columns[column]) {
                // Every share is looked at, as shares need not be sorted by their source:
                // mirroring can put a higher index first.
                block.FirstSource = std::min(block.FirstSource, tap.Source);
                block.SourceEnd = std::max(block.SourceEnd, tap.Source + 1);
            }
        blocks.push_back(block);
    }
    return blocks;
}

// A source row, from its first sample on, with its weight in one target row.
template <typename T>
struct TRowTap {
    const T* Samples;
    float Weight;
};

// Eight samples of a row. Written out, as compilers turn this form into one instruction.
template <typename T>
[[gnu::always_inline]] inline TRowSamples EightSamples(const T* p) {
    if constexpr (std::is_floating_point_v<T>) {
        return {TRowLanes{p[0], p[1], p[2], p[3], p[4], p[5], p[6], p[7]}};
    } else {
        using TIntegers [[gnu::vector_size(32)]] = int32_t;
        // Widened to 32 bits first, from which a whole vector is converted at once. Samples of 8
        // and 16 bits are exact in a float.
        const TIntegers whole{p[0], p[1], p[2], p[3], p[4], p[5], p[6], p[7]};
        return {__builtin_convertvector(whole, TRowLanes)};
    }
}

template <int Vectors, typename T>
[[gnu::always_inline]] inline void AddRows(std::span<const TRowTap<T>> taps, int64_t from, float* sums) {
    // The sums stay in local vectors until all rows are added, and then overwrite `sums` instead
    // of adding to it. The caller relies on this where its steps overlap.
    std::array<TRowSamples, Vectors> sum{};
    for (const TRowTap<T>& tap : taps) {
        const T* p = tap.Samples + from;
#pragma GCC unroll 4
        for (size_t i = 0; i < Vectors; ++i)
            sum[i].Lanes += EightSamples(p + i * 8).Lanes * tap.Weight;
    }
    std::memcpy(sums, sum.data(), sizeof(sum));
}

// Sums up `count` samples of source rows, from the one at `from` on.
template <typename T>
[[gnu::always_inline]] inline void AddRows(std::span<const TRowTap<T>> taps, int64_t from, int64_t count,
                                           float* sums) {
    // Goes on in steps of 32, then of 8. With 45 samples, these begin at 0, 32 and 37, so that
    // nothing is read beyond the last sample. The samples 37 to 39 are just calculated again.
    int64_t at = 0;
    for (; at + 32 <= count; at += 32)
        AddRows<4>(taps, from + at, sums + at);
    if (count >= 8) {
        for (; at < count; at += 8) {
            const int64_t last = std::min(at, count - 8); // some samples may be summed up twice
            AddRows<1>(taps, from + last, sums + last);
        }
    } else {
        // Fewer than eight samples can't fill a vector without reading beyond the end of the span.
        for (; at < count; ++at) {
            sums[at] = 0;
            for (const TRowTap<T>& tap : taps)
                sums[at] += float(tap.Samples[from + at]) * tap.Weight;
        }
    }
}

// Exchanges rows and columns: within both halves of the vectors first, and then the halves.
[[gnu::always_inline]] inline void TransposeSums(TTileOfSums& tile) {
#pragma GCC unroll 2
    // The first round interleaves row 0 with 2 and 1 with 3, and the second one these results.
    // Vector 0 then holds sample 0 of the rows 0 to 3, followed by sample 4 of the same rows. The
    // rows 4 to 7 are treated alike in the vectors 4 to 7.
    for (int round = 0; round < 2; ++round) {
        // The copy is needed because each pair writes to places that later pairs still read.
        const TTileOfSums old = tile;
#pragma GCC unroll 4
        for (size_t pair = 0; pair < 4; ++pair) {
            // Gives 0, 1, 4 and 5, each of which is paired with the vector two places further on.
            const size_t first = pair % 2 + pair / 2 * 4;
            const TRowLanes a = old[first].Lanes, b = old[first + 2].Lanes;
            tile[2 * pair].Lanes = __builtin_shufflevector(a, b, 0, 8, 1, 9, 4, 12, 5, 13);
            tile[2 * pair + 1].Lanes = __builtin_shufflevector(a, b, 2, 10, 3, 11, 6, 14, 7, 15);
        }
    }
#pragma GCC unroll 4
    // Joins the rows 0 to 3 with 4 to 7: the lower halves of the vectors 0 and 4 make up sample 0
    // of all eight rows, and their upper halves sample 4.
    for (size_t i = 0; i < 4; ++i) {
        const TRowLanes a = tile[i].Lanes, b = tile[i + 4].Lanes;
        tile[i].Lanes = __builtin_shufflevector(a, b, 0, 1, 2, 3, 8, 9, 10, 11);
        tile[i + 4].Lanes = __builtin_shufflevector(a, b, 4, 5, 6, 7, 12, 13, 14, 15);
    }
}

// `rows` lie `step` samples apart, and have room for a whole tile after their end.
[[gnu::always_inline]] inline void SumsIntoLanes(const float* rows, int64_t step, int64_t count,
                                                 TRowSamples* samples) {
    // The last tile may reach up to seven samples beyond `count`, in `rows` as well as in
    // `samples`. What it finds there isn't used later.
    for (int64_t at = 0; at < count; at += TargetRowsAtOnce) {
        TTileOfSums tile;
#pragma GCC unroll 8
        for (int row = 0; row < TargetRowsAtOnce; ++row)
            std::memcpy(&tile[size_t(row)], rows + row * step + at, sizeof(TRowSamples));
        TransposeSums(tile);
        std::copy(tile.begin(), tile.end(), samples + at);
    }
}

// Transposing twice restores the order, so the same function leads back to rows. Here, too, whole
// tiles are written, and both buffers need room for them.
[[gnu::always_inline]] inline void SumsOutOfLanes(const TRowSamples* samples, int64_t count, float* rows,
                                                  int64_t step) {
    for (int64_t at = 0; at < count; at += TargetRowsAtOnce) {
        TTileOfSums tile;
        std::copy_n(samples + at, TargetRowsAtOnce, tile.begin());
        TransposeSums(tile);
#pragma GCC unroll 8
        for (int row = 0; row < TargetRowsAtOnce; ++row)
            std::memcpy(rows + row * step + at, &tile[size_t(row)], sizeof(TRowSamples));
    }
}

template <typename T, int Channels>
[[gnu::always_inline]] inline void MixSums(const TRowSamples* samples, const TShares& columns,
                                           const TColumnBlock& block, TRowSamples* mixed) {
    // Each share is multiplied once for all eight rows. The channels of a pixel lie in
    // neighbouring entries, and the target pixels follow each other without gaps in `mixed`.
    for (int x = block.Begin; x < block.End; ++x) {
        std::array<TRowSamples, Channels> pixel{};
        for (const TShare& tap : columns[x]) {
            const TRowSamples* sample = samples + int64_t(tap.Source - block.FirstSource) * Channels;
#pragma GCC unroll 4
            for (size_t c = 0; c < Channels; ++c)
                pixel[c].Lanes += sample[c].Lanes * tap.Weight;
        }
        for (auto& [lanes] : pixel) {
            if constexpr (!std::is_floating_point_v<T>) {
                // Cubic weights can lead below 0 or above the maximum. Half is added after the
                // limits are applied, so that the later cut rounds, and 255.5 still becomes 255.
                // Floats skip this and keep such values.
                constexpr float max = std::numeric_limits<T>::max();
                lanes = lanes > 0 ? lanes : 0;
                lanes = (lanes < max ? lanes : max) + 0.5f;
            }
            (mixed++)->Lanes = lanes;
        }
    }
}

// The memory of one thread.
struct TBlockBuffers {
    // Must stay the first member, as the sizes of the vectors below are calculated from it. It is
    // the distance between two rows of sums, with room for one more tile.
    int64_t Step;
    std::vector<float> Rows;
    std::vector<TRowSamples> Samples, Mixed;

    explicit TBlockBuffers(int64_t samples)
        : Step(samples + TargetRowsAtOnce), Rows(size_t(Step * TargetRowsAtOnce)), Samples(size_t(Step)),
          Mixed(size_t(BlockColumns * 4 + TargetRowsAtOnce)) {}
};

// `taps` has the source rows of each target row, and `targets` begin with the first column of the block.
template <typename T, int Channels>
PX_WIDE_VECTORS void ResampleBlock(std::span<const std::vector<TRowTap<T>>> taps, const TShares& columns,
                                   const TColumnBlock& block, TBlockBuffers& buffers,
                                   std::span<T* const> targets) {
    const int64_t count = int64_t(block.SourceEnd - block.FirstSource) * Channels;
    float* rows = buffers.Rows.data();
    // The last group of a band may have fewer than eight target rows. The other lanes then carry
    // old values through all steps, but only the rows in `targets` are summed up and stored.
    for (size_t row = 0; row < targets.size(); ++row)
        AddRows<T>(taps[row], int64_t(block.FirstSource) * Channels, count,
                   rows + int64_t(row) * buffers.Step);
    SumsIntoLanes(rows, buffers.Step, count, buffers.Samples.data());
    MixSums<T, Channels>(buffers.Samples.data(), columns, block, buffers.Mixed.data());
    const int64_t samples = int64_t(block.End - block.Begin) * Channels;
    // Reuses the memory of the source sums, which are no longer needed once they are mixed.
    SumsOutOfLanes(buffers.Mixed.data(), samples, rows, buffers.Step);
    for (size_t row = 0; row < targets.size(); ++row) {
        const float* from = rows + int64_t(row) * buffers.Step;
        T* to = targets[row];
        for (int64_t i = 0; i < samples; ++i)
            if constexpr (std::is_floating_point_v<T>)
                to[i] = from[i];
            else
                to[i] = T(int(from[i]));
    }
}

template <typename T, int Channels>
void Resample(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TShares& columns, const TShares& rows,
              const TRect& part, const TPercentEvent& onPercent) {
    const std::vector<TColumnBlock> blocks = BlocksOf(columns, part.Left, part.Right);
    // The rows of sums also take the finished target samples, so they need room for a full block
    // even if fewer source columns are read. When enlarging four times, 128 target columns may
    // need only about 34 source columns.
    int64_t longest = BlockColumns;
    for (const TColumnBlock& block : blocks)
        longest = std::max<int64_t>(longest, block.SourceEnd - block.FirstSource);

    TPercentReporter report(onPercent);
    int bands = GetImageProcThreadCount(std::max(source.GetWidth(), part.Width()),
                                        std::max(source.GetHeight(), part.Height()));
    RunRowsInBands(part.Top, part.Bottom, bands, [&](int band, int bandFirst, int bandEnd) {
        // Made once per band and used for all its blocks, so that bands share nothing they write
        // to except the target, where their rows differ.
        TBlockBuffers buffers(longest * Channels);
        std::array<std::vector<TRowTap<T>>, TargetRowsAtOnce> taps;
        std::array<T*, TargetRowsAtOnce> targets;
        for (int y = bandFirst; y < bandEnd; y += TargetRowsAtOnce) {
            // Groups count from the start of the band: 20 rows are done as 8, 8 and 4.
            const int count = std::min(TargetRowsAtOnce, bandEnd - y);
            for (int row = 0; row < count; ++row) {
                taps[size_t(row)].clear();
                for (const TShare& tap : rows[y + row])
                    taps[size_t(row)].push_back({ReadRow<T>(source, tap.Source), tap.Weight});
            }
            // All blocks of a group use the same row taps. Only the span of source columns and the
            // place in the target change.
            for (const TColumnBlock& block : blocks) {
                for (int row = 0; row < count; ++row)
                    targets[size_t(row)] = WriteRow<T>(target, y + row) + int64_t(block.Begin) * Channels;
                ResampleBlock<T, Channels>(taps, columns, block, buffers,
                                           std::span(targets).first(size_t(count)));
            }
            // Only the first band reports, and its own progress stands for the whole picture.
            if (band == 0)
                report((y - bandFirst + count) * 100.0 / (bandEnd - bandFirst));
        }
    });
}

}

void ResampleWithWIC(const TPXBaseBitmap& source, TPXBaseBitmap& target, TResampleFilter filter,
                     const TRect& part, const TPercentEvent& onPercent) {
    if (part.IsEmpty())
        return;
    // Copies pixels instead of mixing them, so it needs no shares. `part` isn't passed on.
    if (filter == rfWICNearestNeighbor)
        return ResampleNearest(source, target, onPercent);
    ResampleByShares(
        source, target, WICShares(filter, source.GetWidth(), target.GetWidth(), part.Left, part.Right),
        WICShares(filter, source.GetHeight(), target.GetHeight(), part.Top, part.Bottom), part, onPercent);
}

void ResampleByShares(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TShares& columns,
                      const TShares& rows, const TRect& part, const TPercentEvent& onPercent) {
    // The format of the source decides how the rows of both bitmaps are accessed, which is why the
    // target must have the same one.
    switch (source.GetPixelFormat()) {
    case px8g:
        return Resample<uint8_t, 1>(source, target, columns, rows, part, onPercent);
    case px16g:
        return Resample<uint16_t, 1>(source, target, columns, rows, part, onPercent);
    case px32f:
        return Resample<float, 1>(source, target, columns, rows, part, onPercent);
    case px24RGB:
        return Resample<uint8_t, 3>(source, target, columns, rows, part, onPercent);
    case px48RGB:
        return Resample<uint16_t, 3>(source, target, columns, rows, part, onPercent);
    // The fourth byte is mixed like the others. An alpha in it doesn't weight the colours here,
    // unlike in ResampleWeighed.
    case pxCMYK:
    case px32RGB:
        return Resample<uint8_t, 4>(source, target, columns, rows, part, onPercent);
    // Other formats leave the target as it is, without an error.
    default:
        return;
    }
}

}
