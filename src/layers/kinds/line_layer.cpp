/*
 * Keeps a line as two points, with optional label, end shapes, curve and ruler, and derives the
 * layer's box from them. Changes to the points mark the layout as stale through fUpdatePending,
 * and a new rotation merely waits. Settle applies both: it turns the points, lets DrawLine
 * calculate without painting, and stores box, margins, label place and end shapes. Draw goes
 * through the same DrawLine, so what is measured matches what is painted. LabelRect, Outline and
 * ExportLayout settle first, because they hand out these stored results.
 */
#include "layers/kinds/line_layer.h"

#include <cmath>

#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

// How many pixels an end shape may reach beyond the room that the engine leaves for it.
static int Overhang(TPXLineEndShape shape, int size, int lineWidth) {
    const int pen = lineWidth > 1 ? lineWidth : 0;
    switch (shape) {
    case pxesArrow: // rounding its corners to whole pixels makes a small one sharper than calculated
        return size < 2 * lineWidth ? pen : 0;
    case pxesArrow2:
    case pxesArrowBar:
    case pxesReverseArrow:
    case pxesDiamond:
    case pxesDot: // sharp corners, and a dot that the pen enlarges
        return std::max(pen, 1);
    case pxesDecorative: // only the last and smallest of its discs is reported
        return size / 4 + 1;
    default:
        return 0;
    }
}

TPXLineLayer::TPXLineLayer(TPXLayerHost* owner) : TPXVectorLayer(owner, pxlkLine) {
    Initialize();
}

void TPXLineLayer::SetKindDefaults() {
    InitLayerFont(12);
    // Fields() gives the line's settings as one value, so resetting here, copying in AssignKind
    // and swapping in SwapKind cover the same members.
    Fields() = {};
    fBorderColor = clBlack;
    fBorderWidth = 1;
    fFillColor = clWhite;
    fFillColor2 = clNone;
    fFillGradient = gpgVertical;
}

void TPXLineLayer::AssignKind(TPXLayer& source) {
    // A source of another kind leaves the line's settings alone, but the layout is calculated anew
    // all the same.
    if (auto* line = dynamic_cast<TPXLineLayer*>(&source))
        Fields() = line->Fields();
    fUpdatePending = true;
}

void TPXLineLayer::SwapKind(TPXLayer& other) {
    std::swap(Fields(), static_cast<TPXLineLayer&>(other).Fields());
}

// The points

TRect TPXLineLayer::PointsBounds() const {
    return GetDPointsBounds(fPoints).ToRect();
}

void TPXLineLayer::SetPointsD(std::span<const TDPoint> points, TPXPointBase base, bool snapAngles,
                              bool fixToStartPt) {
    if (points.size() < 2)
        throw EPXException("Invalid Points array");
    // Taken before fPoints changes, because the given coordinates may refer to the present box.
    const TRect bounds = PointsBounds();
    fPoints = {Converted(points[0], bounds, base, pxpbBitmap),
               Converted(points[1], bounds, base, pxpbBitmap)};
    // The flag serves as an index: when the start is fixed, point 1 is snapped around point 0,
    // otherwise point 0 around point 1.
    if (snapAngles)
        fPoints[fixToStartPt] = SnappedAround(fPoints[fixToStartPt], fPoints[!fixToStartPt]);
    fPendingRotate = false; // the new points replace it
    Reshaped();
}

void TPXLineLayer::SetPoints(std::span<const TPoint> points, TPXPointBase base, bool snapAngles,
                             bool fixToStartPt) {
    SetPointsD(TPXDPointArray(points.begin(), points.end()), base, snapAngles, fixToStartPt);
}

void TPXLineLayer::SetPoints(double startX, double startY, double endX, double endY, TPXPointBase base,
                             bool snapAngles, bool fixToStartPt) {
    SetPointsD(TPXLinePoints{{{startX, startY}, {endX, endY}}}, base, snapAngles, fixToStartPt);
}

