// Shapes and polylines of the drawing engine.
#include <algorithm>
#include <cmath>

#include "bitmap/canvas/canvas_quality.h"
#include "bitmap/canvas/ellipse_arc.h"
#include "bitmap/pxxCanvasUtils.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

// Side of the square that outlines are kept in until they are stretched to their real box.
constexpr int OutlineSize = 1000;
// Point coordinates name the middle of a pixel, so half a pixel is added before zooming and taken
// off again afterwards.
constexpr double PixelMiddle = 0.5;
// RoomForPath measures with this limit and DrawFigure draws with it. With two different values,
// the room kept for sharp corners would not match what is drawn.
constexpr float PathMiterLimit = 4; // as in SVG documents

// A gradient needs two real and different colours; SetBrush treats anything else as a plain
// filling.
bool IsGradient(const TPXFillStyle& fill) {
    return fill.Gradient != gpgNone && fill.Color2 != fill.Color && fill.Color != clNone &&
           fill.Color2 != clNone;
}

// Sets gpgNone explicitly for plain fillings, so that no gradient from an earlier drawing stays in
// the brush.
void SetBrush(TPXCanvas& canvas, const TPXFillStyle& fill, const TRect& gradientBox) {
    TPXBrush& brush = canvas.Brush();
    int transparency = UnitFloatToByte(fill.Opacity);
    if (fill.Color != clNone)
        brush.SetColor(fill.Color);
    // Without a colour the brush becomes clear and just keeps the colour it had before.
    brush.SetStyle(fill.Color == clNone ? bsClear : bsSolid);
    brush.SetTransparency(transparency);
    if (IsGradient(fill)) {
        brush.SetBackColor(fill.Color2);
        brush.SetBackTransparency(transparency);
        brush.SetGradient(fill.Gradient, gradientBox);
    } else {
        brush.SetGradient(gpgNone, 0, 0);
    }
}

// Returns the line's width in canvas pixels. The smaller zoom counts, and a visible line does not
// get thinner than 1: a width of 2 at zooms 0.2 and 1 gives 0.4, which becomes 1.
int ScaledWidth(const TPXLineStyle& line, const TPXDrawing& drawing) {
    int width = line.Color == clNone ? 0 : line.Width;
    return width > 0 && line.ScaleWidth
               ? std::max(1, RoundCoordinate(std::min(drawing.ZoomX, drawing.ZoomY) * width))
               : width;
}

// Turns a figure by quarters. Its points are given from 0 to 1 in both directions, without their place.
struct TQuarterTurn {
    bool MirrorX;
    bool MirrorY;
    bool SwapAxes;

    // Mirroring comes before swapping, and PlacePolyline picks its flags for that order. A quarter
    // turn clockwise sets MirrorY and SwapAxes: the point (1, 0.5) at the right becomes (0.5, 1)
    // at the bottom.
    TDPoint operator()(double u, double v) const {
        if (MirrorX)
            u = 1 - u;
        if (MirrorY)
            v = 1 - v;
        return SwapAxes ? TDPoint(v, u) : TDPoint(u, v);
    }
};

// Applies `change`, an affine map, to every point and to the control points of curves, and transforms arcs
// accordingly.
void ChangePoints(TPXDPointsList& figure, const std::function<TDPoint(TDPoint)>& change) {
    // The map is known only as a function, so its linear part is read from what it does to the
    // origin and to the two unit vectors. A map that isn't affine would give arcs that no longer
    // match their end points.
    const TDPoint origin = change({0, 0}), x = DSub(change({1, 0}), origin), y = DSub(change({0, 1}), origin);
    const QTransform linear(x.X, x.Y, y.X, y.Y, 0, 0);
    for (int i = 0; i < figure.PointCount(); ++i) {
        // Markers are special values that separate sub-paths; a moved marker would turn into an
        // ordinary point.
        if (!IsDPointPathMarker(figure.GetPoint(i)))
            figure.SetPoint(i, change(figure.GetPoint(i)));
        if (!figure.PointFormattingActive())
            continue;
        TPXPointFormat format = figure.GetFormat(i);
        if (format.Action == pxpaArcTo) {
            TransformArc(format, linear);
        } else if (format.Action == pxpaBezierCurveTo || format.Action == pxpaQuadraticCurveTo) {
            const TDPoint first = change({format.CurveX1, format.CurveY1}),
                          second = change({format.CurveX2, format.CurveY2});
            format.CurveX1 = first.X;
            format.CurveY1 = first.Y;
            format.CurveX2 = second.X;
            format.CurveY2 = second.Y;
        }
        figure.SetFormat(i, format);
    }
}

