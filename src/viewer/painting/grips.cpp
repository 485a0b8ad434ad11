/*
 * Places the grips around a box or a quadrangle, finds the one under the mouse, tells its
 * direction and draws it. The corners or the box give eight points, and a point with half a size
 * gives the rectangle that is both drawn and searched. The directions come from one table, whose
 * order has to match that of the points.
 */
#include "viewer/painting/grips.h"

#include <algorithm>
#include <cmath>

#include "bitmap/pxgdiplus.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

// The first entry is for no side at all, so point `i` of GripPoints belongs to entry `i + 1`:
// corners clockwise from the top left, then left, right, top and bottom.
constexpr std::array<TPoint, 9> Sides{
    {{0, 0}, {-1, -1}, {1, -1}, {1, 1}, {-1, 1}, {-1, 0}, {1, 0}, {0, -1}, {0, 1}}};

}

std::array<TPoint, 8> GripPoints(const std::array<TPoint, 4>& corners) {
    // The sum is made in 64 bits, as two large coordinates could overflow an int.
    const auto middle = [&](size_t a, size_t b) {
        return TPoint{int((int64_t(corners[a].X) + corners[b].X) / 2),
                      int((int64_t(corners[a].Y) + corners[b].Y) / 2)};
    };
    return {corners[0],   corners[1],   corners[2],   corners[3],
            middle(0, 3), middle(1, 2), middle(0, 1), middle(2, 3)};
}

std::array<TPoint, 8> GripPoints(const TRect& box) {
    return GripPoints(std::array<TPoint, 4>{
        {{box.Left, box.Top}, {box.Right, box.Top}, {box.Right, box.Bottom}, {box.Left, box.Bottom}}});
}

TRect GripRect(TPoint center, int halfSize) {
    const auto beside = [](int middle, int distance) { return RoundCoordinate(double(middle) + distance); };
    return {beside(center.X, -halfSize), beside(center.Y, -halfSize), beside(center.X, halfSize),
            beside(center.Y, halfSize)};
}

TPoint CenterOf(const TRect& rect) {
    return {int((int64_t(rect.Left) + rect.Right) / 2), int((int64_t(rect.Top) + rect.Bottom) / 2)};
}

size_t FindGripUnder(TPoint mouse, std::span<const TRect> grips, double toMiddle) {
    size_t found = grips.size();
    double nearest = toMiddle;
    for (size_t i = 0; i < grips.size(); ++i) {
        const double distance = PointDistance(mouse, CenterOf(grips[i]));
        // Where grips overlap, the nearest middle wins; at equal distances the earlier grip stays.
        if (PointInRectIncl(mouse.X, mouse.Y, grips[i]) && distance < nearest) {
            found = i;
            nearest = distance;
        }
    }
    return found;
}

TPoint GripSides(TPXGrip grip) {
    return grip < Sides.size() ? Sides[grip] : TPoint{};
}

double GripAngle(TPXGrip grip) {
    const TPoint sides = GripSides(grip);
    // Y grows downwards, hence the minus. The top right (1, -1) gives 45 degrees, the left side
    // (-1, 0) gives -90 rather than 270.
    return RadiansToDegrees(std::atan2(sides.X, -sides.Y));
}

void DrawGrip(TPXCanvas& canvas, const TRect& rect, const TPXGripStyle& style, bool alternate) {
    canvas.Pen().SetStyle(psSolid);
    canvas.Pen().SetMode(pmCopy);
    canvas.Pen().SetColor(style.Color);
    canvas.Pen().SetWidth(1);
    canvas.Brush().SetColor(style.FillColor);
    canvas.Brush().SetStyle(style.BrushStyle);
    const TPXShape shape = alternate ? style.AltGripShape : style.Shape;
    if (shape == pxsEllipse)
        canvas.Ellipse(rect);
    else if (shape == pxsRectangle)
        canvas.Rectangle(rect);
    else
        canvas.DrawShape(rect, shape);
}

void DrawGripOnCanvas(TCanvas& canvas, const TRect& rect, const TPXGripStyle& style, bool alternate) {
    TPXCanvas smooth(canvas);
    DrawGrip(smooth, rect, style, alternate);
}

}