void TPXLineLayer::SetPoints(int index, int x, int y, TPXPointBase base, bool snapAngles) {
    // A negative index is silently ignored, while one above 1 raises an error.
    if (index < 0)
        return;
    if (index > 1)
        RaiseIndexError(index);
    // SetPointsD drops a waiting rotation. Without this call the point that is not being set would
    // fall back to its place before the turn.
    ApplyPendingRotation();
    TPXLinePoints points = fPoints;
    points[size_t(index)] = Converted(TPoint{x, y}, PointsBounds(), base, pxpbBitmap);
    // The points are in bitmap coordinates by now, whatever base the caller used. Snapping moves
    // the point just set and keeps the other one.
    SetPointsD(points, pxpbBitmap, snapAngles, index == 1);
}

TDPoint TPXLineLayer::GetPoints(int index, TPXPointBase base) const {
    if (index < 0 || index > 1)
        RaiseIndexError(index);
    return Converted(fPoints[size_t(index)], PointsBounds(), pxpbBitmap, base);
}

TPXLinePoints TPXLineLayer::GetPoints(TPXPointBase base) const {
    return {GetPoints(0, base), GetPoints(1, base)};
}

void TPXLineLayer::GetPoints(std::span<TPoint> points, TPXPointBase base) const {
    if (points.size() != 2)
        throw EPXException("Array length invalid");
    points[0] = GetPoints(0, base).ToPoint();
    points[1] = GetPoints(1, base).ToPoint();
}

int TPXLineLayer::LineLength() const {
    return RoundCoordinate(DPointDistance(fPoints[0], fPoints[1]));
}

void TPXLineLayer::SetLineLength(int length) {
    // Has to come before fPoints is read, since it applies a waiting rotation. The first point
    // then stays and the second moves along the same direction.
    const double angle = Rotate();
    SetPointsD(TPXLinePoints{fPoints[0], DPointOnEllipse(fPoints[0], length, length, angle)});
}

// Turning

double TPXLineLayer::Rotate() const {
    // The angle is not stored but read from the points, so a waiting rotation must be carried out
    // even in this const method.
    const_cast<TPXLineLayer*>(this)->ApplyPendingRotation();
    // Removes rounding errors, so that 30 reads as 30.
    constexpr double steps = 1e9;
    const double angle = RadiansToDegrees(CalcLineAngle(fPoints[0], fPoints[1]));
    return NormalizeAngleDeg(std::nearbyint(angle * steps) / steps);
}

void TPXLineLayer::Rotated() {
    // Just notes the angle. The points turn when they are next needed, so of several changes in a
    // row the last one counts.
    fPendingRotate = true;
    fPendingRotateVal = fRotate;
}

void TPXLineLayer::ApplyPendingRotation() {
    // The -1 names neither point, so the line turns about its middle.
    if (fPendingRotate)
        TurnPoints(fPendingRotateVal, -1);
}

void TPXLineLayer::RotateLine(double angle, int fixedPoint) {
    // An angle that is infinite or not a number counts as 0.
    TurnPoints(std::isfinite(angle) ? angle : 0, fixedPoint);
    Reshaped();
}

void TPXLineLayer::TurnPoints(double angle, int fixedPoint) {
    // Cleared here and not by the caller, so that RotateLine also replaces a rotation that was
    // still waiting.
    fPendingRotate = false;
    fUpdatePending = true;
    fRotate = angle;
    const double length = DPointDistance(fPoints[0], fPoints[1]);
    const TDPoint way = DPointOnEllipse({}, length, length, angle);
    // The part of the line that lies before the pivot. For points (0, 0) and (10, 0) a share of
    // 0.5 puts the pivot at (5, 0) and each new end 5 away from it. A share of 0 keeps the first
    // point and 1 the second. The angle is absolute, not added to the present one.
    const double share = fixedPoint == 1 ? 0 : fixedPoint == 2 ? 1 : 0.5;
    const TDPoint pivot = DAdd(DScale(fPoints[0], 1 - share), DScale(fPoints[1], share));
    fPoints = {DSub(pivot, DScale(way, share)), DAdd(pivot, DScale(way, 1 - share))};
}

