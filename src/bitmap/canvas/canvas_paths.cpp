// Polylines, polygons and paths.
#include <cmath>

#include "bitmap/canvas/ellipse_arc.h"
#include "bitmap/canvas/figure_painting.h"
#include "bitmap/canvas/smooth_painting.h"
#include "bitmap/pxxCanvasUtils.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

// Builds Qt paths from lists of points and draws, flattens or measures them. A list can hold
// several figures, separated by marker points that end a figure openly or close it. PathThrough
// joins plain points, while FormattedPath follows a parallel list of formats with curves and arcs,
// and both lead to DrawFigure, which fills first and strokes last. Flattening uses the path of
// FormattedPath, while the bounds walk through the points themselves and share only the arc code.
QPointF ToQt(TDPoint p) {
    return {p.X, p.Y};
}

// No points give an empty path, which DrawFigure skips. Markers are not recognised here, so
// callers must split the list first.
QPainterPath PathThrough(std::span<const TDPoint> points, bool closed) {
    QPainterPath path;
    if (points.empty())
        return path;
    path.moveTo(ToQt(points[0]));
    for (TDPoint p : points.subspan(1))
        path.lineTo(ToQt(p));
    if (closed)
        path.closeSubpath();
    return path;
}

struct TCubicControls {
    TDPoint C1;
    TDPoint C2;
};

// Returns the same curve with two control points instead of one.
TCubicControls CubicOfQuadratic(TDPoint from, TDPoint control, TDPoint to) {
    // Both controls lie two thirds of the way from an end to the single one. From (0, 0) over (3,
    // 6) to (6, 0) they are (2, 4) and (4, 4).
    return {DAdd(from, DScale(DSub(control, from), 2.0 / 3)), DAdd(to, DScale(DSub(control, to), 2.0 / 3))};
}

// An elliptical arc between two points, as SVG defines it.
struct TSvgArc {
    TDPoint Center;
    double RadiusX;
    double RadiusY;
    double StartAngle; // the ellipse's parameter in degrees, clockwise
    double SweepAngle;
};

// CurveX1 and CurveY1 hold the radii, and CurveX2 the ellipse's turn in degrees. There is no arc
// between equal points or without a radius.
std::optional<TSvgArc> ArcBetween(TDPoint from, TDPoint to, const TPXPointFormat& format) {
    double rx = std::abs(format.CurveX1), ry = std::abs(format.CurveY1);
    if (from == to || !(rx > 0) || !(ry > 0))
        return std::nullopt;
    double cosine = std::cos(DegreesToRadians(format.CurveX2)),
           sine = std::sin(DegreesToRadians(format.CurveX2));
    // Moves the origin to the middle between the points and turns the axes to those of the
    // ellipse, so that the first point is (x, y) and the second (-x, -y).
    double halfX = (from.X - to.X) / 2, halfY = (from.Y - to.Y) / 2;
    double x = cosine * halfX + sine * halfY, y = cosine * halfY - sine * halfX;
    double excess = x * x / (rx * rx) + y * y / (ry * ry);
    // Radii too small to span the points grow until they just do. For points 20 apart and radii of
    // 5, excess is 4, so both radii double to 10 and the arc is a half turn.
    if (excess > 1) {
        rx *= std::sqrt(excess);
        ry *= std::sqrt(excess);
    }
    double divisor = rx * rx * y * y + ry * ry * x * x;
    // After such growth the difference should be 0, but rounding can push it just below, and the
    // root would then be NaN.
    double factor = std::sqrt(std::max(0.0, (rx * rx * ry * ry - divisor) / divisor));
    // Two ellipses pass through both points, and the sign picks one. From (0, 0) to (6, 0) with
    // radii of 5, a small clockwise arc has its centre at (3, 4), a small anticlockwise one at (3,
    // -4).
    if (format.ArcLarge == format.ArcSweepCW)
        factor = -factor;
    double centerX = factor * rx * y / ry, centerY = -factor * ry * x / rx;
    double start = std::atan2((y - centerY) / ry, (x - centerX) / rx);
    double end = std::atan2((-y - centerY) / ry, (-x - centerX) / rx);
    double sweep = RadiansToDegrees(end - start);
    // The difference of two angles can run the wrong way round, so a full turn is added or
    // removed. For the large anticlockwise arc of those points, 73.74 becomes -286.26.
    if (format.ArcSweepCW && sweep < 0)
        sweep += 360;
    if (!format.ArcSweepCW && sweep > 0)
        sweep -= 360;
    return TSvgArc{{cosine * centerX - sine * centerY + (from.X + to.X) / 2,
                    sine * centerX + cosine * centerY + (from.Y + to.Y) / 2},
                   rx,
                   ry,
                   RadiansToDegrees(start),
                   sweep};
}

