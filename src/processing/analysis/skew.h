// How a scanned page lies. The angles are in degrees. Turning the page by such an angle counter-clockwise
// makes it straight.
#pragma once

#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

struct TSkewSearch {
    int ResampleWidth = 0;   // width of a reduced copy that is searched; 0: the image itself
    int AngleRange = 30;     // half of it on each side; at most 180
    double Precision = 0.1;  // 0.1 to 1
    bool EdgeDetect = false; // px1g only: colours are always searched by their edges
};
// Looks for the straight line with the most black pixels. Takes px1g and px24RGB. Returns 0 for a blank page
// and for options outside the limits.
double DetectSkew(const TPXBitmap& bitmap, const TSkewSearch& search, const TPercentEvent& onPercent = {});

struct TFineSkewSearch {
    double StartingAngle = 0;
    double Resolution = 0.1;
    int Range = 2;           // half of it on each side
    bool MaxQuality = false; // turns the image itself and not a reduced copy
};
// Turns the page until its rows differ the most. Takes px1g and px24RGB. Returns 0 below 2 x 2 pixels.
double DetectSkewFine(const TPXBitmap& bitmap, const TFineSkewSearch& search,
                      const TPercentEvent& onPercent = {});

// Returns 90 if columns differ from their neighbours more than rows do, else 0. The page may be tilted by up
// to 12 degrees. Takes every pixel format.
int DetectOrientation(const TPXBitmap& bitmap, const TPercentEvent& onPercent = {});

}
