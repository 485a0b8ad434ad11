/*
 * Breaks outlines into runs, which are lists of points each open or closed, and measures, smooths,
 * thins or paints them. An outline comes either with formats, which are flattened first, or as
 * plain points with markers between the runs. SplitIntoRuns() leaves out empty runs, and
 * PathsOf(), RunsLength() and RunsArea() depend on this when they read a first or last point.
 * JoinRuns() turns runs back into points with markers, as Curved() does after smoothing each of
 * them.
 */
#include "layers/kinds/point_runs.h"

#include <cmath>

#include "bitmap/canvas/ellipse_arc.h"
#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxCanvasUtils.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"

namespace pixolan {

TPointRuns SplitIntoRuns(const TPXLayerOutline& outline) {
    // The second call has no formats, so it goes straight to the splitting below.
    if (!outline.Formats.empty())
        return SplitIntoRuns({FlattenFormattedPath(outline.Points, outline.Formats), {}, outline.Closed});
    TPointRuns runs;
    TPointRun run;
    // Ends a run at a marker. The exchange leaves an empty run for the next points, and adjoining
    // markers add nothing.
    const auto endRun = [&](bool closed) {
        run.Closed = closed || outline.Closed;
        if (!run.Points.empty())
            runs.push_back(std::exchange(run, {}));
    };
    for (const TDPoint& point : outline.Points) {
        if (IsDPointPathMarker(point))
            endRun(point.X == PathClose);
        else
            run.Points.push_back(point);
    }
    // The last run need not have a marker after it.
    endRun(false);
    return runs;
}

TPXDPointArray JoinRuns(const TPointRuns& runs, bool closed) {
    TPXDPointArray points;
    for (const TPointRun& run : runs) {
        points.insert(points.end(), run.Points.begin(), run.Points.end());
        // A closed run needs its own marker only if the outline is not closed as a whole. Two
        // closed runs become a, close, b, close; with `closed` set they become a, break, b.
        if (run.Closed && !closed)
            points.push_back({PathClose, PathClose});
        else if (&run != &runs.back())
            points.push_back({PathBreak, PathBreak});
    }
    return points;
}

void ChangePoints(std::span<TDPoint> points, std::span<TPXPointFormat> formats,
                  const std::function<TDPoint(TDPoint)>& change) {
    for (TDPoint& point : points)
        if (!IsDPointPathMarker(point))
            point = change(point);
    const auto changeControl = [&](double& x, double& y) {
        const TDPoint changed = change({x, y});
        x = changed.X;
        y = changed.Y;
    };
    for (TPXPointFormat& format : formats) {
        // Only in curves are these fields positions. ChangeOutline() deals with arcs.
        if (format.Action != pxpaBezierCurveTo && format.Action != pxpaQuadraticCurveTo)
            continue;
        changeControl(format.CurveX1, format.CurveY1);
        changeControl(format.CurveX2, format.CurveY2);
    }
}

void ChangeOutline(TPXLayerOutline& outline, const std::function<TDPoint(TDPoint)>& change) {
    ChangePoints(outline.Points, outline.Formats, change);
    // Takes the linear part of the change from what it does to the unit vectors, so `change` must
    // be affine. Doubling x and adding 5 gives the origin (5, 0), x (2, 0) and y (0, 1). Arcs get
    // no shift, as their end points have already been moved with the others.
    const TDPoint origin = change({0, 0}), x = DSub(change({1, 0}), origin), y = DSub(change({0, 1}), origin);
    for (TPXPointFormat& format : outline.Formats)
        if (format.Action == pxpaArcTo)
            TransformArc(format, QTransform(x.X, x.Y, y.X, y.Y, 0, 0));
}

TPXLayerOutline Curved(TPXLayerOutline outline, int curving, const TRect& box, const TPXLineStyle& line) {
    if (curving <= 0 || !outline.Formats.empty())
        return outline;
    TPointRuns runs = SplitIntoRuns(outline);
    for (TPointRun& run : runs) {
        TPXDPointArray smooth = FlattenBezierPath(SmoothPolylineToBezier(run.Points, run.Closed, 0, curving));
        if (smooth.empty())
            continue;
        // With several runs, fitting each to the whole box would destroy their arrangement.
        if (runs.size() == 1) // the curve swings beyond its points
            FitDPointsToRect(smooth, RoomForCurve(box, line), true);
        run.Points = std::move(smooth);
    }
    outline.Points = JoinRuns(runs, outline.Closed);
    return outline;
}

TPXLayerOutline ShapeOutline(const TRect& box, const TPXFrameStyle& figure) {
    return Curved({PlaceShape(box, figure), {}, IsShapeClosed(figure.Shape)}, figure.Curving, box,
                  figure.Border);
}

double WithoutDust(double at) {
    // Rounds only what is within a thousandth of a whole number: 2.9996 becomes 3, while 2.998
    // stays.
    const double whole = std::nearbyint(at);
    return std::abs(at - whole) < 1e-3 ? whole : at;
}

TFigurePaths PathsOf(const TPXLayerOutline& outline) {
    TFigurePaths paths;
    // A path with formats goes into `Closed` entire, with winding fill. Runs keep Qt's default
    // odd-even rule, by which a closed run inside another is a hole.
    if (!outline.Formats.empty()) {
        paths.Closed = FormattedPath(outline.Points, outline.Formats);
        paths.Closed.setFillRule(Qt::WindingFill);
    } else {
        for (const TPointRun& run : SplitIntoRuns(outline)) {
            QPainterPath& path = run.Closed ? paths.Closed : paths.Open;
            path.moveTo(run.Points[0].X, run.Points[0].Y);
            for (const TDPoint& point : run.Points)
                path.lineTo(point.X, point.Y);
            if (run.Closed)
                path.closeSubpath();
        }
    }
    paths.Closed.translate(PixelMiddle, PixelMiddle);
    paths.Open.translate(PixelMiddle, PixelMiddle);
    return paths;
}

double RunsLength(const TPointRuns& runs) {
    double length = 0;
    for (const TPointRun& run : runs) {
        // A closed run starts from its last point so that the closing line counts; in an open one
        // the first distance is 0. The points (0, 0), (3, 0), (3, 4) give 12 closed and 7 open.
        TDPoint previous = run.Closed ? run.Points.back() : run.Points.front();
        for (const TDPoint& point : run.Points)
            length += DPointDistance(std::exchange(previous, point), point);
    }
    return length;
}

TRunsArea RunsArea(const TPointRuns& runs) {
    std::vector<TDRect> bounds;
    for (const TPointRun& run : runs)
        bounds.push_back(GetDPointsBounds(run.Points));
    // Comparing the boxes first spares most pairs the costlier polygon test.
    const auto liesInside = [&](size_t inner, size_t outer) {
        const TDRect &a = bounds[inner], &b = bounds[outer];
        if (inner == outer || a.Left < b.Left || a.Top < b.Top || a.Right > b.Right || a.Bottom > b.Bottom)
            return false;
        // Tests the middle of a line, as traced outlines touch each other at corners.
        const TPXDPointArray& points = runs[inner].Points;
        // A run of one point has no line; the index is then 0 and the probe is the point itself.
        const TDPoint probe = DScale(DAdd(points.front(), points[points.size() > 1]), 0.5);
        return PointInDPolygon(probe.X, probe.Y, runs[outer].Points);
    };

    TRunsArea result;
    TDPoint moment;
    for (size_t i = 0; i < runs.size(); ++i) {
        double twice = 0;
        TDPoint previous = runs[i].Points.back();
        for (const TDPoint& point : runs[i].Points) {
            // Sums twice the area under each line, with a sign that depends on the direction of
            // the run; the absolute value below removes it.
            twice += (previous.X - point.X) * (previous.Y + point.Y);
            previous = point;
        }
        double area = std::abs(twice) / 2;
        for (size_t other = 0; other < runs.size(); ++other)
            if (liesInside(i, other))
                area = -area;
        result.Area += area;
        // Weighted by the signed area, so that a hole pushes the common centroid away from itself.
        moment = DAdd(moment, DScale(GetDPolygonCentroid(runs[i].Points), area));
    }
    if (result.Area != 0)
        result.Centroid = DScale(moment, 1 / result.Area);
    return result;
}

void ReduceRuns(TPointRuns& runs, int maxPoints) {
    int64_t left = 0;
    // Reserves one place for the marker between each two runs: of 100 points for three runs, 98
    // remain.
    int64_t allowed = int64_t(maxPoints) + 1 - int64_t(runs.size());
    for (const TPointRun& run : runs)
        left += int64_t(run.Points.size());
    // Each run gets its share of the points that the runs before it have left.
    for (TPointRun& run : runs) {
        TPXArrayOfTPoint points = DPointsToPoints(run.Points);
        const auto count = int64_t(points.size());
        // If 98 are allowed for runs of 100, 50 and 50 points, the first may keep 98 * 100 / 200 =
        // 49. Should it keep just that, the second gets 49 * 50 / 100 = 24 and the last the
        // remaining 25.
        ReducePolylinePoints(points, int(allowed * count / left));
        left -= count;
        allowed -= int64_t(points.size());
        run.Points.assign(points.begin(), points.end());
    }
}

}
