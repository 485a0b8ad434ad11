#include "layers/kinds/polyline_layer.h"

#include <algorithm>
#include <cmath>

#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "layers/kinds/line_layer.h"

namespace pixolan {

namespace {

TPXLayerOutline AsOutline(const TPXDPointsList& list, bool closed) {
    return {
        {list.Points().begin(), list.Points().end()}, {list.Formats().begin(), list.Formats().end()}, closed};
}

// Returns the middle of the box that the figure would have without its rotation by `angle`, as a point of the
// rotated figure. Repeated rotation about this point doesn't move the figure away.
TDPoint MiddleWhenUpright(TPXLayerOutline figure, double angle) {
    figure.Formats.resize(figure.Points.size(), {.Action = pxpaLineTo});
    const QPainterPath upright = QTransform().rotate(angle).map(FormattedPath(figure.Points, figure.Formats));
    const QPointF middle = upright.boundingRect().center();
    return RotateDPointXY({middle.x(), middle.y()}, {}, angle);
}

}

TPXPolylineLayer::TPXPolylineLayer(TPXLayerHost* owner) : TPXVectorLayer(owner, pxlkPolyline) {
    Initialize();
}

TPXPolylineLayer::TPXPolylineLayer(TPXLayerHost* owner, TPXLayer& source) : TPXPolylineLayer(owner) {
    Assign(source);
}

void TPXPolylineLayer::SetKindDefaults() {
    Fields() = {};
    fResizedWidth = fResizedHeight = 100;
    fBorderColor = clBlack;
    fBorderWidth = 1;
    fFillColor = clWhite;
    fFillColor2 = clNone;
    fFillGradient = gpgVertical;
}

void TPXPolylineLayer::AssignKind(TPXLayer& source) {
    if (auto* polyline = dynamic_cast<TPXPolylineLayer*>(&source)) {
        Fields() = polyline->Fields();
        return;
    }
    if (source.Kind() == pxlkImage)
        return;
    if (const auto* line = dynamic_cast<TPXLineLayer*>(&source))
        fLineStyle = line->LineStyle();
    // The outline already contains the effect of these.
    fFlip = fdNone;
    fAutoCurving = 0;
    fAutoSize = true;
    TakeFigure(source.Outline(), source.TurnsInsideBox());
}

void TPXPolylineLayer::SwapKind(TPXLayer& other) {
    std::swap(Fields(), static_cast<TPXPolylineLayer&>(other).Fields());
}

void TPXPolylineLayer::SetPolylineClosed(bool closed) {
    fPolylineClosed = closed;
    Restyled();
}

void TPXPolylineLayer::SetAutoCurving(int curving) {
    fAutoCurving = curving;
    Restyled();
}

void TPXPolylineLayer::SetAutoSize(bool autoSize) {
    if (std::exchange(fAutoSize, autoSize) != autoSize)
        Update(false);
}

void TPXPolylineLayer::SetEnableComplexPath(bool enable) {
    fPoints.SetPointFormattingActive(enable);
    fBoxedRoom.reset();
    Reshaped();
}

// Box and points: one of them follows the other

TDRect TPXPolylineLayer::BoxInside(double inset) const {
    const double left = fPosX + inset, top = fPosY + inset;
    const auto side = [inset](double length) { return length > 2 * inset ? length - 2 * inset : 1; };
    return {left, top, left + side(fResizedWidth), top + side(fResizedHeight)};
}

double TPXPolylineLayer::ScalingInset() const {
    return (LineRoom() + 1) / 2;
}

int TPXPolylineLayer::LineRoom() const {
    TPXPolylineStyle upright = Style();
    upright.Angle = 0;
    return RoomForLine(fPoints, upright);
}

bool TPXPolylineLayer::PointsFill(const TDRect& room, double tolerance) const {
    const TDRect range = fPoints.GetPointsRange();
    return std::max({std::abs(range.Left - room.Left), std::abs(range.Top - room.Top),
                     std::abs(range.Right - room.Right), std::abs(range.Bottom - room.Bottom)}) <= tolerance;
}

void TPXPolylineLayer::FitBox(bool isExact) {
    const TDRect range = fPoints.GetPointsRange();
    fPosX = range.Left;
    fPosY = range.Top;
    fResizedWidth = range.Width() + isExact;
    fResizedHeight = range.Height() + isExact;
    fBoxedRoom = 0;
    GrowBox(isExact, LineRoom());
}

// Grows the box only by the difference, as resizing may have left more room than the line needs.
void TPXPolylineLayer::GrowBox(bool isExact, int border) {
    const int last = *std::exchange(fBoxedRoom, border);
    if (border == last)
        return;
    const double before = isExact ? (border + 1) / 2 - (last + 1) / 2 : (border - last) / 2.0;
    fPosX -= before;
    fPosY -= before;
    fResizedWidth += border - last;
    fResizedHeight += border - last;
    KeepLineInside(isExact, border);
}

void TPXPolylineLayer::KeepLineInside(bool isExact, int border) {
    const TDRect range = fPoints.GetPointsRange();
    const double least = EnableComplexPath() ? 2 : 0; // or a small path isn't drawn
    constexpr double rounding = 1e-6;
    // Rotated points have rounding errors, and a straight line of odd width begins in the middle of a pixel.
    const int half = border % 2;
    const auto grown = [=](double box, double points) {
        return std::max(box, border + (points > rounding ? std::max(points + isExact, least) : half));
    };
    fResizedWidth = grown(fResizedWidth, range.Width());
    fResizedHeight = grown(fResizedHeight, range.Height());
}

void TPXPolylineLayer::Reconcile() {
    if (PointCount() == 0 || !(fUpdatePending || fScalePending))
        return;
    const bool isExact = fPoints.BeginsWithCorners();
    // The box begins in a whole pixel, so half of an odd line is rounded up there, and down at its end.
    const auto roomBeside = [&](int border) {
        const double left = fPosX + (border + 1) / 2, top = fPosY + (border + 1) / 2;
        const auto side = [=](double length) { return std::max(length - border - isExact, 1.0); };
        return TDRect(left, top, left + side(fResizedWidth), top + side(fResizedHeight));
    };
    int border = LineRoom();
    if (fScalePending || !fAutoSize) {
        fPosX = TruncCoordinate(fPosX); // as in files
        fPosY = TruncCoordinate(fPosY);
        // Scaling makes the figure's corners sharper or blunter, which changes how far the line reaches. If
        // no room fits exactly, the loop ends with one that is too large.
        constexpr int mostRounds = 4;
        int last = -1;
        for (int round = 0; round < mostRounds ? border != last : border > last; ++round) {
            fPoints.ScalePoints(roomBeside(border), false);
            last = std::exchange(border, LineRoom());
        }
        if (isExact) { // the line may need more or less room than the points were scaled for
            const int by = (border + 1) / 2 - (last + 1) / 2;
            Moved(by, by);
        }
        if (fAutoSize && EnableComplexPath())
            KeepLineInside(isExact, border);
    } else if (fBoxedRoom) {
        GrowBox(isExact, border);
    } else if (!PointsFill(roomBeside(border), 1e-6)) { // or the box would lose a pixel after each resizing
        FitBox(isExact);
    }
    fBoxedRoom = border;
    fUpdatePending = fScalePending = false;
}

// A single point has no extent. The box stays as it is, so that the next points can be given in its range.
void TPXPolylineLayer::Settle() {
    if (PointCount() > 1)
        Reconcile();
}

void TPXPolylineLayer::Update(bool forceUpdate) {
    if (forceUpdate)
        Reshaped();
    Reconcile();
}

void TPXPolylineLayer::Moved(double dx, double dy) {
    if (dx == 0 && dy == 0)
        return;
    TPXLayerOutline moved = AsOutline(fPoints, fPolylineClosed);
    ChangePoints(moved.Points, moved.Formats, [=](TDPoint p) { return OffsetDPointXY(p, dx, dy); });
    fPoints.SetPoints(moved.Points, moved.Formats);
}

void TPXPolylineLayer::Resized(double, double) {
    const double line = ScaledBorderWidth(1);
    fResizedWidth = std::max(fResizedWidth, line);
    fResizedHeight = std::max(fResizedHeight, line);
    fScalePending = PointCount() > 0;
    Reconcile();
}

// Turning

bool TPXPolylineLayer::IsOneLine() const {
    const int first = FirstPoint();
    return PointCount() == first + 2 && PointAfter(first) == first + 1 &&
           (!EnableComplexPath() || fPoints.Formats().back().Action == pxpaLineTo);
}

double TPXPolylineLayer::GetRotationForInteraction(bool) const {
    return fFlip == fdNone ? fRotate + fTurned : -fRotate - fTurned;
}

void TPXPolylineLayer::TurnBy(bool alternate, double delta) {
    delta = std::fmod(delta, 360);
    if (PointCount() < 2 || !std::isfinite(delta) || delta == 0)
        return;
    const double before = GetRotationForInteraction(alternate);
    const TDPoint middle = MiddleWhenUpright(FlippedOutline(PlacedPoints()), before);
    MoveFigure([=](TDPoint p) { return RotateDPointXY(p, middle, delta); }, before + delta);
}

void TPXPolylineLayer::MoveFigure(const std::function<TDPoint(TDPoint)>& way, double rotation) {
    TPXLayerOutline figure = PlacedPoints();
    // Makes rounded corners a part of the figure. If they were rounded again in a box of other proportions,
    // the figure would change its size.
    const TDPoint side = DSub(way({1, 0}), way({0, 0}));
    if (std::min(std::abs(side.X), std::abs(side.Y)) > 1e-6)
        figure = Curved(figure, std::exchange(fAutoCurving, 0), LayerRect(), BorderStyle());
    figure = FlippedOutline(figure);
    fFlip = fdNone;
    ChangeOutline(figure, [&](TDPoint p) {
        const TDPoint moved = way(p);
        return TDPoint(WithoutDust(moved.X), WithoutDust(moved.Y));
    });
    TakeFigure(figure, false);
    fTurned = std::fmod(rotation, 360);
    fUnrotatedSize = {}; // the box has already followed the figure
    Restyled();
}

// Drawing

bool TPXPolylineLayer::IsDot() const {
    const int width = ScaledBorderWidth(1);
    return width > 0 && std::max(fResizedWidth, fResizedHeight) <= width + 1;
}

// A dot is closed, so that all its corners are round. A single line has no proportions of its own to keep.
TPXPolylineStyle TPXPolylineLayer::Style() const {
    TPXPolylineStyle style{.Closed = fPolylineClosed || IsDot(),
                           .Line = BorderStyle(),
                           .Fill = FillStyle(),
                           .Angle = RoundCoordinate(fRotate),
                           .AspectRatio = fAspectRatioLocked && !IsOneLine() ? fOriginalAspectRatio : 0,
                           .Curving = fAutoCurving};
    style.Line.Style = fLineStyle;
    return style;
}

bool TPXPolylineLayer::LiesAsStored(const TPXPolylineStyle& style) const {
    // If the difference is only a pixel or two, the engine doesn't move the figure.
    constexpr double tolerance = 2;
    return style.Angle == 0 && !IsDot() &&
           (style.AspectRatio == 0 || !DiffersFromAspectRatio(style.AspectRatio)) &&
           (fPoints.BeginsWithCorners() || PointsFill(BoxInside(ScalingInset()), tolerance));
}

void TPXPolylineLayer::Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) {
    TPXPolylineStyle style = Style();
    if (fPoints.BeginsWithCorners() && LiesAsStored(style))
        style.AspectRatio = 0;
    DrawPolylineOnCanvas(canvas, box, fPoints, style, drawing);
}

