// A layer has no fill rule of its own: a complex path is filled by winding, a polygon even-odd.
#pragma once

#include "layers/svg/svg_path.h"

namespace pixolan {

class TWorkBudget;

// Whether the rule makes a difference that can be seen. Without formats the points are one polygon.
bool DependsOnFillRule(const TSVGPathData& figure);

// Of a path with formats; each begins with its pxpaMoveTo.
std::vector<TSVGPathData> SubPathsOf(const TSVGPathData& path);

// The same points as a path of straight lines.
TSVGPathData AsStraightPath(const TPXDPointArray& points, bool closed);

// Turns sub-paths round, so that winding leaves the holes that even-odd does. Those that cross themselves or
// each other are taken apart where they do, which the budget pays where there is one.
TSVGPathData WoundAsEvenOdd(const TSVGPathData& path, TWorkBudget* work);
}
