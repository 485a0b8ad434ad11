// The area of similar colour around a point, as a mask or as an outline.

#include <algorithm>
#include <cstdlib>

#include "bitmap/mask/mask.h"
#include "processing/analysis/regions.h"
#include "processing/analysis/statistics.h"
#include "processing/analysis/trace_grid.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

namespace {

// Columns of one row, both ends included.
struct TSpan {
    int Row, First, Last;
};

// Tests whether a pixel is similar to the seed.
class TSeedTest {
public:
    TSeedTest(const TPXBitmap& bitmap, const TWandSeed& seed, bool checkAlpha)
        : fBitmap(bitmap), fHasPlainRows(bitmap.PixelFormat() == px24RGB && !bitmap.IsVirtual()),
          fAlpha(checkAlpha ? bitmap.AlphaChannelOpt() : nullptr), fTolerance(seed.Tolerance),
          fSkipsHidden(seed.SkipHidden && (bitmap.HasAlphaChannel() || bitmap.AlphaLocation() == iaRGBA)),
          fOpacities(bitmap) {
        const auto [x, y] = seed.Point;
        fIsHidden = fSkipsHidden && fOpacities.IsHidden(x, y);
        const int reach = std::min(seed.SampleSize / 2, 1 << 20);
        if (reach < 1) {
            fColor = bitmap.Pixels(x, y);
            fOpacity = fAlpha ? fAlpha->Scanline(y)[x] : 255;
        } else {
            const TRect square{x - reach, y - reach, x + reach + 1, y + reach + 1};
            fColor = CalcAverageColorSampled(bitmap, square, INT32_MAX, true).Color;
        }
    }

    bool operator()(int x, int y) const {
        if (fSkipsHidden && (fIsHidden || fOpacities.IsHidden(x, y)))
            return fIsHidden && fOpacities.IsHidden(x, y);
        const TRGB color = fHasPlainRows ? fBitmap.Row<TRGB>(y)[x] : fBitmap.Pixels(x, y);
        return IsNear(color.r, fColor.r) && IsNear(color.g, fColor.g) && IsNear(color.b, fColor.b) &&
               (!fAlpha || IsNear(fAlpha->Scanline(y)[x], fOpacity));
    }

private:
    bool IsNear(int a, int b) const { return std::abs(a - b) <= fTolerance; }

    const TPXBitmap& fBitmap;
    bool fHasPlainRows;
    const TPXBitmap* fAlpha;
    int fTolerance;
    bool fSkipsHidden;
    TOpacities fOpacities;
    bool fIsHidden = false;
    TRGB fColor;
    int fOpacity = 255;
};

// Heckbert's seed fill: each span that is found starts a search in the next row. Where it is longer than the
// span that led to it, it also starts a search back in the previous row.
std::vector<TSpan> FindConnectedSpans(const TPXBitmap& bitmap, const TWandSeed& seed, bool checkAlpha) {
    if (!WholeBitmap(bitmap).Contains(seed.Point))
        return {};
    const int width = bitmap.Width(), height = bitmap.Height();
    const TSeedTest matches(bitmap, seed, checkAlpha);
    std::vector<bool> visited(size_t(width) * size_t(height));
    struct TSearch {
        TSpan Span;
        int Direction;
    };
    // The search also begins below the seed: the sampled colour may differ from the seed's own colour, and
    // still match the pixel below.
    const auto [seedX, seedY] = seed.Point;
    std::vector<TSearch> searches{{{seedY + 1, seedX, seedX}, 1}, {{seedY, seedX, seedX}, -1}};
    std::vector<TSpan> found;
    while (!searches.empty()) {
        const TSpan range = searches.back().Span;
        const int direction = searches.back().Direction, y = range.Row;
        searches.pop_back();
        if (y < 0 || y >= height)
            continue;
        const auto seen = visited.begin() + int64_t(y) * width;
        auto isNew = [&](int x) { return !seen[x] && matches(x, y); };
        for (int x = range.First; x <= range.Last; ++x) {
            if (!isNew(x))
                continue;
            int first = x;
            while (first > 0 && isNew(first - 1))
                --first;
            while (x + 1 < width && isNew(x + 1))
                ++x;
            std::fill(seen + first, seen + x + 1, true);
            found.push_back({y, first, x});
            searches.push_back({{y + direction, first, x}, direction});
            if (first < range.First)
                searches.push_back({{y - direction, first, range.First - 1}, -direction});
            if (x > range.Last)
                searches.push_back({{y - direction, range.Last + 1, x}, -direction});
        }
    }
    return found;
}

// The result includes its right and bottom, like `limits`.
TRect Grown(TSpan span, int by, const TRect& limits) {
    return {std::max(span.First - by, limits.Left), std::max(span.Row - by, limits.Top),
            std::min(span.Last + by, limits.Right), std::min(span.Row + by, limits.Bottom)};
}

// Has the same effect as SetPixel for each pixel. The rectangles of a mask are different: with one bit per
// pixel only the value 1 selects, and clearing widens the box.
void SetMaskPixels(TPXMask& mask, const TRect& rect, int value) {
    const TRect box = mask.Box();
    mask.SetRectangle(rect, mask.BitsPerPixel() == 1 ? value != 0 : value);
    if (value == 0)
        mask.SetBox(box);
}

// Returns the open cell that is nearest to the upper left corner, and the first one if several are equally
// near.
TPoint FindOutlineStart(const TTraceGrid& grid, TSize cells) {
    constexpr int corner = TTraceGrid::Margin - 1;
    TPoint start;
    int64_t nearest = INT64_MAX;
    for (int64_t down = 0; down <= cells.Height && down * down < nearest; ++down)
        for (int64_t across = 0; across <= cells.Width && down * down + across * across < nearest; ++across)
            if (const TPoint cell{corner + int(across), corner + int(down)}; grid.IsOpen(cell)) {
                start = cell;
                nearest = down * down + across * across;
            }
    return start;
}

}