TColor TPXPolylineLayer::KindEdgeSmoothingColor() const {
    if (EnableComplexPath() && fFillColor != clNone)
        return clNone; // where it is open, its filling ends without a line
    return ScaledBorderWidth(1) > 0 ? fBorderColor : HasSolidFill() && fPolylineClosed ? fFillColor : clNone;
}

TPXLayerOutline TPXPolylineLayer::PlacedPoints() {
    Reconcile();
    const TPXPolylineStyle style = Style();
    return AsOutline(LiesAsStored(style) ? fPoints : PlacePolyline(LayerRect(), fPoints, style),
                     fPolylineClosed);
}

TPXLayerOutline TPXPolylineLayer::Outline() {
    TPXLayerOutline outline = PlacedPoints();
    outline.Closed = fPolylineClosed || IsDot();
    return FlippedOutline(Curved(outline, fAutoCurving, LayerRect(), BorderStyle()));
}

// The engine draws a figure a little inside its box, unless it begins with corners. A figure that fills the
// box is therefore stretched again, or it would shrink each time.
void TPXPolylineLayer::TakeFigure(const TPXLayerOutline& figure, bool mayFillBox) {
    fPoints.Clear();
    fPoints.SetPoints(figure.Points, figure.Formats);
    fPoints.SetPointFormattingActive(!figure.Formats.empty()); // even if all of them are straight lines
    fPolylineClosed = figure.Closed;
    fRotate = fTurned = 0;
    fBoxedRoom.reset();
    fUpdatePending = true;
    if (fPoints.BeginsWithCorners())
        RenewCorners();
    else
        fScalePending =
            mayFillBox && PointCount() > 0 && PointsFill(BoxInside(ScalingInset()), ScalingInset() + 2);
    const bool autoSize = std::exchange(fAutoSize, true);
    Reconcile();
    fAutoSize = autoSize;
    UpdateOriginalAspectRatio();
}

