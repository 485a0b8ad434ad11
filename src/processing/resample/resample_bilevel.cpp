/*
 * Scales images of one bit per pixel into grey ones, and reduces images to one bit. For means,
 * TakeMeansOfBits gets the source columns and rows behind each target pixel as ranges; every band
 * of target rows adds its source rows into counters of its own and sums these over the column
 * ranges. The filtered way makes a grey plan from such means, or from single pixels, strip by
 * strip, and passes it to ResampleByShares. Linear interpolation and projection read the bits
 * directly. A set bit is white, and the leftmost pixel is the highest bit of a byte.
 */
#include "processing/resample/resample_bilevel.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include <QtEndian>

#include "processing/resample/resample_means.h"
#include "processing/resample/resample_shares.h"
#include "processing/resample/resample_wic.h"
#include "processing/resample/resampling.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// Counts the set bits from `first` to `last`, both included.
int CountBits(const uint8_t* row, int first, int last) {
    int count = 0;
    while (first <= last) {
        int shift = first & 7;
        int taken = std::min(8 - shift, last - first + 1);
        // At a byte boundary with at least 64 bits left, eight bytes are counted at once. Their
        // order doesn't matter for a count.
        if (shift == 0 && last - first >= 63) {
            uint64_t bits;
            std::memcpy(&bits, row + (first >> 3), 8);
            count += std::popcount(bits);
            first += 64;
            continue;
        }
        // For the bits 3 to 5, shift and taken are both 3: 0x1F & 0x3FC leaves 0x1C, which is
        // these three bits.
        unsigned mask = (0xFFu >> shift) & (0xFFu << (8 - shift - taken));
        count += std::popcount(row[first >> 3] & mask);
        first += taken;
    }
    return count;
}

struct TRange {
    int First;
    int Last;
    int Count() const { return Last - First + 1; }
};

// The black pixels of some rows, counted for each column as a binary number: one plane holds the ones of all
// columns, the next the twos. White parts cost next to nothing, and most of a drawing is white.
class TBlackPixels {
public:
    // A count up to mostRows needs bit_width(mostRows) planes, so 5 rows take 3. Adding more rows
    // than that between two calls of Clear would carry beyond the last plane. The planes are
    // copies of the zeroed fAny, which therefore has to be declared before them.
    TBlackPixels(int width, int mostRows)
        : fBytes(size_t(width + 7) / 8), fAny(fBytes / 8 + 2), // Sum also reads what follows a range
          fPlanes(std::bit_width(unsigned(mostRows)), fAny) {}

    void Clear() {
        std::ranges::fill(fAny, 0);
        for (TPlane& plane : fPlanes)
            std::ranges::fill(plane, 0);
    }

    PX_WIDE_VECTORS void AddRow(const uint8_t* row) {
        uint64_t white = 0;
        for (size_t i = 0; i < fBytes / 8; ++i) {
            std::memcpy(&white, row + i * 8, 8);
            // Inverting makes black pixels the ones that are counted, and a word without any is
            // skipped.
            if (~white != 0)
                Add(i, ~white);
        }
        // The last bytes of a row may not fill a word. The rest is preset to ones, so it counts as
        // white.
        white = ~uint64_t(0);
        std::memcpy(&white, row + fBytes / 8 * 8, fBytes % 8);
        Add(fBytes / 8, ~white);
    }

    PX_WIDE_VECTORS void Sum(const std::vector<TRange>& ranges, std::vector<int64_t>& sums) const {
        // Up to 7 of the 64 bits lie before the range in its first byte, which leaves 57.
        constexpr int atOnce = 57; // bits that one read covers at any offset
        for (size_t i = 0; i < ranges.size(); ++i) {
            const auto [first, last] = ranges[i];
            const int count = last - first + 1;
            const auto bits = [=](const TPlane& plane) {
                // For the pixels 13 to 20, this reads from byte 1, shifts out the 5 pixels before
                // the range and keeps the top 8 bits. The big-endian read puts the leftmost pixel
                // highest. An empty range would shift by 64, which is undefined.
                return qFromBigEndian<quint64>(Bytes(plane) + first / 8) << first % 8 >> (64 - count);
            };
            // A set bit in plane k stands for 2^k black pixels. Short ranges look at fAny first,
            // so that white ones skip the planes.
            sums[i] = 0;
            if (count > atOnce)
                for (size_t k = 0; k < fPlanes.size(); ++k)
                    sums[i] += int64_t(CountBits(Bytes(fPlanes[k]), first, last)) << k;
            else if (bits(fAny) != 0)
                for (size_t k = 0; k < fPlanes.size(); ++k)
                    sums[i] += int64_t(std::popcount(bits(fPlanes[k]))) << k;
        }
    }

private:
    using TPlane = std::vector<uint64_t>;

