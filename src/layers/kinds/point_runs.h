// Splits outlines into sub-paths, measures them, and reduces their points.
//
// point_runs.cpp has all functions but TraceStraightRuns, which is in staircases.cpp.
#pragma once

#include <functional>
#include <vector>

#include <QPainterPath>

#include "bitmap/canvas/drawing_styles.h"
#include "layers/model/layer_types.h"

namespace pixolan {

// One sub-path, without markers.
struct TPointRun {
    TPXDPointArray Points;
    bool Closed = false;
};
using TPointRuns = std::vector<TPointRun>;

// Splits an outline into its sub-paths. Curves become short lines. No run is empty.
TPointRuns SplitIntoRuns(const TPXLayerOutline& outline);
// Joins the runs, with markers between them. `closed`: the receiver closes every run anyway.
TPXDPointArray JoinRuns(const TPointRuns& runs, bool closed);

// Calls `change` for every point but the markers, and for the control points of curves.
void ChangePoints(std::span<TDPoint> points, std::span<TPXPointFormat> formats,
                  const std::function<TDPoint(TDPoint)>& change);
// Does the same as `ChangePoints` with a whole figure, including its arcs.
void ChangeOutline(TPXLayerOutline& outline, const std::function<TDPoint(TDPoint)>& change);
// Rounds the corners as the drawing engine does for a figure in this box. `curving` is 0 to 100.
TPXLayerOutline Curved(TPXLayerOutline outline, int curving, const TRect& box, const TPXLineStyle& line);
TPXLayerOutline ShapeOutline(const TRect& box, const TPXFrameStyle& figure);

// Points of a layer are the middles of pixels, while those of documents are the corners.
inline constexpr double PixelMiddle = 0.5;
// Rounds a coordinate that is almost a whole number. Otherwise it could count as the pixel before.
double WithoutDust(double at);
// The parts of a figure for documents: those that are filled, and those that are only lines.
struct TFigurePaths {
    QPainterPath Closed;
    QPainterPath Open;
};
TFigurePaths PathsOf(const TPXLayerOutline& outline);

double RunsLength(const TPointRuns& runs);
// Every run counts as closed, and one that lies inside an odd number of others is a hole.
struct TRunsArea {
    double Area = 0;
    TDPoint Centroid; // (0, 0) without an area
};
TRunsArea RunsArea(const TPointRuns& runs);

// Leaves at most `maxPoints` points, including the markers between the runs, but at least two for each run.
// Rounds the points to whole numbers.
void ReduceRuns(TPointRuns& runs, int maxPoints);

// Returns the fewest points on a staircase whose lines pass within half a pixel of every step. The points
// must be whole numbers; steps may have any length.
TPXDPointArray TraceStraightRuns(const TPointRun& staircase);

}