// The path must already stand at the first point, as only the curves are added. Without a usable
// radius the arc becomes a straight line, and between equal points nothing is added.
void AddArc(QPainterPath& path, TDPoint from, TDPoint to, const TPXPointFormat& format) {
    std::optional<TSvgArc> arc = ArcBetween(from, to, format);
    if (!arc) {
        if (from != to)
            path.lineTo(ToQt(to));
        return;
    }
    QRectF ellipse(-arc->RadiusX, -arc->RadiusY, 2 * arc->RadiusX, 2 * arc->RadiusY);
    QPainterPath turned;
    // The angles are negated because Qt counts them anticlockwise.
    turned.arcMoveTo(ellipse, -arc->StartAngle);
    turned.arcTo(ellipse, -arc->StartAngle, -arc->SweepAngle);
    QTransform place = QTransform::fromTranslate(arc->Center.X, arc->Center.Y);
    // Qt applies the rotation to the points before the translation, so the ellipse turns about its
    // own centre and is then moved.
    place.rotate(format.CurveX2);
    // Adds curve by curve, because connectPath would drop a move just before the arc and join two figures.
    turned = place.map(turned);
    // Element 0 is the move, and a curve takes three elements. The last curve ends exactly at the
    // given point, so that rounding leaves no gap before the next segment.
    for (int i = 1; i + 2 < turned.elementCount(); i += 3)
        path.cubicTo(turned.elementAt(i), turned.elementAt(i + 1),
                     i + 3 == turned.elementCount() ? ToQt(to) : QPointF(turned.elementAt(i + 2)));
}

}

// The formats run parallel to the points, markers included, so there must be at least as many. The
// first point and one after a marker start a new figure whatever their action says.
QPainterPath FormattedPath(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats) {
    QPainterPath path;
    TDPoint previous;
    bool isFirst = true, startsFigure = true, afterMarker = false;
    for (size_t i = 0; i < points.size(); ++i) {
        TDPoint p = points[i];
        if (IsDPointPathMarker(p)) {
            if (p.X == PathClose && !path.isEmpty()) {
                path.closeSubpath();
                startsFigure = true;
            }
            afterMarker = true;
            continue;
        }
        const TPXPointFormat& format = formats[i];
        TPXPathAction action = isFirst || afterMarker ? pxpaMoveTo : format.Action;
        isFirst = afterMarker = false;
        if (action == pxpaMoveTo) {
            startsFigure = true;
        } else {
            // A move is only written once a segment follows, so a lone move leaves no trace. After
            // ClosePath a further segment starts at the last point given, not at the figure's
            // start.
            if (startsFigure)
                path.moveTo(ToQt(previous));
            startsFigure = false;
            if (action == pxpaLineTo) {
                path.lineTo(ToQt(p));
            } else if (action == pxpaBezierCurveTo) {
                path.cubicTo({format.CurveX1, format.CurveY1}, {format.CurveX2, format.CurveY2}, ToQt(p));
            } else if (action == pxpaQuadraticCurveTo) {
                path.quadTo({format.CurveX1, format.CurveY1}, ToQt(p));
            } else {
                AddArc(path, previous, p, format);
            }
            if (format.ClosePath) {
                path.closeSubpath();
                startsFigure = true;
            }
        }
        previous = p;
    }
    return path;
}

void TPXCanvas::DrawFigure(const QPainterPath& figure) {
    if (figure.isEmpty())
        return;
    // A copy, because the fill rule comes from the brush and the figure is constant.
    QPainterPath path = figure;
    path.setFillRule(fBrush.FillMode() == pxfmFillModeWinding ? Qt::WindingFill : Qt::OddEvenFill);
    TSmoothPainting painting(*this, path.boundingRect());
    if (fBrush.IsVisible()) {
        if (fBrush.BackQBrush().style() != Qt::NoBrush)
            FillFigure(*painting, path, fBrush.BackQBrush());
        FillFigure(*painting, path, fBrush.ToQBrush());
    }
    if (fPen.Width() > 0 && fPen.IsVisible())
        fPen.Stroke(*painting, path);
}

void TPXCanvas::Polyline(std::span<const TPoint> points) {
    if (!fUseGDIPlus) {
        fCanvas.Polyline(points);
        return;
    }
    if (points.size() < 2 || !fPen.IsVisible())
        return;
    QPainterPath path = PathThrough(TPXDPointArray(points.begin(), points.end()), false);
    TSmoothPainting painting(*this, path.boundingRect());
    fPen.Stroke(*painting, path);
}

void TPXCanvas::Polygon(std::span<const TPoint> points) {
    if (fUseGDIPlus)
        DrawFigure(PathThrough(TPXDPointArray(points.begin(), points.end()), true));
    else
        fCanvas.Polygon(points);
}

void TPXCanvas::PolylineD(std::span<const TDPoint> points, bool closed) {
    // Without smoothing the box is not used, so an empty one will do.
    DrawDPointsPolyline(points, closed, 0, {});
}

