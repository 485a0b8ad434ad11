// How a scanned page lies. Angles are degrees, and are those by which the page has to be turned
// counter-clockwise to be straight.
#pragma once

#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

struct TSkewSearch {
    int ResampleWidth = 0;   // of a reduced copy that is searched; 0: the image itself
    int AngleRange = 30;     // half of it to each side; at most 180
    double Precision = 0.1;  // 0.1 to 1
    bool EdgeDetect = false; // px1g only: colours are always searched by their edges
};
// By the straight line with the most black pixels. px1g and px24RGB; 0 for a blank page and for a search
// outside the limits.
double DetectSkew(const TPXBitmap& bitmap, const TSkewSearch& search, const TPercentEvent& onPercent = {});

struct TFineSkewSearch {
    double StartingAngle = 0;
    double Resolution = 0.1;
    int Range = 2;           // half of it to each side
    bool MaxQuality = false; // turns the image itself and not a reduced copy
};
// By turning the page until its rows differ the most. px1g and px24RGB; 0 below 2 x 2 pixels.
double DetectSkewFine(const TPXBitmap& bitmap, const TFineSkewSearch& search,
                      const TPercentEvent& onPercent = {});

// 90 when columns differ from their neighbours more than rows do, else 0. The page may be tilted by up to
// 12 degrees. Every pixel format.
int DetectOrientation(const TPXBitmap& bitmap, const TPercentEvent& onPercent = {});

}
