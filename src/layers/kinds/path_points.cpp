// Editing the points of a polyline layer: the lines that join them, and the curves of a path.
#include <algorithm>

#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/svg/svg_path.h"

namespace pixolan {

namespace {

constexpr int SmallestPath = 2; // a thin figure would be stretched

// For drawing a part of a path, without the line back to its start.
TPXPointFormat WithoutClosing(TPXPointFormat format) {
    format.ClosePath = false;
    return format;
}

// Goes in a straight line from `a` at t = 0 to `b` at t = 1: a quarter of the way from (0, 0) to
// (8, 4) is (2, 1).
TDPoint Between(TDPoint a, TDPoint b, double t) {
    return DAdd(DScale(a, 1 - t), DScale(b, t));
}

struct TCurvePlace {
    // The index of the point where the curve ends. It starts at point `Part` - 1, and its control
    // points are in format `Part`, so that the first curve is number 1.
    size_t Part = 1; // of a path of cubic curves
    double T = 0.5;
};

// Compares 63 sampled places on each curve with the point, so the result is near enough for a
// click but not exact. Steps 0 and 64 are left out: a split there would give a part without
// length. Of equally near places the first one wins.
TCurvePlace NearestOnCurves(const TSVGPathData& curves, TDPoint point) {
    constexpr int steps = 64;
    TCurvePlace nearest;
    double least = std::numeric_limits<double>::max();
    for (size_t i = 1; i < curves.Points.size(); ++i) {
        const TPXPointFormat& format = curves.Formats[i];
        for (int step = 1; step < steps; ++step) {
            const double t = double(step) / steps, s = 1 - t;
            // The cubic Bézier formula. At t = 0.5 the four points weigh 1/8, 3/8, 3/8 and 1/8.
            const TDPoint on = DAdd(DAdd(DScale(curves.Points[i - 1], s * s * s),
                                         DScale({format.CurveX1, format.CurveY1}, 3 * s * s * t)),
                                    DAdd(DScale({format.CurveX2, format.CurveY2}, 3 * s * t * t),
                                         DScale(curves.Points[i], t * t * t)));
            if (const double distance = DistanceSqr(on, point); distance < least) {
                least = distance;
                nearest = {i, t};
            }
        }
    }
    return nearest;
}

// Adds a point without changing the curve.
void SplitCurve(TSVGPathData& curves, const TCurvePlace& place) {
    const auto [part, t] = place;
    TPXPointFormat& whole = curves.Formats[part];
    const TDPoint from = curves.Points[part - 1], first(whole.CurveX1, whole.CurveY1),
                  second(whole.CurveX2, whole.CurveY2), to = curves.Points[part];
    // De Casteljau's construction. For (0, 0), (0, 8), (8, 8), (8, 0) and t = 0.5, the first round
    // gives (0, 4), (4, 8) and (8, 4), the second (2, 6) and (6, 6), and the new point between
    // these is (4, 6).
    const TDPoint a = Between(from, first, t), b = Between(first, second, t), c = Between(second, to, t),
                  ab = Between(a, b, t), bc = Between(b, c, t);
    const TPXPointFormat before{pxpaBezierCurveTo, false, a.X, a.Y, ab.X, ab.Y};
    // `whole` refers into Formats, so it must be rewritten before the insertion below invalidates
    // it. The second half keeps the old end point and with it the closing flag.
    whole = {pxpaBezierCurveTo, whole.ClosePath, bc.X, bc.Y, c.X, c.Y};
    // The new point and its format take the index `part`; the old end and the second half move up
    // to `part` + 1.
    curves.Points.insert(curves.Points.begin() + int(part), Between(ab, bc, t));
    curves.Formats.insert(curves.Formats.begin() + int(part), before);
}

}

int TPXPolylineLayer::FirstPoint() const {
    // Corners at the head of the list are not points of the figure, which then begins behind them.
    return fPoints.BeginsWithCorners() ? TPXDPointsList::CornerCount : 0;
}

void TPXPolylineLayer::RenewCorners() {
    // The old corners are skipped; otherwise they would count as part of the figure, and the box
    // could never shrink. Call this only if the list begins with corners.
    const QPainterPath figure = FormattedPath(fPoints.Points().subspan(TPXDPointsList::CornerCount),
                                              fPoints.Formats().subspan(TPXDPointsList::CornerCount));
    QRect whole = figure.boundingRect().toAlignedRect();
    whole.setSize(whole.size().expandedTo({SmallestPath, SmallestPath}));
    fPoints.SetPoint(0, {double(whole.x()), double(whole.y())});
    // Adds the width and height because QRect::right() and bottom() lie one less than that.
    fPoints.SetPoint(1, {double(whole.x() + whole.width()), double(whole.y() + whole.height())});
}

void TPXPolylineLayer::PointsChanged() {
    if (FirstPoint() > 0)
        RenewCorners();
    // The corners have been renewed by now, so Reshaped() finds them matching the edited points.
    fBoxedRoom.reset();
    Reshaped();
}

// Lines

bool TPXPolylineLayer::EndsSubPath(int index) const {
    // True at the last point, at a marker or just before one, at a point that closes its sub-path,
    // and just before a pxpaMoveTo. `index` must be that of an existing point.
    const auto points = fPoints.Points();
    const auto formats = fPoints.Formats();
    const size_t i = size_t(index), next = i + 1;
    // The size is tested first, as the other tests read the entry at `next`.
    return next >= points.size() || IsDPointPathMarker(points[i]) || IsDPointPathMarker(points[next]) ||
           (!formats.empty() && (formats[i].ClosePath || formats[next].Action == pxpaMoveTo));
}

int TPXPolylineLayer::SubPathStart(int index) const {
    // Stops behind the nearest end before `index`. With a marker at 3, point 5 leads to 4; a
    // marker leads to itself.
    while (index > 0 && !EndsSubPath(index - 1))
        --index;
    return index;
}

int TPXPolylineLayer::PointAfter(int index) const {
    // Returns the next index, the start of the sub-path if a closing line leads back there, or -1
    // if no line follows. In a closed triangle with points 2, 3 and 4, the result for 4 is 2.
    // Callers recognise the closing line by a result below `index`.
    if (!EndsSubPath(index))
        return index + 1;
    const TDPoint end = fPoints.GetPoint(index);
    const bool meetsMarker = index + 1 < PointCount() && fPoints.GetPoint(index + 1).X == PathClose;
    // A path keeps its closing in the formats; a plain polyline is closed as a whole or by a
    // PathClose marker after the run.
    const bool closes =
        EnableComplexPath() ? fPoints.Formats()[size_t(index)].ClosePath : fPolylineClosed || meetsMarker;
    const int start = SubPathStart(index);
    return closes && start < index && !IsDPointPathMarker(end) ? start : -1;
}

std::vector<TPoint> TPXPolylineLayer::DrawnLineAfter(int index) {
    // The higher index is compared with the number of drawn points, since for a closing line that
    // is `index` and not `next`.
    const int next = PointAfter(index);
    if (next < 0 || std::max(index, next) >= DrawnPointCount())
        return {};
    std::vector<TPoint> line{GetDrawnPoints(index)};
    const auto formats = fDrawnPoints->Formats();
    // A closing line is straight, whatever the format of the point it returns to, so its two ends
    // suffice.
    if (next > index && !formats.empty() && formats[size_t(next)].Action != pxpaLineTo) {
        const TDPoint ends[] = {fDrawnPoints->GetPoint(index), fDrawnPoints->GetPoint(next)};
        // The format of the end point holds the control points, so the piece can be flattened as a
        // small path of its own.
        const TPXPointFormat way[] = {{pxpaMoveTo}, WithoutClosing(formats[size_t(next)])};
        for (const TDPoint point : FlattenFormattedPath(ends, way))
            if (!IsDPointPathMarker(point))
                line.push_back(DrawnOnScreen(point));
    }
    line.push_back(GetDrawnPoints(next));
    return line;
}

// A closed curve has a last point of its own, in the same place as its first one.
int TPXPolylineLayer::OtherEnd(int index) const {
    if (!EnableComplexPath())
        return -1;
    // If points 2 to 6 form a closed curve whose ends coincide, 2 and 6 name each other, and those
    // between give -1.
    const int start = SubPathStart(index);
    int end = index;
    while (!EndsSubPath(end))
        ++end;
    const bool meet = start < end && fPoints.Formats()[size_t(end)].ClosePath &&
                      DPointDistance(fPoints.GetPoint(start), fPoints.GetPoint(end)) < 0.01;
    return !meet ? -1 : index == start ? end : index == end ? start : -1;
}

// Changing them

void TPXPolylineLayer::MovePoint(int index, double x, double y, TPXPointBase base, bool snapAngles) {
    if (index < 0 || index >= PointCount())
        return;
    // Must be found before the move, after which the two ends no longer coincide.
    const int other = OtherEnd(index);
    const TDPoint before = fPoints.GetPoint(index);
    SetPoint(index, x, y, base, snapAngles);
    // Measured from the stored point, as `base` and snapping can make the movement differ from `x`
    // and `y`.
    const TDPoint by = DSub(fPoints.GetPoint(index), before);
    // A point's handles are in two formats: its own holds the second control point of the curve
    // that arrives, the next one the first control point of the curve that leaves. Shifting both
    // keeps the directions of the curves at the point.
    const auto moveHandles = [&](int point) {
        const auto formats = fPoints.Formats();
        if (formats.empty())
            return;
        if (TPXPointFormat into = formats[size_t(point)]; into.Action == pxpaBezierCurveTo) {
            into.CurveX2 += by.X;
            into.CurveY2 += by.Y;
            fPoints.SetFormat(point, into);
        }
        if (point + 1 == PointCount())
            return;
        if (TPXPointFormat out = formats[size_t(point) + 1]; out.Action == pxpaBezierCurveTo) {
            out.CurveX1 += by.X;
            out.CurveY1 += by.Y;
            fPoints.SetFormat(point + 1, out);
        }
    };
    moveHandles(index);
    if (other >= 0) {
        fPoints.SetPoint(other, fPoints.GetPoint(index));
        // On a closed curve, the arriving handle is with the last point and the leaving one with
        // the first, so both ends need this.
        moveHandles(other);
    }
    PointsChanged();
}

void TPXPolylineLayer::InsertIntoLine(int afterIndex, double x, double y, TPXPointBase base) {
    if (!EnableComplexPath())
        return InsertPoint(afterIndex, x, y, base);
    const int next = PointAfter(afterIndex);
    if (next < 0)
        return;
    const TDPoint point = InPicture(TDPoint{x, y}, base), from = fPoints.GetPoint(afterIndex),
                  to = fPoints.GetPoint(next);
    // Copies, because the insertions below shift the formats.
    const TPXPointFormat before = fPoints.Formats()[size_t(afterIndex)],
                         way = fPoints.Formats()[size_t(next)];
    if (next < afterIndex || way.Action == pxpaLineTo) {
        const TDPoint along = DSub(to, from);
        // Projects the point onto the line: for a line from (0, 0) to (10, 0) and the point (4,
        // 3), t is 40 / 100 and the new point (4, 0). The minimum avoids dividing by zero if both
        // ends coincide.
        const double t = DDot(DSub(point, from), along) / std::max(DLengthSqr(along), 1e-9);
        // The closing line now starts at the new point.
        fPoints.InsertPoint(afterIndex + 1, Between(from, to, std::clamp(t, 0.0, 1.0)),
                            {.Action = pxpaLineTo, .ClosePath = before.ClosePath});
        TPXPointFormat open = before;
        open.ClosePath = false;
        fPoints.SetFormat(afterIndex, open);
    } else {
        const TDPoint ends[] = {from, to};
        const TPXPointFormat formats[] = {{pxpaMoveTo}, WithoutClosing(way)};
        // The conversion gives cubic curves, possibly several for one segment, which is why the
        // loop below inserts as many points as there are.
        TSVGPathData curves = PathDataOf(FormattedPath(ends, formats));
        SplitCurve(curves, NearestOnCurves(curves, point));
        curves.Formats.back().ClosePath = way.ClosePath;
        // The old end goes, as it returns as the last point of `curves`. Point 0 is skipped
        // because it is already at `afterIndex`. One curve after point 3 thus replaces point 4 by
        // new points 4 and 5.
        fPoints.RemovePoint(next);
        for (size_t i = 1; i < curves.Points.size(); ++i)
            fPoints.InsertPoint(afterIndex + int(i), curves.Points[i], curves.Formats[i]);
    }
    PointsChanged();
}

// A sub-path keeps its beginning and stays closed, whichever of its points are removed.
void TPXPolylineLayer::RemovePoint(int fromIndex, int toIndex) {
    toIndex = std::min(toIndex, PointCount() - 1);
    if (fromIndex < 0 || toIndex < fromIndex)
        return;
    if (EnableComplexPath()) {
        const auto formats = fPoints.Formats();
        const auto first = formats.begin() + fromIndex, last = formats.begin() + toIndex + 1;
        // The first sub-path that begins within the range, or `last` if none does. Closing flags
        // before it belong to the sub-path that began earlier.
        const auto start = std::find_if(
            first, last, [](const TPXPointFormat& format) { return format.Action == pxpaMoveTo; });
        const bool closes =
            std::any_of(first, start, [](const TPXPointFormat& format) { return format.ClosePath; });
        // What remains of a sub-path that lost its beginning needs a new one, or it would be
        // joined to the sub-path before it.
        if (start != last && last != formats.end() && last->Action != pxpaMoveTo)
            fPoints.SetFormat(toIndex + 1, {.Action = pxpaMoveTo, .ClosePath = last->ClosePath});
        // Removing 3 and 4 from a closed sub-path 0 to 4 makes point 2 close it. This must precede
        // the removal, as the indices are those of the full list.
        if (closes && fromIndex > 0) {
            TPXPointFormat end = formats[size_t(fromIndex) - 1];
            end.ClosePath = true;
            fPoints.SetFormat(fromIndex - 1, end);
        }
    }
    fPoints.RemovePoints(fromIndex, toIndex);
    PointsChanged();
}

}
