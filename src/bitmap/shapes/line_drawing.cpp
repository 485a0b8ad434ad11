// Lines of the drawing engine, with their end shapes and labels.
#include <algorithm>
#include <cmath>

#include "bitmap/canvas/canvas_quality.h"
#include "bitmap/pxxCanvasUtils.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/measuring.h"
#include "foundation/pxsettings.h"
#include "foundation/text/numbers.h"

namespace pixolan {

namespace {

// The automatic positions count as along the line, whether or not they have been resolved yet.
bool IsAlongLine(TPXLineLabelPos position) {
    return position != pxlpHide && position != pxlpAtStart && position != pxlpAtEnd;
}

// Number of places and name of the unit come from the global settings, so a change there alters
// the text of existing rulers.
QString RulerText(const TPXRulerStyle& ruler, double length) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    return FormatFloatPlaces(length, settings.MeasureDecimalPlaces(), true) + QLatin1Char(' ') +
           settings.MeasureUnits(ruler.Units);
}

// End shapes

class TEndShape {
public:
    // All lengths are zoomed. `direction` points from the line to the tip, in radians counter-clockwise.
    TEndShape(TPXCanvas& canvas, TPoint tip, double direction, double size, double lineWidth,
              const TPXDrawing& drawing)
        : fCanvas(canvas),
          fTip(tip), fBack{-std::cos(direction), std::sin(direction)}, fAcross{-std::sin(direction),
                                                                               -std::cos(direction)},
          fSize(size), fLineWidth(lineWidth), fDrawing(drawing) {}

    // Records the points of the shape whether or not it is painted, so that the caller can extend
    // its bounds in the calculating modes as well. The brush and pen must have been set before;
    // the shapes are filled and outlined with them.
    TPXEndShapeDrawInfo Draw(TPXLineEndShape shape) {
        fInfo.Shape = shape;
        double s = fSize, h = s / 2;
        // A shape of less than two pixels is left out, and no points are recorded for it.
        if (s < 2)
            return fInfo;
        // Length of the arrow in front of the bar, an even number: 12 for a size of 20.
        int bar = 2 * (int(s) / 3);
        switch (shape) {
        case pxesArrow:
            // The tip is the point of the arrow and its wings lie back on the line: for a size of
            // 20 they are 20 back and 6 to either side.
            DrawPolygon({At(s, 0.3 * s), At(s, -0.3 * s), fTip});
            break;
        case pxesCircle:
            DrawCircle();
            break;
        case pxesDiamond:
            // Centred on the tip, so half of the diamond reaches beyond the end of the line.
            DrawPolygon({At(0, h), At(-h, 0), At(0, -h), At(h, 0)});
            break;
        case pxesArrow2:
            DrawPolyline({At(s, 0.4 * s), fTip, At(s, -0.4 * s)});
            break;
        case pxesReverseArrow:
            // The base is at the tip and the point lies back on the line.
            DrawPolygon({At(0, 0.3 * s), At(0, -0.3 * s), At(s, 0)});
            break;
        case pxesBar:
            DrawPolyline({At(0, h), At(0, -h)});
            break;
        case pxesDot:
            DrawDisc(fTip, DotRadius());
            break;
        case pxesArrowBar:
            // Drawn in one go, the line would turn back on itself, and a wide pen would make a spike of that.
            DrawPolyline({At(bar, 0.4 * bar), fTip, At(bar, -0.4 * bar)});
            DrawPolyline({At(0, h), At(0, -h)});
            // Keep starts afresh at each call, so after the two strokes this puts the outline of
            // the whole shape in place of the bar's two points.
            Keep({At(bar, 0.4 * bar), fTip, At(0, h), At(0, -h), fTip, At(bar, -0.4 * bar)});
            break;
        case pxesDecorative:
            DrawDecoration();
            break;
        case pxesNone:
            break;
        }
        return fInfo;
    }

private:
    // Returns the point at these distances back along the line and to its side.
    TPoint At(double back, double across) const {
        // The parts along and across are rounded separately, so both wings start from the same
        // whole pixel on the line. With a direction of 0 the line comes from the left: At(10, 0)
        // is 10 pixels left of the tip, and a positive `across` goes up.
        return {fTip.X + RoundCoordinate(back * fBack.X) + RoundCoordinate(across * fAcross.X),
                fTip.Y + RoundCoordinate(back * fBack.Y) + RoundCoordinate(across * fAcross.Y)};
    }

