/*
 * Shrinks 8-bit images by giving each target pixel the mean of a block of source pixels. TakeMeans
 * chooses a class for the sums by format and block size, and TakeMeansWith runs it in bands. For
 * each target row it clears the sums, adds the block's source rows column by column, and lets Sum
 * join the columns of each block. The fast linear filter takes its block borders from BlockStart
 * too.
 */
#include "processing/resample/resample_means.h"

#include <array>
#include <cstring>
#include <type_traits>
#include <vector>

#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"

namespace pixolan {

namespace {

template <typename TSum>
PX_WIDE_VECTORS void AddSamples(const uint8_t* samples, TSum* sums, int count) {
    constexpr int AtOnce = 16;
    using TBytes [[gnu::vector_size(AtOnce)]] = uint8_t;
    using TSums [[gnu::vector_size(AtOnce * sizeof(TSum))]] = TSum;
    int i = 0;
    for (; i + AtOnce <= count; i += AtOnce) {
        TBytes bytes;
        TSums wide;
        // Copying allows for any alignment. A count of 40 takes two vectors, and the loop below
        // adds the other 8.
        std::memcpy(&bytes, samples + i, sizeof bytes);
        std::memcpy(&wide, sums + i, sizeof wide);
        wide += __builtin_convertvector(bytes, TSums);
        std::memcpy(sums + i, &wide, sizeof wide);
    }
    for (; i < count; ++i)
        sums[i] = TSum(sums[i] + samples[i]);
}

// The sums of some rows, sample by sample. 16 bits have room for the sum of 257 rows.
template <typename TSum, int Channels>
class TSampleSums {
    using TTotal = std::conditional_t<sizeof(TSum) == 2, int32_t, int64_t>;

public:
    // The bitmap is unused here, but TakeMeansWith constructs this class and TPaletteColors with
    // the same arguments.
    TSampleSums(const TPXBaseBitmap&, int width) : fSums(size_t(width) * Channels) {}

    void Clear() { std::ranges::fill(fSums, TSum(0)); }
    void AddRow(const uint8_t* row, int first) {
        AddSamples(row + int64_t(first) * Channels, fSums.data(), int(fSums.size()));
    }
    std::array<TTotal, Channels> Sum(int first, int end) const {
        std::array<TTotal, Channels> sum{};
        for (const TSum* sample = &fSums[size_t(first) * Channels]; first < end; ++first)
            for (TTotal& channel : sum)
                channel += TTotal(*sample++);
        return sum;
    }

private:
    std::vector<TSum> fSums;
};

// Does the same for colours from a palette. Blue, green and red share a number, which has room for 8000 rows.
// Pixels in the colour of the paper cost next to nothing, and most of a drawing has that colour.
class TPaletteColors {
public:
    TPaletteColors(const TPXBaseBitmap& source, int width) : fSums(size_t(width)) {
        // The top left pixel stands for the paper. Another choice would change the speed but not
        // the sums.
        fPaper = *ReadRow(source, 0);
        const TRGB paper = source.GetPalette(fPaper);
        // These differences may wrap below zero. Sum adds the paper's colour back in the same
        // unsigned arithmetic, so totals come out right: 3 rows with a paper of 255 and one black
        // pixel give -255 + 3 * 255 = 510 in a channel.
        for (int i = 0; i < 256; ++i)
            fColors[size_t(i)] = Packed(source.GetPalette(i)) - Packed(paper);
        fPaperColor = Packed(paper);
    }

    void Clear() {
        std::ranges::fill(fSums, 0);
        fRows = 0;
    }
    void AddRow(const uint8_t* row, int first) {
        // Repeats the index in eight bytes, 5 as 0x0505050505050505, so one comparison covers
        // eight pixels. Paper would add 0 to the sums and is skipped.
        const uint64_t paper = fPaper * 0x0101010101010101u;
        const size_t width = fSums.size();
        row += first;
        ++fRows;
        size_t x = 0;
        const auto addUpTo = [&](size_t end) {
            for (; x < end; ++x)
                fSums[x] += fColors[row[x]];
        };
        while (x + 8 <= width) {
            uint64_t eight;
            std::memcpy(&eight, row + x, 8);
            if (eight == paper)
                x += 8;
            else
                addUpTo(x + 8);
        }
        addUpTo(width);
    }
    std::array<int64_t, 3> Sum(int first, int end) const {
        constexpr int64_t most = (1 << Bits) - 1;
        std::array<int64_t, 3> sum{};
        for (; first < end; ++first) {
            const uint64_t colors = fSums[size_t(first)] + fRows * fPaperColor;
            // A channel has 21 bits, up to 2097151, and 8000 rows of 255 come to 2040000, so none
            // spills into the next. Blue comes first, which is also the order in the target.
            for (int i = 0; i < 3; ++i)
                sum[size_t(i)] += int64_t(colors >> i * Bits) & most;
        }
        return sum;
    }

private:
    static constexpr int Bits = 21;
    static uint64_t Packed(TRGB color) {
        return color.b | uint64_t(color.g) << Bits | uint64_t(color.r) << 2 * Bits;
    }

