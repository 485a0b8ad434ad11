/*
 * Checks plane geometry on small figures whose answers can be worked out by hand: distances,
 * crossings, rotation, fitting, inside tests and snapping. Y grows downwards, so a positive,
 * counter-clockwise angle leads from the right to the top. A list of points may hold several
 * outlines divided by marker points, which have to come through every transformation unchanged.
 */
#include "foundation/geometry/geometry.h"

#include <array>
#include <cmath>

#include <gtest/gtest.h>

using namespace pixolan;

namespace {

// Divides two outlines and is no position; if it were turned or scaled, the outlines would run
// together.
constexpr TPoint pathBreak{PathBreak, PathBreak};
constexpr TDPoint dPathBreak{PathBreak, PathBreak};

}

TEST(Geometry, DistancesOfPointsLinesAndSegments) {
    // The difference doesn't fit into 32 bits, so it has to be taken in a wider type.
    EXPECT_EQ(PointDistance({-2147483647, 0}, {2147483647, 0}), 4294967294.0);
    EXPECT_DOUBLE_EQ(PointToLineDistance({5, 7}, {0, 0}, {10, 0}), 7);
    // Two equal points give no direction, so the distance to the point itself counts: 3 and 4 give
    // 5.
    EXPECT_DOUBLE_EQ(PointToLineDistance({3, 4}, {0, 0}, {0, 0}), 5);
    EXPECT_DOUBLE_EQ(PointToSegmentDistance({0, 0}, {10, 0}, {20, 0}), 10);
    // The true distance is 59990; a point this far off gets a fixed large value instead.
    EXPECT_DOUBLE_EQ(PointToSegmentDistance({60000, 0}, {0, 0}, {10, 0}), 1000000);
    EXPECT_DOUBLE_EQ(TriangleHeight({0, 0}, {10, 0}, {5, -3}), 3);
    EXPECT_NEAR(TriangleHeight({0, 0}, {0.1, 0.1}, {0.3, 0.3}), 0, 1e-6) << "points on one line";
    TDPoint offset = CalcPerpendicularOffset({0, 0}, {10, 0}, {4, 6});
    EXPECT_NEAR(offset.Y, 6, 1e-9);
}

TEST(Geometry, SegmentsMeetAtTheirEnds) {
    auto crossing = DSegmentIntersection({0, 0}, {10, 10}, {0, 10}, {10, 0});
    ASSERT_TRUE(crossing);
    EXPECT_EQ(*crossing, TDPoint(5, 5));
    // A shared end counts as a meeting, parallel segments don't meet, and in the last case the
    // lines cross at (11, 0), one past the end of the first segment.
    EXPECT_TRUE(DSegmentIntersection({0, 0}, {10, 0}, {10, 0}, {10, 5}));
    EXPECT_FALSE(DSegmentIntersection({0, 0}, {10, 0}, {0, 1}, {10, 1}));
    EXPECT_FALSE(DSegmentIntersection({0, 0}, {10, 0}, {11, -1}, {11, 1}));
}

TEST(Geometry, PositiveAnglesTurnCounterClockwiseAndMarkersStay) {
    std::array<TPoint, 3> points{{{10, 0}, pathBreak, {0, 10}}};
    RotateIntPoints(points, {0, 0}, 90);
    EXPECT_EQ(points, (std::array<TPoint, 3>{{{0, -10}, pathBreak, {10, 0}}}));
    // The exact Y is -8.66, so results are cut towards zero and not rounded to -9.
    EXPECT_EQ(RotatePointXY({10, 0}, {0, 0}, 60), (TPoint{5, -8}));
}

TEST(Geometry, SizesOfTurnedRectangles) {
    EXPECT_EQ(CalcRotatedExtent(100, 50, 90), (TSize{50, 100}));
    // Each side is (100 + 50) * 0.7071 = 106.07.
    EXPECT_EQ(CalcRotatedExtent(100, 50, 45), (TSize{106, 106}));
    TDPoint size = CalcRotatedSize(100, 50, 90);
    EXPECT_NEAR(size.X, 50, 1e-9);
    EXPECT_NEAR(size.Y, 100, 1e-9);
    EXPECT_DOUBLE_EQ(CalcRotatedAspectRatio(2, 90), 0.5);
    EXPECT_DOUBLE_EQ(CalcRotatedAspectRatio(2, 180), 2);
}

TEST(Geometry, InsideTestsFollowEverySubPath) {
    // Two squares side by side, of which the second one has a hole
    std::array<TPoint, 14> shape{{{0, 0},
                                  {10, 0},
                                  {10, 10},
                                  {0, 10},
                                  pathBreak,
                                  {20, 0},
                                  {40, 0},
                                  {40, 20},
                                  {20, 20},
                                  pathBreak,
                                  {25, 5},
                                  {35, 5},
                                  {35, 15},
                                  {25, 15}}};
    TPXDPointArray exact(shape.begin(), shape.end());
    // Left edges belong to the shape and right edges don't: x = 0 is inside, x = 10 outside. (15,
    // 5) lies between the squares and (30, 10) in the hole, so each outline has to close on its
    // own.
    struct {
        int x, y;
        bool inside;
    } cases[] = {{5, 5, true},    {0, 5, true},   {10, 5, false}, {15, 5, false},         {22, 2, true},
                 {30, 10, false}, {38, 18, true}, {-5, 5, false}, {500000, 500000, false}};
    for (const auto& c : cases) {
        EXPECT_EQ(PointInPolygon(c.x, c.y, shape), c.inside) << c.x << ", " << c.y;
        EXPECT_EQ(PointInDPolygon(c.x, c.y, exact), c.inside) << c.x << ", " << c.y;
    }
}