// The parts of a box that a polyline is fitted into.
struct TPolylineRoom {
    TPolylineRoom(const TRect& box, double ratio, int lineWidth, bool isStraight = false)
        : Whole{box.Left, box.Top, box.Right - 1, box.Bottom - 1}, Place(Whole), LineWidth(lineWidth),
          IsStraight(isStraight) {
        // The ratio is passed on as a whole-number size with a height of 1000, so 1.5 becomes 1500
        // by 1000. A ratio of 0 stands for free proportions and leaves Place equal to Whole.
        if (ratio != 0)
            Place = CalcFitRectInBox({RoundCoordinate(ratio * 1000), 1000}, Whole,
                                     {.CenterH = true, .CenterV = true});
    }

    // A figure without extent would vanish, however wide its line is.
    TSize Inner(const TRect& r) const {
        return {std::max(1, r.Width() - LineWidth), std::max(1, r.Height() - LineWidth)};
    }
    // Returns half the line's width, or less where that centres the figure in a side that is too short.
    int Inset(int side) const { return std::min(LineWidth + 1, side + IsStraight) / 2; }
    // Returns the part of `r` that lies within the line's width.
    TRect Fitted(const TRect& r) const {
        // For a box from 0 to 100 and a line of width 4, Whole is 99 wide, the inset is min(5, 99)
        // / 2 = 2 and the inner width is 95, so the figure runs from 2 to 97.
        return Bounds(r.Left + Inset(r.Width()), r.Top + Inset(r.Height()), Inner(r).Width, Inner(r).Height);
    }

    // Place is initialised from Whole, so Whole has to stay declared before it.
    TRect Whole;
    TRect Place; // with the figure's proportions
    int LineWidth;
    bool IsStraight; // without extent in one direction
};

// Tells whether the canvas's own calls for ellipses and rectangles can draw the figure. Half turns
// are allowed because these three shapes look the same afterwards; a quarter turn, fixed
// proportions or curving need an outline.
bool IsBasicShape(const TPXFrameStyle& figure) {
    return (figure.Shape == pxsEllipse || figure.Shape == pxsRectangle || figure.Shape == pxsRoundRect) &&
           figure.Angle % 180 == 0 && figure.AspectRatio == 0 && figure.Curving == 0;
}

// Joins four quarter ellipses of 16 points each, counter-clockwise from the upper right corner.
// The radii are cut to half a side, so neighbouring corners can meet but not overlap.
TPXDPointArray RoundRectOutline(const TDRect& r, TDPoint radius) {
    const double x = std::min(radius.X, r.Width() / 2), y = std::min(radius.Y, r.Height() / 2);
    const TDPoint centers[] = {{r.Right - x, r.Top + y},
                               {r.Left + x, r.Top + y},
                               {r.Left + x, r.Bottom - y},
                               {r.Right - x, r.Bottom - y}};
    TPXDPointArray outline;
    for (int corner = 0; corner < 4; ++corner)
        for (int angle = 0; angle <= 90; angle += 6)
            outline.push_back(DPointOnEllipse(centers[corner], x, y, 90 * corner + angle));
    return outline;
}

