/*
 * Keeps an angle as three points in picture pixels and derives the rest from them: the directions
 * of the arms, the sweep, the inner box, and the outer box with room for label and arc. When a
 * point changes, StorePoint drops the exact sweep and asks for a new Settle. Settle fits the inner
 * box, draws once to measure, and computes the outer box from the result. SweepAngle works on the
 * stored pixels, whereas TrueSweep, which the label shows, allows for pixels that aren't square.
 */
#include "layers/kinds/angle_layer.h"

#include <cmath>

#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "foundation/text/numbers.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// Removes rounding errors, as 180 must not count as "below 180".
double Tidy(double degrees) {
    constexpr double steps = 1e9;
    // Rounding comes before normalizing, so that 359.9999999999 becomes 360 and then 0 instead of
    // staying just below the full circle.
    return NormalizeAngleDeg(std::nearbyint(degrees * steps) / steps);
}

}

TPXAngleLayer::TPXAngleLayer(TPXLayerHost* owner) : TPXVectorLayer(owner, pxlkAngle) {
    Initialize();
}

TPXAngleLayer::TPXAngleLayer(TPXLayerHost* owner, TPXLayer& source) : TPXAngleLayer(owner) {
    Assign(source);
}

void TPXAngleLayer::SetKindDefaults() {
    InitLayerFont(12);
    Fields() = {};
    fBorderColor = clBlack;
    fBorderWidth = 1;
    fAspectRatioLocked = true;
}

void TPXAngleLayer::AssignKind(TPXLayer& source) {
    if (auto* angle = dynamic_cast<TPXAngleLayer*>(&source))
        Fields() = angle->Fields();
    // The copied fields include the source's flag, which may be false. The drawn points aren't
    // among these fields, so this layer has to settle for itself.
    fUpdatePending = true;
}

void TPXAngleLayer::SwapKind(TPXLayer& other) {
    std::swap(Fields(), static_cast<TPXAngleLayer&>(other).Fields());
}

// The points

int TPXAngleLayer::PointCount() const {
    // Points after a gap don't count: if only the vertex is missing, the result is 1.
    return int(std::find(fPoints.begin(), fPoints.end(), std::nullopt) - fPoints.begin());
}

TPXDPointArray TPXAngleLayer::LeadingPoints() const {
    TPXDPointArray points;
    for (int i = 0; i < PointCount(); ++i)
        points.push_back(*fPoints[size_t(i)]);
    return points;
}

void TPXAngleLayer::StorePoint(size_t index, std::optional<TDPoint> point) {
    // Storing an equal point again must keep the exact sweep, which can't be regained from rounded
    // points.
    if (fPoints[index] == point)
        return;
    fPoints[index] = point;
    fSweepAngle.reset();
    fUpdatePending = true;
}

std::optional<TDPoint> TPXAngleLayer::InPicture(TPoint point, TPXPointBase base) const {
    if (point.X <= UndefinedPoint)
        return std::nullopt;
    return Converted(point, InnerBox(), base, pxpbBitmap);
}

void TPXAngleLayer::Clear() {
    for (size_t i = 0; i < fPoints.size(); ++i)
        StorePoint(i, std::nullopt);
    InvalidateCache();
}

void TPXAngleLayer::SetPoints(std::span<const TPoint> points, TPXPointBase base) {
    if (points.size() != fPoints.size())
        throw EPXException("Invalid Points array size");
    // StorePoint leaves the inner box as it is, so all three points are converted by the same box.
    // It is fitted to them only in Settle.
    for (size_t i = 0; i < fPoints.size(); ++i)
        StorePoint(i, InPicture(points[i], base));
    Restyled();
}

void TPXAngleLayer::SetPointsD(std::span<const TDPoint> points, std::optional<double> sweep) {
    if (points.size() != fPoints.size())
        throw EPXException("Invalid Points array size");
    for (size_t i = 0; i < fPoints.size(); ++i)
        StorePoint(i, points[i]);
    // Must follow the loop, as StorePoint clears the exact sweep for each point that changes.
    fSweepAngle = sweep;
    Restyled();
}

