// A layer has no fill rule of its own: a complex path is filled by winding, a polygon even-odd.
#pragma once

#include "layers/svg/svg_path.h"

namespace pixolan {

class TWorkBudget;

// Whether the fill rule makes a visible difference. Without formats, the points are one polygon.
bool DependsOnFillRule(const TSVGPathData& figure);

// Splits a path with formats. Each part begins with its pxpaMoveTo.
std::vector<TSVGPathData> SubPathsOf(const TSVGPathData& path);

// Returns a path of straight lines through these points.
TSVGPathData AsStraightPath(const TPXDPointArray& points, bool closed);

// Reverses sub-paths so that the winding rule leaves the same holes as the even-odd rule. Sub-paths that
// cross themselves or each other are divided there. That work is taken from the budget, unless it is null.
TSVGPathData WoundAsEvenOdd(const TSVGPathData& path, TWorkBudget* work);
}