    // Replaces the points recorded before and stores them unzoomed, in whole pixels. The array
    // must have room for the longest list passed, the six points of pxesArrowBar.
    void Keep(std::initializer_list<TPoint> points) {
        fInfo.PointCount = 0;
        for (TPoint p : points)
            fInfo.Points[fInfo.PointCount++] = {RoundCoordinate(p.X / fDrawing.ZoomX),
                                                RoundCoordinate(p.Y / fDrawing.ZoomY)};
    }

    void DrawPolygon(std::initializer_list<TPoint> points) {
        Keep(points);
        if (fDrawing.Draws())
            fCanvas.Polygon(std::span(points.begin(), points.size()));
    }

    void DrawPolyline(std::initializer_list<TPoint> points) {
        Keep(points);
        if (fDrawing.Draws())
            fCanvas.Polyline(std::span(points.begin(), points.size()));
    }

    // Records two opposite corners of the box, not points of an outline. The box is rounded
    // outwards: a tip at 50 and a size of 15 give 42 to 58.
    void DrawCircle() {
        double h = fSize / 2;
        TRect box{int(fTip.X - h), int(fTip.Y - h), int(std::ceil(fTip.X + h)), int(std::ceil(fTip.Y + h))};
        Keep({{box.Left, box.Top}, {box.Right, box.Bottom}});
        if (fDrawing.Draws())
            fCanvas.Ellipse(TDRect(box));
    }

    // Returns the radius that the dot really gets: the canvas draws no ellipse that is narrower than its pen.
    // Files need this radius.
    double DotRadius() const {
        // The size is divided as a whole number, so 20 gives a radius of 3. A pen of 4 has a half
        // width of 2, less than 2 * 3 - 1, and the radius stays 3; a pen of 10 has 5, which
        // reaches that limit and becomes the radius.
        const double radius = int(fSize) / 6, least = std::nearbyint(fLineWidth / 2);
        return least >= 2 * radius - 1 ? least : radius;
    }

    void DrawDisc(TPoint center, double radius) {
        TRect box{int(center.X - radius), int(center.Y - radius), int(std::ceil(center.X + radius)),
                  int(std::ceil(center.Y + radius))};
        // Recorded before the test for drawing, so that the box is known in the calculating modes
        // too.
        Keep({{box.Left, box.Top}, {box.Right, box.Bottom}});
        if (!fDrawing.Draws())
            return;
        // The disc is filled with the pen's colour. Colour and style of the brush are put back, as
        // the shape at the other end is filled with the same brush.
        TPXBrush oldBrush = fCanvas.Brush();
        fCanvas.Brush().SetColor(fCanvas.Pen().Color());
        fCanvas.Brush().SetStyle(bsSolid);
        fCanvas.Ellipse(TDRect(box));
        fCanvas.Brush().SetColor(oldBrush.Color());
        fCanvas.Brush().SetStyle(oldBrush.Style());
    }