void TPXCanvas::DrawDPointsPolyline(std::span<const TDPoint> points, bool closed, int smoothing,
                                    const TRect& box) {
    // Draws the points from the first index up to, but not including, the second as a figure of
    // its own.
    auto flush = [&](size_t from, size_t to, bool close) {
        TPXDPointArray part(points.begin() + from, points.begin() + to);
        TPXDPointArray smooth;
        if (smoothing > 0)
            smooth = FlattenBezierPath(SmoothPolylineToBezier(part, close, 0, smoothing));
        if (!smooth.empty()) { // two points have no curve between them
            part = std::move(smooth);
            // The box belongs to the whole list. A part between markers is not fitted, as it would
            // be stretched over the space of all the parts.
            if (to - from == points.size())
                FitDPointsToRect(part, box, true);
        }
        if (!fUseGDIPlus) {
            TPXArrayOfTPoint rounded = DPointsToPoints(part);
            close ? fCanvas.Polygon(rounded) : fCanvas.Polyline(rounded);
        } else if (close) {
            DrawFigure(PathThrough(part, true));
        } else if (part.size() > 1 && fPen.IsVisible()) {
            QPainterPath path = PathThrough(part, false);
            TSmoothPainting painting(*this, path.boundingRect());
            fPen.Stroke(*painting, path);
        }
    };
    size_t start = 0;
    for (size_t i = 0; i < points.size(); ++i) {
        if (!IsDPointPathMarker(points[i]))
            continue;
        // A closing marker closes its own part even if the list as a whole is open; the marker
        // itself is not drawn.
        flush(start, i, closed || points[i].X == PathClose);
        start = i + 1;
    }
    flush(start, points.size(), closed);
}

void TPXCanvas::DrawLinesPath(std::span<const TDPoint> points, bool closePath) {
    // The points are joined as they come, so the list must not contain markers.
    DrawFigure(PathThrough(points, closePath));
}

void TPXCanvas::DrawLinesPath(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats) {
    DrawFigure(FormattedPath(points, formats));
}

TPXDPointArray FlattenFormattedPath(std::span<const TDPoint> points,
                                    std::span<const TPXPointFormat> formats) {
    constexpr double Finer = 8; // Qt's lines lie up to half a unit beside a curve
    TPXDPointArray flat;
    // The path is enlarged before Qt flattens it and the points are divided again, which brings
    // half a unit of deviation down to a sixteenth.
    for (QPolygonF part :
         FormattedPath(points, formats).toSubpathPolygons(QTransform::fromScale(Finer, Finer))) {
        // A figure that ends where it began counts as closed. Its repeated last point is dropped,
        // since the marker says the same.
        bool isClosed = part.size() > 2 && part.isClosed();
        if (isClosed)
            part.removeLast();
        for (QPointF p : part)
            flat.push_back({p.x() / Finer, p.y() / Finer});
        double marker = isClosed ? PathClose : PathBreak;
        // The last part gets a marker too, so the list ends with one.
        flat.push_back({marker, marker});
    }
    return flat;
}

TDRect GetFormattedPathBounds(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats) {
    if (points.empty())
        throw EPXException("Invalid Path");
    TRect bounds = InitBoundsRect();
    TDPoint previous;
    bool isFirst = true;
    for (size_t i = 0; i < points.size(); ++i) {
        TDPoint p = points[i];
        if (IsDPointPathMarker(p))
            continue;
        const TPXPointFormat& format = formats[i];
        ExtendBoundsRectDPt(bounds, p);
        // A curve stays within the hull of its ends and controls, so these suffice, though the
        // bounds may be larger than the curve.
        if (format.Action == pxpaBezierCurveTo) {
            ExtendBoundsRectDPt(bounds, {format.CurveX1, format.CurveY1});
            ExtendBoundsRectDPt(bounds, {format.CurveX2, format.CurveY2});
        } else if (format.Action == pxpaQuadraticCurveTo && !isFirst) {
            // The cubic controls lie closer to the curve than the single one. In the example of
            // (3, 6) they reach 4 where the curve reaches 3.
            TCubicControls controls = CubicOfQuadratic(previous, {format.CurveX1, format.CurveY1}, p);
            ExtendBoundsRectDPt(bounds, controls.C1);
            ExtendBoundsRectDPt(bounds, controls.C2);
        } else if (format.Action == pxpaArcTo && !isFirst) {
            // An arc can bulge beyond its ends, so it is built as it would be drawn and its own
            // bounds are taken.
            QPainterPath arc(ToQt(previous));
            AddArc(arc, previous, p, format);
            const QRectF box = arc.boundingRect();
            ExtendBoundsRectDPt(bounds, {box.left(), box.top()});
            ExtendBoundsRectDPt(bounds, {box.right(), box.bottom()});
        }
        previous = p;
        isFirst = false;
    }
    // A list of nothing but markers gives an empty rectangle, as the starting bounds were never
    // extended.
    return isFirst ? TDRect() : TDRect(bounds);
}

}
