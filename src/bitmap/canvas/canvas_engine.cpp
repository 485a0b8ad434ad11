// The drawing engine's figures at their own size.
#include <algorithm>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxCanvasUtils.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

// Hands text, lines, shapes, polylines and angles to the drawing engine with this canvas as the
// target, and returns the space they take. The methods first build a box from the caller's
// position or points, then pass it on with the settings made here. With calculateOnly the same
// call runs in calculating mode, so measuring and drawing share one path. One antiAlias flag
// governs both figures and text.
TPXDrawing AtOwnSize(bool antiAlias, bool calculateOnly) {
    return {
        .AntiAlias = antiAlias, .AntiAliasText = antiAlias, .Mode = calculateOnly ? pxdmCalculate : pxdmDraw};
}

}

TSize TPXCanvas::AdvancedDrawText(int x, int y, int width, int height, const QString& text,
                                  const TPXTextStyle& textStyle, const TPXFrameStyle& frame, bool antiAlias,
                                  bool calculateOnly) {
    // Works on a copy, as the automatic sizes and margins below apply to this call only.
    TPXTextStyle style = textStyle;
    // A width or height below 1 asks for a size that follows the text. The two are independent:
    // width 200 with height 0 keeps the width and leaves the height to the text.
    style.AutoSize = width < 1;
    style.AutoHeight = height < 1;
    if (style.AutoSize)
        style.Overflow = pxoHide;
    // Margins belong to the frame here; without a visible one the text starts right at x and y.
    if (!frame.IsVisible())
        style.HorzMargin = style.VertMargin = 0;
    const TRect box = Bounds(x, y, std::max(width, 0), std::max(height, 0));
    TPXTextResult result =
        DrawTextOnCanvas(*this, box, text, style, frame, AtOwnSize(antiAlias, calculateOnly));
    if (frame.IsVisible())
        return {result.OuterRect.Width(), result.OuterRect.Height()};
    // Without a frame the size is taken from the text, less the position, so that the result is an
    // extent and not a coordinate.
    return {result.Size.Width - x, result.Size.Height - y};
}

TRect TPXCanvas::AdvancedDrawLine(TPoint from, TPoint to, const TPXLineStyle& line, const TPXLineEnds& ends,
                                  double curve, const TPXLabelStyle& label, bool antiAlias,
                                  bool calculateOnly) {
    // The points may come in any order. From (10, 3) to (2, 3) the box becomes (2, 3, 11, 4), so a
    // level line still has a height of 1.
    TRect box = InitBoundsRect();
    ExtendBoundsRectPt(box, from);
    ExtendBoundsRectPt(box, to);
    // The last row and column belong to the line.
    box.Right += 1;
    box.Bottom += 1;
    return DrawLineOnCanvas(*this, box, {from, to}, line, ends, curve, label, std::nullopt,
                            AtOwnSize(antiAlias, calculateOnly))
        .Rect;
}

TSize TPXCanvas::AdvancedDrawShape(int x, int y, int width, int height, const TPXFrameStyle& figure,
                                   bool usePreferredAR, bool antiAlias, bool calculateOnly) {
    TRect box = Bounds(x, y, width, height);
    // Changes the box in place, so this has to come before drawing, and the returned size can
    // differ from the width and height passed in.
    if (usePreferredAR)
        FitRectToShapeAspect(box, figure.Angle, pxsfPreferred, figure.Shape);
    DrawShapeOnCanvas(*this, box, figure, AtOwnSize(antiAlias, calculateOnly));
    return {box.Width(), box.Height()};
}

TRect TPXCanvas::AdvancedDrawPolyline(std::span<const TPoint> points, const TPXPolylineStyle& style,
                                      bool antiAlias, bool calculateOnly) {
    TPXDPointsList list;
    list.SetPoints(points);
    TRect box = GetPointsBounds(points);
    DrawPolylineOnCanvas(*this, box, list, style, AtOwnSize(antiAlias, calculateOnly));
    return box;
}

TRect TPXCanvas::AdvancedDrawAngle(std::span<const TPoint> points, const TPXAngleStyle& style, bool antiAlias,
                                   bool calculateOnly) {
    // The engine gets the angle in degrees, while AngleAtVertex measures it in radians.
    return DrawAngleOnCanvas(*this, points, RadiansToDegrees(AngleAtVertex(points)), style,
                             AtOwnSize(antiAlias, calculateOnly))
        .Rect;
}

}
