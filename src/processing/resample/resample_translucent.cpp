/*
 * Mixes colours in proportion to both the share and the opacity of each source pixel, so that
 * hardly visible pixels don't tint their neighbours. For each target row, the source rows are
 * first summed up into one entry per source column, and these entries are then mixed into target
 * pixels. A fourth lane carries the sum of the weights through both passes. PixelOf needs it at
 * the end, as the divisor of the colours and as the source of the new alpha.
 */
#include "processing/resample/resample_translucent.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "processing/geometry/mixing.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"

namespace pixolan {

namespace {

// Returns the three colours and a 1, whose sum is that of the weights.
TLanes ColorsAndOne(const uint8_t* pixel) {
    // Exactly three bytes are read, so that the last px24RGB pixel of a row isn't overrun. In
    // px32RGB, the 1 takes the place of the alpha.
    const uint32_t bytes =
        uint32_t(pixel[0]) | uint32_t(pixel[1]) << 8 | uint32_t(pixel[2]) << 16 | uint32_t(1) << 24;
    return FourBytes(reinterpret_cast<const uint8_t*>(&bytes));
}

// Returns the mean colour with its alpha.
uint32_t PixelOf(TLanes sum) {
    const float weight = sum[3];
    // The sum of kernels with negative weights may be too small to divide by.
    const float share = std::fabs(weight) < HiddenPixelWeight / 16 ? 0 : 1 / weight;
    // Shares of 0.5 for the colours 200 and 100 with the weights 1 and 0.25 sum up to 112.5 and
    // 0.625, which gives 180 instead of 150.
    TLanes pixel = sum * share;
    // Replaces the quotient in this lane, which isn't a colour. The alpha comes from the undivided
    // sum.
    pixel[3] = (weight - HiddenPixelWeight) * 255;
    pixel += 0.5f;
    pixel = pixel > 0 ? pixel : TLanes{};
    return CutToBytes(pixel < 255 ? pixel : TLanes{255, 255, 255, 255});
}

}

void ResampleWeighed(const TPXBitmap& colors, const TPXBitmap* alpha, TPXBitmap& target,
                     const TShares& columns, const TShares& rows, const TRect& part,
                     const TPercentEvent& onPercent) {
    // FirstSource and LastSource need at least one share, so this must come before them.
    if (part.IsEmpty())
        return;
    const std::array<float, 256> weights = WeightsOfAlpha();
    const int pixelSize = alpha ? 3 : 4, alphaStep = alpha ? 1 : 4;
    TPXBitmap* targetAlpha = alpha ? target.AlphaChannel() : nullptr;
    const int first = columns.FirstSource(), count = columns.LastSource() + 1 - first;

    TPercentReporter report(onPercent);
    const int bands = GetImageProcThreadCount(std::max(colors.Width(), part.Width()),
                                              std::max(colors.Height(), part.Height()));
    RunRowsInBands(part.Top, part.Bottom, bands, [&](int band, int bandFirst, int bandEnd) {
        // Each band has its own sums, as the bands may run at the same time.
        std::vector<TLanes> sums(static_cast<size_t>(count));
        for (int y = bandFirst; y < bandEnd; ++y) {
            std::fill(sums.begin(), sums.end(), TLanes{});
            for (const TShare row : rows[y]) {
                const uint8_t* pixel = colors.Scanline(row.Source) + int64_t(first) * pixelSize;
                const uint8_t* opacity = alpha ? alpha->Scanline(row.Source) + first : pixel + 3;
                for (TLanes& sum : sums) {
                    sum += ColorsAndOne(pixel) * (weights[*opacity] * row.Weight);
                    pixel += pixelSize;
                    opacity += alphaStep;
                }
            }
            uint8_t* out = target.Scanline(y) + int64_t(part.Left) * pixelSize;
            uint8_t* outAlpha = targetAlpha ? targetAlpha->Scanline(y) + part.Left : nullptr;
            for (int x = part.Left; x < part.Right; ++x, out += pixelSize) {
                TLanes sum{};
                for (const TShare column : columns[x])
                    sum += sums[size_t(column.Source - first)] * column.Weight;
                const uint32_t pixel = PixelOf(sum);
                // Copies three bytes if the alpha has its own bitmap, and otherwise the alpha,
                // too.
                std::memcpy(out, &pixel, size_t(pixelSize));
                if (outAlpha)
                    *outAlpha++ = uint8_t(pixel >> 24);
            }
            if (band == 0)
                report((y + 1 - bandFirst) * 100.0 / (bandEnd - bandFirst));
        }
    });
    if (targetAlpha)
        targetAlpha->SyncFull();
}

}
