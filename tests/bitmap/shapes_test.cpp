/*
 * Checks the outlines of ready-made shapes, from plain ellipses to figures such as a palm tree,
 * and what becomes of them on a canvas or as a region. GetShapePoints turns a shape, a rectangle
 * and options into one closed outline, and most tests measure that outline: its bounds, number of
 * points, area or the place of its tip. Others draw it and count dark or light pixels. The number
 * of points depends on a global curve quality, so a test that changes the quality has to put it
 * back.
 */
#include "bitmap/shapes/shapes.h"

#include <cmath>
#include <functional>

#include <gtest/gtest.h>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxCanvasUtils.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"

using namespace pixolan;

namespace {

TDRect BoundsOf(TPXShape shape, const TRect& rect, const TPXShapeOptions& options = {}) {
    return GetDPointsBounds(GetShapePoints(shape, rect, options));
}

}

TEST(Shapes, EveryOutlineFillsItsRectangleAtEveryQuality) {
    // The quality is global and other tests count points, so it is remembered here and restored
    // after the loops.
    int oldQuality = PXGlobalSettings().LayerCurveQuality();
    for (int quality : {0, 1, 4, 30, 200}) {
        PXGlobalSettings().SetLayerCurveQuality(quality);
        for (int shape = pxsEllipse; shape <= pxsPan; ++shape) {
            // Lightnings keep their proportions and do not fill a wide rectangle. They are checked
            // further below.
            if (shape == pxsLightningLeft || shape == pxsLightningRight)
                continue;
            for (int angle : {0, 90, 45}) {
                // Right and bottom of a TRect are exclusive. The last pixels are 110 and 70, and
                // the outline must reach exactly these, also when the shape is turned by 45
                // degrees.
                TDRect bounds = BoundsOf(TPXShape(shape), {10, 20, 111, 71}, {.Angle = angle, .Modifier = 7});
                EXPECT_NEAR(bounds.Left, 10, 1e-6) << shape << " " << quality << " " << angle;
                EXPECT_NEAR(bounds.Top, 20, 1e-6) << shape << " " << quality << " " << angle;
                EXPECT_NEAR(bounds.Right, 110, 1e-6) << shape << " " << quality << " " << angle;
                EXPECT_NEAR(bounds.Bottom, 70, 1e-6) << shape << " " << quality << " " << angle;
            }
        }
    }
    PXGlobalSettings().SetLayerCurveQuality(oldQuality);
    EXPECT_THROW(GetShapePoints(TPXShape(124), {0, 0, 10, 10}), EPXException);
}

TEST(Shapes, CountsFollowTheStructure) {
    // The products show how an outline is put together. An ellipse has 360 / 4 steps and a closing
    // point, which makes 91. The modifier is not always taken literally: 40 for the flower yields
    // 12 petals, and 7 for the cog yields the same 8 groups as pxsCog.
    const struct {
        TPXShape shape;
        int modifier;
        size_t points; // an arc has a point for every 4 degrees
    } cases[] = {
        {pxsEllipse, 0, 91},
        {pxsEllipseSegment, 0, 13},
        {pxsRoundRect, 0, 93},
        {pxsCustomStar, 3, 20},
        {pxsCustomStar, 60, 100},
        {pxsCustomShape, 5, 5},
        {pxsHeart, 0, 92},
        {pxsCloud, 0, 361},
        {pxsThoughtBubbleLeft, 0, 676},
        {pxsSpeechBubbleLeftInLong, 0, 96},
        {pxsCircularFrame, 0, 184},
        {pxsFemale, 0, 156},
        {pxsMale, 0, 152},
        {pxsMusic, 0, 146},
        {pxsCrown, 0, 496},
        {pxsTag2Left, 0, 137},
        {pxsMagnifyingGlass, 0, 186},
        {pxsPan, 0, 94},
        {pxsCog, 0, 8 * (5 + 1 + 2)},
        {pxsSun, 0, 24 * (2 + 1 + 2)},
        {pxsClover, 0, 1 + 4 * (2 + 45 + 2)},
        {pxsCustomCog, 7, 8 * (5 + 1 + 2)},
        {pxsCustomFlower, 40, 1 + 12 * (2 + 45 + 2)},
        {pxsPower, 0, 14 * 15 + 10},
        {pxsHandPointLeft, 0, 7 * 22 + 12},
        {pxsDinosaur, 0, 24 * 15 + 14},
        {pxsPineTree, 0, 24 * 15 + 3},
        {pxsPalmTree, 0, 16 * 15 + 2},
        {pxsBalloon, 0, 8 * 22 + 7},
        {pxsGladiator, 0, 7 * 22 + 12},
        {pxsLink, 0, 12 * 7 + 18},
        {pxsEarth, 0, 3 * 45 + 87},
    };
    // The counts hold for this quality only. With another one nearly the whole table would fail,
    // so the test stops here.
    ASSERT_EQ(PXGlobalSettings().LayerCurveQuality(), 4);
    for (const auto& c : cases)
        EXPECT_EQ(GetShapePoints(c.shape, {0, 0, 100, 100}, {.Modifier = c.modifier}).size(), c.points)
            << c.shape;
}

