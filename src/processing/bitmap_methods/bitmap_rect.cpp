// Copies rectangles of pixels from one bitmap to another.
#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "processing/rows/bits.h"

namespace pixolan {

namespace {

// One direction of a rectangle after clipping. Size 0 means that nothing is left to copy.
struct TRun {
    int Src, Dst, Size;
};

// A start left of the target also moves the source. A start left of the source counts as 0.
TRun ClipRun(int src, int dst, int64_t size, int srcSize, int dstSize) {
    // With src 5, dst -3 and size 10, the first three pixels fall outside the target, which leaves
    // src 8, dst 0 and size 7.
    if (dst < 0) {
        src = int(std::min<int64_t>(int64_t(src) - dst, INT32_MAX));
        size += dst;
        dst = 0;
    }
    src = std::max(src, 0);
    size = std::min<int64_t>({size, int64_t(srcSize) - src, int64_t(dstSize) - dst});
    // The size is negative if a start lies beyond the end of its image. It becomes 0, so that the
    // loops of the callers don't run.
    return {src, dst, int(std::max<int64_t>(size, 0))};
}

// Columns relative to the start of the clipped rectangle, not to the image.
struct TColumns {
    int First, Count;
};

// Returns the columns of row `i` that lie in the ellipse inside a rectangle.
TColumns EllipseRow(int i, int width, int height) {
    // `x` is the distance of the row from the middle. For height 5 and width 10, row 0 has x = -2
    // and a share of 1 - 16 / 36 = 0.56, so it gets 7 columns from column 1 on, and row 2 gets all
    // 10. Dividing by height + 1 keeps the first and last rows from shrinking to nothing.
    double x = i + 1 - (height + 1) / 2.0;
    double share = 1 - 4 * x * x / ((height + 1.0) * (height + 1.0));
    int count = int(std::nearbyint(width * std::sqrt(std::max(share, 0.0))));
    return {(width - count) / 2, count};
}

// `percent` scales the source for adding, subtracting and replacing, but has no effect on the
// maximum and minimum. At 0.5, source 100 and target 230 give 255 when added (280 is cut off) and
// 180 when subtracted. Replacing leaves the target alone where the source is 0.
uint8_t MergePixel(uint8_t source, uint8_t target, TPXMergeMethod method, double percent) {
    auto scaled = [&] { return std::clamp(std::nearbyint(percent * source), 0.0, 255.0); };
    switch (method) {
    case pxmmMax:
        return std::max(source, target);
    case pxmmMin:
        return std::min(source, target);
    case pxmmAdd:
        return uint8_t(std::min(255.0, scaled() + target));
    case pxmmSubtract:
        return uint8_t(std::max(0.0, target - scaled()));
    case pxmmReplaceWithSrc:
        return source != 0 ? uint8_t(scaled()) : target;
    }
    return target;
}

// A palette of nothing but black is taken as one that was not set yet. An empty palette passes the
// test, too.
bool IsPaletteBlack(const TPXBitmap& bitmap) {
    const TRGB* palette = bitmap.PaletteBuffer();
    return std::all_of(palette, palette + bitmap.PaletteLength(), [](TRGB color) { return color == TRGB{}; });
}

// Call this after a rectangle of the bitmap was written. It checks whether every sample still has the largest
// value.
void UpdateFull(TPXBitmap& bitmap, const TRun& x, const TRun& y) {
    // The flag can be cleared here but not raised, since rows outside the rectangle aren't looked
    // at. The loop stops at the first row with a smaller sample, and any format other than px8g
    // loses the flag at once.
    auto isFull = [&](int row) {
        const uint8_t* first = bitmap.Scanline(row) + x.Dst;
        return std::all_of(first, first + x.Size, [](uint8_t sample) { return sample == 255; });
    };
    for (int i = 0; i < y.Size && bitmap.Full(); ++i)
        bitmap.SetFull(bitmap.PixelFormat() == px8g && isFull(y.Dst + i));
}

}

void TPXBitmap::CopyRectTo(TPXBitmap& dest, int srcX, int srcY, int dstX, int dstY, int width, int height,
                           bool copyAlpha) const {
    CopyToEx(dest, srcX, srcY, dstX, dstY, width, height, copyAlpha);
}

// The alpha channels are handled first, as bitmaps of their own and with `copyAlpha` off, so the
// recursion ends there. `alphaMerge` affects just this part. Colours move between equal formats or
// from px1g to px24RGB.
void TPXBitmap::CopyToEx(TPXBitmap& dest, int srcX, int srcY, int dstX, int dstY, int width, int height,
                         bool copyAlpha, TPXMergeMethod alphaMerge, bool ellipticalCopy) const {
    if (width < 1 || height < 1)
        return;
    if (copyAlpha && HasAlphaChannel() && !dest.IsAlpha()) {
        const auto source = FittedAlphaChannel();
        TPXBitmap& target = *dest.AlphaChannel();
        bool isFull = source->Full() && target.Full();
        if (alphaMerge == pxmmReplaceWithSrc)
            source->CopyToEx(target, srcX, srcY, dstX, dstY, width, height, false, alphaMerge,
                             ellipticalCopy);
        else
            source->MergeRectTo(target, srcX, srcY, dstX, dstY, width, height, alphaMerge, 1, ellipticalCopy);
        target.SetFull(isFull);
    }

    TRun x = ClipRun(srcX, dstX, width, Width(), dest.Width());
    TRun y = ClipRun(srcY, dstY, height, Height(), dest.Height());
    TPXPixelFormat from = PixelFormat(), to = dest.PixelFormat();
    int pixelSize = BitCount() / 8;
    // If the rectangles overlap in one bitmap, the rows that are going to be overwritten are copied first.
    bool fromBelow = &dest == this && y.Dst > y.Src;
    for (int n = 0; n < y.Size && x.Size > 0; ++n) {
        // Moving rows 0 to 2 onto rows 1 to 3 runs in the order 2, 1, 0, so that row 1 is read
        // before row 0 replaces it. The ellipse follows `i`, the real row, and not the order.
        int i = fromBelow ? y.Size - 1 - n : n;
        TColumns run = ellipticalCopy ? EllipseRow(i, x.Size, y.Size) : TColumns{0, x.Size};
        int source = x.Src + run.First, target = x.Dst + run.First;
        if (from == px1g && to == px1g) {
            const uint8_t* bits = Scanline(y.Src + i);
            MoveBits({{bits, size_t((Width() + 7) / 8)}, source}, {dest.Scanline(y.Dst + i), target},
                     run.Count);
        } else if (from == px1g && to == px24RGB) {
            TRGB* pixels = dest.Row<TRGB>(y.Dst + i) + target;
            for (int k = 0; k < run.Count; ++k)
                pixels[k] = Pixels_px1g(source + k, y.Src + i) ? TRGB{255, 255, 255} : TRGB{};
        } else if (from == to) {
            // A shift to the side makes source and target overlap within one row, which memmove
            // allows and memcpy doesn't.
            memmove(dest.Scanline(y.Dst + i) + int64_t(target) * pixelSize,
                    GetSegment(y.Src + i, source, run.Count), size_t(run.Count) * pixelSize);
        }
    }
    if (from == px8p && to == px8p) {
        // The indexes were copied as they are and need the source's palette to show the same
        // colours. Replacing the palette would recolour the pixels outside the rectangle, so it
        // happens when there are none or when the old palette is still black.
        bool coversAll =
            !ellipticalCopy && x.Dst == 0 && y.Dst == 0 && x.Size == dest.Width() && y.Size == dest.Height();
        if (coversAll || IsPaletteBlack(dest))
            CopyPaletteTo(dest);
    }
    if (x.Size > 0)
        UpdateFull(dest, x, y);
    dest.Changed();
}

void TPXBitmap::MergeRectTo(TPXBitmap& dest, int srcX, int srcY, int dstX, int dstY, int width, int height,
                            TPXMergeMethod method, double mergePercent, bool ellipticalMerge) const {
    // Unless both bitmaps are px8g, the source goes into the target's alpha channel by way of
    // CopyToEx, where `method` and `mergePercent` play no part.
    if (PixelFormat() != px8g || dest.PixelFormat() != px8g) {
        if (TPXBitmap* channel = dest.AlphaChannel())
            CopyToEx(*channel, srcX, srcY, dstX, dstY, width, height, false, pxmmReplaceWithSrc,
                     ellipticalMerge);
        return;
    }
    TRun x = ClipRun(srcX, dstX, width, Width(), dest.Width());
    TRun y = ClipRun(srcY, dstY, height, Height(), dest.Height());
    // For 5 columns the centre is 2, so columns 0 and 4 have distance 1 and still lie on the
    // ellipse. A single row or column has centre 0 and gets distance 0 instead of a division by 0.
    // The small surplus in the comparison absorbs rounding at the edge.
    double centerX = (x.Size - 1) / 2.0, centerY = (y.Size - 1) / 2.0;
    auto isInside = [&](int column, int row) {
        double dx = centerX > 0 ? (column - centerX) / centerX : 0;
        double dy = centerY > 0 ? (row - centerY) / centerY : 0;
        return dx * dx + dy * dy <= 1 + 1e-12;
    };
    for (int i = 0; i < y.Size; ++i) {
        const uint8_t* source = GetSegment(y.Src + i, x.Src, x.Size);
        uint8_t* target = dest.Scanline(y.Dst + i) + x.Dst;
        for (int k = 0; k < x.Size; ++k)
            if (!ellipticalMerge || isInside(k, i))
                target[k] = MergePixel(source[k], target[k], method, mergePercent);
    }
    UpdateFull(dest, x, y);
    dest.Changed();
}

void TPXBitmap::MergeAlphaRectTo(TPXBitmap& dest, int srcX, int srcY, int dstX, int dstY, int width,
                                 int height, TPXMergeMethod method, double mergePercent) {
    if (IsAlpha() || dest.IsAlpha())
        return;
    AlphaChannel()->MergeRectTo(*dest.AlphaChannel(), srcX, srcY, dstX, dstY, width, height, method,
                                mergePercent);
    // MergeRectTo reports the change to the channel, and this call reports it to the image that
    // owns the channel.
    dest.Changed();
}

}
