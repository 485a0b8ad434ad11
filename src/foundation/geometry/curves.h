// Arcs between points, smooth paths through them, and lines with fewer points.
//
// A Bezier path is an array of 3n + 1 points: P0, C1, C2, P1, C1, C2, P2, ...
//
// arcs.cpp: arcs. bezier.cpp: smoothing and flattening. simplify.cpp: fewer points.
#pragma once

#include <optional>
#include <span>

#include "foundation/pxxDefs.h"

namespace pixolan {

struct TArc {
    double StartAngle = 0; // degrees, from the centre to the first point
    double Radius = 0;
    double SweepAngle = 0; // degrees
};

// Returns the arc from p1 to p2. `radiusMult` bends it: 1 is a half circle, larger values are flatter and
// smaller ones fuller; a positive one bulges to the right of the way from p1 to p2, a negative one to the
// left. Returns nothing for 0 and for equal points, which stand for a straight line.
std::optional<TArc> CalcArcThroughDPoints(TDPoint p1, TDPoint p2, double radiusMult);
std::optional<TArc> CalcArcThroughPoints(TPoint p1, TPoint p2, double radiusMult);

// Returns `steps` points of one cubic curve, without its start.
TPXArrayOfTPoint BezierPoints(TPoint p0, TPoint c1, TPoint c2, TPoint p3, int steps);

// Returns a smooth Bezier path through all points, empty for two points or fewer. `smoothing` runs from 0 to
// 100; `maxDistance` limits how far a control point lies from its point, 0 for no limit.
TPXDPointArray SmoothPolylineToBezier(std::span<const TDPoint> points, bool closed, double maxDistance,
                                      double smoothing);

inline constexpr double FlatteningTolerance = 0.25;

// Returns a polyline that stays within `tolerance` of the path; 0 means FlatteningTolerance. Raises
// "rsInvalidCBezier" when no Bezier path can have this number of points.
TPXDPointArray FlattenBezierPath(std::span<const TDPoint> bezier, double tolerance = 0);
// Flattens one curve, both ends included. Coordinates that aren't finite give a straight line.
TPXDPointArray FlattenCubicBezier(TDPoint p0, TDPoint c1, TDPoint c2, TDPoint p3, double tolerance = 0);

void AppendDPoint(TPXDPointArray& points, TDPoint p);
// Appends `more`, but doesn't repeat a first point that equals the last one.
void AppendDPointsJoined(TPXDPointArray& points, std::span<const TDPoint> more);

// Drops points that lie within `tolerance` of the line through their neighbours. Returns nothing when too few
// points are left.
TPXDPointArray SimplifyDPolyline(std::span<const TDPoint> points, bool closed, double tolerance);
// Keeps the points that a line needs to stay within `tolerance`.
TPXArrayOfTPoint SimplifyPolyline(std::span<const TPoint> points, double tolerance);
// Simplifies more and more until at most `maxPoints` are left (two at least).
void ReducePolylinePoints(TPXArrayOfTPoint& points, int maxPoints);

// Vectors

TDPoint UnitVectorBetween(TDPoint a, TDPoint b); // (0, 0) for equal points
TDPoint UnitVectorOfSum(TDPoint u, TDPoint v);   // (0, 0) when they cancel each other
TDPoint DSub(TDPoint a, TDPoint b);
TDPoint DAdd(TDPoint a, TDPoint b);
TDPoint DScale(TDPoint a, double factor);
double DDot(TDPoint a, TDPoint b);
double DLengthSqr(TDPoint a);
double DistanceSqr(TDPoint a, TDPoint b);

}
