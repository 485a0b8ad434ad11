// Transparency by colour, and soft edges between transparent and opaque parts.
#include <algorithm>
#include <array>
#include <vector>

#include "foundation/colors/color_spaces.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"
#include "processing/transparency/transparency.h"

namespace pixolan {

// Both limits belong to the range, and each channel is tested on its own, so a minimum above its
// maximum matches nothing. Pixels out of range keep their alpha.
void SetTransparentColorRange(TPXBitmap& bitmap, const TRect& region, TRGB minColor, TRGB maxColor, int alpha,
                              const TPercentEvent& onPercent) {
    if (bitmap.IsEmpty() || bitmap.IsAlpha())
        return;
    const TRect area = ClipToBitmap(region, bitmap);
    const uint8_t newAlpha = ClampByte(alpha);
    TPXBitmap& channel = *bitmap.AlphaChannel();
    const int step = bitmap.BitCount() / 8;
    auto isInRange = [&](const uint8_t* pixel) {
        return minColor.b <= pixel[0] && pixel[0] <= maxColor.b && minColor.g <= pixel[1] &&
               pixel[1] <= maxColor.g && minColor.r <= pixel[2] && pixel[2] <= maxColor.r;
    };
    // A pixel with one bit can only be black or white, so both are tested once and the loop just
    // looks up the result.
    constexpr std::array<uint8_t, 3> black{0, 0, 0}, white{255, 255, 255};
    const std::array<bool, 2> areBitsInRange{isInRange(black.data()), isInRange(white.data())};
    TPercentReporter report(onPercent);
    for (int y = area.Top; y < area.Bottom; ++y) {
        const uint8_t* row = bitmap.Scanline(y);
        uint8_t* out = channel.Scanline(y);
        if (bitmap.PixelFormat() == px1g) {
            for (int x = area.Left; x < area.Right; ++x)
                if (areBitsInRange[GetBufferBit(row, x)])
                    out[x] = newAlpha;
        } else if (bitmap.PixelFormat() == px24RGB || bitmap.PixelFormat() == px32RGB) {
            for (int x = area.Left; x < area.Right; ++x)
                if (isInRange(row + int64_t(x) * step))
                    out[x] = newAlpha;
        }
        report.RegionRow(y, area);
    }
    if (bitmap.PixelFormat() == px32RGB)
        bitmap.SynchronizeRGBA(false, false);
    channel.SyncFull();
}

// ---- Feathering ----

namespace {

// The highest alpha that a pixel may have at its distance from a transparent one. It rises by `step` from
// pixel to pixel, which may be less than one level.
class TRamp {
public:
    static constexpr uint32_t Level = 1 << 16;

    void Pass(uint8_t& alpha, uint32_t step) {
        // The limit falls to a lower alpha at once but rises only by `step`. With a step of 64
        // levels, the row 0, 255, 255, 255, 255 becomes 0, 64, 128, 192, 255. The first pixel
        // passes unchanged because the limit starts at 255.
        if (fLimit < alpha * Level) {
            fLimit = std::min(fLimit + step, 255 * Level);
            alpha = std::min(alpha, uint8_t(fLimit / Level));
        } else {
            fLimit = alpha * Level;
        }
    }

private:
    uint32_t fLimit = 255 * Level;
};

// Rows are limited in both directions first, then columns, working on the result of the rows. Both
// sets of passes together also cover pixels that are diagonal to a transparent one. The border of
// the area doesn't count as transparent, as each ramp starts at its highest value.
void LimitRises(TPXBitmap& alpha, const TRect& area, uint32_t step) {
    const int bands = GetImageProcThreadCount(area.Width(), area.Height());
    RunRowsInBands(area.Top, area.Bottom, bands, [&](int, int first, int end) {
        for (int y = first; y < end; ++y) {
            uint8_t* row = alpha.Scanline(y);
            TRamp toTheRight, toTheLeft;
            for (int x = area.Left; x < area.Right; ++x)
                toTheRight.Pass(row[x], step);
            for (int x = area.Right - 1; x >= area.Left; --x)
                toTheLeft.Pass(row[x], step);
        }
    });
    RunRowsInBands(area.Left, area.Right, bands, [&](int, int left, int right) {
        // Each band owns a range of columns and one ramp per column. It can so walk through memory
        // row by row, and no two bands write the same pixel.
        std::vector<TRamp> down(static_cast<size_t>(right - left)), up = down;
        auto pass = [&](std::vector<TRamp>& ramps, uint8_t* pixel) {
            for (TRamp& ramp : ramps)
                ramp.Pass(*pixel++, step);
        };
        for (int y = area.Top; y < area.Bottom; ++y)
            pass(down, alpha.Scanline(y) + left);
        for (int y = area.Bottom - 1; y >= area.Top; --y)
            pass(up, alpha.Scanline(y) + left);
    });
}

// Sets every pixel that isn't transparent to the mean of its four neighbours. Its own value replaces
// neighbours above and below the area, and beside the image.
void Soften(TPXBitmap& alpha, const TRect& area) {
    const int width = alpha.Width();
    // The means need the old values, but the rows are overwritten in place, so three copied rows
    // move down along with the loop. The area must not be empty, because its first row is read
    // here.
    std::vector<uint8_t> above, row(alpha.Scanline(area.Top), alpha.Scanline(area.Top) + width);
    above = row;
    for (int y = area.Top; y < area.Bottom; ++y) {
        uint8_t* out = alpha.Scanline(y);
        const uint8_t* below = alpha.Scanline(std::min(y + 1, area.Bottom - 1));
        std::vector<uint8_t> next(below, below + width);
        // A pixel of 255 with one transparent neighbour and three opaque ones becomes 765 / 4 =
        // 191. Transparent pixels are skipped, so the figure doesn't grow.
        for (int x = area.Left; x < area.Right; ++x)
            if (row[size_t(x)] != 0)
                out[x] = uint8_t((row[size_t(std::max(x - 1, 0))] + row[size_t(std::min(x + 1, width - 1))] +
                                  above[size_t(x)] + next[size_t(x)]) /
                                 4);
        above = std::move(row);
        row = std::move(next);
    }
}

}

void FeatherAlphaEdgesRect(TPXBitmap& bitmap, const TRect& region, int depth, bool smooth, double scale) {
    if (bitmap.IsEmpty() || (!bitmap.HasAlphaChannel() && bitmap.AlphaLocation() != iaRGBA))
        return;
    TPXBitmap& alpha = *bitmap.AlphaChannel();
    const TRect area = ClipToBitmap(region, alpha);
    if (!area.IsEmpty()) {
        if (depth > 0) {
            // A depth of 4 gives 64 levels per pixel and one of 512 half a level. A `scale` of 2
            // halves the rise and so doubles the width of the edge.
            const double rise = depth <= 256 ? 256 / depth : 256.0 / depth; // per pixel, in whole levels
            // The cap of 256 levels keeps the sum of limit and step in TRamp within 32 bits.
            LimitRises(alpha, area, uint32_t(std::min(rise / scale, 256.0) * TRamp::Level));
        }
        // A depth of 0 sets no ramp and only softens. A negative one does nothing unless `smooth`
        // is set.
        if (smooth || depth == 0)
            Soften(alpha, area);
    }
    alpha.SetFull(false);
}

}
