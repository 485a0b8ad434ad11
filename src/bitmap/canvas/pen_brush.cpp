// Pens, brushes and gradients.
#include <algorithm>
#include <cmath>

#include <QLinearGradient>

#include "bitmap/canvas/figure_painting.h"
#include "bitmap/pxgdiplus.h"

namespace pixolan {

namespace {

// Returns the dashes and gaps of a style, in pen widths. Smooth lines have dashes of their own.
QList<qreal> SmoothDashes(TPenStyle style) {
    switch (style) {
    case psDash:
        return {5, 5};
    case psUserStyle:
        return {10, 5};
    case psAlternate:
        return {3, 1};
    default:
        return DashPattern(style);
    }
}

// Larger than any sharp corner of a letter needs, but spikes have to end somewhere.
constexpr double MiterLimit = 5;

// True for the caps that QPen draws itself or that stay flat. The anchors must lie together in the
// enumeration, from pxlcSquareAnchor to pxlcArrowAnchor, for this test to hold.
bool IsPlainCap(TPXCanvasPenLineCap cap) {
    return cap != pxlcTriangle && (cap < pxlcSquareAnchor || cap > pxlcArrowAnchor);
}

// Returns a cap in pen widths, for a line that comes from the left and ends at the origin. The cap runs
// clockwise, like the outline of the line itself, so that the two add up.
QPainterPath CapShape(TPXCanvasPenLineCap cap) {
    QPainterPath shape;
    switch (cap) {
    // Half of the square lies over the line, so the line grows by half a width.
    case pxlcSquare:
        shape.addRect(-0.5, -0.5, 1, 1);
        break;
    case pxlcRound:
        shape.addEllipse(QPointF(), 0.5, 0.5);
        break;
    case pxlcTriangle:
        shape.addPolygon(QList<QPointF>{{0, -0.5}, {0.5, 0}, {0, 0.5}});
        break;
    case pxlcSquareAnchor:
        // The sides are √2 long, so the corners lie one width from the end, as far as the rim of
        // the round anchor.
        shape.addRect(-M_SQRT1_2, -M_SQRT1_2, M_SQRT2, M_SQRT2);
        break;
    case pxlcRoundAnchor:
        shape.addEllipse(QPointF(), 1, 1);
        break;
    case pxlcDiamondAnchor:
        shape.addPolygon(QList<QPointF>{{0, -1}, {1, 0}, {0, 1}, {-1, 0}});
        break;
    case pxlcArrowAnchor:
        // A triangle with three sides of 2 widths. Its tip passes the end by 0.866 widths.
        shape.addPolygon(QList<QPointF>{{-0.866, -1}, {0.866, 0}, {-0.866, 1}});
        break;
    default:
        break;
    }
    return shape;
}

QPainterPath CapAt(TPXCanvasPenLineCap cap, QPointF end, QPointF neighbour, double width) {
    // The matrix turns the x axis into the direction of the line and enlarges by the width. For a
    // line from (0, 0) to (10, 0) of width 4, `along` is (4, 0), and a round cap becomes a circle
    // of radius 2 around (10, 0). The two points must differ, or this divides by zero.
    const QPointF along = (end - neighbour) * width / QLineF(neighbour, end).length();
    return QTransform(along.x(), along.y(), -along.y(), along.x(), end.x(), end.y()).map(CapShape(cap));
}

}

TPenStyle GPPenStyleToPenStyle(TPXGPPenStyle style) {
    switch (style) {
    case pxgpDash:
        return psDash;
    case pxgpDot:
        return psDot;
    case pxgpDashDot:
        return psDashDot;
    case pxgpDashDotDot:
        return psDashDotDot;
    // TPenStyle values are borrowed for these two: SmoothDashes turns psAlternate into dashes of 3
    // widths and psUserStyle into dashes of 10.
    case pxgpNarrowDash:
        return psAlternate;
    case pxgpWideDash:
        return psUserStyle;
    case pxgpSolid:
        break;
    }
    return psSolid;
}

// ToQBrush puts the main colour at the first point and the back colour at the second, and mirrors
// the gradient beyond them. So the centred directions end halfway: for a width of 100,
// gpgHorzCenter runs from 0 to 50 and returns to the main colour at 100.
TPXGradientPoints CalcGradientPoints(TPXGDIPlusGradient direction, const TRect& rect) {
    double left = rect.Left, top = rect.Top, right = rect.Right, bottom = rect.Bottom;
    double halfWidth = rect.Width() / 2, halfHeight = rect.Height() / 2;
    // One-sided gradients are longer than the rectangle, so that only part of the blend shows.
    // With a width of 100, dx is 175: gpgRight is 57% of the way to the back colour at the right
    // edge, and gpgLeft starts at 43% on the left.
    double dx = std::nearbyint(rect.Width() * 1.75), dy = std::nearbyint(rect.Height() * 1.75);
    QPointF corner(left, top);
    switch (direction) {
    case gpgNone:
    case gpgHorizontal:
        return {corner, {right, top}};
    case gpgVertical:
        return {corner, {left, bottom}};
    case gpgHorzCenter:
        return {corner, {left + halfWidth, top}};
    case gpgVertCenter:
        return {corner, {left, top + halfHeight}};
    case gpgDiagonal:
        return {corner, {right, bottom}};
    case gpgDiagonal2:
        return {{right, top}, {left, bottom}};
    case gpgDiagCenter:
        return {corner, {left + halfWidth, top + halfHeight}};
    case gpgDiagCenter2:
        return {{right, top}, {left + halfWidth, top + halfHeight}};
    case gpgLeft:
        return {{right - dx, top}, {right, top}};
    case gpgRight:
        return {corner, {left + dx, top}};
    case gpgTop:
        return {{left, bottom - dy}, {left, bottom}};
    case gpgBottom:
        return {corner, {left, top + dy}};
    case gpgTopLeft:
        return {{right - dx, bottom - dy}, {right, bottom}};
    case gpgTopRight:
        return {{left + dx, bottom - dy}, {left, bottom}};
    case gpgBottomLeft:
        return {{right, top}, {right - dx, top + dy}};
    case gpgBottomRight:
        return {corner, {left + dx, top + dy}};
    }
    // Equal points make ToQBrush fall back to a plain colour.
    return {corner, corner};
}

// Takes over the settings of the TPen once. Later changes must go through the setters, which
// update both; changes made directly to the TPen are not noticed here. Without a TPen, the setters
// change only the fields.
TPXPen::TPXPen(TPen* pen) : fPen(pen) {
    if (!fPen)
        return;
    fColor = fPen->Color();
    fWidth = float(fPen->Width());
    fStyle = fPen->Style();
    fMode = fPen->Mode();
}

void TPXPen::SetColor(TColor color) {
    fColor = color;
    if (fPen)
        fPen->SetColor(color);
}

void TPXPen::SetWidth(float width) {
    fWidth = width;
    // The TPen gets whole widths only: 2.7 becomes 2 there, while lines are still stroked with
    // 2.7.
    if (fPen)
        fPen->SetWidth(int(width));
}

void TPXPen::SetStyle(TPenStyle style) {
    fStyle = style;
    if (fPen)
        fPen->SetStyle(style);
}

void TPXPen::SetMode(TPenMode mode) {
    fMode = mode;
    if (fPen)
        fPen->SetMode(mode);
}

QPen TPXPen::ToQPen() const {
    if (!IsVisible())
        return Qt::NoPen;
    // A width of exactly 1 would be drawn as a plain line.
    QPen pen(ToQColor(fColor, fTransparency), fWidth <= 1 ? 1.001 : fWidth);
    // Only the start cap is considered, because Stroke uses these caps only when both ends are
    // equal. Otherwise it sets flat caps and adds the shapes itself.
    pen.setCapStyle(fLineStartCap == pxlcSquare  ? Qt::SquareCap
                    : fLineStartCap == pxlcRound ? Qt::RoundCap
                                                 : Qt::FlatCap);
    // With the last join, a corner beyond the miter limit becomes a bevel, as in SVG.
    pen.setJoinStyle(fLineJoin == pxljBevel   ? Qt::BevelJoin
                     : fLineJoin == pxljRound ? Qt::RoundJoin
                     : fLineJoin == pxljMiter ? Qt::MiterJoin
                                              : Qt::SvgMiterJoin);
    pen.setMiterLimit(fLineJoin == pxljMiterClipped ? fMiterLimit : MiterLimit);
    // QPen measures dashes in pen widths too: psDash with a width of 4 gives dashes and gaps of
    // 20.
    QList<qreal> dashes = SmoothDashes(fStyle);
    if (!dashes.isEmpty())
        pen.setDashPattern(dashes);
    return pen;
}

// Returns the length of the lines that may be visible, or more.
static double LengthInSight(const QPainter& painter, const QPainterPath& line) {
    // The window in the coordinates of the line. For a rotated painter this is the box around it,
    // which is larger than what is seen.
    const QRectF window = painter.transform().inverted().mapRect(QRectF(painter.window()));
    double length = 0;
    for (int i = 1; i < line.elementCount(); ++i) {
        const QPointF from = line.elementAt(i - 1), to = line.elementAt(i);
        // A horizontal or vertical line has an empty box, which never intersects anything in Qt.
        // The margin of 1 prevents that.
        if (QRectF(from, to).normalized().adjusted(-1, -1, 1, 1).intersects(window))
            length +=
                std::min(std::hypot(to.x() - from.x(), to.y() - from.y()), window.width() + window.height());
    }
    return length;
}

// Solid lines with equal plain caps go to StrokeFigure. Dashed ones become an outline that is
// filled, and so do lines with other caps, which are added to the outline.
void TPXPen::Stroke(QPainter& painter, const QPainterPath& path) const {
    QPen pen = ToQPen();
    if (fLineStartCap == fLineEndCap && IsPlainCap(fLineStartCap)) {
        if (fStyle == psSolid)
            return StrokeFigure(painter, path, pen);
        // The painter makes only the dashes that are visible and miscounts the others, so that they would
        // jump when the picture is scrolled. It is used only for lines that are practically endless.
        constexpr double endless = 5e5; // widths
        // For a pen of width 2, this means lines longer than a million.
        if (path.length() > endless * pen.widthF()) {
            if (LengthInSight(painter, path) < endless * pen.widthF())
                return painter.strokePath(path, pen);
            pen.setStyle(Qt::SolidLine); // the dashes of such a scribble would take minutes
            return StrokeFigure(painter, path, pen);
        }
        // The outline contains all dashes, counted from the start of the line, so they stay in
        // place whatever part is visible.
        return FillFigure(painter, QPainterPathStroker(pen).createStroke(path), pen.brush());
    }
    // Line and caps are filled as one area, because a transparent pen must not count twice where they
    // overlap.
    pen.setCapStyle(Qt::FlatCap);
    QPainterPath area = QPainterPathStroker(pen).createStroke(path);
    for (QPolygonF line : path.toSubpathPolygons()) {
        // Repeated points would leave CapAt without a direction.
        line.erase(std::unique(line.begin(), line.end()), line.end());
        // A closed line has no ends, and a single point has no direction.
        if (line.size() < 2 || line.isClosed())
            continue;
        area.addPath(CapAt(fLineStartCap, line.first(), line[1], pen.widthF()));
        area.addPath(CapAt(fLineEndCap, line.last(), line[line.size() - 2], pen.widthF()));
    }
    FillFigure(painter, area, pen.brush());
}

TPXBrush::TPXBrush(TBrush* brush) : fBrush(brush) {
    if (!fBrush)
        return;
    fColor = fBrush->Color();
    fStyle = fBrush->Style();
}

void TPXBrush::SetColor(TColor color) {
    fColor = color;
    if (!fBrush)
        return;
    // The style is set again after the colour, so that the TBrush ends up with fStyle whatever
    // setting a colour does to it.
    fBrush->SetColor(color);
    fBrush->SetStyle(fStyle);
}

void TPXBrush::SetStyle(TBrushStyle style) {
    fStyle = style;
    if (fBrush)
        fBrush->SetStyle(style);
}

void TPXBrush::SetBitmap(const TBitmap* bitmap) {
    if (fBrush)
        fBrush->SetBitmap(bitmap);
}

void TPXBrush::SetGradient(TPXGDIPlusGradient direction, const TRect& rect) {
    // Only gpgNone with an empty rectangle switches the gradient off. With a real rectangle,
    // gpgNone runs horizontally.
    fHasGradient = direction != gpgNone || !rect.IsEmpty();
    fGradPoints = CalcGradientPoints(direction, rect);
}

void TPXBrush::SetGradient(TPXGDIPlusGradient direction, int width, int height) {
    SetGradient(direction, {0, 0, width, height});
}

bool TPXBrush::IsVisible() const {
    if (fHasGradient)
        return true;
    // A hatch without a visible colour of its own still counts if the colour behind it shows.
    return fStyle != bsClear &&
           ((fColor != clNone && fTransparency > 0) || BackQBrush().style() != Qt::NoBrush);
}

QBrush TPXBrush::ToQBrush() const {
    // Despite its name, fTransparency works as opacity: 0 is invisible. A clear brush with a
    // gradient therefore fades from nothing to the back colour.
    QColor color = ToQColor(fColor, fStyle == bsClear ? 0 : fTransparency);
    if (fHasGradient && fGradPoints.P1 != fGradPoints.P2) {
        QLinearGradient gradient(fGradPoints.P1, fGradPoints.P2);
        gradient.setSpread(QGradient::ReflectSpread);
        gradient.setColorAt(0, color);
        gradient.setColorAt(1, ToQColor(fBackColor, fBackTransparency));
        return gradient;
    }
    return color.alpha() == 0 ? QBrush(Qt::NoBrush)
                              : QBrush(color, fHasGradient ? Qt::SolidPattern : BrushPattern(fStyle));
}

// Returns the colour behind a hatch, which ToQBrush leaves out, so it has to be painted first. The
// test relies on the hatch styles lying between bsHorizontal and bsDiagCross in the enumeration.
QBrush TPXBrush::BackQBrush() const {
    bool isHatch = !fHasGradient && fStyle >= bsHorizontal && fStyle <= bsDiagCross;
    return isHatch && fBackTransparency > 0 && fBackColor != clNone
               ? QBrush(ToQColor(fBackColor, fBackTransparency))
               : QBrush(Qt::NoBrush);
}

}