// Returns the size of a figure before it is turned into a box of this size, unzoomed.
TDPoint UnturnedSize(const TPXFrameStyle& figure, TDPoint box) {
    // Works back from the box, less the border, to the figure's own sides. A quarter turn
    // exchanges them: without a border, a box of 100 by 40 gives 40 by 100 at 90 degrees.
    const double angle = DegreesToRadians(figure.Angle), c = std::abs(std::cos(angle)),
                 s = std::abs(std::sin(angle));
    const int border = figure.HasBorder() ? figure.Border.Width : 0;
    const double width = std::max(box.X - border, 1.0), height = std::max(box.Y - border, 1.0);
    if (const double ratio = figure.AspectRatio; ratio != 0) {
        // Rounding makes the turned bounds smaller by this amount: nothing at 0 degrees, about 8.3
        // for a radius of 10 at 45 degrees.
        const double cutOff = 2 * figure.CornerRadius() * (c + s - 1); // the corners take less room
        // A figure of height h has turned bounds of h * (ratio * c + s) by h * (ratio * s + c),
        // less the cut-off. The smaller solution for h fits both sides of the box.
        const double own = std::min((width + cutOff) / (ratio * c + s), (height + cutOff) / (ratio * s + c));
        return {own * ratio, own};
    }
    if (figure.Angle % 90 == 0)
        return s > c ? TDPoint(height, width) : TDPoint(width, height);
    // Both sides shrink, each in its own way.
    const double shrunk = (width / (width * c + height * s) + height / (width * s + height * c)) / 2;
    return {width / shrunk, height / shrunk};
}

// Returns the outline in a square, which is stretched unevenly later. The radius is therefore
// divided by each side: 10 in a figure of 200 by 50 becomes 50 by 200, and stretching brings both
// back to 10.
TPXDPointArray UnplacedOutline(const TPXFrameStyle& figure, TDPoint box) {
    const TDPoint size = UnturnedSize(figure, box);
    if (figure.Shape == pxsRoundRect) {
        const double radius = double(figure.CornerRadius()) * OutlineSize;
        return RoundRectOutline({0, 0, OutlineSize, OutlineSize}, {radius / size.X, radius / size.Y});
    }
    return GetShapePoints(figure.Shape, {0, 0, OutlineSize, OutlineSize},
                          {.Modifier = figure.ShapeModifier, .AspectRatio = size.X / size.Y});
}

// Lets a shape pass through the code for polylines. The border is drawn solid whatever its own
// style says, and only an uncurved rectangle asks for mitred corners.
TPXPolylineStyle PolylineStyleOf(const TPXFrameStyle& figure) {
    TPXPolylineStyle style{IsShapeClosed(figure.Shape), figure.Border, figure.Fill, figure.Angle,
                           figure.AspectRatio,          figure.Curving};
    style.Line.Style = pxgpSolid;
    style.MitredCorners = figure.Shape == pxsRectangle && figure.Curving == 0;
    return style;
}

// Hands the placed points back to the caller in unzoomed units. The list's former contents are
// replaced.
void KeepDrawnPoints(const TPXDPointsList& figure, const TPXDrawing& drawing) {
    if (!drawing.DrawnPoints || !drawing.KeepsPoints())
        return;
    drawing.DrawnPoints->Assign(figure);
    ChangePoints(*drawing.DrawnPoints,
                 [&](TDPoint p) { return TDPoint(p.X / drawing.ZoomX, p.Y / drawing.ZoomY); });
}

// Fills the closed sub-paths as one figure, by the even-odd rule. Does nothing when there are fewer than two.
bool FillRunsTogether(TPXCanvas& canvas, std::span<const TDPoint> points, const TPXPolylineStyle& style) {
    TPXDPointArray path;
    TPXPointFormatArray formats;
    int count = 0;
    for (auto from = points.begin(); from != points.end();) {
        const auto to = std::find_if(from, points.end(), IsDPointPathMarker);
        const bool hasMarker = to != points.end();
        // A run counts as closed if the style says so or if it ends with PathClose, and it needs
        // three points to enclose an area. Open runs are left to the caller.
        if (to - from > 2 && (style.Closed || (hasMarker && to->X == PathClose))) {
            TPXDPointArray run(from, to);
            // The shared path consists of straight pieces, so curves have to be flattened before
            // they join it.
            if (style.Curving > 0)
                run = FlattenBezierPath(SmoothPolylineToBezier(run, true, 0, style.Curving));
            path.insert(path.end(), run.begin(), run.end());
            formats.push_back({.Action = pxpaMoveTo});
            // The path already contains this run, so resizing adds a line for each of its points
            // after the first. Both lists have to stay equally long.
            formats.resize(path.size(), {.Action = pxpaLineTo});
            ++count;
        }
        from = to + hasMarker;
    }
    if (count < 2)
        return false;
    // Only the filling is wanted here, because the callers draw the borders themselves afterwards.
    const TPenStyle penStyle = canvas.Pen().Style();
    canvas.Pen().SetStyle(psClear);
    canvas.DrawLinesPath(path, formats);
    canvas.Pen().SetStyle(penStyle);
    return true;
}

