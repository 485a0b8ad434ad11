// Lengths in physical units, growing bounds, angles between lines, and sizes to decode or show a picture at.
//
// measuring.cpp: units and distances; bounds and angles. target_sizes.cpp: sizes.
#pragma once

#include <span>

#include "foundation/pxxDefs.h"

namespace pixolan {

// Units. `dpi` counts pixels in an inch; 0 means unknown.

// How many of `unit` make an inch.
double MeasureUnitsPerInch(TPXUnits unit, double dpi);
// Raises when pixels are converted without a resolution.
double ConvertMeasureUnit(double value, TPXUnits fromUnit, TPXUnits toUnit, double dpi);
// The width and the height of one pixel in `unit`; 1 and 1 for pixels and without a resolution.
TDPoint GetPixelSizeInUnit(TPXUnits unit, double dpiX, double dpiY);

double MeasureDistance(TDPoint p1, TDPoint p2, TPXUnits unit, double dpiX, double dpiY);
// `isEllipse` measures the ellipse inside the rectangle.
double MeasureRectArea(const TDRect& rect, TPXUnits unit, bool isEllipse, double dpiX, double dpiY);
double MeasureRectPerimeter(const TDRect& rect, TPXUnits unit, bool isEllipse, double dpiX, double dpiY);

// Bounds that grow point by point; right and bottom belong to them.

TRect InitBoundsRect();
void ExtendBoundsRect(TRect& rect, int x, int y);
void ExtendBoundsRectPt(TRect& rect, TPoint p);
void ExtendBoundsRectDPt(TRect& rect, TDPoint p);

// The multiple of `step`, counted from `origin`, that `value` snaps to. `mode` 0 snaps halfway, 1 a third and
// -1 two thirds of a step before the next one.
int SnapToStep(double value, double step, int origin, int mode);
// The width of an ellipse of the given size in one of its rows.
int EllipseRowWidth(int width, int height, int row);

// Angles

double DegreesToRadians(double degrees);
double RadiansToDegrees(double radians);
// 0 where there is no arc cosine.
double SafeArcCos(double x);
// In radians, between the ways from p2 to p1 and from p3 to p2; 0 when one has no length.
double AngleBetweenVectors(TDPoint p1, TDPoint p2, TDPoint p3);
// In radians from 0 to 2 pi, counter-clockwise on the screen from a line that points right.
double CalcLineAngle(TDPoint from, TDPoint to);
// 1, -1 or 0: the turn of p0-p1-p2. Of points on one line, -1 when p0 lies between the others, 1 when p2 is
// the farther one.
int CounterClockwise(TPoint p0, TPoint p1, TPoint p2);
// In radians from 0 to 2 pi, at `vertex` from `a` to `b`.
double AngleAtVertexXY(TPoint a, TPoint vertex, TPoint b);
// The same of an arm's end, the vertex and the other arm's end. Raises for fewer than three points.
double AngleAtVertex(std::span<const TPoint> points);

// Sizes

// What a request of a width and a height asks for: 0 keeps the source's size, a negative side follows the
// other one.
TSize CalcTargetSize(TSize source, TSize request, bool keepAspect);
// The largest size of the source's proportions in the box, enlarging too.
TSize CalcProportionalFit(TSize source, TSize box);
// 8, 4, 2 or 1: how far a picture may be reduced while it is read and still fill `box`.
int CalcScaleDownFactor(TSize source, TSize box);

struct TCropFit {
    TSize Visible; // never larger than the box
    TSize Scaled;
};
// Between fitting inside the box (0) and covering it (100): up to `cropPercent` of the longer side are cut.
TCropFit CalcCropFitSize(TSize source, TSize box, int cropPercent);

}
