/*
 * Changes the pixels of a mask with 1 or 8 bits per pixel: it fills rectangles, ellipses and
 * polygons, and inverts, crops or lowers what is selected. Shapes are broken into horizontal
 * spans, which FillSpan clips to the mask and writes. Besides its pixels, a mask keeps a bounding
 * box and the flag fFull, and both have to follow the changes. Filling extends the box with
 * GrowBox, while the operations on the existing selection change pixels first and then call
 * SyncRect and SyncFull; CombineWithAlpha leaves the former to its caller's choice.
 */
#include <algorithm>
#include <cstdlib>

#include "bitmap/mask/mask.h"
#include "foundation/geometry/geometry.h"
#include "foundation/storage/bits.h"

namespace pixolan {

namespace {

// Returns half the width of each row of an ellipse, from its middle to its tip. Follows the outline from the
// side up to the point where its slope is 1, then from the tip down to the same point.
std::vector<int> EllipseRows(int64_t radiusX, int64_t radiusY) {
    // Rows that neither walk reaches keep 0. Radii of 2 and 2 give {2, 2, 1}: the first walk sets
    // rows 0 and 1, the second widens row 2 from 0 to 1.
    std::vector<int> halfWidths(size_t(radiusY) + 1);
    auto pass = [&](int64_t x, int64_t y) {
        int& half = halfWidths[size_t(y)];
        // The second walk can meet a row several times with a growing x, so the widest one counts.
        half = std::max(half, int(x));
    };
    const int64_t stepX = 2 * radiusY * radiusY, stepY = 2 * radiusX * radiusX;

    // `error` is radiusY² * x² + radiusX² * y² - radiusX² * radiusY², which is 0 on the outline.
    // changeX and changeY are what the next step in x or y adds to it, so the loops get by with
    // additions.
    int64_t x = radiusX, y = 0, error = 0;
    int64_t changeX = radiusY * radiusY * (1 - 2 * radiusX), changeY = radiusX * radiusX;
    while (stepX * x >= stepY * y && x >= 0 && y <= radiusY) {
        pass(x, y++);
        error += changeY;
        changeY += stepY;
        // Steps inward only if that brings `error` nearer to 0 than staying would.
        if (2 * error + changeX > 0) {
            --x;
            error += changeX;
            changeX += stepX;
        }
    }
    x = error = 0;
    y = radiusY;
    changeX = radiusY * radiusY;
    changeY = radiusX * radiusX * (1 - 2 * radiusY);
    while (stepY * y >= stepX * x && y >= 0 && x <= radiusX) {
        pass(x++, y);
        error += changeX;
        changeX += stepX;
        if (2 * error + changeY > 0) {
            --y;
            error += changeY;
            changeY += stepY;
        }
    }
    return halfWidths;
}

// An edge covers the rows from its upper end to the one above its lower end.
struct TEdge {
    int64_t Top, Bottom, X, Width;