// The box

void TPXLineLayer::Settle() {
    // Comes first, because turning the points sets fUpdatePending, which is tested below.
    ApplyPendingRotation();
    if (fOwner && IsRuler()) {
        const TDPoint dpi = MeasuringDpi(); // the scale of the view may have changed
        fUpdatePending |= std::exchange(fLabelDpi, dpi) != dpi;
    }
    // Clears the flag while testing it, so the next call returns here unless something has
    // changed.
    if (!std::exchange(fUpdatePending, false))
        return;
    fRotate = Rotate(); // records store it
    const TRect bounds = PointsBounds();
    TPXLineResult drawn;
    Measure([&](TPXCanvas& canvas) {
        // The points' box is placed at the origin, at least one pixel in size, so everything that
        // reaches outside it shows up as a negative edge or one beyond the size.
        drawn = DrawLine(canvas, Bounds(0, 0, std::max(bounds.Width(), 1), std::max(bounds.Height(), 1)), {},
                         {.Mode = pxdmCalculate, .DrawnPoints = fDrawnPoints.get()});
    });
    // How far the drawing reaches beyond the points' box. With a box 100 wide and a drawing from
    // -5 to 108, the left side gets 5 and the right side 8.
    fOffset = {std::max(0, -drawn.Rect.Left), std::max(0, -drawn.Rect.Top),
               std::max(0, drawn.Rect.Right - bounds.Width()),
               std::max(0, drawn.Rect.Bottom - bounds.Height())};
    // An arc is measured at some of its points, in whole pixels. A large one reaches further between them.
    const int bulge = fCurve != 0 ? 2 + std::max(drawn.Rect.Width(), drawn.Rect.Height()) / 500 : 0;
    // The largest single reserve is enough, and it goes on all four sides because either end may
    // point any way. A drawn arc 1000 pixels wide has a bulge of 2 + 2 = 4.
    const int overhang = std::max({Overhang(drawn.StartShape.Shape, fShapeSize, fLineWidth),
                                   Overhang(drawn.EndShape.Shape, fShapeSize, fLineWidth), bulge});
    for (int* side : {&fOffset.Left, &fOffset.Top, &fOffset.Right, &fOffset.Bottom})
        *side += overhang;
    // The layer's box surrounds the points' box. In the example above, without an overhang, it
    // starts 5 further left and is 113 wide.
    fPosX = bounds.Left - fOffset.Left;
    fPosY = bounds.Top - fOffset.Top;
    fResizedWidth = double(bounds.Width()) + fOffset.Left + fOffset.Right;
    fResizedHeight = double(bounds.Height()) + fOffset.Top + fOffset.Bottom;

    // The results are relative to the corner of the points' box.
    const auto inBox = [this](TPoint p) { return TPoint{p.X + fOffset.Left, p.Y + fOffset.Top}; };
    fDrawnPoints->ShiftPoints(fOffset.Left, fOffset.Top);
    fLabelDrawRect = drawn.LabelRect;
    // An empty rectangle means that there is no label. It must not be shifted, since ExportLayout
    // compares it with an empty one.
    if (fLabelDrawRect != TRect{})
        fLabelDrawRect.Offset(fOffset.Left, fOffset.Top);
    fShownLabel = drawn.LabelText;
    fTextDrawPos = inBox(drawn.LabelTextPos);
    fStartShapePoints = drawn.StartShape;
    fEndShapePoints = drawn.EndShape;
    for (TPXEndShapeDrawInfo* shape : {&fStartShapePoints, &fEndShapePoints})
        for (TPoint& point : shape->Points)
            point = inBox(point);
}

// The box lies on whole pixels, so the points move by whole pixels too.
void TPXLineLayer::Moved(double dx, double dy) {
    OffsetDPoints(fPoints, RoundCoordinate(dx), RoundCoordinate(dy));
    fUpdatePending = true;
}