void TPXAngleLayer::SetPoints(int index, int x, int y, TPXPointBase base, bool snapAngles) {
    if (index < 0)
        return;
    if (index > 2)
        RaiseIndexError(index);
    std::optional<TDPoint> point = InPicture({x, y}, base);
    // The ends of the arms snap around the vertex, and the vertex snaps around the end of the
    // first arm.
    const std::optional<TDPoint>& neighbour = fPoints[index == 1 ? 0 : 1];
    if (snapAngles && point && neighbour)
        point = SnappedAround(*point, *neighbour);
    StorePoint(size_t(index), point);
    Restyled();
}

TDPoint TPXAngleLayer::GetPoints(int index, TPXPointBase base) const {
    if (index < 0 || index > 2)
        RaiseIndexError(index);
    const std::optional<TDPoint>& point = fPoints[size_t(index)];
    return point ? Converted(*point, InnerBox(), pxpbBitmap, base) : TDPoint(UndefinedPoint, UndefinedPoint);
}

TPXAnglePoints TPXAngleLayer::GetPoints(TPXPointBase base) const {
    return {GetPoints(0, base).ToPoint(), GetPoints(1, base).ToPoint(), GetPoints(2, base).ToPoint()};
}

void TPXAngleLayer::InvertAngle() {
    if (PointCount() < 3)
        return;
    // Exchanging the ends turns a sweep of 90 into 270 in normal mode, so the stored value no
    // longer holds.
    std::swap(fPoints[0], fPoints[2]);
    fSweepAngle.reset();
    Reshaped();
}

// Angles

double TPXAngleLayer::ArmAngle(size_t end, double pixelHeight) const {
    if (PointCount() < (end == 0 ? 2 : 3))
        return 0;
    // Stretching the heights gives the direction as seen on screen. With a pixel height of 2, an
    // arm 100 across and 50 down is seen at 45 degrees to the horizontal.
    const auto squared = [&](TDPoint point) { return TDPoint(point.X, point.Y * pixelHeight); };
    return Tidy(RadiansToDegrees(CalcLineAngle(squared(*fPoints[1]), squared(*fPoints[end]))));
}

double TPXAngleLayer::PixelHeight() const {
    if (fOwner)
        return fOwner->LayersIOParams().PixelHeight() * fOwner->ScaleX() / fOwner->ScaleY();
    // Without an owner, the resolution alone decides: 200 dpi across and 100 down make a pixel
    // twice as high as wide.
    return fMeasuringDpi.Y > 0 ? fMeasuringDpi.X / fMeasuringDpi.Y : 1;
}

// Sets the first `count` points to those of a new layer, unless they all exist.
void TPXAngleLayer::CompletePoints(size_t count) {
    constexpr TPXAnglePoints defaults{{{0, 0}, {0, 1000}, {1000, 1000}}};
    if (size_t(PointCount()) >= count)
        return;
    for (size_t i = 0; i < count; ++i)
        StorePoint(i, InPicture(defaults[i], pxpbRange));
}

void TPXAngleLayer::TurnArm(size_t end, double angle) {
    if (!std::isfinite(angle))
        return;
    // Must come first, as the lines below read the vertex and the end without checking that they
    // are set.
    CompletePoints(end == 0 ? 2 : 3);
    const double length = DPointDistance(*fPoints[1], *fPoints[end]);
    StorePoint(end, DPointOnEllipse(*fPoints[1], length, length, angle));
    Restyled();
}

double TPXAngleLayer::AsReported(double angle) const {
    // For an angle of 270, pxaSmallOnly reports 90; for 90, pxaLargeOnly and pxaInverted report
    // 270. Exactly 180 is the same in all modes. Tidy turns the 360 that an inverted 0 would give
    // back into 0.
    const bool otherSide = fAngleMode == pxaInverted || (fAngleMode == pxaSmallOnly && angle >= 180) ||
                           (fAngleMode == pxaLargeOnly && angle < 180);
    return otherSide ? Tidy(360 - angle) : angle;
}

double TPXAngleLayer::SweepAngle() const {
    if (PointCount() < 3)
        return 0;
    // From a start of 350 to an end of 30 the difference is -320, which Tidy makes 40.
    return fSweepAngle.value_or(AsReported(Tidy(EndAngle() - StartAngle())));
}

