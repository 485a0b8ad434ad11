// Zoom steps, normal angles, fitting a picture into a box, and the two generated backgrounds.
//
// fitting.cpp: zoom, angles and fitting. textures.cpp: backgrounds.
#pragma once

#include <array>
#include <vector>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TBitmap;

// Returns the zoom percentage that follows `current`. `extraStop`, for example the zoom that fits the
// picture, is an additional step; 0 for none.
double GetNextZoomStep(double current, bool zoomIn, double extraStop);

// Angles in degrees

double NormalizeAngleDeg(double angle);       // 0 to below 360
int NormalizeAngleInt(int angle);             // 0 to 359
double NormalizeAngleDegSigned(double angle); // -180 to 180
int NormalizeAngleIntSigned(int angle);
double NegateAngleDeg(double angle);
// Removes whole turns; a negative angle stays negative.
double WrapAngleDegKeepSign(double angle);

// Interpolates between four neighbours at the fractions of x and y; `v01` lies below `v00`.
int BilinearInterpolate(int v00, int v01, int v10, int v11, double x, double y);

// Fitting

struct TFitOptions {
    bool CanStretch = true; // enlarge a smaller picture
    bool CanShrink = true;  // reduce a larger one
    bool CenterH = false;
    bool CenterV = false;
    int CropPercent = 0; // how much of the bounding side may be cut off
    bool Fill = false;   // cover the box instead of lying inside
};

// Returns where a picture of the size `source` lies in a box at `position`. When one side is 0, the result
// has no size.
TRect CalcFitRect(TSize source, TSize box, TPoint position, const TFitOptions& options);
TRect CalcFitRectInBox(TSize source, const TRect& box, const TFitOptions& options);
// Returns only the size. Larger pictures are always reduced.
TSize CalcFitSize(TSize source, TSize box, bool fill, bool canStretch);

enum TAspectMode : uint8_t {
    amOutside, // grow the shorter side
    amInside   // stay within the image
};
// Returns `rect` with the proportions of `aspect`, in an image of the given size.
TRect AdjustRectToAspect(const TRect& rect, TSize image, TSize aspect, TAspectMode mode);

// Returns width divided by height of a rectangle that a photograph shows with these corners, given in order
// around it. `center` is the middle of the photograph.
double CalcPerspectiveRectAspect(const std::array<TDPoint, 4>& corners, TDPoint center);

// Backgrounds

// A bell curve of `count` values from `low` to `high`; a larger `sigma` makes it narrower.
std::vector<double> GaussianProfile(int count, int low, int high, double sigma);
// These set the size of the bitmap and make it a 24-bit one.
void DrawPaperBackground(TBitmap& bitmap, int width, int height);
void DrawMetalBackground(TBitmap& bitmap, int width, int height);

}
