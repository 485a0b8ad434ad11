// Shapes in a rectangle, turned and fitted.
#include "bitmap/shapes/shapes.h"

#include <algorithm>
#include <cmath>

#include "bitmap/shapes/shape_outlines.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

namespace {

constexpr size_t MostIntPoints = 5000;
constexpr int RatioUnit = 1000;

// Returns a coordinate of the name plate, whose notches stay square when the rectangle is longer along this
// side than `other`. Negative values count from the nearer corner.
double KeepNotch(double value, double length, double other) {
    double v = std::abs(value);
    if (value >= 0 || length <= other)
        return v;
    // A point at -0.1 on a side of 200 next to one of 100 becomes 0.1 * 100 / 200 = 0.05, which is
    // 10 pixels on either side. Beyond -0.5 the distance to the far corner is kept instead: -0.9
    // becomes 1 - 0.1 * 100 / 200 = 0.95.
    return value < -0.5 ? 1 - (1 - v) * other / length : v * other / length;
}

}

// Works with coordinates from 0 to 1 at first: quarter turns only mirror and swap them before they
// are scaled into the rectangle. Any other angle is turned afterwards, in pixels, around the
// middle.
TPXDPointArray GetShapePoints(TPXShape shape, const TRect& rect, const TPXShapeOptions& options) {
    int angle = NormalizeAngleInt(options.Angle);
    // Mirroring comes before swapping. At 90 degrees the top left (0, 0) becomes (0, 1) and then
    // (1, 0), the top right, so the turn is clockwise.
    bool mirrorX = angle == 180 || angle == 270, mirrorY = angle == 90 || angle == 180;
    bool swapAxes = angle == 90 || angle == 270;
    double x = rect.Left, y = rect.Top, width = rect.Width(), height = rect.Height();
    double ratio = options.AspectRatio;
    if (ratio == 1)
        ratio = height != 0 ? std::abs(width / height) : 1;
    // The outline is built before its axes are swapped and needs the proportions it has then: a
    // 200 by 100 rectangle at 90 degrees asks for 0.5 instead of 2. A ratio of 0 can't be
    // inverted.
    if (swapAxes && ratio > 0)
        ratio = 1 / ratio;

    TShapeOutline outline =
        BuildShapeOutline(shape, options.Modifier, ratio, PXGlobalSettings().LayerCurveQuality());
    mirrorX ^= outline.MirrorX;
    mirrorY ^= outline.MirrorY;
    swapAxes ^= outline.SwapAxes;
    // In a rectangle of 200 by 100, a lightning gets the square in the middle, 50 pixels from the
    // left. A tall rectangle is used as it is.
    if ((shape == pxsLightningLeft || shape == pxsLightningRight) && width > height) {
        x += int(width - height) / 2;
        width = height;
    }
    // The right and bottom are excluded, so 1 has to land on the last pixel: between 10 and 110 it
    // becomes 10 + 99 = 109.
    width -= 1;
    height -= 1;
    for (TDPoint& p : outline.Points) {
        // Markers separate paths and are no coordinates, so they must pass unchanged.
        if (IsDPointPathMarker(p))
            continue;
        if (shape == pxsNamePlate)
            p = {KeepNotch(p.X, width, height), KeepNotch(p.Y, height, width)};
        if (mirrorX)
            p.X = 1 - p.X;
        if (mirrorY)
            p.Y = 1 - p.Y;
        if (swapAxes)
            std::swap(p.X, p.Y);
        p = {x + p.X * width, y + p.Y * height};
    }
    bool isTurned = angle % 90 != 0;
    if (isTurned)
        RotateDPoints(outline.Points, {x + width / 2, y + height / 2}, -angle);
    FitDPointsToRect(outline.Points, TDRect(x, y, x + width, y + height), isTurned && options.KeepAspect);
    return outline.Points;
}

TPXArrayOfTPoint GetShapeIntPoints(TPXShape shape, const TRect& rect, const TPXShapeOptions& options) {
    TPXDPointArray points = GetShapePoints(shape, rect, options);
    // Markers count as points here. Exactly 5000 still pass.
    if (points.size() > MostIntPoints)
        throw EPlatformError("Point count exceeded");
    return DPointsToPoints(points);
}

bool IsShapeClosed(TPXShape shape) {
    switch (shape) {
    case pxsBalloon:
    case pxsGladiator:
    case pxsLink:
    case pxsEarth:
    case pxsMagnifyingGlass:
    case pxsZoomIn:
    case pxsZoomOut:
        return false;
    // A new shape counts as closed until it is listed above.
    default:
        return true;
    }
}