// If two parts ran in opposite directions, the area where they overlap would stay empty.
TEST(Shapes, FramesAreFilledInOneDirection) {
    // The box has sides of 100. The fat frame leaves a hole of 75 by 75, so its area is 10000 -
    // 5625 = 4375. The circular one lies between circles with the radii 50 and 37.5, which gives
    // 3436.
    const std::pair<TPXShape, double> areas[] = {
        {pxsFrame, 2344}, {pxsNarrowFrame, 1211}, {pxsFatFrame, 4375}, {pxsCircularFrame, 3436}};
    for (const auto& [shape, expected] : areas) {
        const TPXDPointArray points = GetShapePoints(shape, {0, 0, 101, 101});
        double area = 0;
        // The shoelace formula adds a signed share for each edge, and the modulo closes the
        // outline. Parts that run the other way count negatively, so a wrong direction changes the
        // sum. Only the direction of the whole is ignored, by the abs below.
        for (size_t i = 0; i < points.size(); ++i) {
            const TDPoint from = points[i], to = points[(i + 1) % points.size()];
            area += (from.X * to.Y - to.X * from.Y) / 2;
        }
        EXPECT_NEAR(std::abs(area), expected, 10) << shape;
    }
}

// A file draws a figure at its place in the picture, the window draws it in a box of its own.
TEST(Shapes, TurnedFiguresLieAlikeInEveryBox) {
    // Odd and even widths matter, because half a border can fall between pixels. Rounding that
    // depends on the position of the box would shift the points by other amounts than the 51 and
    // 40 between the two boxes.
    for (int border = 1; border <= 6; ++border) {
        const TPXFrameStyle figure{
            .Shape = pxsTriangle, .Angle = 30, .Border = {.Color = clRed, .Width = border}};
        const TPXDPointArray alone = PlaceShape(Bounds(0, 0, 100, 80), figure),
                             placed = PlaceShape(Bounds(51, 40, 100, 80), figure);
        // The loop reads both lists by the same index, so different sizes must end the test.
        ASSERT_EQ(alone.size(), placed.size());
        for (size_t i = 0; i < alone.size(); ++i) {
            EXPECT_NEAR(placed[i].X - alone[i].X, 51, 1e-6) << border;
            EXPECT_NEAR(placed[i].Y - alone[i].Y, 40, 1e-6) << border;
        }
    }
}