    // Draws three discs that shrink outwards, the first on the line and the others beyond the tip.
    // For a size of 36 the radii are 9, 6 and 4, at about 7 back and 14 and 31 beyond.
    void DrawDecoration() {
        // An ellipse cannot be narrower than the pen, so a wide pen would make all three discs
        // equally large. The limit of 6 grows with the zoom.
        const float widestPen = float(6 * std::min(fDrawing.ZoomX, fDrawing.ZoomY));
        float oldWidth = fCanvas.Pen().Width();
        fCanvas.Pen().SetWidth(std::min(oldWidth, widestPen));
        double radius = fSize / 4;
        for (double back : {0.2, -0.4, -0.85}) {
            DrawDisc(At(back * fSize, 0), radius);
            radius = radius * 2 / 3;
        }
        // The pen belongs to the canvas and also draws the shape at the other end, so it must get
        // its width back.
        fCanvas.Pen().SetWidth(oldWidth);
        TPoint last = At(-0.85 * fSize, 0);
        int quarter = RoundCoordinate(fSize / 4);
        // DrawDisc left the box of the last disc; this replaces it by a box of half the size's
        // width around the outermost disc.
        Keep({{last.X - quarter, last.Y - quarter}, {last.X + quarter, last.Y + quarter}});
    }

    TPXCanvas& fCanvas;
    TPoint fTip;
    TDPoint fBack;
    TDPoint fAcross;
    double fSize;
    double fLineWidth;
    // Held by reference, so a TEndShape must not outlive the call that it was made for.
    const TPXDrawing& fDrawing;
    TPXEndShapeDrawInfo fInfo;
};

// Returns the direction of the line at its tip, in radians.
double TipDirection(TPoint tip, TPoint other, double curve, bool isStart) {
    // A straight line has the same direction all along. A curved one needs the arc, whose
    // direction at the tip differs from that of the chord.
    if (curve == 0)
        return CalcLineAngle(other, tip);
    std::optional<TArc> arc = CalcArcThroughPoints(other, tip, std::abs(curve));
    std::optional<TArc> mirrored = CalcArcThroughPoints(other, tip, -std::abs(curve));
    // When no arc can be found, the shape points to the right.
    if (!arc || !mirrored)
        return 0;
    // The start of a line with a positive curve and the end of one with a negative curve use the
    // mirrored arc; the other two cases use the first.
    return DegreesToRadians(isStart != (curve < 0) ? mirrored->StartAngle - 95 : arc->StartAngle - 265);
}

// Takes unzoomed points and zooms them before the direction is found, because unequal zooms turn
// the line: a slope of 10 by 10 at zooms 2 and 1 becomes 20 by 10, about 27 degrees instead of 45.
// The size follows the smaller zoom, so the shape keeps its proportions.
TPXEndShapeDrawInfo DrawEndShape(TPXCanvas& canvas, TPoint tip, TPoint other, TPXLineEndShape shape, int size,
                                 double lineWidth, double curve, bool isStart, const TPXDrawing& drawing) {
    auto zoomed = [&](TPoint p) {
        return TPoint{RoundCoordinate(p.X * drawing.ZoomX), RoundCoordinate(p.Y * drawing.ZoomY)};
    };
    tip = zoomed(tip);
    double length = RoundCoordinate(std::min(drawing.ZoomX, drawing.ZoomY) * size);
    return TEndShape(canvas, tip, TipDirection(tip, zoomed(other), curve, isStart), length, lineWidth,
                     drawing)
        .Draw(shape);
}

// The label of one line: how it is turned, how large it is and where it lies.
class TLineLabel {
public:
    // Settles text, position, angle and frame. After that the calls must be Exists, Measure and
    // Draw in this order, because Draw places the label by the sizes that Measure stores.
    TLineLabel(TPXCanvas& canvas, const TRect& box, const std::array<TPoint, 2>& points,
               const TPXLabelStyle& label, const std::optional<TPXRulerStyle>& ruler, double lineAngle,
               const TPXDrawing& drawing)
        : fCanvas(canvas), fBox(box), fFrom(points[0]), fTo(points[1]), fLabel(label), fRuler(ruler),
          fDrawing(drawing), fText(label.Text), fPosition(label.Position), fLineAngle(lineAngle) {
        if (fRuler) // reserves room for a usual length, unless the real one is measured
            fText =
                RulerText(*fRuler, drawing.Mode == pxdmMeasureLabel ? RulerLength()
                                                                    : LengthBetween({0, 0}, {1000, 1000}));
        if (!Exists())
            return;
        // Text on a line between 90 and 270 degrees would stand on its head, and Draw turns an
        // automatic label round there. Above and below change places to match: at 180 degrees
        // pxlpAutoAbove becomes pxlpBelow, which CornerAlongLine, working with the turned angle,
        // places above the line on the screen.
        bool readsAbove = fLineAngle <= 90 || fLineAngle > 270;
        if (fPosition == pxlpAutoAbove)
            fPosition = readsAbove ? pxlpAbove : pxlpBelow;
        else if (fPosition == pxlpAutoBelow)
            fPosition = readsAbove ? pxlpBelow : pxlpAbove;
        // A label along the line turns with it, in whole degrees, and has no frame. At the ends
        // the angle stays 0 and the text is upright.
        if (IsAlongLine(fPosition)) {
            fAngle = RoundCoordinate(fLineAngle);
            fLabel.Frame.Border.Width = 0;
            fLabel.Frame.Fill.Color = clNone;
            fLabel.Align = pxjCenter;
        } else if (fLabel.Frame.Fill.Color == clNone) {
            // The label lies across the end of the line, which would show through without a fill.
            fLabel.Frame.Fill.Color = clWhite;
        }
    }

