// Plane geometry of points, lines and polygons.
//
// Angles are in degrees; y grows downwards and a positive angle turns counter-clockwise on the screen. Lists
// of points may hold markers, which no routine moves or measures.
//
// distances.cpp: distances and crossings. rotation.cpp: turning and transforming. points.cpp: bounds, fitting
// and moving. hit_tests.cpp: what lies inside. border_points.cpp: points on ellipses and rectangles.
#pragma once

#include <optional>
#include <span>
#include <utility>

#include "foundation/pxxDefs.h"

namespace pixolan {

// Markers: a point whose two coordinates have one of these values starts a new sub-path, or closes the
// current one.

inline constexpr int PathBreak = 0xFFFFF;
inline constexpr int PathClose = 0xFFFEE;

constexpr bool IsPathMarkerValue(int v) {
    return v == PathBreak || v == PathClose;
}
constexpr bool IsPathMarkerDouble(double v) {
    return v == PathBreak || v == PathClose;
}
constexpr bool IsPointPathMarker(TPoint p) {
    return IsPathMarkerValue(p.X) && IsPathMarkerValue(p.Y);
}
constexpr bool IsDPointPathMarker(const TDPoint& p) {
    return IsPathMarkerDouble(p.X) && IsPathMarkerDouble(p.Y);
}

// Distances and crossings

double PointDistanceXY(int x1, int y1, int x2, int y2);
double PointDistance(TPoint p1, TPoint p2);
double DPointDistanceXY(double x1, double y1, double x2, double y2);
double DPointDistance(TDPoint p1, TDPoint p2);
// Returns the distance to the endless line through both points.
double PointToLineDistance(TPoint p, TPoint line1, TPoint line2);
// Returns the distance to the line between both points, or 1000000 when it is far away.
double PointToSegmentDistance(TPoint p, TPoint end1, TPoint end2);

// The distance of p3 from the line p1-p2.
double TriangleHeight(TDPoint p1, TDPoint p2, TDPoint p3);
double TriangleSignedArea(TDPoint p1, TDPoint p2, TDPoint p3);
// Returns the offset that moves the line p1-p2 sideways until it runs through p3.
TDPoint CalcPerpendicularOffset(TDPoint p1, TDPoint p2, TDPoint p3);
// The point of the line through `linePoint` that is nearest to `p`.
TDPoint PerpendicularFoot(TDPoint linePoint, double slope, TDPoint p);

// Returns where the lines p1-p2 and p3-p4 meet, ends included.
std::optional<TDPoint> DSegmentIntersection(TDPoint p1, TDPoint p2, TDPoint p3, TDPoint p4);
// Returns the first point other than p1 and p2 where p1-p2 crosses the border of `quad`.
std::optional<TDPoint> SegmentCrossesQuad(std::span<const TDPoint, 4> quad, TDPoint p1, TDPoint p2);

// Turning and transforming

void RotateIntPoints(std::span<TPoint> points, TPoint center, double angle);
void RotateDPoints(std::span<TDPoint> points, TDPoint center, double angle);
void RotateDPointsAroundCenter(std::span<TDPoint> points, double angle);
// Cuts the offset from the centre to whole pixels.
TPoint RotatePointXY(TPoint p, TPoint center, double angle);
TDPoint RotateDPointXY(TDPoint p, TDPoint center, double angle);
std::pair<TDPoint, TDPoint> RotateSegmentAroundMid(TDPoint p1, TDPoint p2, double angle);

TDRect CalcRotatedDRectBounds(const TDRect& rect, TDPoint center, double angle);
// The size of the box around a turned rectangle of pixels.
TDPoint CalcRotatedSize(int width, int height, double angle);
TSize CalcRotatedSizeInt(int width, int height, TDPoint center, double angle);
// Width divided by height after turning; 0 stays 0.
double CalcRotatedAspectRatio(double ratio, double angle);
// The size without regard to pixels: 100 x 50 turned by 90 degrees is 50 x 100.
TSize CalcRotatedExtent(int width, int height, double angle);
TSize CalcRotatedRectExtent(const TRect& rect, double angle);

// x' = M11 x + M21 y + Dx, y' = M12 x + M22 y + Dy
struct TAffineMatrix {
    double M11 = 1, M12 = 0, M21 = 0, M22 = 1, Dx = 0, Dy = 0;
};
TDPoint AffineTransformDPoint(TDPoint p, const TAffineMatrix& matrix);

struct TAffineParts {
    double TransX = 0, TransY = 0, ScaleX = 1, ScaleY = 1; // one scale is negative when the matrix mirrors
    double Rotation = 0; // in degrees clockwise on the screen, 0 to 360; applied after the scaling
};
TAffineParts DecomposeAffineMatrix(const TAffineMatrix& matrix);

// Bounds, fitting and moving

// Right and bottom are the largest coordinates. Without points, all are 0.
TRect GetPointsBounds(std::span<const TPoint> points);
TDRect GetDPointsBounds(std::span<const TDPoint> points);

// Stretches and moves the points so that their bounds become `rect`. With `keepAspect` they keep their
// proportions and are centred.
void FitPointsToRect(std::span<TPoint> points, const TRect& rect, bool keepAspect);
void FitDPointsToRect(std::span<TDPoint> points, const TDRect& rect, bool keepAspect);

void OffsetDPoints(std::span<TDPoint> points, double dx, double dy);
TDPoint OffsetDPointXY(TDPoint p, double dx, double dy);
// The parallel line at `distance`.
std::pair<TDPoint, TDPoint> OffsetSegment(TDPoint p1, TDPoint p2, int distance);
// `rect` moved to the middle of `box`.
TRect CenterRectCoordsInBox(const TRect& rect, const TRect& box);
TDPoint GetDPolygonCentroid(std::span<const TDPoint> points);

// What lies inside. Markers separate sub-paths; a point is inside when it is inside an odd number of them.
bool PointInPolygon(int x, int y, std::span<const TPoint> points);
bool PointInDPolygon(double x, double y, std::span<const TDPoint> points);
// These count the right and bottom edges as part of the rectangle.
bool PointInRectIncl(int x, int y, const TRect& rect);
bool PointInDRect(int x, int y, const TDRect& rect);
// The corners may come in any order.
bool PointInRectCoords(int x, int y, int x1, int y1, int x2, int y2);
bool PointInEllipse(int x, int y, const TRect& rect);

// What meets a rectangle

// Touching edges don't count.
bool RectIntersectsRect(const TRect& a, const TRect& b);
bool PolygonIntersectsRect(const TRect& rect, std::span<const TPoint> points);
// Whether each edge of `rect` lies in the range of `outer`, with `factor` times the size of `rect` as
// tolerance.
bool RectWithinRectTolerance(const TRect& rect, const TRect& outer, double factor);
// Whether the box around the line from p1 to p2 meets `rect`, borders included.
bool BoundsOverlapRect(TPoint p1, TPoint p2, const TRect& rect);
// Where a line lies in relation to a rectangle, judged by the coordinates of its ends, borders included.
enum TSegmentPlace : uint8_t { pxsgOutside, pxsgCrossing, pxsgInside };
TSegmentPlace ClassifySegmentInRect(const TRect& rect, TPoint p1, TPoint p2);

// Returns `end` moved so that the line from `start` is horizontal, vertical or exactly diagonal, whichever is
// nearest.
TPoint ConstrainLineAngle(TPoint start, TPoint end);

// Points on ellipses and rectangles

TPoint PointAtAngle(TPoint origin, double distance, double angle);
TPoint PointOnEllipse(TPoint center, double radiusX, double radiusY, double angle);
TDPoint DPointOnEllipse(TDPoint center, double radiusX, double radiusY, double angle);
// Returns where the ray from the centre meets the border.
TPoint RectEdgePointAtAngle(const TRect& rect, double angle);
// Returns the ends of the line through the centre, or (-1, -1) twice for an empty rectangle.
std::pair<TPoint, TPoint> CalcLineInRect(const TRect& rect, int angle);

}
