#include "foundation/geometry/rectangles.h"

#include <cmath>

namespace pixolan {

TPXRectangle DRectToRectangle(const TDRect& r) {
    return {RoundCoordinate(std::trunc(r.Left)), RoundCoordinate(std::trunc(r.Top)),
            RoundCoordinate(r.Width()), RoundCoordinate(r.Height())};
}

TPoint RectBorderPointTowards(const TPXRectangle& q, TPoint p) {
    TPoint center{q.x + q.width / 2, q.y + q.height / 2};
    double halfWidth = q.width / 2, halfHeight = q.height / 2;
    double dx = double(p.X) - center.X, dy = double(p.Y) - center.Y;
    if (dx == 0 && dy == 0)
        return center;
    // The nearer of the two borders that the line runs to.
    double toSide = dx == 0 ? INFINITY : halfWidth / std::abs(dx);
    double toTopOrBottom = dy == 0 ? INFINITY : halfHeight / std::abs(dy);
    double part = std::min(toSide, toTopOrBottom);
    return {int(center.X + dx * part), int(center.Y + dy * part)};
}

}