    bool Exists() const { return !fText.isEmpty() && fPosition != pxlpHide; }

    void Measure() {
        fSize = MeasuredSize(fAngle);
        // The distance from the line depends on the height of the upright text; the box of a
        // turned text is higher. Half a turn leaves the size the same, so a second measurement is
        // not needed then.
        fStraightSize = fAngle % 180 == 0 ? fSize : MeasuredSize(0);
    }

    // Places and draws the label and extends the unzoomed `bounds` by it. Measure must have been
    // called.
    void Draw(const TPXLineStyle& line, TPXLineResult& result, TRect& bounds) {
        // The constructor may have put in a text of a usual length to reserve room; now the real
        // length is shown.
        if (fRuler)
            fText = RulerText(*fRuler, RulerLength());
        TDPoint corner = IsAlongLine(fPosition) ? CornerAlongLine(line.Width) : CornerAtEnd();
        TDRect place(corner.X, corner.Y, RoundCoordinate(corner.X + fSize.X),
                     RoundCoordinate(corner.Y + fSize.Y));

        TPXTextStyle style = TextStyle(fAngle);
        // Looks at the position that was asked for, since fPosition has already been resolved to
        // above or below.
        bool isAutomatic = fLabel.Position == pxlpAutoAbove || fLabel.Position == pxlpAutoBelow;
        // A label at 135 degrees is drawn at -45, so that it reads from left to right.
        if (isAutomatic && fAngle >= 91 && fAngle <= 270)
            style.Angle -= 180;
        if (IsAlongLine(fPosition)) {
            double length =
                std::hypot((fFrom.X - fTo.X) * fDrawing.ZoomX, (fFrom.Y - fTo.Y) * fDrawing.ZoomY);
            // The text may take nine tenths of the line's zoomed length, 180 pixels for a line of
            // 200, but the limit does not fall to 0 on a very short line.
            style.MaxLineWidth = std::max(1, int(0.9 * length));
            style.ShrinkShift = fLabel.Position == pxlpAbove || fLabel.Position == pxlpAutoAbove ? 1 : 2;
        }
        TPXFrameStyle frame = fLabel.Frame;
        frame.Border.ScaleWidth = line.ScaleWidth;
        TPXDrawing drawing = fDrawing;
        // DrawLineOnCanvas has stored the line's own points there, and the label must not replace
        // them.
        drawing.DrawnPoints = nullptr;
        TRect box{int(place.Left * fDrawing.ZoomX), int(place.Top * fDrawing.ZoomY),
                  int(place.Right * fDrawing.ZoomX), int(place.Bottom * fDrawing.ZoomY)};
        TPXTextResult text = DrawTextOnCanvas(fCanvas, box, fText, style, frame, drawing);

        // Along the line the rectangle is the one that the text really took; at the ends it is the
        // place computed from the measured size.
        result.LabelRect = IsAlongLine(fPosition)
                               ? text.TextRectUnzoomed
                               : TRect{int(place.Left), int(place.Top), int(place.Right), int(place.Bottom)};
        result.LabelText = text.Lines;
        result.LabelTextPos = {text.TextRectUnzoomed.Left, text.TextRectUnzoomed.Top};
        // A label without room here may still fit when it is drawn, or at another zoom.
        if (text.OuterRect == NoTextRect && fDrawing.Mode == pxdmCalculate)
            text.OuterRect = box;
        // A label that found no room does not enlarge the bounds.
        if (text.OuterRect == NoTextRect)
            return;
        ExtendBoundsRectDPt(bounds,
                            {text.OuterRect.Left / fDrawing.ZoomX, text.OuterRect.Top / fDrawing.ZoomY});
        ExtendBoundsRectDPt(bounds,
                            {text.OuterRect.Right / fDrawing.ZoomX, text.OuterRect.Bottom / fDrawing.ZoomY});
    }

private:
    // Reads fRuler, so it may be called only when there is a ruler.
    double LengthBetween(TDPoint from, TDPoint to) const {
        return MeasureDistance(from, to, fRuler->Units, fRuler->DpiX, fRuler->DpiY);
    }
    // A length that the ruler brings along takes precedence over the distance between the points.
    double RulerLength() const { return fRuler->Length.value_or(LengthBetween(fFrom, fTo)); }
    TPXTextStyle TextStyle(int angle) const {
        TPXTextStyle style;
        style.Font = fLabel.Font;
        style.ScaleFont = fLabel.ScaleFont;
        style.Align = fLabel.Align;
        style.Angle = angle;
        style.Overflow = fLabel.Overflow;
        style.HorzMargin = fLabel.HorzMargin;
        style.VertMargin = fLabel.VertMargin;
        style.Styling = fLabel.Styling;
        return style;
    }