TEST(Shapes, HolesStayRoundAndFramesEvenWhenStretched) {
    for (TPXShape tag : {pxsTag2Left, pxsTag2Right, pxsTag2Up, pxsTag2Down})
        for (const TRect& box : {TRect{0, 0, 101, 51}, TRect{0, 0, 51, 101}}) {
            const TPXDPointArray points = GetShapePoints(tag, box);
            // The hole comes at the end of the outline, and 88 is its number of points at the
            // usual curve quality. Its diameter must be 5 in both directions, although the box is
            // twice as long one way as the other.
            const TDRect hole = GetDPointsBounds(std::span(points).last(88));
            EXPECT_NEAR(hole.Width(), 5, 0.1) << tag << " " << box.Width();
            EXPECT_NEAR(hole.Height(), 5, 0.1) << tag << " " << box.Width();
        }

    const auto draw = [](TPXCanvas& canvas, const TPXFrameStyle& figure) {
        canvas.AdvancedDrawShape(0, 0, 200, 100, figure);
    };
    // The second way fills the bare points as a polygon. Both must give the same frame, so the
    // evenness has to come from the points and not from the drawing. A visible pen would make the
    // sides thicker.
    const auto drawPoints = [](TPXCanvas& canvas, const TPXFrameStyle& figure) {
        canvas.Brush().SetColor(clBlack);
        canvas.Pen().SetStyle(psClear);
        canvas.PolygonD(GetShapePoints(figure.Shape, {0, 0, 200, 100}, {.Angle = figure.Angle}));
    };
    for (const auto& way : {std::function<void(TPXCanvas&, const TPXFrameStyle&)>(draw), {drawPoints}})
        for (TPXShape shape : {pxsFatFrame, pxsCircularFrame})
            for (int angle : {0, 90, 180, 270}) {
                TBitmap bitmap(200, 100, pf24bit);
                TPXCanvas canvas(bitmap.Canvas());
                // With the winding rule, overlapping parts stay filled as long as they run in the
                // same direction.
                canvas.Brush().SetFillMode(pxfmFillModeWinding);
                way(canvas, {.Shape = shape, .Angle = angle, .Fill = {.Color = clBlack}});
                const QImage image = bitmap.AsImage();
                int across = 0, down = 0; // the sum of both sides
                // Counts the dark pixels along the middle row, and then along the middle column.
                // Each side is an eighth of the shorter edge, 12.5 pixels, so both sums are 25
                // even though the box is 200 by 100.
                for (int x = 0; x < 200; ++x)
                    across += qGray(image.pixel(x, 50)) < 128;
                for (int y = 0; y < 100; ++y)
                    down += qGray(image.pixel(100, y)) < 128;
                EXPECT_NEAR(across, 25, 2) << shape << " " << angle;
                EXPECT_NEAR(down, 25, 2) << shape << " " << angle;
            }
}

// The lists of the dialogs show emblems without a border.
TEST(Shapes, EmblemsAreSeenWithoutABorder) {
    for (const bool simply : {false, true}) {
        SCOPED_TRACE(simply);
        const auto drawn = [&](TPXShape shape) {
            TBitmap bitmap(100, 100, pf24bit);
            TPXCanvas canvas(bitmap.Canvas());
            canvas.Pen().SetStyle(psClear);
            canvas.Brush().SetColor(clBlack);
            if (simply)
                canvas.DrawShape({0, 0, 100, 100}, shape);
            else
                canvas.AdvancedDrawShape(0, 0, 100, 100, {.Shape = shape, .Fill = {.Color = clBlack}});
            // The copy owns its pixels, which are needed after the bitmap has gone at the end of
            // the lambda.
            return bitmap.AsImage().copy();
        };
        const QImage plus = drawn(pxsZoomIn), minus = drawn(pxsZoomOut);
        // Plus and minus share the horizontal bar, so this pixel is light in both, with a sum near
        // 510. Ten pixels higher only the plus has its vertical bar, while the lens of the minus
        // is black.
        EXPECT_GT(qGray(plus.pixel(38, 30)) + qGray(minus.pixel(38, 30)), 500);
        EXPECT_GT(qGray(plus.pixel(38, 20)), 250);
        EXPECT_LT(qGray(minus.pixel(38, 20)), 5);
        int holes = 0;
        const QImage earth = drawn(pxsEarth);
        // Counts light pixels along the middle row. A globe filled without gaps would have none.
        for (int x = 20; x < 80; ++x)
            holes += qGray(earth.pixel(x, 50)) > 200;
        EXPECT_GT(holes, 5);
    }
}