    // AddRow loads words in memory order, so the bytes of a plane are laid out like those of a
    // source row.
    static const uint8_t* Bytes(const TPlane& plane) {
        return reinterpret_cast<const uint8_t*>(plane.data());
    }

    // Adds one to the count of each column whose bit is set in `carry`, 64 columns at a time. If a
    // column is black in three rows, its bits in planes 0 and 1 go from 1, 0 to 0, 1 and then 1,
    // 1. The loop ends as soon as no column carries.
    void Add(size_t word, uint64_t carry) {
        fAny[word] |= carry;
        for (size_t k = 0; carry != 0; ++k) {
            uint64_t& sum = fPlanes[k][word];
            const uint64_t both = sum & carry;
            sum ^= carry;
            carry = both;
        }
    }

    size_t fBytes;
    // The union of the black pixels of all rows added since Clear.
    TPlane fAny;
    std::vector<TPlane> fPlanes;
};

}

// Fills the target with the means of blocks of bits.
template <size_t PixelBytes>
static void TakeMeansOfBits(const TPXBaseBitmap& source, const std::vector<TRange>& columns,
                            const std::vector<TRange>& rows, TPXBaseBitmap& target) {
    // Counting costs time per source pixel, so the source area decides on the number of bands, not
    // the target. Neither list may be empty.
    const int bands = GetImageProcThreadCount(columns.back().Last - columns[0].First + 1,
                                              rows.back().Last - rows[0].First + 1);
    const int mostRows = std::ranges::max(rows, {}, &TRange::Count).Count();
    RunRowsInBands(0, int(rows.size()), bands, [&](int, int firstRow, int endRow) {
        TBlackPixels black(source.GetWidth(), mostRows);
        std::vector<int64_t> sums(columns.size());
        for (int y = firstRow; y < endRow; ++y) {
            const auto [first, last] = rows[size_t(y)];
            black.Clear();
            for (int r = first; r <= last; ++r)
                black.AddRow(ReadRow(source, r));
            black.Sum(columns, sums);
            uint8_t* out = target.GetScanline(y);
            for (size_t x = 0; x < columns.size(); ++x, out += PixelBytes) {
                const int64_t pixels = int64_t(last - first + 1) * columns[x].Count();
                // Half the divisor is added to round to the nearest level. With 4 black pixels out
                // of 16, this gives (255 * 12 + 8) / 16 = 191.
                std::memset(out, int((255 * (pixels - sums[x]) + pixels / 2) / pixels), PixelBytes);
            }
        }
    });
}

void Resample1BitToGray24(const TPXBaseBitmap& source, const TStretch& stretch, TPXBaseBitmap& target) {
    const auto& [from, to, corner] = stretch;
    const int width = target.GetWidth(), height = target.GetHeight();
    if (width < 1 || height < 1 || source.GetWidth() < 1 || source.GetHeight() < 1)
        return;
    // Pixels are repeated where the picture gets larger.
    const auto block = [](int index, int start, int sourceLength, int targetLength) {
        const int first = BlockStart(index, sourceLength, targetLength),
                  next = BlockStart(index + 1, sourceLength, targetLength);
        // A block ends just before the next one starts. When enlarging, both starts can coincide,
        // and the maximum then keeps one pixel, as a block must not be empty.
        return TRange{start + first, start + std::max(first, next - 1)};
    };
    std::vector<TRange> columns, rows;
    // Indexes count from the corner of the whole result, so that a target holding just a part of
    // it gets the same blocks as a complete one.
    for (int x = corner.X; x < corner.X + width; ++x)
        columns.push_back(block(x, from.x, from.width, to.Width));
    for (int y = corner.Y; y < corner.Y + height; ++y)
        rows.push_back(block(y, from.y, from.height, to.Height));
    TakeMeansOfBits<3>(source, columns, rows, target);
}

// Copies the part that begins at `corner` and has the size of `greys`.
static void CopyBitsAsGreys(const TPXBaseBitmap& source, TPoint corner, TPXBitmap& greys) {
    // Expanding starts at a whole byte. For a corner at column 13, it starts at pixel 8, and the
    // first 5 greys are dropped.
    const int before = corner.X % 8, width = before + greys.Width();
    RunInBands(width, greys.Height(), [&](int, int first, int end) {
        std::vector<uint8_t> row(size_t(width), 0);
        for (int y = first; y < end; ++y) {
            Expand1BitRowTo8(ReadRow(source, corner.Y + y) + corner.X / 8, row.data(), width);
            std::copy(row.begin() + before, row.end(), greys.Scanline(y));
        }
    });
}

