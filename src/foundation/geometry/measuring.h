// Lengths in physical units, growing bounds, angles between lines, and sizes to decode or show a picture at.
//
// measuring.cpp: units and distances; bounds and angles. target_sizes.cpp: sizes.
#pragma once

#include <span>

#include "foundation/pxxDefs.h"

namespace pixolan {

// Units. `dpi` is the number of pixels per inch; 0 means unknown.

// Returns how many of `unit` make an inch.
double MeasureUnitsPerInch(TPXUnits unit, double dpi);
// Raises EPXException when pixels are converted without a resolution.
double ConvertMeasureUnit(double value, TPXUnits fromUnit, TPXUnits toUnit, double dpi);
// Returns the width and the height of one pixel in `unit`; 1 and 1 for pixels and without a resolution.
TDPoint GetPixelSizeInUnit(TPXUnits unit, double dpiX, double dpiY);

double MeasureDistance(TDPoint p1, TDPoint p2, TPXUnits unit, double dpiX, double dpiY);
// With `isEllipse`, these measure the ellipse inside the rectangle.
double MeasureRectArea(const TDRect& rect, TPXUnits unit, bool isEllipse, double dpiX, double dpiY);
double MeasureRectPerimeter(const TDRect& rect, TPXUnits unit, bool isEllipse, double dpiX, double dpiY);

// Bounds that grow point by point; right and bottom belong to them.

TRect InitBoundsRect();
void ExtendBoundsRect(TRect& rect, int x, int y);
void ExtendBoundsRectPt(TRect& rect, TPoint p);
void ExtendBoundsRectDPt(TRect& rect, TDPoint p);

// Returns the multiple of `step`, counted from `origin`, to which `value` snaps. It snaps to the next step
// from halfway (`mode` 0), or from a third (1) or two thirds (-1) of a step before it.
int SnapToStep(double value, double step, int origin, int mode);
// Returns the width that an ellipse of the given size has in one of its rows.
int EllipseRowWidth(int width, int height, int row);

// Angles

double DegreesToRadians(double degrees);
double RadiansToDegrees(double radians);
// Returns 0 for values outside -1 to 1.
double SafeArcCos(double x);
// Returns the angle in radians between the vectors from p2 to p1 and from p3 to p2, or 0 when one has no
// length.
double AngleBetweenVectors(TDPoint p1, TDPoint p2, TDPoint p3);
// Returns the direction in radians from 0 to 2 pi, counter-clockwise on the screen from a line that points
// right.
double CalcLineAngle(TDPoint from, TDPoint to);
// Returns the turn of p0-p1-p2: 1 if it is counter-clockwise with y growing upwards, -1 if it is clockwise.
// For points on one line, returns -1 when p0 lies between the others, 1 when p2 is farther from p0 than p1,
// and else 0.
int CounterClockwise(TPoint p0, TPoint p1, TPoint p2);
// Returns the angle at `vertex` from `a` to `b`, in radians from 0 to 2 pi.
double AngleAtVertexXY(TPoint a, TPoint vertex, TPoint b);
// Takes the end of one arm, the vertex and the end of the other arm. Raises EPXException for fewer than three
// points.
double AngleAtVertex(std::span<const TPoint> points);

// Sizes

// Returns the size that `request` asks for: 0 keeps the source's size, a negative side follows the other one.
TSize CalcTargetSize(TSize source, TSize request, bool keepAspect);
// Returns the largest size with the source's proportions that fits into the box. Small pictures are enlarged.
TSize CalcProportionalFit(TSize source, TSize box);
// Returns 8, 4, 2 or 1: how far a picture may be reduced while it is read and still fill `box`.
int CalcScaleDownFactor(TSize source, TSize box);

struct TCropFit {
    TSize Visible; // never larger than the box
    TSize Scaled;
};
// Returns a size between fitting inside the box (`cropPercent` 0) and covering it (100). Up to `cropPercent`
// of the longer side are cut off.
TCropFit CalcCropFitSize(TSize source, TSize box, int cropPercent);

}
