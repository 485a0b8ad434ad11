#include "foundation/geometry/curves.h"

#include <algorithm>
#include <limits>

namespace pixolan {

namespace {

// Returns the squared distance to the infinite line through a and b.
double LineSqrDistance(TDPoint p, TDPoint a, TDPoint b) {
    TDPoint line = DSub(b, a), way = DSub(p, a);
    double length = DLengthSqr(line), cross = way.X * line.Y - line.X * way.Y;
    return length == 0 ? DLengthSqr(way) : cross * cross / length;
}

double SegmentSqrDistance(TDPoint p, TDPoint a, TDPoint b) {
    TDPoint line = DSub(b, a);
    double length = DLengthSqr(line);
    double along = length == 0 ? 0 : std::clamp(DDot(DSub(p, a), line) / length, 0.0, 1.0);
    return DistanceSqr(p, DAdd(a, DScale(line, along)));
}

// A ring of points from which single ones are removed.
class TSimplifyRing {
public:
    TSimplifyRing(std::span<const TDPoint> points, bool closed)
        : fPoints(points), fNodes(points.size()), fClosed(closed) {
        for (size_t i = 0; i < fNodes.size(); ++i) {
            fNodes[i].Previous = (i + fNodes.size() - 1) % fNodes.size();
            fNodes[i].Next = (i + 1) % fNodes.size();
        }
        for (size_t i = 0; i < fNodes.size(); ++i)
            Measure(i);
    }

    TPXDPointArray Simplify(double toleranceSqr) {
        size_t current = 0, last = fNodes[0].Previous, count = fNodes.size();
        while (current != last) {
            const TNode node = fNodes[current];
            if (IsEnd(current) || node.DistanceSqr > toleranceSqr ||
                node.DistanceSqr > fNodes[node.Next].DistanceSqr) {
                current = node.Next;
                continue;
            }
            fNodes[node.Previous].Next = node.Next;
            fNodes[node.Next].Previous = node.Previous;
            --count;
            // Points that were kept before may be removable now, so the walk goes once more around the ring.
            last = node.Previous;
            current = node.Next;
            if (fNodes[last].Next == fNodes[last].Previous)
                break;
            Measure(last);
            Measure(current);
        }
        if (count < (fClosed ? 3u : 2u))
            return {};
        TPXDPointArray result;
        for (size_t i = fClosed ? current : 0; result.size() < count; i = fNodes[i].Next)
            result.push_back(fPoints[i]);
        return result;
    }

private:
    struct TNode {
        double DistanceSqr = 0; // from the line through both neighbours
        size_t Previous = 0;
        size_t Next = 0;
    };

    bool IsEnd(size_t i) const { return !fClosed && (i == 0 || i == fNodes.size() - 1); }
    void Measure(size_t i) {
        TNode& node = fNodes[i];
        node.DistanceSqr = IsEnd(i) ? std::numeric_limits<double>::max()
                                    : LineSqrDistance(fPoints[i], fPoints[node.Previous], fPoints[node.Next]);
    }

    std::span<const TDPoint> fPoints;
    std::vector<TNode> fNodes;
    bool fClosed;
};

// Marks the points that a line needs to stay near all of them.
void DouglasPeuckerMark(const TPXArrayOfTPoint& points, std::vector<bool>& marked, double toleranceSqr) {
    std::vector<std::pair<size_t, size_t>> pending{{0, points.size() - 1}};
    while (!pending.empty()) {
        auto [first, last] = pending.back();
        pending.pop_back();
        double largest = toleranceSqr;
        size_t farthest = first;
        for (size_t i = first + 1; i < last; ++i) {
            double distance = SegmentSqrDistance(points[i], points[first], points[last]);
            if (distance > largest) {
                largest = distance;
                farthest = i;
            }
        }
        if (farthest == first)
            continue;
        marked[farthest] = true;
        pending.push_back({first, farthest});
        pending.push_back({farthest, last});
    }
}

}

TPXDPointArray SimplifyDPolyline(std::span<const TDPoint> points, bool closed, double tolerance) {
    if (points.size() < (closed ? 3u : 2u))
        return {};
    return TSimplifyRing(points, closed).Simplify(tolerance * tolerance);
}

TPXArrayOfTPoint SimplifyPolyline(std::span<const TPoint> points, double tolerance) {
    if (points.size() < 2)
        return {points.begin(), points.end()};
    double toleranceSqr = tolerance * tolerance;

    TPXArrayOfTPoint kept{points.front()};
    for (TPoint p : points.subspan(1, points.size() - 2))
        if (DistanceSqr(p, kept.back()) >= toleranceSqr)
            kept.push_back(p);
    kept.push_back(points.back());

    std::vector<bool> marked(kept.size());
    marked.front() = marked.back() = true;
    DouglasPeuckerMark(kept, marked, toleranceSqr);

    TPXArrayOfTPoint result;
    for (size_t i = 0; i < kept.size(); ++i)
        if (marked[i])
            result.push_back(kept[i]);
    return result;
}

void ReducePolylinePoints(TPXArrayOfTPoint& points, int maxPoints) {
    size_t limit = size_t(std::max(maxPoints, 2));
    // The step is a tenth, or a hundredth of the tolerance if that is more: points that lie far apart would
    // otherwise take thousands of passes.
    for (double tolerance = 0.1; points.size() > limit; tolerance += std::max(0.1, tolerance / 100))
        points = SimplifyPolyline(points, tolerance);
}

}