// Places the figure, hands out its points, then sets up pen and brush and draws. The points are
// handed out before the test for drawing, so a call that wants nothing but the points gets them
// too.
TRect DrawFigure(TPXCanvas& canvas, const TRect& box, const TPXDPointsList& points,
                 const TPXPolylineStyle& style, const TPXDrawing& drawing) {
    if (points.PointCount() == 0)
        return {};
    int lineWidth = ScaledWidth(style.Line, drawing);
    const TPolylineRoom room(box, style.AspectRatio, lineWidth);
    const TPXDPointsList figure = PlacePolyline(box, points, style, drawing);
    KeepDrawnPoints(figure, drawing);
    if (!drawing.Draws())
        return box;

    TKeepQuality keep(canvas);
    SetSmoothing(canvas, drawing.AntiAlias);
    TPXPen& pen = canvas.Pen();
    // Below a width of 1 there is no line; the clear pen then keeps its former colour and width.
    pen.SetStyle(lineWidth < 1 ? psClear : GPPenStyleToPenStyle(style.Line.Style));
    if (lineWidth >= 1) {
        pen.SetWidth(float(lineWidth));
        pen.SetColor(style.Line.Color);
    }
    pen.SetMode(pmCopy);
    const bool isMitred = style.MitredCorners || figure.PointFormattingActive();
    pen.SetLineJoin(isMitred ? pxljMiterClipped : pxljRound);
    pen.SetMiterLimit(PathMiterLimit);
    pen.SetTransparency(UnitFloatToByte(style.Line.Opacity));
    SetBrush(canvas, style.Fill, room.Place);
    if (figure.PointFormattingActive()) {
        // FillRunsTogether counts on the even-odd rule without setting it, so the alternate mode
        // has to be back in place after a winding path.
        canvas.Brush().SetFillMode(pxfmFillModeWinding);
        canvas.DrawLinesPath(figure.Points(), figure.Formats());
        canvas.Brush().SetFillMode(pxfmFillModeAlternate);
    } else {
        // Once the runs are filled together, the next call may add only the lines; another filling
        // could cover the openings between the runs.
        if (FillRunsTogether(canvas, figure.Points(), style))
            SetBrush(canvas, {.Color = clNone}, room.Place);
        canvas.DrawDPointsPolyline(figure.Points(), style.Closed, style.Curving, room.Fitted(room.Whole));
    }
    return box;
}

}

// Fills several runs as one figure first and then draws the outline with a clear brush, so that
// openings stay open. A single run is left to PolygonD, and the brush gets its style back either
// way.
void TPXCanvas::DrawShape(const TRect& rect, TPXShape shape) {
    const TPXDPointArray outline = GetShapePoints(shape, rect);
    const TBrushStyle brushStyle = fBrush.Style();
    if (FillRunsTogether(*this, outline, {.Closed = true}))
        fBrush.SetStyle(bsClear);
    PolygonD(outline);
    fBrush.SetStyle(brushStyle);
}

// Tells whether the lines from two opposite sides meet and leave nothing to fill: a width of 10 in
// a box of 20 by 50 gives 20 >= 20. Widths of 0 and 1 don't count, which also ends the recursion
// in DrawBasicShapeOnCanvas.
bool LineFillsShape(const TPXLineStyle& line, const TDRect& box) {
    return line.Color != clNone && line.Width > 1 && 2 * line.Width >= std::min(box.Width(), box.Height());
}