    // Returns the size unzoomed.
    TDPoint MeasuredSize(int angle) const {
        // Works on a copy in measuring mode. Both point lists are detached, so that measuring
        // neither uses nor changes those of the caller.
        TPXDrawing drawing = fDrawing;
        drawing.Mode = pxdmMeasureLabel;
        drawing.CachedPoints = drawing.DrawnPoints = nullptr;
        TSize size = DrawTextOnCanvas(fCanvas, Bounds(0, 0, fBox.Width(), fBox.Height()), fText,
                                      TextStyle(angle), fLabel.Frame, drawing)
                         .Size;
        // The canvas measures in zoomed pixels: 120 at zoom 2 is a width of 60 here.
        return {size.Width / fDrawing.ZoomX, size.Height / fDrawing.ZoomY};
    }

    // Centres the label's box on the line and then moves it at right angles by the line's width
    // and half the height of the upright text. For a level line from 0 to 100 at Y 50, width 2 and
    // a text of 40 x 10, the centred corner is (30, 45), the distance 7 and the result (30, 38),
    // so the text ends 2 above the line.
    TDPoint CornerAlongLine(int lineWidth) const {
        double left = std::min(fFrom.X, fTo.X) + RoundCoordinate((std::abs(fFrom.X - fTo.X) - fSize.X) / 2);
        double top = std::min(fFrom.Y, fTo.Y) + RoundCoordinate((std::abs(fFrom.Y - fTo.Y) - fSize.Y) / 2);
        int distance = RoundCoordinate(lineWidth + fStraightSize.Y / 2);
        if (fPosition == pxlpBelow)
            distance = -distance;
        double angle = DegreesToRadians(-fAngle);
        return {left + int(std::sin(angle) * distance), top - int(std::cos(angle) * distance)};
    }

