// Integer points, sizes and rectangles.
#pragma once

#include <cstdint>

#include <QPoint>
#include <QRect>
#include <QSize>

namespace pixolan {

struct TPoint {
    int X = 0;
    int Y = 0;

    friend bool operator==(const TPoint&, const TPoint&) = default;
    QPoint ToQt() const { return {X, Y}; }
};

struct TSize {
    int Width = 0;
    int Height = 0;

    friend bool operator==(const TSize&, const TSize&) = default;
};

// Whether `Right` and `Bottom` belong to the rectangle is documented where a rectangle is used.
struct TRect {
    int Left = 0;
    int Top = 0;
    int Right = 0;
    int Bottom = 0;

    // The methods take `Right` and `Bottom` as the first column and row outside.
    int Width() const { return Right - Left; }
    int Height() const { return Bottom - Top; }
    int64_t Area() const { return int64_t(Width()) * Height(); }
    bool IsEmpty() const { return Right <= Left || Bottom <= Top; }
    bool Contains(TPoint p) const { return p.X >= Left && p.X < Right && p.Y >= Top && p.Y < Bottom; }
    void Offset(int x, int y) {
        Left += x;
        Right += x;
        Top += y;
        Bottom += y;
    }
    QRect ToQt() const { return {Left, Top, Width(), Height()}; }

    friend bool operator==(const TRect&, const TRect&) = default;
};

// The rectangle of an origin and a size.
inline TRect Bounds(int left, int top, int width, int height) {
    return {left, top, left + width, top + height};
}

// The part that both rectangles share; all zeros when there is none.
inline TRect Intersection(const TRect& a, const TRect& b) {
    TRect r{a.Left > b.Left ? a.Left : b.Left, a.Top > b.Top ? a.Top : b.Top,
            a.Right < b.Right ? a.Right : b.Right, a.Bottom < b.Bottom ? a.Bottom : b.Bottom};
    return r.IsEmpty() ? TRect{} : r;
}

}