void Resample1BitToGray8(const TPXBaseBitmap& source, const TStretch& stretch, TResampleFilter filter,
                         TPXBaseBitmap& target) {
    const auto& [from, to, corner] = stretch;
    const int width = target.GetWidth(), height = target.GetHeight();
    // The filter reads grey pixels. For a thumbnail, blocks of bits are joined first, which is several times
    // as fast and can't be seen. Smaller blocks would take longer to count than single pixels to filter.
    const int reduction = std::min(from.width / to.Width, from.height / to.Height);
    // Blocks are a quarter of the reduction, so the filter still has at least four of them per
    // target pixel: a reduction of 40 gives blocks of 10.
    const int joined = reduction < 16 ? 1 : reduction / 4;
    // The last block may be shorter. With 18 pixels in blocks of 4, block 4 covers just the pixels
    // 16 and 17.
    const auto blocks = [joined](const TShares& shares, int start, int length) {
        std::vector<TRange> blocks;
        for (int i = shares.FirstSource(), last = shares.LastSource(); i <= last; ++i)
            blocks.push_back({start + i * joined, start + std::min((i + 1) * joined, length) - 1});
        return blocks;
    };
    TShares columns = SharesOf(filter, TImageAxis::Columns, from.width, to.Width, corner.X, corner.X + width);
    columns.JoinSources(joined);
    const std::vector<TRange> blockColumns = blocks(columns, from.x, from.width);
    // The grey plan begins with the first block that is needed, so the shares have to count from
    // there. The blocks are made before, while the indexes still refer to the source part.
    columns.CountFrom(columns.FirstSource());

    // A whole plan in grey would take hundreds of megabytes.
    constexpr double mostGreys = 16e6;
    // Greys needed per target row: 2000 block columns, 20000 source rows for 1000 target rows and
    // blocks of 5 make 2000 * 20 / 5 = 8000, hence strips of 2000 rows.
    const double greysOfRow = double(blockColumns.size()) * from.height / to.Height / joined;
    // Adjacent strips both need the source rows around their border, so very low strips would
    // repeat much work. The upper limit keeps the value within an int.
    const int rowsAtOnce = int(std::clamp(mostGreys / greysOfRow, 8.0, 1e6));
    TPXBitmap greys;
    for (int y = 0; y < height; y += rowsAtOnce) {
        const int end = std::min(y + rowsAtOnce, height);
        TShares rows =
            SharesOf(filter, TImageAxis::Rows, from.height, to.Height, corner.Y + y, corner.Y + end);
        rows.JoinSources(joined);
        // The blocks reach from the first to the last source row with a share in this strip,
        // including those that the next strip reads again, so strips join without a seam.
        const std::vector<TRange> blockRows = blocks(rows, from.y, from.height);
        rows.CountFrom(rows.FirstSource());
        rows.Begin = y;
        AllocateBitmap(greys, int(blockColumns.size()), int(blockRows.size()), px8g);
        joined > 1 ? TakeMeansOfBits<1>(source, blockColumns, blockRows, greys)
                   : CopyBitsAsGreys(source, {blockColumns[0].First, blockRows[0].First}, greys);
        ResampleByShares(greys, target, columns, rows, {0, y, width, end});
    }
}