    uint8_t fPaper;
    uint64_t fPaperColor;
    uint64_t fRows = 0;
    std::array<uint64_t, 256> fColors; // minus that of the paper
    std::vector<uint64_t> fSums;
};

// `columns` and `rows` hold the start of each block and a final end, so n blocks need n + 1
// entries, and no block may be empty. `corner` is the target pixel of the first block.
template <typename TSums>
void TakeMeansWith(const TPXBaseBitmap& source, TPXBaseBitmap& target, TPoint corner,
                   const std::vector<int>& columns, const std::vector<int>& rows,
                   const TPercentEvent& onPercent) {
    std::vector<float> shares; // of a column in its block
    for (size_t i = 0; i + 1 < columns.size(); ++i)
        shares.push_back(1.0f / float(columns[i + 1] - columns[i]));
    const int left = columns.front(), width = columns.back() - left;
    const int bands = GetImageProcThreadCount(width, rows.back() - rows.front());
    TPercentReporter report(onPercent);
    RunRowsInBands(0, int(rows.size()) - 1, bands, [&](int band, int firstRow, int endRow) {
        TSums sums(source, width);
        for (int y = firstRow; y < endRow; ++y) {
            const int first = rows[size_t(y)], end = rows[size_t(y) + 1];
            sums.Clear();
            for (int row = first; row < end; ++row)
                sums.AddRow(ReadRow(source, row), left);
            uint8_t* out = target.GetScanline(corner.Y + y) + int64_t(corner.X) * target.GetBitCount() / 8;
            const float shareOfRow = 1.0f / float(end - first);
            // The sum is multiplied by both reciprocals, and 0.5 rounds to the nearest: a 2 by 2
            // block with the sum 7 gives 7 * 0.25 + 0.5 = 2.25, stored as 2.
            for (size_t i = 0; i < shares.size(); ++i)
                for (const auto sum : sums.Sum(columns[i] - left, columns[i + 1] - left))
                    *out++ = uint8_t(float(sum) * (shares[i] * shareOfRow) + 0.5f);
            if (band == 0)
                report((y - firstRow + 1) * 100 / (endRow - firstRow));
        }
    });
}

}

// Rounds down. Index `target` gives `source`, so the last block ends with the image. The product
// needs 64 bits: 50000 times 50000 is too large for a 32-bit int.
int BlockStart(int index, int source, int target) {
    return int(int64_t(index) * source / target);
}

std::vector<int> BlockStarts(int source, int target, int begin, int end) {
    std::vector<int> starts;
    for (int i = begin; i <= end; ++i)
        starts.push_back(BlockStart(i, source, target));
    return starts;
}

// The target size is tested before it divides. A quotient below 8000 means blocks of at most 8000
// rows, which TPaletteColors has room for.
bool CanTakeMeans(TPXPixelFormat format, TSize from, TSize to) {
    constexpr int mostRows = 8000;
    return to.Width > 0 && to.Height > 0 && to.Width <= from.Width && to.Height <= from.Height &&
           from.Height / to.Height < mostRows && (format == px24RGB || format == px8g || format == px8p);
}

void TakeMeans(const TPXBaseBitmap& source, TPXBaseBitmap& target, const TRect& part,
               const TPercentEvent& onPercent) {
    TakeMeans(source, target, {part.Left, part.Top},
              BlockStarts(source.GetWidth(), target.GetWidth(), part.Left, part.Right),
              BlockStarts(source.GetHeight(), target.GetHeight(), part.Top, part.Bottom), onPercent);
}

void TakeMeans(const TPXBaseBitmap& source, TPXBaseBitmap& target, TPoint corner,
               const std::vector<int>& columns, const std::vector<int>& rows,
               const TPercentEvent& onPercent) {
    // Blocks from BlockStarts differ by at most one pixel, so a mean size below 256 leaves none
    // above 256, and 256 rows of 255 fit into 16 bits. There must be at least one block.
    const auto isSmall = [](const std::vector<int>& starts) {
        return (starts.back() - starts.front()) / int(starts.size() - 1) < 256;
    };
    const auto take = [&]<typename TSums>() {
        TakeMeansWith<TSums>(source, target, corner, columns, rows, onPercent);
    };
    const bool hasSmallBlocks = isSmall(columns) && isSmall(rows);
    // Formats other than px8p and px8g are read as three 8-bit channels, so callers have to ask
    // CanTakeMeans first.
    if (source.GetPixelFormat() == px8p)
        take.template operator()<TPaletteColors>();
    else if (source.GetPixelFormat() == px8g)
        hasSmallBlocks ? take.template operator()<TSampleSums<uint16_t, 1>>()
                       : take.template operator()<TSampleSums<uint32_t, 1>>();
    else
        hasSmallBlocks ? take.template operator()<TSampleSums<uint16_t, 3>>()
                       : take.template operator()<TSampleSums<uint32_t, 3>>();
}

}