    TEdge(TPoint a, TPoint b) {
        TPoint upper = a.Y < b.Y ? a : b, lower = a.Y < b.Y ? b : a;
        // Coordinates beyond any image could overflow below.
        constexpr int Farthest = 1 << 29;
        // With both ends within 2^29 of 0, the product in ColumnAt is at most 2^61.
        auto limit = [&](int value) { return std::clamp(value, -Farthest, Farthest); };
        Top = limit(upper.Y);
        Bottom = limit(lower.Y);
        X = limit(upper.X);
        Width = limit(lower.X) - X;
    }
    // Returns the rounded column, halves toward the upper end.
    int64_t ColumnAt(int64_t y) const {
        int64_t height = Bottom - Top;
        // With a Width of 3 and a height of 2, the edge has moved 1.5 columns after one row, and
        // (6 + 1) / 4 gives 1. The height must not be 0, which FillPolygon ensures by dropping
        // level edges.
        int64_t moved = (2 * std::abs(Width) * (y - Top) + height - 1) / (2 * height);
        return Width < 0 ? X - moved : X + moved;
    }
};

}

// Fills the columns from xFrom to xTo, both included, as far as they lie in the mask, and returns
// their number. The bounding box is left to the caller.
int TPXMask::FillSpan(int alpha, int xFrom, int y, int xTo) {
    xFrom = std::max(xFrom, 0);
    xTo = std::min(xTo, fWidth - 1);
    if (y < 0 || y >= fHeight || xTo < xFrom)
        return 0;
    uint8_t* row = GetScanline(y);
    if (fBitsPerPixel == 1) {
        // In a 1-bit mask only an alpha of 1 sets bits; other values clear them.
        FillBits(row, xFrom, xTo, alpha == 1);
        // A span can turn fFull off but not on, since it knows nothing of the other pixels.
        fFull = fFull && alpha == 1;
    } else {
        std::fill(row + xFrom, row + xTo + 1, uint8_t(alpha));
        fFull = fFull && uint8_t(alpha) == 255;
    }
    return xTo - xFrom + 1;
}

void TPXMask::SetRectangle(const TRect& rect, int alpha) {
    int written = 0;
    // All rows are clipped to the same columns, so the count of the last one speaks for the
    // others.
    for (int y = std::max(rect.Top, 0); y <= std::min(rect.Bottom, fHeight - 1); ++y)
        written = FillSpan(alpha, rect.Left, y, rect.Right);
    if (written > 0)
        GrowBox(rect.Left, rect.Top, rect.Right, rect.Bottom);
}

void TPXMask::SetRectangle(int x1, int y1, int x2, int y2, int alpha) {
    SetRectangle({x1, y1, x2, y2}, alpha);
}

void TPXMask::SetEllipse(int centerX, int centerY, int width, int height, int alpha) {
    constexpr int LargestRadius = 1 << 20; // the terms of the outline stay within 64 bits
    // A width of 10 gives a radius of 5 and so 11 columns, because the centre has a column of its
    // own.
    const int radiusX = std::min(width / 2, LargestRadius), radiusY = std::min(height / 2, LargestRadius);
    // Adds in 64 bits, since the centre can be anywhere. An ellipse that passes this test has its
    // centre near enough to the mask for the int sums below.
    auto isOutside = [](int64_t center, int radius, int size) {
        return center + radius < 0 || center - radius >= size;
    };
    if (width < 0 || height < 0 || isOutside(centerX, radiusX, fWidth) ||
        isOutside(centerY, radiusY, fHeight))
        return;
    GrowBox(centerX - radiusX, centerY - radiusY, centerX + radiusX, centerY + radiusY);
    const std::vector<int> halfWidths = EllipseRows(radiusX, radiusY);
    for (int y = 0; y <= radiusY; ++y) {
        int half = halfWidths[size_t(y)];
        FillSpan(alpha, centerX - half, centerY + y, centerX + half);
        FillSpan(alpha, centerX - half, centerY - y, centerX + half);
    }
}

// Draws several polygons, divided by points whose X is a path marker. Each takes the next of
// `alphas`, and the last one repeats: {255, 128} gives three polygons 255, 128 and 128. Two
// markers in a row enclose no polygon and use up no alpha.
void TPXMask::DrawPolygon(int alpha, std::span<const TPoint> points, std::span<const int> alphas) {
    while (!points.empty()) {
        auto end =
            std::find_if(points.begin(), points.end(), [](TPoint p) { return IsPathMarkerValue(p.X); });
        size_t count = size_t(end - points.begin());
        if (count > 0) {
            FillPolygon(alphas.empty() ? alpha : alphas.front(), points.first(count));
            alphas = alphas.subspan(alphas.size() > 1 ? 1 : 0);
        }
        // Skips the marker as well. The last polygon may have none behind it, hence the limit.
        points = points.subspan(std::min(count + 1, points.size()));
    }
    SyncFull();
}

// Fills by the even-odd rule. Right and lower edges are left out, so that neighbours don't overlap.
void TPXMask::FillPolygon(int alpha, std::span<const TPoint> points) {
    std::vector<TEdge> edges;
    for (size_t i = 0; i < points.size(); ++i) {
        TEdge edge(points[i], points[(i + 1) % points.size()]);
        // Level edges cover no row, and ColumnAt would divide by their height of 0.
        if (edge.Top < edge.Bottom)
            edges.push_back(edge);
    }
    std::sort(edges.begin(), edges.end(), [](const TEdge& a, const TEdge& b) { return a.Top < b.Top; });

    std::vector<TEdge> active;
    std::vector<int64_t> crossings;
    int written = 0;
    auto next = edges.begin();
    for (int y = 0; y < fHeight && (next != edges.end() || !active.empty()); ++y) {
        // The edges are sorted by Top, so each is taken up once. Those that begin above the mask
        // join at row 0; the ones that also end above it are dropped before ColumnAt is asked.
        for (; next != edges.end() && next->Top <= y; ++next)
            active.push_back(*next);
        std::erase_if(active, [y](const TEdge& edge) { return edge.Bottom <= y; });
        crossings.clear();
        for (const TEdge& edge : active)
            crossings.push_back(edge.ColumnAt(y));
        std::sort(crossings.begin(), crossings.end());
        // A closed outline crosses a row an even number of times, and the inside lies between the
        // two crossings of a pair. Crossings at 2 and 5 fill the columns 2 to 4.
        for (size_t i = 0; i + 1 < crossings.size(); i += 2)
            written |= FillSpan(alpha, int(crossings[i]), y, int(crossings[i + 1]) - 1);
    }
    // Clearing pixels can't extend the selection, so the box stays.
    if (written == 0 || alpha == 0)
        return;
    auto [left, right] =
        std::minmax_element(points.begin(), points.end(), [](TPoint a, TPoint b) { return a.X < b.X; });
    auto [top, bottom] =
        std::minmax_element(points.begin(), points.end(), [](TPoint a, TPoint b) { return a.Y < b.Y; });
    GrowBox(left->X, top->Y, right->X - 1, bottom->Y - 1);
}

void TPXMask::Negative(int maxValue) {
    if (IsEmpty())
        return;
    // With a maxValue of 100, 30 becomes 70 and 200 becomes 0. A 1-bit mask is inverted for any
    // maxValue but 0, which clears it.
    for (int y = 0; y < fHeight; ++y) {
        uint8_t* row = GetScanline(y);
        if (fBitsPerPixel == 1)
            std::transform(row, row + fRowLen, row,
                           [=](uint8_t byte) { return uint8_t(maxValue != 0 ? ~byte : 0); });
        else
            std::transform(row, row + fWidth, row,
                           [=](uint8_t byte) { return uint8_t(std::max(maxValue - byte, 0)); });
    }
    SyncRect();
    SyncFull();
}

void TPXMask::Intersect(int x1, int y1, int x2, int y2) {
    if (IsEmpty())
        return;
    TRect box = Box();
    // Keeps the columns x1 to x2 and the rows y1 to y2, ends included, and clears the rest of the
    // box. A reversed range keeps nothing.
    for (int y = box.Top; y <= box.Bottom; ++y) {
        if (y < y1 || y > y2 || x2 < x1) {
            FillSpan(0, box.Left, y, box.Right);
            continue;
        }
        if (x1 > box.Left)
            FillSpan(0, box.Left, y, std::min(x1 - 1, box.Right));
        if (x2 < box.Right)
            FillSpan(0, std::max(x2 + 1, box.Left), y, box.Right);
    }
    SyncRect();
    SyncFull();
}

void TPXMask::CombineWithAlpha(const TPXBitmap& sourceAlpha, int x, int y, bool synchronizeBoundingRect) {
    if (sourceAlpha.PixelFormat() != px8g && sourceAlpha.PixelFormat() != px8p)
        return;
    // `x` and `y` tell where the source's top left corner lies in the mask. Mask pixels that the
    // source doesn't cover stay unchanged.
    int firstColumn = std::max(-x, 0),
        lastColumn = int(std::min<int64_t>(sourceAlpha.Width(), int64_t(fWidth) - x));
    for (int row = std::max(-y, 0); row < sourceAlpha.Height() && row + y < fHeight; ++row) {
        const uint8_t* source = sourceAlpha.Scanline(row);
        uint8_t* target = GetScanline(row + y);
        for (int column = firstColumn; column < lastColumn; ++column) {
            // An 8-bit mask takes the lower of the two values. In a 1-bit mask only a source value
            // of 0 clears the bit. The leftmost pixel is the highest bit, so column 10 is bit 0x20
            // of byte 1.
            int i = column + x;
            if (fBitsPerPixel == 8)
                target[i] = std::min(target[i], source[column]);
            else if (source[column] == 0)
                target[i / 8] &= uint8_t(~(0x80 >> (i % 8)));
        }
    }
    // Without this, the box can be larger than what is left of the selection.
    if (synchronizeBoundingRect)
        SyncRect();
    SyncFull();
}

}
