#include "foundation/geometry.h"

namespace pixolan {

namespace {

// Counts how often the ray from (x, y) to the right crosses each sub-path, every one closed by itself. The
// upper end of an edge belongs to it, the lower end doesn't.
template <typename Points, typename IsMarker, typename Crosses>
bool IsInside(const Points& points, IsMarker isMarker, double y, Crosses crosses) {
    bool inside = false;
    size_t start = 0;
    while (start < points.size()) {
        size_t end = start;
        while (end < points.size() && !isMarker(points[end]))
            ++end;
        for (size_t i = start, j = end - 1; i < end; j = i++) {
            const auto &a = points[j], &b = points[i];
            if ((b.Y <= y && y < a.Y) || (a.Y <= y && y < b.Y))
                inside ^= crosses((double(a.X) - b.X) * (y - b.Y) / (double(a.Y) - b.Y) + b.X);
        }
        start = end + 1;
    }
    return inside;
}

}

bool PointInPolygon(int x, int y, std::span<const TPoint> points) {
    return IsInside(points, IsPointPathMarker, y, [x](double edgeX) { return x < edgeX; });
}

bool PointInDPolygon(double x, double y, std::span<const TDPoint> points) {
    return IsInside(points, IsDPointPathMarker, y, [x](double edgeX) { return x < edgeX; });
}

}
