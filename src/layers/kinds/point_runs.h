// Outlines taken sub-path by sub-path: splitting, measuring, and making do with fewer points.
//
// point_runs.cpp: all but the staircases, which are in staircases.cpp.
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

// The curves of a complex path become short lines. No run is empty.
TPointRuns SplitIntoRuns(const TPXLayerOutline& outline);
// With markers between them. `closed`: whoever takes the points closes every run anyway.
TPXDPointArray JoinRuns(const TPointRuns& runs, bool closed);

// Calls `change` for every point but the markers, and for the control points of curves.
void ChangePoints(std::span<TDPoint> points, std::span<TPXPointFormat> formats,
                  const std::function<TDPoint(TDPoint)>& change);
// The same for all of a figure: its arcs are turned, mirrored and stretched, too.
void ChangeOutline(TPXLayerOutline& outline, const std::function<TDPoint(TDPoint)>& change);
// Rounded as the drawing engine rounds it in this box for a `curving` from 0 to 100.
TPXLayerOutline Curved(TPXLayerOutline outline, int curving, const TRect& box, const TPXLineStyle& line);
TPXLayerOutline ShapeOutline(const TRect& box, const TPXFrameStyle& figure);

// A layer's points are the middles of pixels, and those of documents the corners.
inline constexpr double PixelMiddle = 0.5;
// A hair less than a whole pixel would count as the one before.
double WithoutDust(double at);
// For documents: what is filled, and what is a line only.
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

// Whole points, `maxPoints` at most with the markers between the runs; but each run keeps two.
void ReduceRuns(TPointRuns& runs, int maxPoints);

// The fewest of a staircase's own points whose lines pass every step within half a pixel. The points are
// whole; steps may have any length.
TPXDPointArray TraceStraightRuns(const TPointRun& staircase);

}
