/*
 * Checks arcs, Bezier curves and the smoothing and thinning of polylines by measuring the results
 * instead of listing their points. Curves are sampled with OnCurve, and DistanceToPolyline tells
 * how far a sample lies from the flattened or simplified line. Odd input such as NaN, huge numbers
 * or too few points has to end in a short result or an exception.
 */
#include "foundation/geometry/curves.h"

#include <cmath>

#include <gtest/gtest.h>

#include "foundation/geometry/geometry.h"

using namespace pixolan;

namespace {

TDPoint OnCurve(TDPoint p0, TDPoint c1, TDPoint c2, TDPoint p3, double t) {
    double u = 1 - t;
    return DAdd(DAdd(DScale(p0, u * u * u), DScale(c1, 3 * t * u * u)),
                DAdd(DScale(c2, 3 * t * t * u), DScale(p3, t * t * t)));
}

// Projects p onto each segment and clamps the position to 0..1, so a point beyond an end is
// measured to that end. For (5, 3) and the segment (0, 0) to (10, 0), t is 0.5 and the distance 3.
// A segment of no length counts as its start point, and a line with fewer than two points gives
// INFINITY.
double DistanceToPolyline(TDPoint p, const TPXDPointArray& line) {
    double nearest = INFINITY;
    for (size_t i = 1; i < line.size(); ++i) {
        TDPoint way = DSub(line[i], line[i - 1]);
        double length = DLengthSqr(way);
        double t = length == 0 ? 0 : std::clamp(DDot(DSub(p, line[i - 1]), way) / length, 0.0, 1.0);
        nearest = std::min(nearest, DPointDistance(p, DAdd(line[i - 1], DScale(way, t))));
    }
    return nearest;
}

}

TEST(Curves, ArcsPassThroughBothPoints) {
    for (double bend : {1.0, -1.0, 0.5, -0.5, 2.0, -3.0}) {
        TDPoint p1{10, 20}, p2{110, 70};
        auto arc = CalcArcThroughDPoints(p1, p2, bend);
        ASSERT_TRUE(arc);
        // Seen from the centre, the end must lie where the sweep leads from the start.
        auto way = [&](double angle) {
            // y grows downwards while angles run counterclockwise, hence the minus sign.
            return TDPoint{arc->Radius * std::cos(angle * M_PI / 180),
                           -arc->Radius * std::sin(angle * M_PI / 180)};
        };
        TDPoint center = DSub(p1, way(arc->StartAngle));
        EXPECT_LT(DPointDistance(DAdd(center, way(arc->StartAngle + arc->SweepAngle)), p2), 0.01) << bend;
        EXPECT_EQ(arc->SweepAngle < 0, bend < 0);
    }
    EXPECT_NEAR(std::abs(CalcArcThroughPoints({0, 0}, {10, 0}, 1)->SweepAngle), 180, 1e-9);
    EXPECT_FALSE(CalcArcThroughPoints({0, 0}, {10, 0}, 0));
    EXPECT_FALSE(CalcArcThroughPoints({5, 5}, {5, 5}, 1));
}

TEST(Curves, FlatteningStaysWithinItsTolerance) {
    TDPoint p0{0, 0}, c1{150, -80}, c2{-60, 300}, p3{200, 120};
    for (double tolerance : {0.05, 0.25, 2.0}) {
        TPXDPointArray line = FlattenCubicBezier(p0, c1, c2, p3, tolerance);
        double farthest = 0;
        for (int i = 0; i <= 1000; ++i)
            farthest = std::max(farthest, DistanceToPolyline(OnCurve(p0, c1, c2, p3, i / 1000.0), line));
        EXPECT_LE(farthest, tolerance);
    }
}

TEST(Curves, OddInputDoesNotHangFlattening) {
    EXPECT_EQ(FlattenCubicBezier({0, 0}, {NAN, 1}, {5, 5}, {9, 9}).size(), 2u);
    // Huge control points would call for an enormous number of pieces, so the result must stop at
    // 65536 of them, which is 65537 points.
    EXPECT_LE(FlattenCubicBezier({0, 0}, {1e15, 1}, {5, 1e15}, {9, 9}).size(), 65537u);
    // A path needs one start and three points per curve, so 5 points don't fit.
    EXPECT_THROW(FlattenBezierPath(TPXDPointArray(5)), EPXException);
    EXPECT_EQ(FlattenBezierPath(TPXDPointArray{{0, 0}, {0, 0}, {9, 9}, {9, 9}}),
              (TPXDPointArray{{0, 0}, {0, 0}, {9, 9}}));
    EXPECT_THROW(BezierPoints({}, {}, {}, {}, 0), EPXException);
    EXPECT_EQ(BezierPoints({0, 0}, {1, 0}, {2, 0}, {3, 9}, 1), (TPXArrayOfTPoint{{3, 9}}));
}

TEST(Curves, SmoothPathsPassThroughTheirPoints) {
    TPXDPointArray triangle{{0, 0}, {100, 0}, {50, 80}, {0, 0}};
    TPXDPointArray closed = SmoothPolylineToBezier(triangle, true, 0, 50);
    // Three sides make three curves: 1 + 3 * 3 = 10 points, with the path's own points at every
    // third index.
    ASSERT_EQ(closed.size(), 10u);
    EXPECT_EQ(closed[3], triangle[1]);
    EXPECT_EQ(closed[9], triangle[0]);
    TPXDPointArray open = SmoothPolylineToBezier(triangle, false, 5, 50);
    ASSERT_EQ(open.size(), 10u);
    EXPECT_EQ(open[1], triangle[0]);
    EXPECT_NEAR(DPointDistance(open[3], open[4]), 5, 1e-9);
    EXPECT_TRUE(SmoothPolylineToBezier(std::span(triangle).first(2), false, 0, 50).empty());
}

TEST(Curves, SimplifyingKeepsTheEndsAndTheShape) {
    EXPECT_EQ(SimplifyDPolyline(TPXDPointArray{{0, 0}, {5, 0}, {10, 0}}, false, 0.1),
              (TPXDPointArray{{0, 0}, {10, 0}}));
    EXPECT_TRUE(SimplifyDPolyline(TPXDPointArray{{0, 0}, {5, 0}}, true, 0.1).empty());

    TPXDPointArray wave;
    TPXArrayOfTPoint pixels;
    for (int x = 0; x <= 1000; ++x) {
        wave.push_back({double(x), 100 * std::sin(x / 50.0)});
        pixels.push_back(wave.back().ToPoint());
    }
    TPXDPointArray simple = SimplifyDPolyline(wave, false, 0.5);
    EXPECT_LT(simple.size(), 200u);
    EXPECT_EQ(simple.front(), wave.front());
    EXPECT_EQ(simple.back(), wave.back());

    TPXArrayOfTPoint few = SimplifyPolyline(pixels, 2);
    TPXDPointArray line(few.begin(), few.end());
    EXPECT_LT(few.size(), 60u);
    for (TPoint p : pixels)
        EXPECT_LE(DistanceToPolyline(p, line), 4);
    // Shortens the array in place, so it has to come after the loop that still needs the 1001
    // pixels.
    ReducePolylinePoints(pixels, 1);
    EXPECT_EQ(pixels.size(), 2u);
}