void ResampleLinear1BitToGray24(const TPXBaseBitmap& source, TPXBaseBitmap& target,
                                const TPercentEvent& onPercent) {
    // Weights are fixed-point numbers in which 1 << 17 stands for 1.
    constexpr int bits = 17;
    int sourceWidth = source.GetWidth(), sourceHeight = source.GetHeight();
    int width = target.GetWidth(), height = target.GetHeight();
    if (sourceWidth < 1 || sourceHeight < 1 || width < 1 || height < 1)
        return;
    if (sourceWidth == width && sourceHeight == height) {
        for (int y = 0; y < height; ++y)
            Expand1BitRowTo24(ReadRow(source, y), target.GetScanline(y), width);
        return;
    }
    // This needs both sides to shrink. If one stays or grows, the interpolation below handles
    // both.
    if (width < sourceWidth && height < sourceHeight)
        return Resample1BitToGray24(source, WholeStretch(source, target), target);

    // The two source pixels around a target pixel. Weight is the share of Next.
    struct TPlace {
        int First, Next, Weight;
    };
    auto place = [](int index, int sourceLength, int targetLength) {
        // From 2 to 4 pixels, index 1 lies at 0.5 and gets the pixels 0 and 1 with weight 65536.
        // Index 3 lies at 1.5, where Next is held at the last pixel, so that pixel is repeated.
        double at = index / (double(targetLength) / sourceLength);
        int first = std::min(int(at), sourceLength - 1);
        return TPlace{first, std::min(first + 1, sourceLength - 1), int((at - first) * (1 << bits))};
    };
    // The shift rounds down for negative differences too, so halfway between 0 and 255 is 127 in
    // either direction.
    auto mix = [](int a, int b, int weight) { return a + int(int64_t(b - a) * weight >> bits); };

    std::vector<TPlace> columns;
    for (int x = 0; x < width; ++x)
        columns.push_back(place(x, sourceWidth, width));
    // The last two source rows used, widened to the target. Neighbouring rows differ in parity and
    // get different slots, so loading the lower one can't overwrite the upper one, to which a
    // reference is held.
    std::array<std::vector<int>, 2> lines{std::vector<int>(size_t(width)), std::vector<int>(size_t(width))};
    std::array<int, 2> lineRow{-1, -1};
    auto line = [&](int row) -> const std::vector<int>& {
        size_t slot = size_t(row & 1);
        // When enlarging, several target rows share their source rows, and a lower row later
        // serves as the upper one. Both cases are met from the slot.
        if (lineRow[slot] != row) {
            lineRow[slot] = row;
            const uint8_t* p = ReadRow(source, row);
            for (size_t x = 0; x < columns.size(); ++x)
                lines[slot][x] = mix(GetBufferBit(p, columns[x].First) * 255,
                                     GetBufferBit(p, columns[x].Next) * 255, columns[x].Weight);
        }
        return lines[slot];
    };
    TPercentReporter report(onPercent);
    for (int y = 0; y < height; ++y) {
        TPlace rows = place(y, sourceHeight, height);
        const std::vector<int>& upper = line(rows.First);
        const std::vector<int>& lower = line(rows.Next);
        uint8_t* out = target.GetScanline(y);
        for (size_t x = 0; x < upper.size(); ++x, out += 3)
            std::memset(out, mix(upper[x], lower[x], rows.Weight), 3);
        // The added 0.5 keeps the last report just below 100.
        report((y + 1) * 100 / (height + 0.5));
    }
}

void ProjectResample(const TPXBaseBitmap& source, const TStretch& stretch, TPXBaseBitmap& target,
                     bool keepWhite, const TPercentEvent& onPercent) {
    const auto& [from, to, corner] = stretch;
    int width = target.GetWidth(), height = target.GetHeight();
    // The new bitmap takes its size from the old one, so the target must have its size even if its
    // format is wrong.
    if (target.GetPixelFormat() != px1g && !target.Allocate(width, height, px1g))
        return;
    if (source.GetWidth() < 1 || source.GetHeight() < 1)
        return;
    auto block = [](int index, int start, int sourceLength, int targetLength) {
        double size = double(sourceLength) / targetLength;
        int last = std::min(int(size * index), sourceLength - 1);
        return TRange{start + (index == 0 ? last : int(size * (index - 1))), start + last};
    };
    // Any other format is read as three bytes per pixel.
    bool bilevel = source.GetPixelFormat() == px1g;
    auto found = [&](const uint8_t* row, TRange columns) {
        if (bilevel) {
            // Some pixel is white if any bit is set, and some pixel is black if fewer bits are set
            // than the range has pixels.
            int set = CountBits(row, columns.First, columns.Last);
            return keepWhite ? set > 0 : set <= columns.Last - columns.First;
        }
        // All three channels must lie on the same side of 128, so a saturated colour such as pure
        // red counts as neither black nor white.
        for (const uint8_t *p = row + columns.First * 3, *end = row + columns.Last * 3; p <= end; p += 3)
            if (keepWhite ? p[0] > 128 && p[1] > 128 && p[2] > 128 : p[0] < 128 && p[1] < 128 && p[2] < 128)
                return true;
        return false;
    };
    std::vector<TRange> columns;
    for (int x = 0; x < width; ++x)
        columns.push_back(block(corner.X + x, from.x, from.width, to.Width));
    TPercentReporter report(onPercent);
    for (int y = 0; y < height; ++y) {
        uint8_t* out = target.GetScanline(y);
        // The row starts in the background colour, and below pixels are changed only to the other
        // one.
        std::memset(out, keepWhite ? 0 : 0xFF, size_t(target.GetRowLen()));
        TRange rows = block(corner.Y + y, from.y, from.height, to.Height);
        for (int r = rows.First; r <= rows.Last; ++r) {
            const uint8_t* row = ReadRow(source, r);
            // A pixel that already has the sought colour isn't tested again for the remaining rows
            // of its block.
            for (int x = 0; x < width; ++x)
                if (GetBufferBit(out, x) != keepWhite && found(row, columns[size_t(x)]))
                    SetBufferBit(out, x, keepWhite);
        }
        report(100 / (height + 0.5) * y);
    }
}

}