double TPXAngleLayer::TrueSweep() const {
    const double height = PixelHeight();
    // Square pixels need no correction, so the stored exact sweep can be used. Otherwise the angle
    // is measured anew from the stretched points.
    if (height == 1 || PointCount() < 3)
        return SweepAngle();
    return AsReported(Tidy(ArmAngle(2, height) - ArmAngle(0, height)));
}

void TPXAngleLayer::SetSweepAngle(double angle) {
    if (!std::isfinite(angle))
        return;
    CompletePoints(3);
    // Turns the reported value back into the angle between the arms. In pxaInverted, 270 puts the
    // second arm 90 after the first, and the last line stores 270 again. That line must come after
    // TurnArm, which clears the stored sweep when the point moves.
    const double between = AsReported(Tidy(angle));
    TurnArm(2, StartAngle() + between);
    fSweepAngle = AsReported(between);
}

void TPXAngleLayer::SetAngleMode(TPXAngleMode mode) {
    // The stored sweep is the number reported in the old mode, so it can't outlive a change.
    if (fAngleMode != mode)
        fSweepAngle.reset();
    Reshape(fAngleMode, mode);
}

void TPXAngleLayer::Rotated() {
    // Only the difference is applied, since the points already contain the earlier rotation: going
    // from 30 to 50 turns both arms by 20.
    const double delta = fRotate - std::exchange(fWasRotate, fRotate);
    CompletePoints(3);
    TurnArm(0, StartAngle() + delta);
    TurnArm(2, EndAngle() + delta);
}

void TPXAngleLayer::TurnBy(bool alternate, double delta) {
    const size_t end = alternate ? 0 : 2;
    TurnArm(end, ArmAngle(end) + delta);
}

// The two boxes

TDRect TPXAngleLayer::InnerBox() const {
    return {fRealPosX, fRealPosY, fRealPosX + fRealWidth, fRealPosY + fRealHeight};
}

void TPXAngleLayer::SetInnerBox(const TDRect& box) {
    const TDRect old = InnerBox();
    // Each point keeps its relative place in the box. The points are set directly, because
    // StorePoint would drop the exact sweep even when the box only moves.
    for (std::optional<TDPoint>& point : fPoints)
        if (point)
            point = Converted(Converted(*point, old, pxpbBitmap, pxpbRange), box, pxpbRange, pxpbBitmap);
    if (std::abs(box.Width() - fRealWidth) + std::abs(box.Height() - fRealHeight) > 1e-6)
        fSweepAngle.reset();
    fRealPosX = box.Left;
    fRealPosY = box.Top;
    fRealWidth = box.Width();
    fRealHeight = box.Height();
    fUpdatePending = true;
}

// Fits the inner box to the points, which stay where they are.
void TPXAngleLayer::NormalizePoints() {
    if (PointCount() == 0)
        return;
    const TDRect bounds = GetDPointsBounds(LeadingPoints());
    fRealPosX = bounds.Left;
    fRealPosY = bounds.Top;
    // Arms on one horizontal line have no height. The minimum of 1 still leaves a box whose size
    // can be scaled.
    fRealWidth = std::max(1.0, bounds.Width());
    fRealHeight = std::max(1.0, bounds.Height());
}

void TPXAngleLayer::Settle() {
    if (!std::exchange(fUpdatePending, false))
        return;
    NormalizePoints();
    // RenderAngle adds the offset to the points, so it must be zero while the room around the
    // inner box is measured.
    fOffset = {};
    TRect covered;
    fDrawnPoints->Clear();
    Measure([&](TPXCanvas& canvas) {
        covered = RenderAngle(canvas, {.Mode = pxdmCalculate, .DrawnPoints = fDrawnPoints.get()});
    });
    // If the drawing covers -12 to 130 beside an inner width of 100, the room is 12 on the left
    // and 30 on the right. The points drawn for measuring are then shifted by the new left and top
    // offsets.
    fOffset = {std::abs(covered.Left), std::abs(covered.Top),
               std::max(0, RoundCoordinate(covered.Right - fRealWidth)),
               std::max(0, RoundCoordinate(covered.Bottom - fRealHeight))};
    fDrawnPoints->ShiftPoints(fOffset.Left, fOffset.Top);
    fPosX = fRealPosX - fOffset.Left;
    fPosY = fRealPosY - fOffset.Top;
    fResizedWidth = fOffset.Left + fRealWidth + fOffset.Right;
    fResizedHeight = fOffset.Top + fRealHeight + fOffset.Bottom;
}

