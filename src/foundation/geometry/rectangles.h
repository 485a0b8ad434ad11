// Rectangles: corners in order, the box around two, margins, conversions, and where a line leaves one.
#pragma once

#include <algorithm>

#include "foundation/definitions/records.h"

namespace pixolan {

// Returns the rectangle with left not behind right and top not below bottom.
constexpr TRect OrderRect(const TRect& r) {
    return {std::min(r.Left, r.Right), std::min(r.Top, r.Bottom), std::max(r.Left, r.Right),
            std::max(r.Top, r.Bottom)};
}
constexpr TDRect OrderDRect(const TDRect& r) {
    return {std::min(r.Left, r.Right), std::min(r.Top, r.Bottom), std::max(r.Left, r.Right),
            std::max(r.Top, r.Bottom)};
}

constexpr TDPoint MiddleOf(const TDRect& box) {
    return {(box.Left + box.Right) / 2, (box.Top + box.Bottom) / 2};
}

// Returns the box around both rectangles; an empty one adds nothing.
inline TRect BoxAround(const TRect& a, const TRect& b) {
    if (a.IsEmpty() || b.IsEmpty())
        return a.IsEmpty() ? b : a;
    return {std::min(a.Left, b.Left), std::min(a.Top, b.Top), std::max(a.Right, b.Right),
            std::max(a.Bottom, b.Bottom)};
}

constexpr TRect Inflated(const TRect& r, int margin) {
    return {r.Left - margin, r.Top - margin, r.Right + margin, r.Bottom + margin};
}

// Returns the offset that moves `box` into `bounds`. If it doesn't fit, at least its left and top edges are
// inside.
constexpr TDPoint ShiftInto(const TDRect& box, const TDRect& bounds) {
    return {std::max(bounds.Left - box.Left, std::min(bounds.Right - box.Right, 0.0)),
            std::max(bounds.Top - box.Top, std::min(bounds.Bottom - box.Bottom, 0.0))};
}

constexpr TPXRectangle RectToRectangle(const TRect& r) {
    return {r.Left, r.Top, r.Right - r.Left, r.Bottom - r.Top};
}
// The corner is cut to whole numbers, the size rounded.
TPXRectangle DRectToRectangle(const TDRect& r);
constexpr TRect RectangleToRect(const TPXRectangle& q) {
    return {q.x, q.y, q.x + q.width, q.y + q.height};
}
constexpr bool PointInRectangle(const TPXRectangle& q, TPoint p) {
    return p.X >= q.x && p.X < int64_t(q.x) + q.width && p.Y >= q.y && p.Y < int64_t(q.y) + q.height;
}
// Returns where the line from the centre towards `p` meets the border, or the centre itself when `p` lies
// there.
TPoint RectBorderPointTowards(const TPXRectangle& q, TPoint p);

}