    TDPoint CornerAtEnd() const {
        bool isAtEnd = fPosition == pxlpAtEnd;
        // The start is the second point and the end the first, as for the end shapes. At angle 0
        // the second point is on the right, so a label at the start goes right and one at the end
        // goes left.
        bool isLeft = (fLineAngle >= 90 && fLineAngle < 270) != isAtEnd;
        bool isTop = (fLineAngle < 180) != isAtEnd;
        // Centres the box on the chosen end: a label 40 wide at X 100 begins at 80.
        return {isLeft ? std::min(fFrom.X, fTo.X) - int(fSize.X / 2)
                       : std::max(fFrom.X, fTo.X) - std::ceil(fSize.X / 2),
                isTop ? std::min(fFrom.Y, fTo.Y) - int(fSize.Y / 2)
                      : std::max(fFrom.Y, fTo.Y) - std::ceil(fSize.Y / 2)};
    }

    TPXCanvas& fCanvas;
    TRect fBox;
    TPoint fFrom;
    TPoint fTo;
    TPXLabelStyle fLabel;
    // Refers to the caller's ruler and drawing settings, which must outlive the label.
    const std::optional<TPXRulerStyle>& fRuler;
    const TPXDrawing& fDrawing;
    QString fText;
    // The resolved position; fLabel.Position keeps the one that was asked for, and Draw needs
    // both.
    TPXLineLabelPos fPosition;
    double fLineAngle;
    int fAngle = 0;
    // Size of the box around the turned text, unzoomed. It is set by Measure.
    TDPoint fSize;
    TDPoint fStraightSize; // before the label was turned
};

void DrawBody(TPXCanvas& canvas, const TRect& box, const std::array<TPoint, 2>& points, double curve,
              const TPXDrawing& drawing) {
    auto zoomed = [&](TPoint p) { return TDPoint(p.X * drawing.ZoomX, p.Y * drawing.ZoomY); };
    TDPoint from = zoomed(points[0]), to = zoomed(points[1]);
    if (curve != 0) {
        canvas.Pen().SetLineJoin(pxljRound);
        canvas.DrawCurvedLine(from.X, from.Y, to.X, to.Y, curve);
        return;
    }
    // Keeps a straight line within the last row and column of the box: with a right side of 200,
    // no end lies beyond 199. The points are zoomed by now, so the box must be in canvas pixels.
    double right = box.Right - 1, bottom = box.Bottom - 1;
    canvas.DrawLine(std::min(from.X, right), std::min(from.Y, bottom), std::min(to.X, right),
                    std::min(to.Y, bottom));
}

// Returns the bounds with room for the pen and for the wings of arrows.
TRect Widened(const TRect& bounds, const TPXLineStyle& line, bool hasArrow, const TPXDrawing& drawing) {
    // Half the pen's width is enough for a plain line, while arrows need more. An unscaled width
    // of 5 with an arrow gives 8, so bounds from 10 to 100 become 1 to 108; without an arrow they
    // become 7 to 103.
    double margin = (hasArrow ? 1.6 : 0.5) * line.Width;
    double x = margin * (line.ScaleWidth ? drawing.ZoomX : 1),
           y = margin * (line.ScaleWidth ? drawing.ZoomY : 1);
    return {bounds.Left - 1 - int(x), bounds.Top - 1 - int(y), bounds.Right + int(std::ceil(x)),
            bounds.Bottom + int(std::ceil(y))};
}

}