void TPXLineLayer::ResizeTo(double width, double height) {
    // The box cannot shrink below its margins plus the pen, unless it is smaller already. With
    // margins of 10, a pen of 4 and a present size of 50, a wish for 5 becomes 14.
    const auto limited = [this](double wanted, double present, int margins) {
        return std::max(wanted, std::min(present, double(margins) + fLineWidth));
    };
    // The limits use the stored size and margins, which have to be up to date.
    Settle();
    TPXLayer::ResizeTo(limited(width, fResizedWidth, fOffset.Left + fOffset.Right),
                       limited(height, fResizedHeight, fOffset.Top + fOffset.Bottom));
}

void TPXLineLayer::Resized(double dw, double dh) {
    // The comparison picks the point further right, so the left edge stays in place. With x at 10
    // and 60, a change of 20 moves the second point to 80. Height is handled separately, as the
    // lower point may be the other one.
    fPoints[fPoints[1].X >= fPoints[0].X].X += RoundCoordinate(dw);
    fPoints[fPoints[1].Y >= fPoints[0].Y].Y += RoundCoordinate(dh);
    fUpdatePending = true;
}

TSize TPXLineLayer::BoxMargin() const {
    Settled();
    return {fLineWidth + fOffset.Left + fOffset.Right, fLineWidth + fOffset.Top + fOffset.Bottom};
}

// The look

void TPXLineLayer::SetLineColor(TColor color) {
    fLineColor = color;
    Restyled();
}

void TPXLineLayer::SetShapeFillColor(TColor color) {
    fLineFillColor = color;
    Restyled();
}

void TPXLineLayer::SetCurve(double curve) {
    constexpr double fullest = 0.025, flattest = 10;
    // Written as a negation so that a value that is not a number also becomes 0, a straight line,
    // just like one beyond the flattest curve.
    if (!(std::abs(curve) <= flattest))
        curve = 0;
    else if (curve != 0 && std::abs(curve) < fullest)
        curve = std::copysign(fullest, curve);
    Reshape(fCurve, curve);
}

void TPXLineLayer::SetBorderColor(TColor color) {
    // A border colour set through the common layer interface colours the line as well. Width and
    // fill colour are passed on in the same way below.
    fLineColor = color;
    TPXLayer::SetBorderColor(color);
}

void TPXLineLayer::SetBorderWidth(int width) {
    fLineWidth = width;
    TPXLayer::SetBorderWidth(width);
}

void TPXLineLayer::SetFillColor(TColor color) {
    fLineFillColor = color;
    TPXLayer::SetFillColor(color);
}

void TPXLineLayer::SetLabelTextStyling(const TPXCanvasTextStyling& styling) {
    fTextStyling->Assign(styling);
    Reshaped();
}

void TPXLineLayer::SetReadOnly(bool readOnly) {
    fReadOnly = readOnly;
    LayerChanged(false, true);
}

TRect TPXLineLayer::LabelRect() {
    Settle();
    return fLabelDrawRect;
}

void TPXLineLayer::ActivateEditor() {
    // LabelRect settles the layer first, so a label that was just added is already counted.
    // Without one the width is 0 and no editor opens.
    if (fOwner && LabelRect().Width() > 0)
        fOwner->LayersActivateTextEditor(LayerIndex());
}

// Drawing

void TPXLineLayer::Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) {
    // The box is in zoomed pixels and the margins are not, so its corner is divided first: at a
    // zoom of 2, a left edge of 200 and a margin of 5 give 105.
    DrawLine(canvas, box, {box.Left / drawing.ZoomX + fOffset.Left, box.Top / drawing.ZoomY + fOffset.Top},
             drawing);
}