// The corners become as round as the line's outer side.
TPXFrameStyle FilledByLine(TPXFrameStyle figure, const TDRect& box) {
    // In a box of 20 by 50, a radius of 6 and a line of 10 give 6 + 5 = 11, which is cut to half
    // the shorter side, 10, and stored as -10.
    const int widest = int(std::min(box.Width(), box.Height()) / 2);
    figure.ShapeModifier =
        -std::clamp(figure.CornerRadius() + figure.Border.Width / 2, 1, std::max(widest, 1));
    figure.Fill = {.Color = figure.Border.Color, .Opacity = figure.Border.Opacity};
    figure.Border.Width = 0;
    return figure;
}

void DrawBasicShapeOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXFrameStyle& figure, int roundSize,
                            bool antiAlias) {
    // A border that covers the inside is drawn as a filled shape without a border. roundSize is a
    // diameter, so it grows by the whole line width where the radius grows by half of it.
    if (LineFillsShape(figure.Border, box))
        return DrawBasicShapeOnCanvas(canvas, box, FilledByLine(figure, box),
                                      std::min({roundSize + figure.Border.Width, box.Width(), box.Height()}),
                                      antiAlias);
    // With a side of a single pixel there is no room for round parts.
    TPXShape shape = box.Width() == 1 || box.Height() == 1 ? pxsRectangle : figure.Shape;
    TKeepQuality keep(canvas);
    SetSmoothing(canvas, antiAlias && shape != pxsRectangle);

    int border = figure.Border.Color == clNone ? 0 : figure.Border.Width;
    TPXPen& pen = canvas.Pen();
    pen.SetStyle(border <= 0 ? psClear : psSolid);
    if (figure.Border.Color != clNone)
        pen.SetColor(figure.Border.Color);
    pen.SetWidth(float(border));
    pen.SetLineJoin(shape == pxsRectangle ? pxljMiterClipped : pxljRound);
    pen.SetTransparency(UnitFloatToByte(figure.Border.Opacity));

    // The border lies inside the box.
    int x = box.Left + border / 2, y = box.Top + border / 2;
    // Half of the line lies on either side of its path, so the path loses one full width per
    // direction: a border of 4 in a box of 100 gives a path from 2 to 98.
    int width = box.Width() - border, height = box.Height() - border;
    SetBrush(canvas, figure.Fill, Bounds(x, y, width, height));
    if (width <= 0 || height <= 0)
        return;
    if (shape == pxsEllipse)
        canvas.Ellipse(x, y, x + std::max(width, 2), y + std::max(height, 2));
    else if (shape == pxsRectangle)
        canvas.Rectangle(x, y, x + width + 1, y + height + 1);
    else
        canvas.RoundRect(x, y, x + width + 1, y + height + 1, roundSize, roundSize);
}

// Sends basic shapes straight to the canvas and all others through an outline and DrawFigure. The
// result is empty when drawing is off or the figure is invisible.
TRect DrawShapeOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXFrameStyle& figure,
                        const TPXDrawing& drawing) {
    if (!drawing.Draws() || !figure.IsVisible())
        return {};
    double zoom = std::min(drawing.ZoomX, drawing.ZoomY);
    if (IsBasicShape(figure)) {
        // The box is zoomed already, but the border and the corners are not, so they are scaled
        // here, on a copy.
        TPXFrameStyle scaled = figure;
        if (figure.HasBorder())
            scaled.Border.Width = ScaledWidth(figure.Border, drawing);
        DrawBasicShapeOnCanvas(canvas, box, scaled, RoundCoordinate(zoom * 2 * figure.CornerRadius()),
                               drawing.AntiAlias);
        return box;
    }

    TPXDPointsList ownOutline;
    TPXDPointsList& outline = drawing.CachedPoints ? *drawing.CachedPoints : ownOutline;
    // A cached outline is used as it stands, without comparing it with the figure or the box, so
    // the caller has to empty the list when either changes. It is made for the unzoomed box and
    // therefore still fits when only the zoom changes.
    if (outline.PointCount() == 0)
        outline.SetPoints(UnplacedOutline(
            figure, {std::max(box.Width(), 1) / drawing.ZoomX, std::max(box.Height(), 1) / drawing.ZoomY}));
    return DrawFigure(canvas, box, outline, PolylineStyleOf(figure), drawing);
}