void TPXAngleLayer::Moved(double dx, double dy) {
    fRealPosX += dx;
    fRealPosY += dy;
    // Moving all points equally changes no angle, so the exact sweep is kept.
    for (std::optional<TDPoint>& point : fPoints)
        if (point)
            point->Offset(dx, dy);
}

void TPXAngleLayer::Resized(double dw, double dh) {
    const double least = std::max(fBorderWidth, 1);
    TDRect box = InnerBox();
    // A side that isn't resized keeps its size, even if it is below the minimum.
    if (dw != 0)
        box.Right = box.Left + std::max(fRealWidth + dw, least);
    if (dh != 0)
        box.Bottom = box.Top + std::max(fRealHeight + dh, least);
    SetInnerBox(box);
}

TSize TPXAngleLayer::BoxMargin() const {
    Settled();
    return {fBorderWidth + fOffset.Left + fOffset.Right, fBorderWidth + fOffset.Top + fOffset.Bottom};
}

double TPXAngleLayer::PreferredAspectRatio() const {
    Settled();
    return fRealHeight > 0 ? fRealWidth / fRealHeight : 0;
}

// Drawing

void TPXAngleLayer::SetLabelTextStyling(const TPXCanvasTextStyling& styling) {
    fTextStyling->Assign(styling);
    Reshaped();
}

QString TPXAngleLayer::FormattedLabel(bool stripZeros) const {
    QString text = fLabelText;
    const qsizetype place = text.indexOf(QLatin1String("%s"));
    // Replaces the first "%s" only; a label without one is shown as it is.
    return place < 0
               ? text
               : text.replace(place, 2, FormatFloatPlaces(TrueSweep(), fLabelDecimalPlaces, stripZeros));
}

void TPXAngleLayer::RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool fastDrawing,
                                bool enableAlpha, bool, TPXLayerRenderMode mode) {
    TPXVectorLayer::RenderLayer(dest, width, height, fastDrawing, enableAlpha, false, mode);
}

void TPXAngleLayer::Draw(TPXCanvas& canvas, const TRect&, const TPXDrawing& drawing) {
    RenderAngle(canvas, drawing);
}

TRect TPXAngleLayer::RenderAngle(TPXCanvas& canvas, const TPXDrawing& drawing) {
    TPXArrayOfTPoint points;
    for (const TDPoint& point : LeadingPoints())
        points.push_back({RoundCoordinate((point.X - fRealPosX + fOffset.Left) * drawing.ZoomX),
                          RoundCoordinate((point.Y - fRealPosY + fOffset.Top) * drawing.ZoomY)});
    // Files store the exact angle, but round the points.
    const double between = Tidy(EndAngle() - StartAngle());
    // The drawing gets the mode as well, so it needs the angle between the arms, not the reported
    // one. With 90 between them in pxaInverted, TrueSweep is 270 and 360 - 270 gives 90 again.
    const double exact = AsReported(between) == between ? TrueSweep() : 360 - TrueSweep();
    const TPXAngleStyle style{.Line = BorderStyle(),
                              .Mode = fAngleMode,
                              .LabelText = fRulerMode == pxrmHintOnly ? QString() : fLabelText,
                              .DecimalPlaces = fLabelDecimalPlaces,
                              .Font = fFont.get(),
                              .ScaleFont = !fScaleLocking.Has(pxslFont),
                              .Styling = *fTextStyling};
    return DrawAngleOnCanvas(canvas, points, exact, style, drawing).Rect;
}

TPXLayerOutline TPXAngleLayer::Outline() {
    return FlippedOutline({LeadingPoints(), {}, false});
}

TColor TPXAngleLayer::KindEdgeSmoothingColor() const {
    // Smoothing can use one colour only when line and label share it.
    return fBorderColor == fFont->Color() ? fBorderColor : clNone;
}

}
