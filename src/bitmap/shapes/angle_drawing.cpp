// Angle measurements of the drawing engine.
#include <algorithm>
#include <cmath>

#include "bitmap/canvas/canvas_quality.h"
#include "bitmap/pxxCanvasUtils.h"
#include "foundation/geometry/measuring.h"
#include "foundation/text/numbers.h"

namespace pixolan {

namespace {

// An angle whose text is as wide as any that the label may show later.
constexpr double WidestAngle = 888.888888;

// Tells whether the other side, 360 - angle, is shown. For 270 degrees pxaSmallOnly gives true and
// the label says 90; for 90 degrees pxaLargeOnly gives true and the label says 270.
bool ShowsReflexSide(TPXAngleMode mode, double angle) {
    return mode == pxaInverted || (mode == pxaSmallOnly && angle >= 180) ||
           (mode == pxaLargeOnly && angle < 180);
}

// The text comes from files, so only the first "%s" is replaced.
QString LabelOf(const TPXAngleStyle& style, double value) {
    QString text = style.LabelText;
    // A text without the placeholder is shown as it is, without the number.
    qsizetype place = text.indexOf(QLatin1String("%s"));
    return place < 0 ? text : text.replace(place, 2, FormatFloatPlaces(value, style.DecimalPlaces, true));
}

// Draws the text to the lower right of the vertex and adds it to `bounds`. The font is changed on
// the canvas itself and stays changed after the call.
void DrawLabel(TPXCanvas& canvas, const TPXAngleStyle& style, const QString& text, TPoint vertex, int radius,
               TRect& bounds, const TPXDrawing& drawing) {
    TFont& font = canvas.Font();
    if (style.Font) {
        font = *style.Font;
        if (style.ScaleFont)
            font.SetHeight(RoundCoordinate(font.Height() * std::min(drawing.ZoomX, drawing.ZoomY)));
    }
    TSize size = canvas.MeasureText(text);
    // Shrinks a text that is too large both ways; one that is too wide but low enough keeps its
    // size. With bounds of 40 x 20, radius 5 and a text of 80 x 30, the factor is the smaller of
    // 20 / 30 and 40 / 80, so a font height of 24 becomes -12.
    if (size.Width > std::max(bounds.Width(), radius) && size.Height > std::max(bounds.Height(), radius)) {
        double factor = std::min(double(bounds.Height()) / size.Height, double(bounds.Width()) / size.Width);
        font.SetHeight(-std::abs(RoundCoordinate(factor * font.Height())));
        size = canvas.MeasureText(text);
    }
    // Shrinking can round the height to 0. Such a label is neither drawn nor counted in the
    // bounds.
    if (font.Height() == 0)
        return;
    TPoint position{vertex.X, vertex.Y + size.Height / 3};
    if (drawing.Draws()) {
        canvas.Brush().SetStyle(bsSolid);
        canvas.Brush().SetColor(font.Color());
        canvas.DrawText(text, position.X, position.Y);
    }
    ExtendBoundsRectPt(bounds, position);
    ExtendBoundsRect(bounds, position.X + size.Width, position.Y + size.Height);
}

}

// Takes one arm's end, the vertex and the other arm's end, in canvas pixels. An X that is not
// above UndefinedPoint marks a point not yet set, and without a first point the result stays at
// its defaults.
TPXAngleResult DrawAngleOnCanvas(TPXCanvas& canvas, std::span<const TPoint> points, double angle,
                                 const TPXAngleStyle& style, const TPXDrawing& drawing) {
    TPXAngleResult result;
    if (points.empty() || points[0].X <= UndefinedPoint)
        return result;
    TKeepQuality keep(canvas);
    // Takes the text outline off the canvas again on leaving, so that later texts do not inherit
    // it.
    struct TNoOutline {
        TPXCanvasTextStyling& Styling;
        ~TNoOutline() { Styling.SetBorderWidth(0); }
    } noOutline{canvas.TextStyling()};
    double zoom = std::min(drawing.ZoomX, drawing.ZoomY);
    canvas.TextStyling() = style.Styling;
    canvas.TextStyling().SetBorderWidth(
        RoundCoordinate(style.Styling.BorderWidth() * (style.ScaleFont ? zoom : 1)));

    const TPXLineStyle& line = style.Line;
    double width = line.Width;
    // A scaled line does not get thinner than one pixel, but a width of 0 stays 0 and leads to a
    // clear pen.
    if (line.ScaleWidth && line.Width > 0)
        width = std::max(1.0, line.Width * (drawing.ZoomX + drawing.ZoomY) / 2);
    if (drawing.Draws()) {
        SetSmoothing(canvas, drawing.AntiAlias);
        SetTextSmoothing(canvas, drawing.AntiAliasText);
        canvas.Pen().SetMode(pmCopy);
        canvas.Pen().SetWidth(float(width));
        canvas.Pen().SetLineJoin(pxljRound); // the mitre of a sharp angle would reach far out of the bounds
        canvas.Pen().SetStyle(line.Color == clNone || width <= 0 ? psClear : psSolid);
        if (line.Color != clNone)
            canvas.Pen().SetColor(line.Color);
        canvas.Brush().SetStyle(bsClear);
    }

    // Counts the points up to the first undefined one, three at most. With fewer than three there
    // is a line at best, and no arc or label.
    size_t count = 1;
    while (count < std::min<size_t>(points.size(), 3) && points[count].X > UndefinedPoint)
        ++count;
    points = points.first(count);
    TRect bounds = InitBoundsRect();
    for (TPoint p : points)
        ExtendBoundsRectPt(bounds, p);
    if (drawing.Draws())
        canvas.Polyline(points);
    // The points are handed back unzoomed.
    if (drawing.DrawnPoints && drawing.KeepsPoints()) {
        TPXDPointArray drawn;
        for (TPoint p : points)
            drawn.push_back({p.X / drawing.ZoomX, p.Y / drawing.ZoomY});
        drawing.DrawnPoints->SetPoints(drawn);
    }

    if (count == 3) {
        TPoint vertex = points[1];
        bool isReflex = ShowsReflexSide(style.Mode, angle);
        double value = !drawing.Draws() ? WidestAngle : isReflex ? 360 - angle : angle;
        // A quarter of the shorter arm: 15 for arms of 100 and 60. Arms shorter than 4 pixels give
        // 0, and then no arc is drawn.
        int radius =
            std::min(int(PointDistance(vertex, points[2])) / 4, int(PointDistance(vertex, points[0])) / 4);
        TRect circle{vertex.X - radius, vertex.Y - radius, vertex.X + radius, vertex.Y + radius};
        // Swapping the two arms makes the arc run round the other side of the vertex, to match the
        // number in the label.
        if (drawing.Draws() && radius > 0)
            canvas.Arc(circle, points[isReflex ? 2 : 0], points[isReflex ? 0 : 2]);
        ExtendBoundsRect(bounds, circle.Left, circle.Top);
        ExtendBoundsRect(bounds, circle.Right, circle.Bottom);
        if (drawing.Mode == pxdmCalculate)
            result.VertexPos = vertex;
        // Comes after the circle has been added, because DrawLabel fits the text to the bounds it
        // is given.
        if (!style.LabelText.isEmpty())
            DrawLabel(canvas, style, LabelOf(style, value), vertex, radius, bounds, drawing);
    }
    // Half the pen on either side and a pixel to spare: a width of 3 at zoom 2 gives 3 + 1 = 4.
    int marginX = int(std::ceil(drawing.ZoomX * line.Width / 2)) + 1;
    int marginY = int(std::ceil(drawing.ZoomY * line.Width / 2)) + 1;
    result.Rect = {bounds.Left - marginX, bounds.Top - marginY, bounds.Right + marginX,
                   bounds.Bottom + marginY};
    return result;
}

}