// Returns the outline inside the box without drawing it, with the same split as DrawShapeOnCanvas:
// basic shapes are fitted to the middle of their border, others go through PlacePolyline.
TPXDPointArray PlaceShape(const TRect& box, const TPXFrameStyle& figure) {
    TPXDPointArray outline =
        UnplacedOutline(figure, TPoint{std::max(box.Width(), 1), std::max(box.Height(), 1)});
    if (!IsBasicShape(figure)) {
        TPXDPointsList points;
        points.SetPoints(outline);
        points = PlacePolyline(box, points, PolylineStyleOf(figure));
        return {points.Points().begin(), points.Points().end()};
    }
    int border = figure.HasBorder() ? figure.Border.Width : 0;
    TDRect place = Bounds(box.Left + border / 2, box.Top + border / 2, std::max(box.Width() - border, 1),
                          std::max(box.Height() - border, 1));
    if (figure.Shape == pxsRoundRect)
        return RoundRectOutline(place, TPoint{figure.CornerRadius(), figure.CornerRadius()});
    FitDPointsToRect(outline, place, false);
    return outline;
}

// Gives true curves along the middle of the border for basic shapes. Other figures get an empty
// path.
QPainterPath UprightShapePath(const TRect& box, const TPXFrameStyle& figure) {
    QPainterPath path;
    if (!IsBasicShape(figure))
        return path;
    // The half stays a fraction here: a border of 3 moves the path in by 1.5, while PlaceShape
    // moves its points by 1.
    const double half = figure.HasBorder() ? figure.Border.Width / 2.0 : 0;
    const QRectF line(box.Left + half, box.Top + half, std::max(box.Width() - 2 * half, 0.0),
                      std::max(box.Height() - 2 * half, 0.0));
    if (figure.Shape == pxsEllipse)
        path.addEllipse(line);
    else if (figure.Shape == pxsRectangle)
        path.addRect(line);
    else
        path.addRoundedRect(line, figure.CornerRadius(), figure.CornerRadius());
    return path;
}

// Returns the line width whose half would cover everything that the stroked path adds to its own
// bounds, mitred corners included. The path is measured as turned, and the side with the largest
// overhang decides.
static int RoomForPath(const TPXDPointsList& points, int width, const QTransform& turned) {
    constexpr int widestWithoutCorners = 2;
    // Up to this width the corners are ignored, and the costly stroking is skipped.
    if (width <= widestWithoutCorners)
        return width;
    QPen pen(Qt::black, width, Qt::SolidLine, Qt::FlatCap, Qt::SvgMiterJoin);
    pen.setMiterLimit(PathMiterLimit);
    const QPainterPath path = turned.map(FormattedPath(points.Points(), points.Formats()));
    const QRectF line = QPainterPathStroker(pen).createStroke(path).boundingRect(), own = path.boundingRect();
    const double reach = std::max({own.left() - line.left(), own.top() - line.top(),
                                   line.right() - own.right(), line.bottom() - own.bottom()});
    // Half a pixel is tolerated before rounding up. For a width of 6, straight edges reach out by
    // 3 and give ceil(5.5) = 6; a corner that reaches out by 5 gives ceil(9.5) = 10.
    return std::max(width, int(std::ceil(2 * reach - 0.5)));
}

int RoomForLine(const TPXDPointsList& points, const TPXPolylineStyle& style) {
    const int width = style.Line.Color == clNone ? 0 : std::max(style.Line.Width, 0);
    const double angle = DegreesToRadians(style.Angle);
    // The border of a turned rectangle reaches out further at its corners: a width of 10 at 45
    // degrees needs 14.14, rounded up to 15. The small subtraction keeps a rounding error from
    // making 11 out of an exact 10.
    if (style.MitredCorners)
        return int(std::ceil(width * (std::abs(std::cos(angle)) + std::abs(std::sin(angle))) - 1e-6));
    return points.PointFormattingActive() ? RoomForPath(points, width, QTransform().rotate(-style.Angle))
                                          : width;
}

