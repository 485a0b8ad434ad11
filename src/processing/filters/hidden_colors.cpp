/*
 * Gives fully transparent pixels the colour of a visible pixel nearby and leaves their opacity
 * alone. Spread first finds a lender for each pixel of the whole bitmap, in two passes over a
 * table of distances, and then copies colours within the region. The variants of
 * SpreadVisibleColors differ in where the opacity comes from. WithVisibleColors serves callers
 * that may not change their bitmap, and copies it only if something is hidden.
 */
#include "processing/filters/hidden_colors.h"

#include <cstring>

#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"
#include "processing/rows/row_conversion.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

// The pixel from which another one takes its colour.
struct TLender {
    int Distance;
    uint32_t Index; // in reading order
};

// Half the maximum, so that adding a step to it can't overflow.
constexpr int NoLender = INT32_MAX / 2;

template <typename TOpacityOf>
bool HidesColors(const TPXBitmap& bitmap, const TOpacityOf& opacityOf) {
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            if (opacityOf(x, y) == 0)
                return true;
    return false;
}

void CopyColor(TPXBitmap& bitmap, TPoint from, TPoint to) {
    uint8_t *source = bitmap.Scanline(from.Y), *target = bitmap.Scanline(to.Y);
    const int64_t step = bitmap.BitCount() / 8;
    if (step == 0)
        SetBufferBit(target, to.X, GetBufferBit(source, from.X));
    else // the fourth byte of px32RGB may be the alpha
        std::memcpy(target + to.X * step, source + from.X * step,
                    bitmap.PixelFormat() == px32RGB ? 3 : size_t(step));
}

template <typename TOpacityOf>
void Spread(TPXBitmap& bitmap, const TRect& region, const TOpacityOf& opacityOf) {
    if (!HidesColors(bitmap, opacityOf))
        return;
    const int width = bitmap.Width(), height = bitmap.Height();
    // Covers the whole bitmap, as a lender may lie outside the region.
    TScratch<TLender> lenders(int64_t(width) * height);
    auto lenderOf = [&](int x, int y) -> TLender& { return lenders.Data()[int64_t(y) * width + x]; };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // The colour of a hardly visible pixel is mostly rounding, so more opaque ones are preferred.
            const int opacity = opacityOf(x, y);
            // Low opacity counts as extra distance: opacity 255 starts at 0 and opacity 1 at 254 /
            // 16 = 15, so an opaque pixel up to 14 steps away from it is preferred.
            lenderOf(x, y) = {opacity == 0 ? NoLender : (255 - opacity) / 16,
                              uint32_t(int64_t(y) * width + x)};
        }
    auto askNeighbour = [&](TLender& own, int x, int y) {
        if (x < 0 || y < 0 || x >= width || y >= height)
            return;
        if (const TLender& other = lenderOf(x, y); other.Distance + 1 < own.Distance)
            own = {other.Distance + 1, other.Index};
    };
    // This pass carries lenders right and down, the next one left and up. Both rely on neighbours
    // that were settled just before, so the directions of the loops matter.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            askNeighbour(lenderOf(x, y), x - 1, y);
            askNeighbour(lenderOf(x, y), x, y - 1);
        }
    for (int y = height - 1; y >= 0; --y)
        for (int x = width - 1; x >= 0; --x) {
            askNeighbour(lenderOf(x, y), x + 1, y);
            askNeighbour(lenderOf(x, y), x, y + 1);
        }
    // Lenders are never fully transparent themselves, so no colour is overwritten before it is
    // lent. If nothing is visible, the distances stay at NoLender and the bitmap is unchanged.
    const TRect area = ClipToBitmap(region, bitmap);
    for (int y = area.Top; y < area.Bottom; ++y)
        for (int x = area.Left; x < area.Right; ++x)
            if (const TLender& lender = lenderOf(x, y); opacityOf(x, y) == 0 && lender.Distance < NoLender)
                CopyColor(bitmap, {int(lender.Index % unsigned(width)), int(lender.Index / unsigned(width))},
                          {x, y});
}

}

void SpreadVisibleColors(TPXBitmap& bitmap, const TRect& region) {
    if (const TOpacities opacities(bitmap); opacities.MayHide())
        Spread(bitmap, region, opacities);
}

void SpreadVisibleColors(TPXBitmap& bitmap) {
    SpreadVisibleColors(bitmap, WholeBitmap(bitmap));
}

void SpreadVisibleColors(TPXBitmap& colors, const TPXBitmap& alpha) {
    // Reads one byte per pixel, so `alpha` must be at least as large as `colors`.
    Spread(colors, WholeBitmap(colors), [&](int x, int y) { return alpha.Scanline(y)[x]; });
}

std::shared_ptr<const TPXBitmap> WithVisibleColors(const TPXBitmap& bitmap) {
    // The pointer owns nothing here, so the result must not outlive `bitmap`.
    if (const TOpacities opacities(bitmap); !opacities.MayHide() || !HidesColors(bitmap, opacities))
        return {std::shared_ptr<void>(), &bitmap}; // borrowed
    auto copy = std::make_shared<TPXBitmap>(bitmap);
    SpreadVisibleColors(*copy);
    return copy;
}

}