void TPXPolylineLayer::SetPointsOf(const TPXPolylineLayer& source,
                                   const std::function<TDPoint(TDPoint)>& way) {
    TPXLayerOutline figure = AsOutline(source.fPoints, false);
    const double turned = source.fTurned;
    ChangeOutline(figure, way);
    SetPoints(figure.Points, figure.Formats, pxpbBitmap);
    fTurned = turned;
}

void TPXPolylineLayer::FixRotation() {
    if (fRotate == 0)
        return;
    TakeFigure(PlacedPoints(), true);
    Restyled();
    if (fOwner)
        fOwner->Update();
}

// Fewer points

TPointRuns TPXPolylineLayer::Runs(TPXUnits units) {
    if (!fAutoSize)
        Reconcile();
    TPointRuns runs = SplitIntoRuns(AsOutline(fPoints, fPolylineClosed));
    if (units == pxuPixels)
        return runs;
    const TDPoint dpi = MeasuringDpi();
    const TDPoint pixel = GetPixelSizeInUnit(units, dpi.X, dpi.Y);
    for (TPointRun& run : runs)
        for (TDPoint& point : run.Points)
            point = {point.X * pixel.X, point.Y * pixel.Y};
    return runs;
}

void TPXPolylineLayer::SetRuns(const TPointRuns& runs) {
    if (!EnableComplexPath()) {
        SetPointsD(JoinRuns(runs, fPolylineClosed), pxpbBitmap);
        return;
    }
    // The figure stays a path, which is filled as a whole and so keeps its holes.
    TPXLayerOutline path;
    for (const TPointRun& run : runs) {
        path.Points.insert(path.Points.end(), run.Points.begin(), run.Points.end());
        path.Formats.push_back({.Action = pxpaMoveTo});
        path.Formats.resize(path.Points.size(), {.Action = pxpaLineTo});
        path.Formats.back().ClosePath = run.Closed;
    }
    SetPoints(path.Points, path.Formats, pxpbBitmap);
}