// A path that is turned by a quarter is stretched to fill its box. That changes its corners, and with them
// the room that the line needs.
static int RoomForLineInBox(const TPXDPointsList& points, const TPXPolylineStyle& style, TDPoint box) {
    constexpr int rounds = 4;
    int room = RoomForLine(points, style);
    if (style.AspectRatio != 0 || std::abs(style.Angle) % 180 != 90 || !points.PointFormattingActive())
        return room;
    const TDRect range = points.GetPointsRange();
    // The room depends on the stretching and the stretching on the room, so they are worked out in
    // turns. The rotation acts before the scale, when the sides are already exchanged; that is why
    // the box's width is divided by the range's height.
    for (int i = 0; i < rounds; ++i)
        room = RoomForPath(
            points, style.Line.Width,
            QTransform().rotate(-style.Angle) *
                QTransform::fromScale(std::max(box.X - room, 1.0) / std::max(range.Height(), 1.0),
                                      std::max(box.Y - room, 1.0) / std::max(range.Width(), 1.0)));
    return room;
}

// Returns where a path's range has to be for its lines to reach the sides of `box`: the corners that the path
// begins with and the control points of its curves lie further out.
static TDRect RangeThatFills(const TPXDPointsList& path, const TDRect& box) {
    const QRectF lines = FormattedPath(path.Points().subspan(TPXDPointsList::CornerCount),
                                       path.Formats().subspan(TPXDPointsList::CornerCount))
                             .boundingRect();
    const TDRect range = path.GetPointsRange();
    const double zoomX = box.Width() / std::max(lines.width(), 1.0),
                 zoomY = box.Height() / std::max(lines.height(), 1.0);
    // The map that takes the lines to the box is applied to the range. Lines from 10 to 60, a
    // range from 0 to 70 and a box from 100 to 200 give a zoom of 2 and a range from 80 to 220.
    return {box.Left + (range.Left - lines.left()) * zoomX, box.Top + (range.Top - lines.top()) * zoomY,
            box.Left + (range.Right - lines.left()) * zoomX, box.Top + (range.Bottom - lines.top()) * zoomY};
}

