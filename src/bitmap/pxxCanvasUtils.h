// The drawing engine: complete figures in one call, at any zoom.
//
// Boxes exclude their right and bottom edge. The canvas's smoothing and text rendering are restored on every
// exit; its pen, brush and font keep what the figure set.
//
// shape_drawing.cpp: shapes and polylines. text_drawing.cpp: text boxes. line_drawing.cpp: lines.
// angle_drawing.cpp: angles.
#pragma once

#include <array>
#include <optional>
#include <span>

#include <QPainterPath>

#include "bitmap/canvas/drawing_styles.h"
#include "bitmap/canvas/points_list.h"

namespace pixolan {

class TPXCanvas;

// Draws an ellipse, a rectangle or a rounded rectangle, not turned. `roundSize` is the diameter of the
// corners.
void DrawBasicShapeOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXFrameStyle& figure, int roundSize,
                            bool antiAlias);

// Whether a line is so wide that nothing inside one of these shapes stays free. FilledByLine then turns the
// line into a filling: a line along the outline would leave holes and extend beyond a small box.
bool LineFillsShape(const TPXLineStyle& line, const TDRect& box);
TPXFrameStyle FilledByLine(TPXFrameStyle figure, const TDRect& box);

// Both return the box that the figure was fitted into, or an empty one when there was nothing to draw.
TRect DrawShapeOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXFrameStyle& figure,
                        const TPXDrawing& drawing);
TRect DrawPolylineOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXDPointsList& points,
                           const TPXPolylineStyle& style, const TPXDrawing& drawing);

// PlaceShape and PlacePolyline return the middle of the line that these two draw, without its curving.
TPXDPointArray PlaceShape(const TRect& box, const TPXFrameStyle& figure);
// Returns the same for an upright ellipse, rectangle or rounded rectangle that fills its box, but without
// rounding, and with coordinates that refer to the corners of pixels. Returns an empty path for other
// figures.
QPainterPath UprightShapePath(const TRect& box, const TPXFrameStyle& figure);
TPXDPointsList PlacePolyline(const TRect& box, const TPXDPointsList& points, const TPXPolylineStyle& style,
                             const TPXDrawing& drawing = {});
// Returns the rectangle into which a curved figure is fitted, since curving makes it smaller or larger.
TRect RoomForCurve(const TRect& box, const TPXLineStyle& line);
// Returns how much smaller than its box a figure is because of its line, unzoomed. In mitred corners, a line
// extends farther than half its width.
int RoomForLine(const TPXDPointsList& points, const TPXPolylineStyle& style);
// Returns a path with its curves and arcs as short lines. Each sub-path ends in a marker that says whether it
// is closed.
TPXDPointArray FlattenFormattedPath(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats);
// Returns the points that a line runs through when `curve` bends it, and none when it stays straight.
TPXDPointArray GetCurvedLinePoints(TPoint from, TPoint to, double curve);

// The rectangle of a text box that has neither frame nor text.
inline constexpr TRect NoTextRect{-99999, -99999, -99999, -99999};

struct TPXTextResult {
    QString Lines;     // as shown, with line feeds between the lines
    TSize UprightSize; // of the lines, unzoomed
    TDPoint Middle;    // the centre about which they are turned, unzoomed
    TRect TextRectUnzoomed;
    TRect OuterRect; // NoTextRect when there is neither frame nor text
    TSize Size;      // the right and bottom edge, counted from 0
};
// Draws a text in its frame. A box without width grows to the text when the style says AutoSize.
TPXTextResult DrawTextOnCanvas(TPXCanvas& canvas, const TRect& box, const QString& text,
                               const TPXTextStyle& style, const TPXFrameStyle& frame,
                               const TPXDrawing& drawing);

// A coordinate of figures that aren't placed yet: nothing is drawn, and the results are empty.
inline constexpr int UndefinedPoint = -1000000;

struct TPXLineResult {
    TRect Rect; // everything that the figure covers
    TRect LabelRect;
    QString LabelText; // as shown
    TPoint LabelTextPos;
    TPXEndShapeDrawInfo StartShape;
    TPXEndShapeDrawInfo EndShape;
};
// Draws a line from `points[0]` to `points[1]`, bent by `curve` (0: straight). With `ruler` the label is its
// length.
TPXLineResult DrawLineOnCanvas(TPXCanvas& canvas, const TRect& box, const std::array<TPoint, 2>& points,
                               const TPXLineStyle& line, const TPXLineEnds& ends, double curve,
                               const TPXLabelStyle& label, const std::optional<TPXRulerStyle>& ruler,
                               const TPXDrawing& drawing);

struct TPXAngleResult {
    TRect Rect;
    TPoint VertexPos;
};
// `points` are the first arm's end, the vertex and the second arm's end. `angle` is the measured angle in
// degrees, before the style's mode is applied.
TPXAngleResult DrawAngleOnCanvas(TPXCanvas& canvas, std::span<const TPoint> points, double angle,
                                 const TPXAngleStyle& style, const TPXDrawing& drawing);

}
