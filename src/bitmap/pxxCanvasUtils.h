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

// An ellipse, a rectangle or a rounded one, not turned. `roundSize` is the corners' diameter.
void DrawBasicShapeOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXFrameStyle& figure, int roundSize,
                            bool antiAlias);

// A line that leaves nothing free inside of such a shape fills it. Drawn along the outline, it would leave
// holes and reach out of a small box.
bool LineFillsShape(const TPXLineStyle& line, const TDRect& box);
TPXFrameStyle FilledByLine(TPXFrameStyle figure, const TDRect& box);

// Both return the box that the figure was fitted into, empty when nothing was to be drawn.
TRect DrawShapeOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXFrameStyle& figure,
                        const TPXDrawing& drawing);
TRect DrawPolylineOnCanvas(TPXCanvas& canvas, const TRect& box, const TPXDPointsList& points,
                           const TPXPolylineStyle& style, const TPXDrawing& drawing);

// Where those two draw: the middle of the line, without its curving.
TPXDPointArray PlaceShape(const TRect& box, const TPXFrameStyle& figure);
// The same for an ellipse, a rectangle or a rounded one that fills its box upright, without rounding and from
// the corners of pixels. Empty for other figures.
QPainterPath UprightShapePath(const TRect& box, const TPXFrameStyle& figure);
TPXDPointsList PlacePolyline(const TRect& box, const TPXDPointsList& points, const TPXPolylineStyle& style,
                             const TPXDrawing& drawing = {});
// Curving makes them smaller or larger; what that leaves is fitted into this.
TRect RoomForCurve(const TRect& box, const TPXLineStyle& line);
// How much smaller than its box a figure is for its line, which in mitred corners reaches out farther than
// half its width. Unzoomed.
int RoomForLine(const TPXDPointsList& points, const TPXPolylineStyle& style);
// A path's curves and arcs as short lines. Each sub-path ends in a marker, which says whether it is closed.
TPXDPointArray FlattenFormattedPath(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats);
// The points that a line runs through when `curve` bends it; none when it stays straight.
TPXDPointArray GetCurvedLinePoints(TPoint from, TPoint to, double curve);

// The rectangle of a text box without frame and text.
inline constexpr TRect kNoTextRect{-99999, -99999, -99999, -99999};

struct TPXTextResult {
    QString Lines;     // as they are shown, with a line feed between every two
    TSize UprightSize; // of the lines, unzoomed
    TDPoint Middle;    // that they are turned about, unzoomed
    TRect TextRectUnzoomed;
    TRect OuterRect; // kNoTextRect when there is neither frame nor text
    TSize Size;      // the right and bottom edge, counted from 0
};
// A text in its frame. A box without width grows to the text when the style says AutoSize.
TPXTextResult DrawTextOnCanvas(TPXCanvas& canvas, const TRect& box, const QString& text,
                               const TPXTextStyle& style, const TPXFrameStyle& frame,
                               const TPXDrawing& drawing);

// A coordinate of figures that aren't placed yet: nothing is drawn, and the results are empty.
inline constexpr int kUndefinedPoint = -1000000;

struct TPXLineResult {
    TRect Rect; // all that the figure covers
    TRect LabelRect;
    TPoint LabelTextPos;
    TPXEndShapeDrawInfo StartShape;
    TPXEndShapeDrawInfo EndShape;
};
// A line from `ends[0]` to `ends[1]`, bent by `curve` (0: straight). With `ruler` the label is its length.
TPXLineResult DrawLineOnCanvas(TPXCanvas& canvas, const TRect& box, const std::array<TPoint, 2>& points,
                               const TPXLineStyle& line, const TPXLineEnds& ends, double curve,
                               const TPXLabelStyle& label, const std::optional<TPXRulerStyle>& ruler,
                               const TPXDrawing& drawing);

struct TPXAngleResult {
    TRect Rect;
    TPoint VertexPos;
};
// `points`: the first arm's end, the vertex, the second arm's end. `angle`: the measured angle in degrees,
// before the style's mode.
TPXAngleResult DrawAngleOnCanvas(TPXCanvas& canvas, std::span<const TPoint> points, double angle,
                                 const TPXAngleStyle& style, const TPXDrawing& drawing);

}
