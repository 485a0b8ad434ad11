/*
 * Moves pixels to new places for quarter turns and mirror images, without mixing any of them. A
 * turn fills a new bitmap, while both mirrors work in place. Pixels of one or more bytes are moved
 * as units of their size, chosen at run time from the bit count, and 1-bit pixels take their own
 * paths. Except for the 1-bit turn, the work is split into bands, and no band may write to a row
 * that another one touches.
 */
#include "processing/geometry/turning.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "foundation/storage/bits.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"
#include "processing/rows/bits.h"

namespace pixolan {

namespace {

// A byte array has no padding and no alignment needs, so pixels of 3 or 6 bytes can be accessed
// directly in a row.
template <int Bytes>
struct TPixel {
    uint8_t Value[Bytes];
};

// Calls `work` with a value of a type that has the size of a pixel. This is for pixels of more than 1 bit.
template <typename TWork>
void WithPixelType(int bitCount, TWork work) {
    switch (bitCount) {
    case 8:
        return work(TPixel<1>{});
    case 16:
        return work(TPixel<2>{});
    case 24:
        return work(TPixel<3>{});
    case 32:
        return work(TPixel<4>{});
    case 48:
        return work(TPixel<6>{});
    }
}

int Bands(const TPXBitmap& bitmap) {
    return GetImageProcThreadCount(bitmap.Width(), bitmap.Height());
}

// Works by small squares, so that both bitmaps stay in the cache.
template <typename T>
void TurnPixels(const TPXBitmap& source, TPXBitmap& target, TQuarter direction) {
    constexpr int side = 32;
    int width = source.Width(), height = source.Height();
    bool clockwise = direction == TQuarter::Clockwise;
    // The bands divide the source's columns, which are the target's rows, so two bands never write
    // to the same row.
    RunRowsInBands(0, width, Bands(source), [&](int, int first, int end) {
        std::array<T*, side> out;
        for (int left = first; left < end; left += side) {
            int columns = std::min(side, end - left);
            for (int i = 0; i < columns; ++i)
                out[size_t(i)] = target.Row<T>(clockwise ? left + i : width - 1 - left - i);
            for (int y = 0; y < height; ++y) {
                const T* in = source.Row<T>(y) + left;
                // In a picture 3 wide and 2 high, the top left pixel goes to row 0, column 1
                // clockwise, and to row 2, column 0 counter-clockwise.
                int x = clockwise ? height - 1 - y : y;
                for (int i = 0; i < columns; ++i)
                    out[size_t(i)][x] = in[i];
            }
        }
    });
}

// Turns eight columns, which are a byte of each source row, into eight rows.
void TurnBits(const TPXBitmap& source, TPXBitmap& target, TQuarter direction) {
    int width = source.Width(), height = source.Height();
    bool clockwise = direction == TQuarter::Clockwise;
    for (int left = 0; left < width; left += 8) {
        int columns = std::min(8, width - left);
        for (int x = 0; x < height; x += 8) {
            std::array<uint8_t, 8> turned{};
            for (int bit = 0; bit < std::min(8, height - x); ++bit) {
                int byte = source.Scanline(clockwise ? height - 1 - x - bit : x + bit)[left >> 3];
                // The leftmost pixel is the highest bit. A source byte of 0x80 at `bit` 2 sets
                // 0x20 in turned[0].
                for (size_t i = 0; i < 8; ++i)
                    turned[i] = uint8_t(turned[i] | (byte >> (7 - i) & 1) << (7 - bit));
            }
            // The last byte of a source row may hold unused bits, which have no target row.
            for (int i = 0; i < columns; ++i)
                target.Scanline(clockwise ? left + i : width - 1 - left - i)[x >> 3] = turned[size_t(i)];
        }
    }
}

void MirrorBits(uint8_t* row, int width, std::vector<uint8_t>& scratch) {
    size_t bytes = size_t(width + 7) / 8;
    scratch.resize(bytes);
    for (size_t i = 0; i < bytes; ++i)
        scratch[i] = ReverseByteBits(row[bytes - 1 - i]);
    // The reversal puts the unused bits in front. A width of 10 takes 2 bytes, so the picture
    // starts at bit 6 of the scratch.
    MoveBits({scratch, int64_t(bytes) * 8 - width}, {row, 0}, width);
}

}

std::unique_ptr<TPXBitmap> TurnedQuarter(const TPXBitmap& source, TQuarter direction) {
    auto target = NewBitmap(source.Height(), source.Width(), source.PixelFormat());
    source.CopyPaletteTo(*target);
    if (source.BitCount() == 1)
        TurnBits(source, *target, direction);
    else
        WithPixelType(source.BitCount(), [&]<typename T>(T) { TurnPixels<T>(source, *target, direction); });
    return target;
}

void MirrorColumns(TPXBitmap& bitmap) {
    int width = bitmap.Width();
    RunRowsInBands(0, bitmap.Height(), Bands(bitmap), [&](int, int first, int end) {
        std::vector<uint8_t> scratch;
        for (int y = first; y < end; ++y) {
            if (bitmap.BitCount() == 1)
                MirrorBits(bitmap.Scanline(y), width, scratch);
            else
                WithPixelType(bitmap.BitCount(), [&]<typename T>(T) {
                    T* row = bitmap.Row<T>(y);
                    std::reverse(row, row + width);
                });
        }
    });
}

void MirrorRows(TPXBitmap& bitmap) {
    int height = bitmap.Height();
    size_t bytes = size_t((int64_t(bitmap.Width()) * bitmap.BitCount() + 7) / 8);
    // Each step swaps two rows, so going past half the height would swap them back. The middle row
    // of an odd height stays.
    RunRowsInBands(0, height / 2, Bands(bitmap), [&](int, int first, int end) {
        std::vector<uint8_t> scratch(bytes);
        for (int y = first; y < end; ++y) {
            uint8_t* upper = bitmap.Scanline(y);
            uint8_t* lower = bitmap.Scanline(height - 1 - y);
            std::memcpy(scratch.data(), upper, bytes);
            std::memcpy(upper, lower, bytes);
            std::memcpy(lower, scratch.data(), bytes);
        }
    });
}

int QuarterTurnsOf(double angle) {
    double turns = angle / 90;
    // Infinity equals its own truncation, so it needs the separate test.
    if (!std::isfinite(turns) || turns != std::trunc(turns))
        return -1;
    // fmod keeps the sign: -90 gives -1, then 3, while -360 gives 4 after the addition, which the
    // outer fmod makes 0.
    return int(std::fmod(std::fmod(turns, 4) + 4, 4));
}

}
