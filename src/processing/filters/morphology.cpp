// Finds the lightest or darkest pixel of a square, and the first one in reading order if several are equal.
// This is the first extreme in a column of the first extremes of rows, so the square is never searched as a
// whole.
#include "processing/filters/morphology.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include <QtEndian>

#include "foundation/pxsettings.h"
#include "processing/filters/hidden_colors.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

namespace {

// A pixel's colour with its rank in the highest byte. The highest rank wins. If all pixels of a window have
// rank 0, the pixel in its middle stays unchanged.
using TRanked = uint32_t;
constexpr TRanked ColorBits = 0xFFFFFF;

using TRankedVector [[gnu::vector_size(32)]] = TRanked;
constexpr int VectorSize = sizeof(TRankedVector) / sizeof(TRanked);

// The number of columns that are ranked side by side. Strips begin at multiples of it, so that no two of them
// share a byte of bits.
constexpr int ColumnsAtOnce = 64;

// Reads and writes whole vectors, also beyond `count`.
PX_WIDE_VECTORS void KeepFirstHighest(TRanked* pixels, int64_t distance, int64_t count) {
    for (int64_t i = 0; i < count; i += VectorSize) {
        TRankedVector first, second;
        std::memcpy(&first, pixels + i, sizeof first);
        std::memcpy(&second, pixels + i + distance, sizeof second);
        first = second > (first | ColorBits) ? second : first;
        std::memcpy(pixels + i, &first, sizeof first);
    }
}

// `Breadth` lines side by side, with pixels of rank 0 before and after them.
class TRankedLines {
public:
    TRankedLines(int length, int breadth, int radius)
        : fLength(length), fBreadth(breadth), fRadius(std::min(radius, length - 1)),
          fPixels(size_t((length + 2 * fRadius) * fBreadth + VectorSize)) {}

    TRanked* Input(int position) { return &fPixels[size_t((position + fRadius) * fBreadth)]; }
    const TRanked* Winners(int position) const { return &fPixels[size_t(position * fBreadth)]; }

    // Each step doubles the stretch that an entry is the winner of. The last two stretches may overlap.
    void FindWinners() {
        std::fill_n(fPixels.begin(), fRadius * fBreadth, 0);
        std::fill(fPixels.begin() + (fRadius + fLength) * fBreadth, fPixels.end(), 0);
        const int64_t window = 2 * fRadius + 1;
        for (int64_t stretch = 1; stretch < window;) {
            const int64_t step = std::min(stretch, window - stretch);
            stretch += step;
            KeepFirstHighest(fPixels.data(), step * fBreadth, (fLength + window - stretch) * fBreadth);
        }
    }

private:
    int64_t fLength, fBreadth, fRadius;
    std::vector<TRanked> fPixels;
};

using TGrayWeights = TPXGlobalSettings::TGrayCoefficients;

// Ranks one colour or a vector of them, and overwrites their highest bytes. With a `flip` of 255, dark
// colours win.
template <typename T>
[[gnu::always_inline]] inline void Rank(T& color, TGrayWeights weights, TRanked flip) {
    const T gray = ((color & 255) * TRanked(weights.Blue) + (color >> 8 & 255) * TRanked(weights.Green) +
                    (color >> 16 & 255) * TRanked(weights.Red)) /
                   100;
    color = ((gray > 255 ? 255 : gray) ^ flip) << 24 | (color & ColorBits);
}

PX_WIDE_VECTORS void RankColors(const uint8_t* colors, int count, TGrayWeights weights, TRanked flip,
                                TRanked* ranked) {
    int x = 0;
    // This loop reads four bytes per pixel, so the last pixel is left to the second loop.
    for (; x + VectorSize < count; x += VectorSize, colors += VectorSize * 3) {
        auto at = [colors](int i) { return qFromUnaligned<TRanked>(colors + i * 3); };
        TRankedVector pixels{at(0), at(1), at(2), at(3), at(4), at(5), at(6), at(7)};
        Rank(pixels, weights, flip);
        std::memcpy(ranked + x, &pixels, sizeof pixels);
    }
    for (; x < count; ++x, colors += 3) {
        ranked[x] = TRanked(colors[0] | colors[1] << 8 | colors[2] << 16);
        Rank(ranked[x], weights, flip);
    }
}

class TRanking {
public:
    TRanking(TPXBitmap& bitmap, bool lightWins)
        : fBitmap(bitmap), fWeights(PXGlobalSettings().GetColorToGrayCoefficients()),
          fFlip(lightWins ? 0 : 255) {}

