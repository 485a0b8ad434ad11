/*
 * Checks how a polyline layer keeps its points, its box and its drawn outline in step. Most tests
 * build a layer without a view, give it points in bitmap pixels or in parts of its box, change it
 * by calls or by a string of "Key=Value" parts, and then compare points, rectangles, lengths,
 * areas or the painted picture. Statements within a test build on each other, so an expected value
 * often depends on the line width, bounds or angle set a few lines above.
 */
#include <cmath>

#include "foundation/geometry/geometry.h"
#include "layer_samples.h"

using namespace pixolan;

namespace {

// Stands between two sub-paths in a point array and is no corner itself; lengths and areas are
// taken for the parts on either side of it.
constexpr TDPoint Break{PathBreak, PathBreak};

// The first point opens a box of 100 by 100 pixels. Range coordinates run from 0 to 1000 across
// it, so {500, 1000} becomes {80, 140}. The repeated point is dropped, which leaves three. Half
// the line width, 2 pixels, is then added on each side of the box.
TEST(PolylineLayer, BoxAndPointsFollowEachOther) {
    TPXPolylineLayer line(nullptr);
    line.SetLineWidth(4);
    line.AddPoint({30, 40}, pxpbBitmap);
    EXPECT_EQ(line.LayerRect(), (TRect{30, 40, 130, 140}));
    line.AddPoint({500, 1000}, pxpbRange);
    line.AddPoint({500, 1000}, pxpbRange);
    line.AddPoint({1000, 0}, pxpbRange);
    EXPECT_EQ(line.GetPoints(pxpbBitmap), (TPXDPointArray{{30, 40}, {80, 140}, {130, 40}}));
    EXPECT_EQ(line.LayerRect(), (TRect{28, 38, 132, 142}));

    // The points lie 2 pixels inside the new box: 204 less 4 leaves 200 pixels between the outer
    // ones.
    line.SetBounds(0, 0, 204, 54);
    EXPECT_EQ(line.GetPoints(pxpbBitmap), (TPXDPointArray{{2, 2}, {102, 52}, {202, 2}}));
    line.SetAutoSize(false);
    // Without automatic size the box stays and the figure is squeezed into it. X now spans 400
    // pixels where 200 fit, so the middle point moves from 102 to 2 + 100 / 2 = 52.
    line.SetPoint(2, 402, 2, pxpbBitmap);
    EXPECT_EQ(line.LayerRect(), (TRect{0, 0, 204, 54}));
    EXPECT_EQ(line.GetPoints(1, pxpbBitmap), TDPoint(52, 52));

    // Half of an odd line is no whole pixel, but the figure keeps its proportion to the box.
    line.SetAutoSize(true);
    line.SetLineWidth(1);
    // The points span 40 pixels and the line adds 1, hence a width of 41. In the box of 21 pixels
    // below, 20 remain for the points.
    line.SetPointsD(TPXDPointArray{{10, 10}, {50, 10}, {50, 50}}, pxpbBitmap);
    ASSERT_EQ(line.WidthD(), 41);
    line.SetBounds(5, 5, 21, 21);
    EXPECT_EQ(line.GetPoints(2, pxpbBitmap).X - line.GetPoints(0, pxpbBitmap).X, 20);

    // An odd line width moves the points inwards by more than half of it. The box must not shrink through
    // that.
    Change(line, "AutoSize=1|BorderWidth=1|Width=300|Name=a|Name=b");
    EXPECT_EQ(line.Width(), 300);
    // Three numbers can't be split into pairs of X and Y.
    EXPECT_EQ(ErrorOf([&] {
                  line.SetPoints(std::array{1, 2, 3}, false, pxpbBitmap);
              }),
              "Invalid point count");
}

// FixRotation writes the turned places into the points and sets the angle to 0, so the points
// themselves must now lie where the outline was drawn.
TEST(PolylineLayer, FixingTheRotationKeepsThePicture) {
    for (const char* properties : {"Rotate=90", "Rotate=33", "AspectRatioLocked=1|Rotate=33"}) {
        TPXPolylineLayer line(nullptr);
        line.SetPoints(std::array{100, 100, 400, 120, 150, 250}, true, pxpbBitmap);
        Change(line, properties);
        // Has to be taken before FixRotation, as the angle is gone afterwards.
        const TPXDPointArray drawn = line.Outline().Points;
        const int ink = Ink(*Rendering(line));
        line.FixRotation();
        EXPECT_EQ(line.Rotate(), 0);
        for (int i = 0; i < 3; ++i)
            EXPECT_LT(DPointDistance(line.GetPoints(i, pxpbBitmap), drawn[size_t(i)]), 2) << properties;
        // The painted amount may differ by a twenty-fifth, that is by 40 for an ink of 1000.
        EXPECT_NEAR(Ink(*Rendering(line)), ink, ink / 25) << properties;
    }
}

// The mouse turns a line degree by degree. The line must not be squeezed into its former box.
TEST(PolylineLayer, TurnsAboutItsMiddleAndKeepsItsSize) {
    // The radii are 50 and 30. The ends of the arc below are 100 pixels apart, which is the whole
    // width of the ellipse, so half an ellipse is drawn from Y 100 up to 70, and its middle is at
    // Y 85.
    const TPXPointFormat arc = CreatePointFormat(pxpaArcTo, false, 50, 30, 0, 0, true, true);
    struct TFigure {
        TPXDPointArray Points;
        TPXPointFormatArray Formats;
        TDPoint Middle;
    };
    const TFigure figures[] = {{{{100, 80}, {180, 140}}, {}, {140, 110}},
                               {{{100, 80}, {100, 140}, {180, 140}}, {}, {140, 110}},
                               {{{100, 80}, {180, 140}}, {{pxpaMoveTo}, {pxpaLineTo}}, {140, 110}},
                               {{{100, 100}, {200, 100}}, {{pxpaMoveTo}, arc}, {150, 85}}};
    // The reference is needed, because the trace finds the number of the case from the address
    // within the array.
    for (const TFigure& figure : figures)
        for (const auto& [state, tolerance] :
             {std::pair("BorderWidth=5", 0.02), {"AspectRatioLocked=1", 0.02}, {"Flip=1", 4.1}}) {
            SCOPED_TRACE(testing::Message() << &figure - figures << ' ' << state);
            TPXPolylineLayer line(nullptr);
            line.SetPoints(figure.Points, figure.Formats, pxpbBitmap);
            Change(line, state);
            // Each step is compared with this first outline and not with the step before, so that
            // small errors that add up over 360 turns are noticed.
            const TPXDPointArray before = line.Outline().Points;
            const double length = line.CalculateLength(pxuPixels);
            for (int i = 1; i <= 360; ++i) {
                line.RotateByDelta(false, 1);
                // The remainder makes 0 and 360 the same angle, as needed for the last step.
                EXPECT_NEAR(std::remainder(line.GetRotationForInteraction(false) - i, 360), 0, 1e-6);
                EXPECT_NEAR(line.CalculateLength(pxuPixels), length, 0.1);
                const TPXDPointArray now = line.Outline().Points;
                for (size_t k = 0; k < now.size(); ++k)
                    EXPECT_LT(DPointDistance(now[k], RotateDPointXY(before[k], figure.Middle, i)), tolerance)
                        << i;
            }
        }
}

TEST(PolylineLayer, CanStillBeCurvedAfterAQuarterTurn) {
    TPXPolylineLayer line(nullptr);
    line.SetPoints(std::array{100, 80, 260, 120, 150, 200, 120, 150}, true, pxpbBitmap);
    line.SetAutoCurving(80);
    const TRect box = line.LayerRect();
    const double length = RunsLength(SplitIntoRuns(line.Outline()));
    for (int i = 0; i < 4; ++i) {
        line.RotateByDelta(false, 90);
        // The curve must still come from the four given points. Had the turn replaced them by
        // points along the curve, there would be more of them.
        EXPECT_EQ(line.PointCount(), 4);
        EXPECT_EQ(line.AutoCurving(), 80);
        EXPECT_NEAR(RunsLength(SplitIntoRuns(line.Outline())), length, 1);
    }
    // Four quarter turns make a whole one, so the box must return without any rounding error.
    EXPECT_EQ(line.LayerRect(), box);
    line.RotateByDelta(false, 30);
    EXPECT_NEAR(RunsLength(SplitIntoRuns(line.Outline())), length, 1);
}

TEST(PolylineLayer, MeasuresSubPathBySubPath) {
    TPXPolylineLayer figure(nullptr);
    figure.SetPointsD(
        TPXDPointArray{{0, 0}, {100, 0}, {100, 100}, {0, 100}, Break, {10, 10}, {50, 10}, {50, 90}, {10, 90}},
        pxpbBitmap);
    // Open sub-paths: three sides of 100, and 40 + 80 + 40. The way across the break isn't
    // counted.
    EXPECT_EQ(figure.CalculateLength(pxuPixels), 300 + 160);
    figure.SetPolylineClosed(true);
    EXPECT_EQ(figure.CalculateLength(pxuPixels), 400 + 240);
    // The inner rectangle of 40 by 80 is a hole and is subtracted. The centroid moves away from
    // it: (10000 * 50 - 3200 * 30) / 6800 is 59.4.
    EXPECT_EQ(figure.CalculateArea(pxuPixels), 10000 - 3200);
    EXPECT_EQ(figure.CalculateCentroid(pxpbBitmap), (TPoint{59, 50}));
    EXPECT_FALSE(figure.PointInPolygon(30, 50, pxpbBitmap));
    EXPECT_TRUE(figure.PointInPolygon(70, 50, pxpbBitmap));
    // The looks add up on the same figure. The hole must stay clear and the ring opaque with each
    // of them.
    for (const char* look : {"FillColor=clRed", "FillColor2=clBlue", "AutoCurving=5"}) {
        Change(figure, look);
        EXPECT_EQ(Rendering(figure)->Alpha(30, 50), 0) << look;
        EXPECT_EQ(Rendering(figure)->Alpha(70, 50), 255) << look;
    }

    // a circle that consists of two arcs
    const TPXPointFormat arc = CreatePointFormat(pxpaArcTo, false, 50, 50);
    figure.SetPoints(TPXDPointArray{{0, 0}, {100, 0}, {0, 0}}, TPXPointFormatArray{{}, arc, arc}, pxpbBitmap);
    EXPECT_NEAR(figure.CalculateArea(pxuPixels), M_PI * 2500, 20);
}

// Returns the edge of a disc's pixels, step by step.
TPXDPointArray Staircase(int radius) {
    TPXDPointArray points;
    for (int quarter = 0; quarter < 4; ++quarter)
        for (TPoint p{radius, 0}; p.X > 0;) {
            // Rounding removes the small errors of sine and cosine, so the corners lie on whole
            // pixels. A quarter ends before X reaches 0, since that corner is the first one of the
            // next quarter.
            points.push_back(RotateDPointXY(p, {}, -90 * quarter).ToPoint());
            // The middle of the next pixel decides: if it is within the radius, the edge goes on
            // along Y, otherwise it steps inwards.
            std::hypot(p.X - 0.5, p.Y + 0.5) <= radius ? ++p.Y : --p.X;
        }
    return points;
}

// The staircases have 8 points per pixel of radius, 1921 with the break, and a length of 8 * 240 =
// 1920. The length of the true circles is about 1508, so the last check fails if the steps are
// still there.
TEST(PolylineLayer, KeepsItsRingsWithFewerPoints) {
    TPXDPointArray ring = Staircase(200);
    ring.push_back(Break);
    for (TDPoint point : Staircase(40))
        ring.push_back(point);
    // The second value sets how far the area may be off, in units of 500 square pixels.
    const std::pair<std::function<void(TPXPolylineLayer&)>, double> ways[] = {
        {[](auto& figure) { EXPECT_TRUE(figure.SmoothJaggedEdges()); }, 1.5},
        {[](auto& figure) { figure.SimplifyPolygon(100); }, 3},
        {[](auto& figure) { figure.SimplifyPolygon2(2); }, 6}};
    for (const auto& [simplify, tolerance] : ways) {
        TPXPolylineLayer figure(nullptr);
        figure.SetPointsD(ring, pxpbBitmap);
        figure.SetPolylineClosed(true);
        simplify(figure);
        EXPECT_LE(figure.PointCount(), 150) << tolerance;
        EXPECT_NEAR(figure.CalculateArea(pxuPixels), M_PI * (200 * 200 - 40 * 40), tolerance * 500)
            << tolerance;
        EXPECT_NEAR(figure.CalculateLength(pxuPixels), 2 * M_PI * 240, 20) << tolerance;
    }
}

TEST(PolylineLayer, SmoothingKeepsTrueCorners) {
    TPXPolylineLayer figure(nullptr);
    // A rectangle of 40 by 20 with three needless points on its sides. Only the four corners may
    // remain, and a second call finds nothing to do.
    figure.SetPoints(std::array{5, 0, 6, 0, 40, 0, 40, 9, 40, 20, 0, 20, 0, 0}, true, pxpbBitmap);
    EXPECT_TRUE(figure.SmoothJaggedEdges());
    EXPECT_EQ(figure.PointCount(), 4);
    EXPECT_EQ(figure.CalculateArea(pxuPixels), 800);
    EXPECT_FALSE(figure.SmoothJaggedEdges());
}

TEST(PolylineLayer, AddsArcsAsPoints) {
    TPXPolylineLayer figure(nullptr);
    // Four points from 0 to 90 degrees are 30 degrees apart on the circle in the default box: 50 +
    // 50 * cos 30° gives 93.
    figure.SetPoints(0.0, 90.0, 4);
    EXPECT_EQ(DPointsToPoints(figure.GetPoints(pxpbBitmap)),
              (TPXArrayOfTPoint{{100, 50}, {93, 25}, {75, 7}, {50, 0}}));
    figure.SetPoints(std::array{0, 0, 100, 0}, false, pxpbBitmap);
    // One point on the half circle over a distance of 100 lies at its middle, 50 pixels off the
    // line.
    figure.InsertCurvePoints(0, 1, 1);
    EXPECT_EQ(figure.GetPoints(1, pxpbBitmap).ToPoint(), (TPoint{50, 50}));
}

}