TPXLineResult TPXLineLayer::DrawLine(TPXCanvas& canvas, const TRect& box, TDPoint corner,
                                     const TPXDrawing& drawing) {
    const TRect bounds = PointsBounds();
    TPXLineIPoints points;
    for (size_t i = 0; i < points.size(); ++i) {
        const TPoint point = fPoints[i].ToPoint();
        // Each point is placed relative to the points' box. Settle passes an empty corner and so
        // gets results relative to that box, while Draw passes its place on the canvas.
        points[i] = OffsetDPointXY(corner, point.X - bounds.Left, point.Y - bounds.Top).ToPoint();
    }
    const TPXLineStyle line{fLineColor, fLineWidth, fLineStyle, 1, !fScaleLocking.Has(pxslBorder)};
    const TPXLabelStyle label{.Position = fLabelPosition,
                              .Text = fLabelText,
                              .Font = fFont.get(),
                              .ScaleFont = !fScaleLocking.Has(pxslFont),
                              .Align = fLabelAlignment,
                              .Overflow = OverflowOfText(fTextOverflow),
                              .Frame = {.Shape = fLabelShape, .Border = BorderStyle(), .Fill = FillStyle()},
                              .HorzMargin = fLabelHorzMargin,
                              .VertMargin = fLabelVertMargin,
                              .Styling = *fTextStyling};
    std::optional<TPXRulerStyle> ruler;
    if (IsRuler()) {
        const TDPoint dpi = MeasuringDpi();
        ruler = {MeasuredUnits(), dpi.X, dpi.Y,
                 MeasureDistance(fPoints[0], fPoints[1], fRulerUnits, dpi.X, dpi.Y)};
    }
    const TPXLineResult result =
        DrawLineOnCanvas(canvas, box, points, line, {fStartShape, fEndShape, fShapeSize, fLineFillColor},
                         fCurve, label, ruler, drawing);
    if (drawing.ZoomX == 1 || drawing.ZoomY == 1)
        fTextDrawFontH = canvas.Font().Height();
    return result;
}

// Returns the line's colour, unless something of another colour has an edge.
TColor TPXLineLayer::KindEdgeSmoothingColor() const {
    if (!HasLabelText())
        return fLineWidth > 0 ? fLineColor : clNone;
    // A label at an end has a frame whose edge must match the line; elsewhere the letters lie on
    // the line, so plain text in the line's colour is required.
    const bool sameColor = LabelIsAtAnEnd() ? fBorderWidth > 0 && fBorderColor == fLineColor
                                            : !HasStyledText() && fFont->Color() == fLineColor;
    return sameColor ? fLineColor : clNone;
}

// For documents

TPXLayerOutline TPXLineLayer::Outline() {
    Settle();
    TPXDPointArray points = GetCurvedLinePoints(LinePoint1(), LinePoint2(), fCurve);
    // When the curve yields no points, the two ends serve as the outline.
    if (points.empty())
        points.assign(fPoints.begin(), fPoints.end());
    return FlippedOutline({std::move(points), {}, false});
}

