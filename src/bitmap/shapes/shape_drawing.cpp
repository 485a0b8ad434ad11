// Shapes and polylines of the drawing engine.
#include <algorithm>
#include <cmath>

#include "bitmap/canvas/canvas_quality.h"
#include "bitmap/pxxCanvasUtils.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/fitting.h"

namespace pixolan {

namespace {

constexpr int kRoundCorner = 20;
constexpr int kOutlineSize = 1000;

bool IsGradient(const TPXFillStyle& fill) {
    return fill.Gradient != gpgNone && fill.Color2 != fill.Color && fill.Color != clNone &&
           fill.Color2 != clNone;
}

void SetBrush(TPXCanvas& canvas, const TPXFillStyle& fill, const TRect& gradientBox) {
    TPXBrush& brush = canvas.Brush();
    int transparency = UnitFloatToByte(fill.Opacity);
    if (fill.Color != clNone)
        brush.SetColor(fill.Color);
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

int ScaledWidth(const TPXLineStyle& line, const TPXDrawing& drawing) {
    int width = line.Color == clNone ? 0 : line.Width;
    return width > 0 && line.ScaleWidth
               ? std::max(1, RoundCoordinate(std::min(drawing.ZoomX, drawing.ZoomY) * width))
               : width;
}

// The figure's points without their place: from 0 to 1 in both directions, turned by quarters.
struct TQuarterTurn {
    bool MirrorX;
    bool MirrorY;
    bool SwapAxes;

    TDPoint operator()(double u, double v) const {
        if (MirrorX)
            u = 1 - u;
        if (MirrorY)
            v = 1 - v;
        return SwapAxes ? TDPoint(v, u) : TDPoint(u, v);
    }
};

// Calls `change` for every point and for the control points of curves.
void ChangePoints(TPXDPointsList& figure, const std::function<TDPoint(TDPoint)>& change) {
    for (int i = 0; i < figure.PointCount(); ++i) {
        if (!IsDPointPathMarker(figure.GetPoint(i)))
            figure.SetPoint(i, change(figure.GetPoint(i)));
        if (!figure.PointFormattingActive())
            continue;
        TPXPointFormat format = figure.GetFormat(i);
        if (format.Action != pxpaBezierCurveTo && format.Action != pxpaQuadraticCurveTo)
            continue;
        TDPoint first = change({format.CurveX1, format.CurveY1}),
                second = change({format.CurveX2, format.CurveY2});
        format.CurveX1 = first.X;
        format.CurveY1 = first.Y;
        format.CurveX2 = second.X;
        format.CurveY2 = second.Y;
        figure.SetFormat(i, format);
    }
}

void ScaleArcs(TPXDPointsList& figure, double x, double y) {
    for (int i = 0; figure.PointFormattingActive() && i < figure.PointCount(); ++i) {
        TPXPointFormat format = figure.GetFormat(i);
        if (format.Action != pxpaArcTo)
            continue;
        format.CurveX1 *= x;
        format.CurveY1 *= y;
        figure.SetFormat(i, format);
    }
}

void KeepDrawnPoints(const TPXDPointsList& figure, const TPXDrawing& drawing) {
    if (!drawing.DrawnPoints || !drawing.KeepsPoints())
        return;
    TPXDPointArray points(figure.Points().begin(), figure.Points().end());
    for (TDPoint& p : points)
        if (!IsDPointPathMarker(p))
            p = {p.X / drawing.ZoomX, p.Y / drawing.ZoomY};
    drawing.DrawnPoints->SetPoints(points);
}

}

void DrawBasicShapeOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXFrameStyle& figure, int roundSize,
                            bool antiAlias) {
    TPXShape shape = box.Width() == 1 || box.Height() == 1 ? pxsRectangle : figure.Shape;
    TKeepQuality keep(canvas);
    SetSmoothing(canvas, antiAlias && shape != pxsRectangle && !IsGradient(figure.Fill));

    int border = figure.Border.Color == clNone ? 0 : figure.Border.Width;
    TPXPen& pen = canvas.Pen();
    pen.SetStyle(border <= 0 ? psClear : psSolid);
    if (figure.Border.Color != clNone)
        pen.SetColor(figure.Border.Color);
    pen.SetWidth(float(border));
    pen.SetTransparency(UnitFloatToByte(figure.Border.Opacity));

    // The border lies inside the box.
    int x = box.Left + border / 2, y = box.Top + border / 2;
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

TRect DrawShapeOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXFrameStyle& figure,
                        const TPXDrawing& drawing) {
    if (!drawing.Draws() || !figure.IsVisible())
        return {};
    double zoom = std::min(drawing.ZoomX, drawing.ZoomY);
    bool isBasic =
        (figure.Shape == pxsEllipse || figure.Shape == pxsRectangle || figure.Shape == pxsRoundRect) &&
        figure.Angle % 180 == 0 && figure.AspectRatio == 0 && figure.Curving == 0;
    if (isBasic) {
        TPXFrameStyle scaled = figure;
        if (figure.HasBorder())
            scaled.Border.Width = ScaledWidth(figure.Border, drawing);
        DrawBasicShapeOnCanvas(canvas, box, scaled, RoundCoordinate(zoom * kRoundCorner), drawing.AntiAlias);
        return box;
    }

    TPXDPointsList ownOutline;
    TPXDPointsList& outline = drawing.CachedPoints ? *drawing.CachedPoints : ownOutline;
    if (outline.PointCount() == 0)
        outline.SetPoints(
            GetShapePoints(figure.Shape, {0, 0, kOutlineSize, kOutlineSize},
                           {.Modifier = figure.ShapeModifier,
                            .AspectRatio = double(std::max(box.Width(), 1)) / std::max(box.Height(), 1)}));
    TPXPolylineStyle style{IsShapeClosed(figure.Shape), figure.Border, figure.Fill, figure.Angle,
                           figure.AspectRatio,          figure.Curving};
    style.Line.Style = pxgpSolid;
    return DrawPolylineOnCanvas(canvas, box, outline, style, drawing);
}

TRect DrawPolylineOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXDPointsList& points,
                           const TPXPolylineStyle& style, const TPXDrawing& drawing) {
    if (points.PointCount() == 0)
        return {};
    double ratio = style.AspectRatio;
    int lineWidth = ScaledWidth(style.Line, drawing);
    int angle = NormalizeAngleInt(360 - NormalizeAngleInt(style.Angle));
    TRect place{box.Left, box.Top, box.Right - 1, box.Bottom - 1};
    auto inner = [lineWidth](const TRect& r) {
        return TSize{std::max(0, r.Width() - lineWidth), std::max(0, r.Height() - lineWidth)};
    };
    // What lies within the line's width, for fitting.
    auto fitted = [lineWidth](const TRect& r, TSize size) {
        return TRect{RoundCoordinate(r.Left + lineWidth / 2.0), RoundCoordinate(r.Top + lineWidth / 2.0),
                     r.Left + size.Width, r.Top + size.Height};
    };
    const TRect wholeBox = fitted(place, inner(place));
    if (ratio != 0)
        place = CalcFitRectInBox({RoundCoordinate(ratio * 1000), 1000}, place,
                                 {.CenterH = true, .CenterV = true});
    const TSize size = inner(place);

    TQuarterTurn turn{false, false, false};
    if (ratio == 0)
        turn = {angle == 180 || angle == 270, angle == 90 || angle == 180, angle == 90 || angle == 270};
    TPXDPointsList figure(true);
    figure.Assign(points);
    TDRect range = points.GetPointsRange();
    double rangeX = std::max(1.0, range.Width()), rangeY = std::max(1.0, range.Height());
    double half = (lineWidth + 1) / 2;
    ChangePoints(figure, [&](TDPoint p) {
        TDPoint unit = turn((p.X - range.Left) / rangeX, (p.Y - range.Top) / rangeY);
        return TDPoint(place.Left + half + size.Width * unit.X, place.Top + half + size.Height * unit.Y);
    });
    ScaleArcs(figure, size.Width / rangeX, size.Height / rangeY);

    if (angle % 90 != 0 || ratio != 0) {
        TDPoint center(RoundCoordinate(lineWidth / 2.0 + place.Left + place.Width() / 2.0),
                       RoundCoordinate(lineWidth / 2.0 + place.Top + place.Height() / 2.0));
        ChangePoints(figure, [&](TDPoint p) { return RotateDPointXY(p, center, -angle); });
        figure.ScalePoints(fitted(place, size), ratio != 0);
        if (ratio != 0 && !figure.PointFormattingActive())
            figure.ScalePoints(wholeBox, true);
    }
    KeepDrawnPoints(figure, drawing);
    if (!drawing.Draws())
        return box;

    TKeepQuality keep(canvas);
    SetSmoothing(canvas, drawing.AntiAlias);
    TPXPen& pen = canvas.Pen();
    pen.SetStyle(lineWidth < 1 ? psClear : GPPenStyleToPenStyle(style.Line.Style));
    if (lineWidth >= 1) {
        pen.SetWidth(float(lineWidth));
        pen.SetColor(style.Line.Color);
    }
    pen.SetMode(pmCopy);
    pen.SetLineJoin(figure.PointFormattingActive() ? pxljBevel : pxljRound);
    pen.SetTransparency(UnitFloatToByte(style.Line.Opacity));
    SetBrush(canvas, style.Fill, place);
    if (figure.PointFormattingActive()) {
        canvas.Brush().SetFillMode(pxfmFillModeWinding);
        canvas.DrawLinesPath(figure.Points(), figure.Formats());
        canvas.Brush().SetFillMode(pxfmFillModeAlternate);
    } else {
        canvas.DrawDPointsPolyline(figure.Points(), style.Closed, style.Curving, wholeBox);
    }
    return box;
}

}
