// Replaces the steps of a traced outline by straight lines.
//
// A line may replace a part of the staircase if it passes within half a pixel of the middle of every unit
// step. The result is the chain with the fewest lines. Lines begin and end at corners or in the middle of
// treads, which is the only place where a flat slope meets the steps.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/point_runs.h"

namespace pixolan {

namespace {

constexpr double Tolerance = 0.5 + 1e-9;
constexpr size_t LongestLine = 1024; // in stops; limits the work for long diagonals

// The directions in which a line from the anchor passes all points that were given to Narrow.
class TCone {
public:
    explicit TCone(TDPoint anchor) : fAnchor(anchor) {}

    // Returns false if no direction is left.
    bool Narrow(TDPoint point) {
        const double distance = DPointDistance(fAnchor, point);
        if (distance <= Tolerance)
            return true;
        if (fReach == 0)
            fAxis = DSub(point, fAnchor);
        fReach = std::max(fReach, distance);
        const double direction = DirectionOf(point), play = std::asin(Tolerance / distance);
        fLow = std::max(fLow, direction - play);
        fHigh = std::min(fHigh, direction + play);
        return fLow <= fHigh;
    }

    // A line that ends before the farthest point would cut off a spike.
    bool Reaches(TDPoint end) const {
        const double direction = DirectionOf(end);
        return direction >= fLow && direction <= fHigh && DPointDistance(fAnchor, end) + Tolerance >= fReach;
    }

private:
    double DirectionOf(TDPoint point) const {
        const TDPoint way = DSub(point, fAnchor);
        return std::atan2(fAxis.X * way.Y - fAxis.Y * way.X, DDot(fAxis, way));
    }

    TDPoint fAnchor;
    TDPoint fAxis{1, 0};
    double fLow = -std::numbers::pi;
    double fHigh = std::numbers::pi;
    double fReach = 0;
};

bool GoesStraightOn(TDPoint a, TDPoint b, TDPoint c) {
    return TriangleSignedArea(a, b, c) == 0 && DDot(DSub(b, a), DSub(c, b)) >= 0;
}

// A closed run begins and ends at the corner after its longest tread, as this is most likely a corner of the
// figure.
TPXDPointArray CornersOf(const TPointRun& run) {
    TPXDPointArray corners;
    const auto add = [&](TDPoint point) {
        if (corners.size() > 1 && GoesStraightOn(corners.end()[-2], corners.back(), point))
            corners.back() = point;
        else if (corners.empty() || corners.back() != point)
            corners.push_back(point);
    };
    for (const TDPoint& point : run.Points)
        add(point);
    if (!run.Closed || corners.size() < 3)
        return corners;
    add(corners.front());
    corners.pop_back();
    if (corners.size() > 2 && GoesStraightOn(corners.back(), corners[0], corners[1]))
        corners.erase(corners.begin());
    const auto tread = [&](size_t i) { return DistanceSqr(i ? corners[i - 1] : corners.back(), corners[i]); };
    size_t first = 0;
    for (size_t i = 1; i < corners.size(); ++i)
        if (tread(i) > tread(first))
            first = i;
    std::rotate(corners.begin(), corners.begin() + ptrdiff_t(first), corners.end());
    corners.push_back(corners.front());
    return corners;
}

TPXDPointArray StopsOf(const TPXDPointArray& corners) {
    TPXDPointArray stops{corners.front()};
    for (size_t i = 1; i < corners.size(); ++i) {
        const TDPoint from = corners[i - 1], to = corners[i];
        const TDPoint middle{std::floor((from.X + to.X) / 2), std::floor((from.Y + to.Y) / 2)};
        if ((from.X == to.X || from.Y == to.Y) && middle != from && middle != to)
            stops.push_back(middle);
        stops.push_back(to);
    }
    return stops;
}

}

TPXDPointArray TraceStraightRuns(const TPointRun& staircase) {
    const TPXDPointArray stops = StopsOf(CornersOf(staircase));
    struct TWay {
        size_t Lines = std::numeric_limits<size_t>::max();
        size_t Previous = 0;
    };
    std::vector<TWay> ways(stops.size());
    ways[0].Lines = 0;
    for (size_t from = 0; from + 1 < stops.size(); ++from) {
        TCone cone(stops[from]);
        for (size_t to = from + 1; to < std::min(stops.size(), from + LongestLine); ++to) {
            // The steps between two stops lie on one line, so only the first and the last need a test.
            const TDPoint half = DScale(UnitVectorBetween(stops[to - 1], stops[to]), 0.5);
            const bool open = cone.Narrow(DAdd(stops[to - 1], half)) && cone.Narrow(DSub(stops[to], half));
            if (ways[from].Lines + 1 < ways[to].Lines &&
                (to == from + 1 || (open && cone.Reaches(stops[to]))))
                ways[to] = {ways[from].Lines + 1, from};
            if (!open)
                break;
        }
    }

    TPXDPointArray vertices;
    for (size_t at = stops.size() - 1; at != 0; at = ways[at].Previous)
        vertices.push_back(stops[at]);
    vertices.push_back(stops[0]);
    std::reverse(vertices.begin(), vertices.end());
    if (staircase.Closed && vertices.size() > 1 && vertices.front() == vertices.back())
        vertices.pop_back();
    return vertices;
}

}