void TPXLineLayer::ExportEnd(const TPXEndShapeDrawInfo& shape, TDPoint tip, TPXLineExport& layout) const {
    if (shape.PointCount == 0)
        return;
    TPXDPointArray points;
    // The stored shape points are relative to the layer's box. Adding its position turns them into
    // picture coordinates before they are mirrored.
    for (int i = 0; i < shape.PointCount; ++i)
        points.push_back(Flipped(OffsetDPointXY(shape.Points[size_t(i)], fPosX, fPosY)));
    const auto addEllipse = [&](const TDRect& box, TColor fill) {
        layout.Ends.push_back({true, {box.TopLeft().ToPoint(), box.BottomRight().ToPoint()}, true, fill});
    };
    const TColor fill = fLineFillColor == clNone ? clWhite : fLineFillColor;
    switch (shape.Shape) {
    case pxesCircle:
    case pxesDot:
        addEllipse(GetDPointsBounds(points), shape.Shape == pxesDot ? fLineColor : fill);
        break;
    case pxesDecorative: {
        // Three ever smaller discs, of which the engine reports the last.
        tip = Flipped(tip);
        // The vector from the tip to the middle of the reported disc. The other two are placed
        // along it by their share, the first slightly beyond the tip on the other side.
        const TDPoint last = DSub(DScale(DAdd(points[0], points[1]), 0.5), tip);
        double radius = fShapeSize / 4.0;
        const double rim = std::min(fLineWidth, 6) / 2.0; // a wide outline would let them run together
        for (double share : {-0.2 / 0.85, 0.4 / 0.85, 1.0}) {
            const TDPoint center = DAdd(tip, DScale(last, share));
            const double reach = radius + rim;
            addEllipse({center.X - reach, center.Y - reach, center.X + reach, center.Y + reach}, fLineColor);
            layout.Ends.back().Closed = false; // without an outline
            // Each disc has two thirds of the previous radius: a shape size of 12 gives 3, 2 and
            // about 1.33, each plus the rim.
            radius *= 2.0 / 3;
        }
        break;
    }
    case pxesArrowBar: // as one path, a wide pen would draw a spike where it turns back
        layout.Ends.push_back(
            {false, DPointsToPoints(TPXDPointArray{points[0], points[1], points[5]}), false});
        layout.Ends.push_back({false, DPointsToPoints(TPXDPointArray{points[2], points[3]}), false});
        break;
    default:
        // These two shapes are open strokes, so they get no fill.
        const bool closed = shape.Shape != pxesArrow2 && shape.Shape != pxesBar;
        layout.Ends.push_back({false, DPointsToPoints(points), closed, closed ? fill : clNone});
    }
}

bool TPXLineExport::TLabel::IsLevel() const {
    // Rounding to whole degrees makes a label turned by 0.4 count as level.
    return NormalizeAngleInt(RoundCoordinate(Rotation)) == 0;
}

TPXLineExport TPXLineLayer::ExportLayout() {
    Settle();
    TPXLineExport layout;
    // The engine puts the start shape on the second point.
    ExportEnd(fStartShapePoints, fPoints[1], layout);
    ExportEnd(fEndShapePoints, fPoints[0], layout);
    if (!HasLabelText() || fLabelDrawRect == TRect{})
        return layout;

    TPXLineExport::TLabel& label = layout.Label.emplace(TPXLineExport::TLabel{});
    label.Text = fShownLabel;
    TDRect place = fLabelDrawRect;
    place.Offset(fPosX, fPosY);
    // Mirroring can exchange the corners, so the bounds are taken again to bring left and top back
    // in order.
    label.Rect =
        GetDPointsBounds(TPXLinePoints{Flipped(place.TopLeft()), Flipped(place.BottomRight())}).ToRect();
    // The distance of the text from the label's corner is kept rather than mirrored, so the text
    // stays inside its label.
    label.TextPos = {label.Rect.Left + fTextDrawPos.X - fLabelDrawRect.Left,
                     label.Rect.Top + fTextDrawPos.Y - fLabelDrawRect.Top};
    // A label at an end is not turned with the line, so it leaves before a rotation is set.
    if (LabelIsAtAnEnd()) {
        label.FillColor = fFillColor == clNone ? clWhite : fFillColor;
        label.BorderWidth = fBorderWidth;
        label.Alignment = fLabelAlignment;
        return layout;
    }
    label.Rotation = Rotate();
    const bool staysUpright = fLabelPosition == pxlpAutoAbove || fLabelPosition == pxlpAutoBelow;
    // Text that would stand on its head is turned by half a circle: 120 becomes -60, while 300
    // stays.
    if (const int angle = RoundCoordinate(label.Rotation); staysUpright && angle > 90 && angle <= 270)
        label.Rotation -= 180;
    // Mirroring reverses the direction of turning, so 30 becomes -30. This follows the upright
    // test, which works on the angle before mirroring.
    if (fFlip != fdNone)
        label.Rotation = -label.Rotation;
    return layout;
}

}