// Returns a placed copy of the points. The figure is stretched to its room first, with quarter
// turns done by exchanging axes; other angles and fixed proportions then need a real rotation and
// another fitting. An upright path that begins with corners is only moved and zoomed.
TPXDPointsList PlacePolyline(const TRect& box, const TPXDPointsList& points, const TPXPolylineStyle& style,
                             const TPXDrawing& drawing) {
    if (points.PointCount() == 0)
        return points;
    const TDRect range = points.GetPointsRange();
    constexpr double rounding = 1e-6; // errors of turned points
    const bool isUpright = range.Width() < rounding, isStraight = isUpright || range.Height() < rounding;
    const double ratio = isStraight ? 0 : style.AspectRatio; // only the line is wide then
    const int penWidth = ScaledWidth(style.Line, drawing);
    const TDPoint unzoomed(box.Width() / drawing.ZoomX, box.Height() / drawing.ZoomY);
    // The room is known for the unzoomed line and grows with the pen: a width of 4 with room 6 and
    // a pen of 8 give 12. The test of penWidth also keeps a line width of 0 from becoming the
    // divisor.
    const int lineWidth =
        penWidth < 1 ? 0 : penWidth * RoomForLineInBox(points, style, unzoomed) / style.Line.Width;
    // The style's angle runs counter-clockwise and the turns below run clockwise, so 90 becomes
    // 270.
    int angle = NormalizeAngleInt(360 - NormalizeAngleInt(style.Angle));
    const TPolylineRoom room(box, ratio, lineWidth, isStraight);
    const TRect& place = room.Place;
    TDPoint size(room.Inner(place).Width, room.Inner(place).Height);
    if (ratio != 0 && angle % 90 != 0 && !points.PointFormattingActive()) {
        // The proportions are those of the whole figure with its line, before it is turned.
        const double c = std::abs(std::cos(DegreesToRadians(angle))),
                     s = std::abs(std::sin(DegreesToRadians(angle)));
        // The smaller height lets the turned bounds fit both sides. The pen's width comes off
        // afterwards because the points follow the middle of the line.
        const double height =
            std::min(room.Whole.Width() / (ratio * c + s), room.Whole.Height() / (ratio * s + c));
        size = {std::max(ratio * height - penWidth, 1.0), std::max(height - penWidth, 1.0)};
    }

    TQuarterTurn turn{false, false, false};
    // With free proportions, quarter turns need no sine or cosine. With a ratio the flags stay
    // off, and the rotation further down does the turn.
    if (ratio == 0)
        turn = {angle == 180 || angle == 270, angle == 90 || angle == 180, angle == 90 || angle == 270};
    TPXDPointsList figure(true);
    figure.Assign(points);
    if (isStraight) { // across a narrow box, the line would be a dot
        // The swap is kept only if it lays the line along the side that is at least as long. The
        // side across the line then loses 1: a narrow box leaves just 1 there, and 0 keeps a
        // mirrored line from moving sideways.
        turn.SwapAxes = turn.SwapAxes && (isUpright ? size.X >= size.Y : size.Y >= size.X);
        (isUpright != turn.SwapAxes ? size.X : size.Y) -= 1;
    }
    // Such a path keeps its own scale: the box gives only the place, and the zoom alone sets the
    // size.
    if (angle == 0 && ratio == 0 && points.BeginsWithCorners()) {
        const int before = (RoomForLine(points, style) + 1) / 2;
        const auto place = [before](double edge, double zoom, double first, double p) {
            // With an edge at 0, a zoom of 2 and a room of 4, `before` is 2 and the first point
            // lands at 2 * (2 + 0.5) - 0.5 = 4.5.
            return edge + zoom * (p - first + before + PixelMiddle) - PixelMiddle;
        };
        ChangePoints(figure, [&](TDPoint p) {
            return TDPoint(place(box.Left, drawing.ZoomX, range.Left, p.X),
                           place(box.Top, drawing.ZoomY, range.Top, p.Y));
        });
        return figure;
    }
    // At least 1, because a straight figure would otherwise be divided by 0.
    double rangeX = std::max(1.0, range.Width()), rangeY = std::max(1.0, range.Height());
    const TRect fitted = room.Fitted(place);
    ChangePoints(figure, [&](TDPoint p) {
        TDPoint unit = turn((p.X - range.Left) / rangeX, (p.Y - range.Top) / rangeY);
        return TDPoint(fitted.Left + size.X * unit.X, fitted.Top + size.Y * unit.Y);
    });

    if (angle % 90 != 0 || ratio != 0) {
        TDPoint center(RoundCoordinate(lineWidth / 2.0 + place.Left + place.Width() / 2.0),
                       RoundCoordinate(lineWidth / 2.0 + place.Top + place.Height() / 2.0));
        ChangePoints(figure, [&](TDPoint p) { return RotateDPointXY(p, center, -angle); });
        // Rotation changes the bounds, so the figure is fitted again. For a path with leading
        // corners the target is widened, so that its lines, and not those corners, reach the
        // sides.
        figure.ScalePoints(angle % 90 != 0 && points.BeginsWithCorners()
                               ? RangeThatFills(figure, room.Fitted(place))
                               : room.Fitted(place),
                           ratio != 0);
        // Place has the proportions from before the turn. The turned figure can have others, so it
        // is fitted to the whole box.
        if (ratio != 0 && !figure.PointFormattingActive())
            figure.ScalePoints(room.Fitted(room.Whole), true);
    }
    return figure;
}

// Returns the part of the box where points can lie with their line still inside, for a drawing
// with default settings.
TRect RoomForCurve(const TRect& box, const TPXLineStyle& line) {
    const TPolylineRoom room(box, 0, ScaledWidth(line, {}));
    return room.Fitted(room.Whole);
}

// Opens the file's own DrawFigure to other code.
TRect DrawPolylineOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXDPointsList& points,
                           const TPXPolylineStyle& style, const TPXDrawing& drawing) {
    return DrawFigure(canvas, box, points, style, drawing);
}

}