void TPXPolylineLayer::SimplifyPolygon(int maxPoints) {
    TPointRuns runs = Runs();
    ReduceRuns(runs, maxPoints);
    SetRuns(runs);
}

void TPXPolylineLayer::SimplifyPolygon2(double tolerance) {
    TPointRuns runs = Runs();
    for (TPointRun& run : runs)
        if (TPXDPointArray fewer = SimplifyDPolyline(run.Points, run.Closed, tolerance); !fewer.empty())
            run.Points = std::move(fewer);
    SetRuns(runs);
}

bool TPXPolylineLayer::SmoothJaggedEdges() {
    TPointRuns runs = Runs();
    bool smoothed = false;
    for (TPointRun& run : runs) {
        TPointRun staircase = run;
        for (TDPoint& point : staircase.Points)
            point = TPoint{TruncCoordinate(point.X), TruncCoordinate(point.Y)};
        TPXDPointArray vertices = TraceStraightRuns(staircase);
        if (vertices.size() <= 2 || vertices.size() >= run.Points.size())
            continue;
        run.Points = std::move(vertices);
        smoothed = true;
    }
    if (smoothed)
        SetRuns(runs);
    Update(false);
    return smoothed;
}

// Measuring

double TPXPolylineLayer::CalculateLength(TPXUnits units) {
    return RunsLength(Runs(units));
}

double TPXPolylineLayer::CalculateArea(TPXUnits units) {
    return RunsArea(Runs(units)).Area;
}

TPoint TPXPolylineLayer::CalculateCentroid(TPXPointBase base) {
    const TRunsArea figure = RunsArea(Runs());
    return figure.Area == 0 ? TPoint{} : Converted(figure.Centroid, StoredBox(), pxpbBitmap, base).ToPoint();
}

bool TPXPolylineLayer::PointInPolygon(int x, int y, TPXPointBase base) {
    const TPoint point = InPicture(TPoint{x, y}, base).ToPoint();
    return PointInDPolygon(point.X, point.Y, JoinRuns(Runs(), true));
}

}
