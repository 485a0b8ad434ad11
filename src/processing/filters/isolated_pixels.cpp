// Gives small clusters of pixels the colour of their surroundings.
#include <algorithm>
#include <array>
#include <climits>
#include <optional>
#include <vector>

#include "processing/filters/hidden_colors.h"
#include "processing/filters/noise.h"
#include "processing/rows/bands.h"
#include "processing/rows/row_conversion.h"
#include "processing/rows/scratch.h"

namespace pixolan {

namespace {

// Collects connected pixels, but no more than are allowed. Larger clusters never shrink while small ones are
// removed, so their pixels are marked, and each is visited only once.
class TClusters {
public:
    TClusters(const TPXBitmap& bitmap, int maxPixels, bool diagonals)
        : fWidth(bitmap.Width()), fHeight(bitmap.Height()), fMaxPixels(size_t(maxPixels)),
          fWayStep(diagonals ? 1 : 2), fMarks(int64_t(fWidth) * fHeight) {
        std::fill_n(fMarks.Data(), int64_t(fWidth) * fHeight, Unknown);
    }

    // Returns the cluster in the order in which it is walked, depth first, or nothing if it is too large.
    // `belongs` tells whether a pixel has the seed's colour.
    template <typename TBelongs>
    const std::vector<TPoint>& Collect(TPoint seed, TBelongs belongs);

    // Marks a cluster that can't be removed.
    void Keep(const std::vector<TPoint>& cluster) { SetMarks(cluster, Large); }

private:
    enum TMark : uint8_t { Unknown, Walked, Large };
    // Every second way leads to a side, the others to a corner.
    static constexpr std::array<TPoint, 8> Ways{
        {{-1, -1}, {0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}}};

    uint8_t& Mark(TPoint p) { return fMarks.Data()[int64_t(p.Y) * fWidth + p.X]; }
    void SetMarks(const std::vector<TPoint>& points, TMark mark) {
        for (TPoint p : points)
            Mark(p) = mark;
    }

    struct TStep {
        TPoint Point;
        size_t NextWay;
    };
    int fWidth;
    int fHeight;
    size_t fMaxPixels;
    size_t fWayStep;
    TScratch<uint8_t> fMarks;
    std::vector<TPoint> fCluster;
    std::vector<TStep> fPath;
};

template <typename TBelongs>
const std::vector<TPoint>& TClusters::Collect(TPoint seed, TBelongs belongs) {
    fCluster.clear();
    if (Mark(seed) == Large)
        return fCluster;
    fPath.clear();
    auto visit = [this](TPoint point) {
        Mark(point) = Walked;
        fCluster.push_back(point);
        fPath.push_back({point, fWayStep - 1});
    };
    visit(seed);
    bool isLarge = false;
    while (!fPath.empty() && !isLarge) {
        TStep& step = fPath.back();
        if (step.NextWay >= Ways.size()) {
            fPath.pop_back();
            continue;
        }
        const TPoint way = Ways[step.NextWay];
        step.NextWay += fWayStep;
        const TPoint next{step.Point.X + way.X, step.Point.Y + way.Y};
        if (next.X < 0 || next.Y < 0 || next.X >= fWidth || next.Y >= fHeight || Mark(next) == Walked ||
            !belongs(next))
            continue;
        isLarge = Mark(next) == Large || fCluster.size() == fMaxPixels;
        if (!isLarge)
            visit(next);
    }
    SetMarks(fCluster, isLarge ? Large : Unknown);
    if (isLarge)
        fCluster.clear();
    return fCluster;
}

// Returns the most similar of the nearest pixels that have another colour.
std::optional<TRGB> NearestOtherColor(const TPXBitmap& bitmap, TPoint at) {
    const int width = bitmap.Width(), height = bitmap.Height();
    const TRGB own = bitmap.Row<TRGB>(at.Y)[at.X];
    const int farthest = std::max({at.X, at.Y, width - 1 - at.X, height - 1 - at.Y});
    std::optional<TRGB> nearest;
    int smallest = INT_MAX;
    for (int radius = 1; radius <= farthest && !nearest; ++radius)
        for (int column = -radius; column <= radius; ++column) {
            const int x = at.X + column;
            if (x < 0 || x >= width)
                continue;
            // The columns between the outermost two have only their ends on the ring.
            const int step = std::abs(column) == radius ? 1 : 2 * radius;
            for (int y = at.Y - radius; y <= at.Y + radius; y += step) {
                if (y < 0 || y >= height)
                    continue;
                const TRGB color = bitmap.Row<TRGB>(y)[x];
                const int r = color.r - own.r, g = color.g - own.g, b = color.b - own.b;
                const int distance = r * r + g * g + b * b;
                if (distance > 0 && distance < smallest) {
                    smallest = distance;
                    nearest = color;
                }
            }
        }
    return nearest;
}

}

void RemoveIsolatedPixels1Bit(TPXBitmap& bitmap, const TRect& region, bool noiseIsWhite, int maxPixels,
                              bool diagonals, const TPercentEvent& onPercent) {
    if (maxPixels < 1 || bitmap.PixelFormat() != px1g)
        return;
    const TRect area = ClipToBitmap(region, bitmap);
    SpreadVisibleColors(bitmap, area);
    TClusters clusters(bitmap, maxPixels, diagonals);
    auto isNoise = [&](TPoint p) { return GetBufferBit(bitmap.Scanline(p.Y), p.X) == noiseIsWhite; };
    TPercentReporter report(onPercent);
    for (int y = area.Top; y < area.Bottom; ++y) {
        for (int x = area.Left; x < area.Right; ++x)
            if (isNoise({x, y}))
                for (TPoint p : clusters.Collect({x, y}, isNoise))
                    if (area.Contains(p))
                        SetBufferBit(bitmap.Scanline(p.Y), p.X, !noiseIsWhite);
        report.RegionRow(y, area);
    }
}

void RemoveIsolatedPixelsBitmap(TPXBitmap& bitmap, const TRect& region, int maxPixels, bool diagonals,
                                const TPercentEvent& onPercent) {
    const TRect area = ClipToBitmap(region, bitmap);
    if (maxPixels < 1 || bitmap.PixelFormat() != px24RGB || area.Width() < 3)
        return;
    SpreadVisibleColors(bitmap, area);
    TClusters clusters(bitmap, maxPixels, diagonals);
    TPercentReporter report(onPercent);
    for (int y = area.Top; y < area.Bottom; ++y) {
        for (int x = area.Left; x < area.Right; ++x) {
            const TRGB color = bitmap.Row<TRGB>(y)[x];
            const std::vector<TPoint>& cluster =
                clusters.Collect({x, y}, [&](TPoint p) { return bitmap.Row<TRGB>(p.Y)[p.X] == color; });
            for (TPoint p : cluster) {
                if (!area.Contains(p))
                    continue;
                // A picture of a single colour has no other colour.
                const std::optional<TRGB> other = NearestOtherColor(bitmap, p);
                if (!other) {
                    clusters.Keep(cluster);
                    break;
                }
                bitmap.Row<TRGB>(p.Y)[p.X] = *other;
            }
        }
        report.RegionRow(y, area);
    }
}

}