void MagicWandFloodMask(const TPXBitmap& bitmap, const TWandSeed& seed, TPXMask& mask, int value) {
    const TRect image{0, 0, bitmap.Width() - 1, bitmap.Height() - 1};
    for (TSpan span : FindConnectedSpans(bitmap, seed, false))
        SetMaskPixels(mask, Grown(span, seed.MaxFilter, image), value);
}

void SelectColorRangeMask(const TPXBitmap& bitmap, const TWandSeed& seed, TPXMask& mask, int value) {
    if (!WholeBitmap(bitmap).Contains(seed.Point))
        return;
    const TSeedTest matches(bitmap, seed, false);
    for (int y = 0, width = bitmap.Width(); y < bitmap.Height(); ++y)
        for (int x = 0; x < width; ++x) {
            const int first = x;
            while (x < width && matches(x, y))
                ++x;
            if (x > first)
                SetMaskPixels(mask, {first, y, x - 1, y}, value);
        }
}

std::vector<TPoint> MagicWandOutline(const TPXBitmap& bitmap, const TWandSeed& seed) {
    constexpr int scale = 4;
    const std::vector<TSpan> spans = FindConnectedSpans(bitmap, seed, seed.CheckAlpha);
    if (spans.empty())
        return {};
    TRect box{INT32_MAX, INT32_MAX, 0, 0};
    for (TSpan span : spans)
        box = {std::min(box.Left, span.First), std::min(box.Top, span.Row), std::max(box.Right, span.Last),
               std::max(box.Bottom, span.Row)};
    const TSize size{box.Width() + 1, box.Height() + 1};
    TTraceGrid grid(size, scale, TTraceGrid::TSide::Outside);
    for (TSpan span : spans) {
        const TRect pixels = Grown(span, seed.MaxFilter, box);
        for (int y = pixels.Top; y <= pixels.Bottom; ++y)
            std::fill_n(grid.PixelRow(y - box.Top) + (pixels.Left - box.Left), pixels.Width() + 1, 1);
    }

    TPoint cell = FindOutlineStart(grid, {size.Width * scale, size.Height * scale});
    const TPXChainCode chain = grid.Trace(cell);
    std::vector<TPoint> points;
    char previous = 0;
    for (char code : chain.Code()) {
        if (std::exchange(previous, code) != code)
            points.push_back({box.Left + (cell.X - 1) / scale, box.Top + (cell.Y - 1) / scale});
        const TPoint step = TPXChainCode::StepOf(code);
        cell = {cell.X + step.X, cell.Y + step.Y};
    }
    return points;
}

}