TEST(Geometry, FittingKeepsProportionsAndSkipsMarkers) {
    // Without the marker the points span 10 by 20. The height allows a scale of 5, which gives 50
    // by 100, centred between 25 and 75.
    std::array<TDPoint, 3> points{{{10, 10}, dPathBreak, {20, 30}}};
    FitDPointsToRect(points, {0, 0, 100, 100}, true);
    EXPECT_EQ(points, (std::array<TDPoint, 3>{{{25, 0}, dPathBreak, {75, 100}}}));
    // Equal points span nothing and allow no scale, so they go to the top left corner.
    std::array<TDPoint, 2> same{{{7, 7}, {7, 7}}};
    FitDPointsToRect(same, {1, 2, 50, 50}, false);
    EXPECT_EQ(same[0], TDPoint(1, 2));
    EXPECT_EQ(CenterRectCoordsInBox({0, 0, 10, 10}, {100, 100, 120, 140}), (TRect{105, 115, 115, 125}));
}

TEST(Geometry, RaysMeetTheBorder) {
    // Rays start at the centre, (50, 25). At 45 degrees the top is reached after 25 up and 25 to
    // the right, at (75, 0).
    TRect rect{0, 0, 100, 50};
    struct {
        double angle;
        TPoint point;
    } cases[] = {{0, {100, 25}},  {90, {50, 0}}, {180, {0, 25}},
                 {-90, {50, 50}}, {45, {75, 0}}, {225, {25, 50}}};
    for (const auto& c : cases)
        EXPECT_EQ(RectEdgePointAtAngle(rect, c.angle), c.point) << c.angle;
    EXPECT_EQ(RectEdgePointAtAngle({10, 5, 10, 25}, 90), (TPoint{10, 5})) << "a flat rectangle";

    using TLine = std::pair<TPoint, TPoint>;
    EXPECT_EQ(CalcLineInRect({0, 0, 100, 50}, 0), (TLine{{0, 25}, {100, 25}}));
    EXPECT_EQ(CalcLineInRect({0, 0, 100, 50}, 180), (TLine{{100, 25}, {0, 25}}));
    // The line runs in the direction of the angle, here from bottom to top. A rectangle of
    // negative width gives (-1, -1) for both ends.
    EXPECT_EQ(CalcLineInRect({0, 0, 100, 50}, 90), (TLine{{50, 50}, {50, 0}}));
    EXPECT_EQ(CalcLineInRect({0, 0, -1, 50}, 0), (TLine{{-1, -1}, {-1, -1}}));
}

TEST(Geometry, LinesSnapToHorizontalVerticalAndDiagonal) {
    // Ends are relative to the start, which is moved to (7, 7) so that only differences can
    // matter. A diagonal takes the longer side, except towards the upper left, where it takes the
    // shorter: (-100, -90) becomes (-90, -90).
    struct {
        TPoint end, snapped;
    } cases[] = {{{100, 40}, {100, 0}},     {{40, -100}, {0, -100}},   {{100, 90}, {100, 100}},
                 {{90, 100}, {100, 100}},   {{-100, 90}, {-100, 100}}, {{90, -100}, {100, -100}},
                 {{-100, -90}, {-90, -90}}, {{-90, -100}, {-90, -90}}, {{20, 0}, {20, 0}}};
    for (const auto& c : cases)
        EXPECT_EQ(ConstrainLineAngle({7, 7}, {c.end.X + 7, c.end.Y + 7}),
                  (TPoint{c.snapped.X + 7, c.snapped.Y + 7}))
            << c.end.X << ", " << c.end.Y;
}

TEST(Geometry, WhatMeetsARectangle) {
    const TRect rect{10, 10, 30, 20};
    EXPECT_TRUE(PointInEllipse(20, 10, rect));
    // Measured from the centre in half axes, the point is 0.9 and 0.8 away, and 0.81 + 0.64 is
    // more than 1. An ellipse without width contains nothing.
    EXPECT_FALSE(PointInEllipse(11, 11, rect));
    EXPECT_FALSE(PointInEllipse(10, 10, {10, 10, 10, 20}));
    EXPECT_FALSE(RectIntersectsRect(rect, {30, 10, 40, 20})) << "touching";

    // Neither of the first two has a corner inside the rectangle: one encloses it, the other
    // passes through it. The third starts one pixel to its right.
    const TPoint around[] = {{0, 0}, {50, 0}, {50, 50}, {0, 50}};
    const TPoint across[] = {{20, 0}, {22, 0}, {21, 50}};
    const TPoint beside[] = {{31, 0}, {50, 0}, {50, 50}};
    EXPECT_TRUE(PolygonIntersectsRect(rect, around));
    EXPECT_TRUE(PolygonIntersectsRect(rect, across));
    EXPECT_FALSE(PolygonIntersectsRect(rect, beside));

    EXPECT_EQ(ClassifySegmentInRect(rect, {10, 10}, {30, 20}), pxsgInside);
    EXPECT_EQ(ClassifySegmentInRect(rect, {15, 15}, {50, 15}), pxsgCrossing);
    EXPECT_EQ(ClassifySegmentInRect(rect, {0, 0}, {50, 5}), pxsgOutside);
}
