// The points of a polyline layer: reading, replacing, adding and removing them.
#include <algorithm>
#include <cmath>

#include "bitmap/shapes/shapes.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "layers/kinds/polyline_layer.h"

namespace pixolan {

namespace {

// Side of the square in which range coordinates, arcs and library shapes are laid out before they
// meet the real box.
constexpr int RangeSize = 1000;

// The quality setting acts as degrees per segment and is at least 1, which keeps the division
// valid. A quarter turn at quality 5 gives 90 / 5 = 18 segments; a sweep of 2 rounds to 0 and is
// raised to 1.
int CountForSweep(double sweep) {
    const int quality = std::max(PXGlobalSettings().LayerCurveQuality(), 1);
    return std::max(1, RoundCoordinate(std::min(std::abs(sweep), 360.0) / quality));
}

}

QString PointValueToStr(int value) {
    return value == PathBreak   ? QStringLiteral("MoveTo")
           : value == PathClose ? QStringLiteral("Closed")
                                : QString::number(value);
}

int StrToPointValue(const QString& text) {
    bool isNumber = false;
    // A number is tried first. Otherwise the words written by PointValueToStr are matched without
    // regard to case or outer blanks, so " closed " gives PathClose. Empty text matches nothing
    // and throws.
    if (const int value = text.toInt(&isNumber); isNumber)
        return value;
    for (int marker : {PathBreak, PathClose})
        if (text.trimmed().compare(PointValueToStr(marker), Qt::CaseInsensitive) == 0)
            return marker;
    throw EPXException(QLatin1String("Not a valid point: ") + text);
}

// Bases

TDPoint TPXPolylineLayer::InPicture(TDPoint point, TPXPointBase base) const {
    return Converted(point, StoredBox(), base, pxpbBitmap);
}

TPXPointFormat TPXPolylineLayer::InPicture(TPXPointFormat format, TPXPointBase base) const {
    ChangePoints({}, std::span(&format, 1), [&](TDPoint p) { return InPicture(p, base); });
    return format;
}

// Expects a point in picture coordinates, like those in fPoints. The first point and path markers
// come back unchanged, as there is no line whose angle could be snapped.
TDPoint TPXPolylineLayer::SnappedAfter(int previous, TDPoint point) const {
    if (previous < 0 || IsDPointPathMarker(point) || IsDPointPathMarker(fPoints.GetPoint(previous)))
        return point;
    return SnappedAround(point, fPoints.GetPoint(previous));
}

// Reading

TDPoint TPXPolylineLayer::GetPoints(int index, TPXPointBase base) const {
    if (index < 0 || index >= PointCount())
        return {-1, -1};
    return Converted(fPoints.GetPoint(index), StoredBox(), pxpbBitmap, base);
}

TPXDPointArray TPXPolylineLayer::GetPoints(TPXPointBase base) const {
    TPXDPointArray points;
    for (int i = 0; i < PointCount(); ++i)
        points.push_back(GetPoints(i, base));
    return points;
}

TPXPointFormatArray TPXPolylineLayer::GetPointFormats(TPXPointBase base) const {
    TPXPointFormatArray formats(fPoints.Formats().begin(), fPoints.Formats().end());
    // There may be fewer stored formats than points. Filling up with plain lines makes entry i of
    // the result belong to point i.
    formats.resize(size_t(PointCount()), {.Action = pxpaLineTo});
    ChangePoints({}, formats, [&](TDPoint p) { return Converted(p, StoredBox(), pxpbBitmap, base); });
    return formats;
}

TPoint TPXPolylineLayer::GetPointR(int index) {
    Settle();
    return GetPoints(index, pxpbRange).ToPoint();
}

// Replacing all

void TPXPolylineLayer::SetPoints(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats,
                                 TPXPointBase base) {
    // The spans are const, so the conversion works on copies. These also keep the values alive if
    // a caller passes a view of fPoints, which is cleared next.
    TPXLayerOutline path{{points.begin(), points.end()}, {formats.begin(), formats.end()}};
    ChangePoints(path.Points, path.Formats, [&](TDPoint p) { return InPicture(p, base); });
    fPoints.Clear();
    fPoints.SetPoints(path.Points, path.Formats);
    fTurned = 0;
    PointsChanged();
}

void TPXPolylineLayer::SetPointsD(std::span<const TDPoint> points, TPXPointBase base) {
    SetPoints(points, std::span<const TPXPointFormat>(), base);
}

void TPXPolylineLayer::SetPoints(std::span<const TPoint> points, TPXPointBase base) {
    TPXDPointArray distinct;
    // Drops only equal neighbours: A, A, B, A becomes A, B, A. SetPointsD itself keeps repeats.
    std::unique_copy(points.begin(), points.end(), std::back_inserter(distinct));
    SetPointsD(distinct, base);
}

void TPXPolylineLayer::SetPoints(std::span<const TPoint> points, bool closePolyline, TPXPointBase base) {
    fPolylineClosed = closePolyline;
    SetPoints(points, base);
}

void TPXPolylineLayer::SetPoints(std::span<const int> coordinates, bool closePolyline, TPXPointBase base) {
    if (coordinates.size() < 4 || coordinates.size() % 2 != 0)
        throw EPXException("Invalid point count");
    TPXDPointArray points;
    for (size_t i = 0; i < coordinates.size(); i += 2)
        points.push_back(TPoint{coordinates[i], coordinates[i + 1]});
    fPolylineClosed = closePolyline;
    SetPointsD(points, base);
}

void TPXPolylineLayer::SetPoints(const QString& coordinates, bool closePolyline, bool scalePoints) {
    QStringList values = coordinates.split(u',');
    // split returns at least one entry, so back() exists even for empty text, and a trailing comma
    // is tolerated. If the last Y is missing, value() yields an empty string and StrToPointValue
    // throws: 10,20,30 fails before the old points are touched.
    if (values.back().trimmed().isEmpty())
        values.removeLast();
    TPXArrayOfTPoint points;
    for (qsizetype i = 0; i < values.size(); i += 2)
        points.push_back({StrToPointValue(values[i]), StrToPointValue(values.value(i + 1))});
    SetPoints(points, closePolyline, pxpbRange);
    if (points.empty())
        return;
    if (scalePoints) {
        fScalePending = true;
        Reconcile();
        return;
    }
    // Points that filled the box before they were rounded for the text fill it again.
    const double tolerance = 0.6 * std::max(fResizedWidth, fResizedHeight) / RangeSize;
    // In a box of 500 by 200 pixels one range unit is 500 / 1000 = 0.5, rounding moves a point by
    // up to 0.25, and the tolerance is 0.3. After the first match the loop must end, or the points
    // could be scaled again to the other inset.
    for (double inset : {ScaledBorderWidth(1) / 2.0, ScalingInset()}) {
        if (PointsFill(BoxInside(inset), tolerance)) {
            fPoints.ScalePoints(BoxInside(inset), false);
            break;
        }
    }
}

void TPXPolylineLayer::SetPoints(TPXShape shape, bool closePolyline) {
    // The points enter at the size of the 1000 by 1000 square, not of the box. fScalePending must
    // be set before Reconcile so that they get fitted.
    SetPointsD(GetShapePoints(shape, {0, 0, RangeSize, RangeSize}), pxpbBitmap);
    fPolylineClosed = closePolyline;
    fOriginalAspectRatio = GetShapeAspectRatio(shape);
    fScalePending = true;
    Reconcile();
}

void TPXPolylineLayer::ClearAllPoints() {
    fPoints.Clear();
    fDrawnPoints->Clear();
    fUpdatePending = false;
    Restyled();
}

// Single points

void TPXPolylineLayer::SetPoint(int index, double x, double y, TPXPointBase base, bool snapAngles) {
    if (index < 0 || index >= PointCount())
        return;
    const TDPoint point = InPicture(TDPoint{x, y}, base);
    fPoints.SetPoint(index, snapAngles ? SnappedAfter(index - 1, point) : point);
    PointsChanged();
}

void TPXPolylineLayer::SetPoint(int index, double x, double y, const TPXPointFormat& format,
                                TPXPointBase base, bool snapAngles) {
    if (index < 0 || index >= PointCount())
        return;
    // The index is tested above although SetPoint tests it again, because the format is stored
    // first. PointsChanged then runs once, with both in place.
    fPoints.SetFormat(index, InPicture(format, base));
    SetPoint(index, x, y, base, snapAngles);
}

TDPoint TPXPolylineLayer::NextPoint(TDPoint point, TPXPointBase base, bool snapAngles) {
    point = InPicture(point, base);
    // The first point of an empty layer also places the layer. Range coordinates are relative to
    // the box, so they can't tell it where to go, and a marker isn't a position.
    if (PointCount() == 0 && base != pxpbRange && !IsDPointPathMarker(point))
        MoveTo(point.X, point.Y);
    return snapAngles ? SnappedAfter(PointCount() - 1, point) : point;
}

void TPXPolylineLayer::AddPoint(double x, double y, TPXPointBase base, bool snapAngles) {
    const TDPoint point = NextPoint({x, y}, base, snapAngles);
    // The comparison follows conversion and snapping, so a point that snaps onto the last one is
    // dropped as well. The overload with a format keeps repeats.
    if (PointCount() == 0 || fPoints.Points().back() != point)
        fPoints.AddPoint(point.X, point.Y);
    PointsChanged();
}

void TPXPolylineLayer::AddPoint(TPoint point, TPXPointBase base, bool snapAngles) {
    AddPoint(point.X, point.Y, base, snapAngles);
}

void TPXPolylineLayer::AddPoint(double x, double y, const TPXPointFormat& format, TPXPointBase base,
                                bool snapAngles) {
    const TDPoint point = NextPoint({x, y}, base, snapAngles);
    fPoints.AddPoint(point.X, point.Y, InPicture(format, base));
    PointsChanged();
}

void TPXPolylineLayer::InsertPoint(int afterIndex, double x, double y, TPXPointBase base) {
    // Appending goes through AddPoint, which drops a repeat and can place an empty layer;
    // inserting does neither. If there are points, an afterIndex of -1 puts the new one first.
    if (afterIndex >= PointCount() - 1) {
        AddPoint(x, y, base);
        return;
    }
    fPoints.InsertPoint(afterIndex + 1, InPicture(TDPoint{x, y}, base));
    PointsChanged();
}

void TPXPolylineLayer::SetPointCount(int count) {
    if (count >= 0 && count < PointCount())
        RemovePoint(count, PointCount() - 1);
}

// Arcs

void TPXPolylineLayer::SetPoints(double startAngle, double sweepAngle, int count) {
    constexpr int radius = RangeSize / 2;
    AddPoint(PointAtAngle({radius, radius}, radius, startAngle), pxpbRange);
    // The start point counts too: for 5 points, 4 follow it. A count below 2 passes 0, which lets
    // AddCurvePoints choose by the sweep.
    AddCurvePoints(startAngle, sweepAngle, RangeSize, RangeSize, count < 2 ? 0 : count - 1);
}

void TPXPolylineLayer::AddCurvePoints(double startAngle, double sweepAngle, int ellipseWidth,
                                      int ellipseHeight, int count) {
    if (PointCount() == 0 || sweepAngle == 0 || IsDPointPathMarker(fPoints.Points().back()))
        return;
    sweepAngle = std::clamp(sweepAngle, -360.0, 360.0);
    if (count <= 0)
        count = CountForSweep(sweepAngle);
    const double radiusX = ellipseWidth / 2.0, radiusY = ellipseHeight / 2.0;
    const TPoint last = GetPoints(PointCount() - 1, pxpbRange).ToPoint();
    // The last point is taken to lie on the ellipse at startAngle, so the centre is found from it
    // in the opposite direction. As that point exists already, k starts at 1: a sweep of 90 with
    // count 3 adds points 30, 60 and 90 degrees past the start.
    const TPoint center = PointOnEllipse(last, radiusX, radiusY, startAngle - 180);
    for (int k = 1; k <= count; ++k)
        AddPoint(PointOnEllipse(center, radiusX, radiusY, startAngle + k * sweepAngle / count), pxpbRange);
}

void TPXPolylineLayer::AddCurvePoints(double radiusMult, TPoint endPoint, int count) {
    if (PointCount() == 0)
        return;
    const TPoint last = GetPoints(PointCount() - 1, pxpbRange).ToPoint();
    const std::optional<TArc> arc = CalcArcThroughPoints(last, endPoint, radiusMult);
    if (!arc || arc->Radius < 1)
        return;
    const int diameter = RoundCoordinate(2 * arc->Radius);
    AddCurvePoints(arc->StartAngle, arc->SweepAngle, diameter, diameter, count);
}

void TPXPolylineLayer::InsertCurvePoints(int afterIndex, double radiusMult, int count) {
    if (afterIndex < 0 || afterIndex >= PointCount())
        return;
    const TPoint from = fPoints.GetPoint(afterIndex).ToPoint();
    // The modulo pairs the last point with the first, so the closing line can be curved too.
    const TPoint to = fPoints.GetPoint((afterIndex + 1) % PointCount()).ToPoint();
    const std::optional<TArc> arc = CalcArcThroughPoints(from, to, radiusMult);
    if (IsPointPathMarker(from) || IsPointPathMarker(to) || !arc || arc->Radius < 1)
        return;
    if (count <= 0)
        count = CountForSweep(arc->SweepAngle);
    const TDPoint center = DPointOnEllipse(from, arc->Radius, arc->Radius, arc->StartAngle - 180);
    TPXDPointArray points;
    // Both ends exist already, so the sweep is divided by count + 1: 90 degrees and count 2 give
    // points at 30 and 60.
    for (int k = 1; k <= count; ++k)
        points.push_back(DPointOnEllipse(center, arc->Radius, arc->Radius,
                                         arc->StartAngle + k * arc->SweepAngle / (count + 1)));
    fPoints.InsertPoints(afterIndex + 1, points);
    PointsChanged();
}

}