// Runs through the same steps whether it draws or calculates; without drawing, the painting is
// left out and the bounds are still gathered. The body comes first, then the end shapes and last
// the label, so that later parts cover earlier ones. A first point that is not set gives a result
// with its defaults.
TPXLineResult DrawLineOnCanvas(TPXCanvas& canvas, const TRect& box, const std::array<TPoint, 2>& points,
                               const TPXLineStyle& line, const TPXLineEnds& ends, double curve,
                               const TPXLabelStyle& labelStyle, const std::optional<TPXRulerStyle>& ruler,
                               const TPXDrawing& drawing) {
    TPXLineResult result;
    if (points[0].X <= UndefinedPoint)
        return result;
    TKeepQuality keep(canvas);
    if (drawing.Draws()) {
        SetSmoothing(canvas, drawing.AntiAlias);
        SetTextSmoothing(canvas, drawing.AntiAliasText);
    }
    double width = line.Width;
    if (line.ScaleWidth && line.Width > 0)
        width = std::max(1.0, line.Width * (drawing.ZoomX + drawing.ZoomY) / 2);
    if (drawing.DrawnPoints && drawing.KeepsPoints())
        drawing.DrawnPoints->SetPoints(points);

    // Collected in unzoomed coordinates, as are the points of the end shapes and the label's part.
    TRect bounds = InitBoundsRect();
    ExtendBoundsRectPt(bounds, points[0]);
    ExtendBoundsRectPt(bounds, points[1]);
    TLineLabel label(canvas, box, points, labelStyle, ruler,
                     RadiansToDegrees(CalcLineAngle(points[0], points[1])), drawing);
    TPXLineEnds shapes = ends;
    // A label at one end takes the place of the shape there, so the shape must be dropped before
    // the ends are drawn.
    if (label.Exists()) {
        label.Measure();
        if (labelStyle.Position == pxlpAtStart)
            shapes.Starting = pxesNone;
        else if (labelStyle.Position == pxlpAtEnd)
            shapes.Ending = pxesNone;
    }

    TPXPen& pen = canvas.Pen();
    if (drawing.Draws()) {
        bool isVisible = width > 0 && line.Color != clNone;
        pen.SetStyle(isVisible ? GPPenStyleToPenStyle(line.Style) : psClear);
        if (isVisible) {
            pen.SetWidth(float(width));
            pen.SetColor(line.Color);
        }
        pen.SetMode(pmCopy);
        pen.SetTransparency(255);
        canvas.Brush().SetStyle(bsClear);
        canvas.Brush().SetTransparency(255);
        DrawBody(canvas, box, points, curve, drawing);
        if (isVisible) // dashes would leave only pieces of the small end shapes
            pen.SetStyle(psSolid);
        // Without a fill colour the shapes are filled with white, so that the line's body does not
        // show inside them. This must follow DrawBody.
        canvas.Brush().SetColor(shapes.FillColor == clNone ? clWhite : shapes.FillColor);
        canvas.Brush().SetStyle(bsSolid);
    }
    // An arc reaches beyond the box of its two end points, so the bounds need more than the points
    // themselves.
    if (drawing.Mode != pxdmMeasureLabel && curve != 0)
        TPXCanvas::ExtendByCurvedLine(bounds, points[0].X, points[0].Y, points[1].X, points[1].Y, curve);

    // The start shape sits at the second point and the end shape at the first. CornerAtEnd relies
    // on the same order, so the two must be changed together.
    result.StartShape =
        DrawEndShape(canvas, points[1], points[0], shapes.Starting, shapes.Size, width, curve, true, drawing);
    result.EndShape =
        DrawEndShape(canvas, points[0], points[1], shapes.Ending, shapes.Size, width, curve, false, drawing);
    for (const TPXEndShapeDrawInfo* shape : {&result.StartShape, &result.EndShape})
        for (int i = 0; i < shape->PointCount; ++i)
            ExtendBoundsRectPt(bounds, shape->Points[i]);

    if (label.Exists())
        label.Draw(line, result, bounds);
    // Widening comes last, so that the margin surrounds the curve, the end shapes and the label
    // too.
    result.Rect = Widened(bounds, line, shapes.Starting == pxesArrow || shapes.Ending == pxesArrow, drawing);
    return result;
}

}