    void Read(int y, int first, int end, TRanked* ranked) const {
        const uint8_t* row = fBitmap.Scanline(y);
        if (fBitmap.PixelFormat() != px1g)
            return RankColors(row + int64_t(first) * 3, end - first, fWeights, fFlip, ranked);
        for (int x = first; x < end; ++x)
            *ranked++ = GetBufferBit(row, x) ? (255 ^ fFlip) << 24 | 1 : fFlip << 24;
    }

    void Write(int y, int first, int end, const TRanked* winners) const {
        uint8_t* row = fBitmap.Scanline(y);
        const bool isBilevel = fBitmap.PixelFormat() == px1g;
        for (int x = first; x < end; ++x, ++winners) {
            if (*winners <= ColorBits)
                continue;
            if (isBilevel)
                SetBufferBit(row, x, *winners & 1);
            else
                std::memcpy(row + int64_t(x) * 3, winners, 3);
        }
    }

private:
    TPXBitmap& fBitmap;
    TGrayWeights fWeights;
    TRanked fFlip;
};

// Calls `progress` with the completed part of the pass, 0 to 1.
void SpreadExtremes(TPXBitmap& bitmap, const TRect& area, int radius, bool lightWins,
                    const std::function<void(double)>& progress) {
    const TRanking ranking(bitmap, lightWins);
    const int bands = GetImageProcThreadCount(area.Width(), area.Height());
    RunRowsInBands(area.Top, area.Bottom, bands, [&](int band, int first, int end) {
        TRankedLines row(area.Width(), 1, radius);
        for (int y = first; y < end; ++y) {
            ranking.Read(y, area.Left, area.Right, row.Input(0));
            row.FindWinners();
            ranking.Write(y, area.Left, area.Right, row.Winners(0));
            if (band == 0)
                progress(0.5 * (y + 1 - first) / (end - first));
        }
    });
    const int endStrip = (area.Right - 1) / ColumnsAtOnce + 1;
    RunRowsInBands(area.Left / ColumnsAtOnce, endStrip, bands, [&](int band, int first, int end) {
        TRankedLines columns(area.Height(), ColumnsAtOnce, radius);
        for (int strip = first; strip < end; ++strip) {
            const int left = std::max(strip * ColumnsAtOnce, area.Left);
            const int right = std::min((strip + 1) * ColumnsAtOnce, area.Right);
            for (int y = area.Top; y < area.Bottom; ++y) {
                // Rows lie too far apart for the processor to prefetch them by itself.
                constexpr int ahead = 8;
                const uint8_t* later = bitmap.Scanline(std::min(y + ahead, area.Bottom - 1));
                for (int64_t bit = int64_t(left) * bitmap.BitCount();
                     bit < int64_t(right) * bitmap.BitCount(); bit += 512)
                    __builtin_prefetch(later + bit / 8);
                ranking.Read(y, left, right, columns.Input(y - area.Top));
            }
            columns.FindWinners();
            for (int y = area.Top; y < area.Bottom; ++y)
                ranking.Write(y, left, right, columns.Winners(y - area.Top));
            if (band == 0)
                progress(0.5 + 0.5 * (strip + 1 - first) / (end - first));
        }
    });
}

}

void ApplyMinMaxFilter(TPXBitmap& bitmap, const TRect& region, int windowSize, TMorphology kind,
                       const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    if ((bitmap.PixelFormat() != px1g && bitmap.PixelFormat() != px24RGB) || area.IsEmpty() || windowSize < 1)
        return;
    SpreadVisibleColors(bitmap, area);
    const int passes = kind == TMorphology::Opening || kind == TMorphology::Closing ? 2 : 1;
    bool lightWins = kind == TMorphology::Maximum || kind == TMorphology::Closing;
    TPercentReporter report(onPercent);
    for (int pass = 0; pass < passes; ++pass, lightWins = !lightWins)
        SpreadExtremes(bitmap, area, windowSize, lightWins,
                       [&](double done) { report((pass + done) * 100 / passes); });
}

}