TEST(Shapes, DirectionsPointWhereTheirNamesSay) {
    // `tip` is the middle of the side that the tip touches.
    const struct {
        TPXShape shape;
        int angle;
        TDPoint tip;
    } cases[] = {
        {pxsArrowUp, 0, {50, 0}},    {pxsArrowRight, 0, {100, 50}}, {pxsArrowDown, 0, {50, 100}},
        {pxsArrowLeft, 0, {0, 50}},  {pxsArrowUp, 90, {100, 50}},   {pxsArrowRight, 180, {0, 50}},
        {pxsTag2Left, 0, {0, 50}},   {pxsTag2Up, 0, {50, 0}},       {pxsTag2Right, 0, {100, 50}},
        {pxsTag2Down, 0, {50, 100}}, {pxsArrowSE, 0, {100, 100}},   {pxsSimpleArrowNE, 0, {100, 0}},
    };
    // Takes the outline point nearest to the expected tip. The start value of 1000 is more than
    // any distance within the box.
    for (const auto& c : cases) {
        double nearest = 1000;
        for (TDPoint p : GetShapePoints(c.shape, {0, 0, 101, 101}, {.Angle = c.angle}))
            nearest = std::min(nearest, DPointDistance(p, c.tip));
        EXPECT_LT(nearest, 0.1) << c.shape << " " << c.angle;
    }
    // A lightning stays square in a wide rectangle.
    TDRect lightning = BoundsOf(pxsLightningLeft, {0, 0, 200, 100});
    // The outline spans 199 by 99, so the square has sides of 99. The remaining 100 are split
    // evenly, which puts it between 50 and 149.
    EXPECT_EQ(lightning.ToRect(), (TRect{50, 0, 149, 99}));
}

TEST(Shapes, RectanglesTakeTheShapesProportions) {
    TRect rect{0, 0, 100, 100};
    // A rectangle has no proportions of its own, so the call returns false and changes nothing.
    EXPECT_FALSE(FitRectToShapeAspect(rect, 0, pxsfPreferred, pxsRectangle));
    EXPECT_EQ(rect, (TRect{0, 0, 100, 100}));
    // The candy is twice as wide as high. The height shrinks to 50 around the same centre, from 25
    // to 75. Turned by 90 degrees, the width shrinks instead.
    EXPECT_TRUE(FitRectToShapeAspect(rect, 0, pxsfPreferred, pxsCandy));
    EXPECT_EQ(rect, (TRect{0, 25, 100, 75}));
    // The call changes its argument, so the square has to be set again.
    rect = {0, 0, 100, 100};
    EXPECT_TRUE(FitRectToShapeAspect(rect, 90, pxsfPreferred, pxsCandy));
    EXPECT_EQ(rect, (TRect{25, 0, 75, 100}));
}

TEST(Shapes, RegionsCoverWhatTheOutlineHolds) {
    for (TPXShape shape : {pxsEllipse, pxsRectangle, pxsHeart, pxsArrowLeft, pxsZoomIn}) {
        TRect box{5, 5, 65, 55};
        QRegion region = CreateShapeRegion(shape, box);
        // The outline ends one pixel before the right and bottom of its rectangle. One more on
        // both sides makes it cover the same area as the region.
        TPXDPointArray outline = GetShapePoints(shape, {5, 5, 66, 56});
        int differing = 0, inside = 0;
        for (int y = 0; y < 60; ++y)
            for (int x = 0; x < 70; ++x) {
                // Tests the centre of each pixel, as points on the border between two pixels would
                // be ambiguous.
                bool isInside = PointInDPolygon(x + 0.5, y + 0.5, outline);
                inside += isInside;
                differing += isInside != region.contains(QPoint(x, y));
            }
        // The plus in the lens belongs to the region, but not to the inside of the outline.
        EXPECT_LT(differing, shape == pxsZoomIn ? inside / 2 : inside / 15) << shape;
        // The limits above are fractions of this count, so it must be large enough to give them a
        // meaning.
        EXPECT_GT(inside, 500) << shape;
    }
}