double GetShapeAspectRatio(TPXShape shape) {
    switch (shape) {
    case pxsEllipse:
    case pxsRectangle:
    case pxsRoundRect:
    case pxsTriangle:
    case pxsCorner:
    case pxsDiamond:
    case pxsArrowLeft:
    case pxsArrowRight:
    case pxsArrowUp:
    case pxsArrowDown:
    case pxsArrowLeftRight:
    case pxsArrowUpDown:
    case pxsFatArrowLeft:
    case pxsFatArrowRight:
    case pxsFatArrowUp:
    case pxsFatArrowDown:
    case pxsExplosion:
    case pxsCustomExplosion:
    case pxsCloud:
    case pxsSpeechBubbleLeftInShort:
    case pxsSpeechBubbleLeftOutShort:
    case pxsSpeechBubbleRightInShort:
    case pxsSpeechBubbleRightOutShort:
    case pxsSpeechBubbleLeftInLong:
    case pxsSpeechBubbleLeftOutLong:
    case pxsSpeechBubbleRightInLong:
    case pxsSpeechBubbleRightOutLong:
    case pxsThoughtBubbleLeft:
    case pxsThoughtBubbleRight:
    case pxsShield:
    case pxsNamePlate:
    case pxsFrame:
    case pxsNarrowFrame:
    case pxsFatFrame:
    case pxsCircularFrame:
    case pxsBanner:
    case pxsSplat:
    case pxsTagLeft:
    case pxsTagRight:
    case pxsTagUp:
    case pxsTagDown:
        return 0;
    case pxsMale:
        return 0.375;
    case pxsFemale:
    case pxsBalloon:
        return 0.45;
    case pxsHalfEllipse:
    case pxsMoon:
    case pxsTag2Up:
    case pxsTag2Down:
    case pxsChevronLeft:
    case pxsChevronRight:
        return 0.5;
    case pxsMarker:
    case pxsRainDrop:
        return 2.0 / 3;
    case pxsFlag:
        return 0.8;
    case pxsMagnifyingGlass:
    case pxsZoomIn:
    case pxsZoomOut:
    case pxsPan:
        return 0.85;
    case pxsPineTree:
        return 0.9;
    case pxsGladiator:
        return 20.0 / 21;
    case pxsDoubleHeart:
    case pxsBrooch:
        return 1.25;
    case pxsCrown:
    case pxsEnvelope:
        return 5.0 / 3;
    case pxsSmile:
    case pxsRainbow:
    case pxsCandy:
    case pxsHandPointLeft:
    case pxsHandPointRight:
    case pxsTag2Left:
    case pxsTag2Right:
    case pxsChevronUp:
    case pxsChevronDown:
        return 2;
    // A new shape is square until it is listed. Only those with 0 keep the whole rectangle under
    // pxsfPreferred.
    default:
        return 1;
    }
}

bool FitRectToShapeAspect(TRect& rect, int angle, TPXShapeFit fit, TPXShape shape) {
    double ratio = GetShapeAspectRatio(shape);
    if (fit == pxsfNever || (fit == pxsfPreferred && ratio == 0))
        return false;
    ratio = CalcRotatedAspectRatio(ratio, angle);
    // With pxsfAlways, a shape of free proportions can arrive here with 0 and is made square.
    if (ratio == 0)
        ratio = 1;
    // Whole numbers keep three decimals of the ratio: 2 / 3 becomes 667 to 1000.
    TSize proportions{int(std::nearbyint(ratio * RatioUnit)), RatioUnit};
    rect = CalcFitRectInBox(proportions, rect, {.CenterH = true, .CenterV = true});
    return true;
}

QRegion CreateShapeRegion(TPXShape shape, const TRect& rect, TPXShapeFit fit, int angle, int shapeModifier) {
    // This angle runs against the one in TPXShapeOptions: 90 becomes 270, a quarter turn
    // counterclockwise.
    angle = NormalizeAngleInt(360 - NormalizeAngleInt(angle));
    TRect box = rect;
    FitRectToShapeAspect(box, angle, fit, shape);
    if (shape == pxsRectangle && angle % 90 == 0)
        return box.ToQt();
    // Polygons exclude their last row and column.
    box.Right += 1;
    // GetShapePoints takes this pixel off again. A box that ends at 110 thus has points up to 110
    // and pixels up to 109.
    box.Bottom += 1;
    QRegion region;
    QPolygon part;
    auto flush = [&] {
        // Joining the parts one by one keeps the pixels where they overlap, which a single polygon
        // with an even-odd fill would leave out.
        region |= QRegion(part, Qt::WindingFill);
        part.clear();
    };
    for (TPoint p : GetShapeIntPoints(shape, box, {.Angle = angle, .Modifier = shapeModifier})) {
        if (IsPointPathMarker(p))
            flush();
        else
            part << p.ToQt();
    }
    // A marker only ends the part before it, so the last part is still waiting.
    flush();
    return region;
}

void AlphaFillRect(TCanvas& canvas, const TRect& rect, TColor color, uint8_t alpha) {
    TPainting painting(canvas, rect.ToQt());
    painting->fillRect(rect.ToQt(), ToQColor(color, alpha));
}

}
