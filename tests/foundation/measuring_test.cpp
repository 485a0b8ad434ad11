/*
 * Checks the arithmetic behind measuring, zooming and fitting pictures: units, angles, sizes to
 * decode at, rectangles of a given proportion and the proportions of a sheet seen at a slant. Much
 * of it concerns input without a sensible answer, such as no resolution, an empty picture or an
 * infinite angle, for which a fixed result or an exception is expected. Two textures are checked
 * by single bytes at the end.
 */
#include "foundation/geometry/measuring.h"

#include <numbers>

#include <gtest/gtest.h>

#include "foundation/geometry/fitting.h"
#include "platform/graphics/bitmap.h"

using namespace pixolan;

constexpr double pi = std::numbers::pi;

TEST(Measuring, UnitsNeedAResolutionForPixels) {
    EXPECT_DOUBLE_EQ(ConvertMeasureUnit(600, pxuPixels, pxuInches, 300), 2);
    EXPECT_DOUBLE_EQ(ConvertMeasureUnit(1, pxuMiles, pxuYards, 0), 1760);
    EXPECT_DOUBLE_EQ(ConvertMeasureUnit(5, pxuPixels, pxuPixels, 0), 5);
    // Only a conversion between pixels and a length needs the resolution; miles to yards and
    // pixels to pixels work with 0.
    EXPECT_THROW(ConvertMeasureUnit(5, pxuPixels, pxuInches, 0), EPXException);
    EXPECT_DOUBLE_EQ(MeasureDistance({0, 0}, {300, 400}, pxuInches, 100, 100), 5);
    // The flag asks for the ellipse within the rectangle, with half axes of 10 and 5.
    EXPECT_DOUBLE_EQ(MeasureRectArea({0, 0, 20, 10}, pxuPixels, true, 0, 0), 50 * pi);
}

TEST(Measuring, SnappingAndAngles) {
    EXPECT_EQ(SnapToStep(14, 10, 0, 0), 10);
    // A value halfway goes up, and a step of 0 leaves the value as it is.
    EXPECT_EQ(SnapToStep(15, 10, 0, 0), 20);
    EXPECT_EQ(SnapToStep(14, 10, 0, -1), 20);
    EXPECT_EQ(SnapToStep(14, 0, 0, 0), 14);

    EXPECT_DOUBLE_EQ(CalcLineAngle({0, 0}, {1, -1}), pi / 4);
    // Y grows downwards, so this points to the lower right. Angles run from 0 to below a full
    // turn, hence 315 degrees and not -45.
    EXPECT_DOUBLE_EQ(CalcLineAngle({0, 0}, {1, 1}), 7 * pi / 4);
    EXPECT_EQ(CalcLineAngle({0, 0}, {0, 1}), 3 * pi / 2);
    EXPECT_EQ(CalcLineAngle({3, 3}, {3, 3}), 0);

    EXPECT_EQ(AngleAtVertex(std::array<TPoint, 3>{{{0, 0}, {5, 0}, {10, 0}}}), pi);
    // The vertex coincides with its neighbour, yet the result must be a finite angle.
    EXPECT_DOUBLE_EQ(AngleAtVertex(std::array<TPoint, 3>{{{0, 0}, {0, 0}, {5, 0}}}), std::acos(0.1));
    EXPECT_NEAR(AngleAtVertexXY({0, 0}, {1, 5}, {3, 15}), pi, 1e-6);
    EXPECT_THROW(AngleAtVertex({}), EPXException);
    // The differences reach 4,000,000,000, too much for 32 bits, and their product of 8e18 just
    // fits into 64.
    EXPECT_EQ(CounterClockwise({-2000000000, 0}, {2000000000, 1}, {2000000000, 2000000000}), 1);
}

TEST(Measuring, SizesToDecodeAt) {
    // -1 derives a side from the proportions, 640 * 240 / 480 = 320, while 0 asks for the original
    // size.
    EXPECT_EQ(CalcTargetSize({640, 480}, {-1, 240}, true), (TSize{320, 240}));
    EXPECT_EQ(CalcTargetSize({640, 480}, {0, 240}, true), (TSize{640, 480}));
    // 60000 * 50000 is more than a 32-bit integer holds.
    EXPECT_EQ(CalcTargetSize({60000, 50000}, {60000, -1}, true), (TSize{60000, 50000}));
    EXPECT_EQ(CalcTargetSize({640, 0}, {-1, 240}, true), (TSize{640, 240}));
    // The exact height is 0.02, but no side may fall below one pixel.
    EXPECT_EQ(CalcProportionalFit({10000, 2}, {100, 100}), (TSize{100, 1}));
    // 4000 / 500 = 8 and 3000 / 500 = 6; the larger factor makes both sides fit.
    EXPECT_EQ(CalcScaleDownFactor({4000, 3000}, {500, 500}), 8);
    EXPECT_EQ(CalcScaleDownFactor({4000, 3000}, {0, 500}), 1);
    // At 0 the whole picture fits into the box; at 100 it covers the box, and 100 of its 200
    // columns stay visible.
    EXPECT_EQ(CalcCropFitSize({200, 100}, {100, 100}, 0).Scaled, (TSize{100, 50}));
    EXPECT_EQ(CalcCropFitSize({200, 100}, {100, 100}, 100).Scaled, (TSize{200, 100}));
    EXPECT_EQ(CalcCropFitSize({200, 100}, {100, 100}, 100).Visible, (TSize{100, 100}));
}

TEST(Fitting, ZoomSteps) {
    // An extra stop counts if it lies before the next step: from 100 it is 120 and not 150. 100.4
    // is too close to the current zoom and is passed over. Zooming out ends at 1.
    struct {
        double current;
        bool zoomIn;
        double extraStop, result;
    } cases[] = {{0.5, true, 0, 1},    {33, true, 0, 50},    {100, true, 0, 150},   {150, true, 0, 200},
                 {450, true, 0, 500},  {500, true, 0, 750},  {100, true, 120, 120}, {100, true, 100.4, 150},
                 {150, false, 0, 100}, {200, false, 0, 150}, {300, false, 0, 200},  {500, false, 0, 400},
                 {600, false, 0, 500}, {5, false, 0, 1},     {1, false, 0, 1}};
    for (const auto& c : cases)
        EXPECT_EQ(GetNextZoomStep(c.current, c.zoomIn, c.extraStop), c.result)
            << (c.zoomIn ? "in" : "out") << " from " << c.current;
}

TEST(Fitting, AnglesOfAnySizeComeBack) {
    EXPECT_EQ(NormalizeAngleDeg(-30), 330);
    EXPECT_EQ(NormalizeAngleDeg(360), 0);
    // Adding 360 to so small a negative number rounds to exactly 360, which is outside the range.
    EXPECT_LT(NormalizeAngleDeg(-1e-20), 360);
    EXPECT_LT(NormalizeAngleDeg(1e300), 360);
    EXPECT_EQ(NormalizeAngleDeg(INFINITY), 0);
    EXPECT_EQ(NormalizeAngleDegSigned(270), -90);
    EXPECT_EQ(NormalizeAngleDegSigned(-180), -180);
    EXPECT_EQ(WrapAngleDegKeepSign(-90), -90);
    EXPECT_EQ(WrapAngleDegKeepSign(-360), -360);
}

TEST(Fitting, PicturesInBoxes) {
    EXPECT_EQ(CalcFitRect({200, 100}, {100, 100}, {}, {}), (TRect{0, 0, 100, 50}));
    EXPECT_EQ(CalcFitRect({200, 100}, {100, 100}, {}, {.CanShrink = false}), (TRect{0, 0, 200, 100}));
    // Filling covers the box, so the width runs past it and isn't cut.
    EXPECT_EQ(CalcFitRect({200, 100}, {100, 100}, {}, {.Fill = true}), (TRect{0, 0, 200, 100}));
    // Shrunk to 100 by 50, the picture leaves 50 free rows. Half of them and the offset of 5 put
    // its top at 30.
    EXPECT_EQ(CalcFitRect({200, 100}, {100, 100}, {5, 5}, {.CenterV = true}), (TRect{5, 30, 105, 80}));
    EXPECT_EQ(CalcFitRect({30000, 2}, {100, 100}, {}, {}), (TRect{0, 0, 100, 1}));
    EXPECT_EQ(CalcFitRect({0, 100}, {100, 100}, {3, 4}, {}), (TRect{3, 4, 0, 0}));
}

TEST(Fitting, AdjustedRectanglesStayInTheImage) {
    // The rectangles are the whole image, one at its right edge and one at its bottom, where
    // growing to the wanted proportion could lead outside.
    for (TRect rect : {TRect{0, 0, 640, 480}, TRect{600, 10, 640, 400}, TRect{10, 400, 600, 480}})
        for (TSize aspect : {TSize{1, 1}, TSize{16, 9}, TSize{3, 4}, TSize{1, 20}}) {
            TRect result = AdjustRectToAspect(rect, {640, 480}, aspect, amInside);
            EXPECT_TRUE(result.Left >= 0 && result.Top >= 0 && result.Right <= 640 && result.Bottom <= 480);
            // Rounding each side by up to a pixel shifts the two products by up to the sum of the
            // aspect's numbers.
            EXPECT_NEAR(double(result.Width()) * aspect.Height, double(result.Height()) * aspect.Width,
                        aspect.Width + aspect.Height);
        }
    EXPECT_EQ(AdjustRectToAspect({0, 0, 50, 40}, {640, 480}, {0, 1}, amInside), (TRect{0, 0, 50, 40}));
}

TEST(Fitting, PerspectiveGivesTheProportionsBack) {
    // A sheet twice as wide as high, turned sideways, tipped back, and seen from a distance of 1000 pixels
    std::array<TDPoint, 4> corners;
    int i = 0;
    // Projects the corners of a sheet of 400 by 200 around (500, 400), dividing by the depth. The
    // function gets only the four corners and that centre and has to find the ratio 2 again.
    for (auto [x, y] : {std::pair{-200, -100}, {200, -100}, {200, 100}, {-200, 100}}) {
        double turned = x * std::sin(0.6);
        double height = y * std::cos(0.3) - turned * std::sin(0.3);
        double depth = 1000 + y * std::sin(0.3) + turned * std::cos(0.3);
        corners[i++] = {500 + 1000 * x * std::cos(0.6) / depth, 400 + 1000 * height / depth};
    }
    EXPECT_NEAR(CalcPerspectiveRectAspect(corners, {500, 400}), 2, 1e-6);
    EXPECT_DOUBLE_EQ(CalcPerspectiveRectAspect({{{0, 0}, {30, 0}, {30, 10}, {0, 10}}}, {15, 5}), 3);
}

TEST(Textures, PaperRepeatsItsRows) {
    TBitmap paper;
    DrawPaperBackground(paper, 3, 5);
    // With three bytes a pixel, byte 8 is the last one of the third pixel, the end of the row.
    for (int y = 0; y < 5; ++y)
        EXPECT_EQ(paper.ScanLine(y)[8], (std::array{240, 251, 255, 251, 240})[y]);
    TBitmap metal;
    DrawMetalBackground(metal, 300, 2);
    // Byte 450 belongs to pixel 150, the middle of the row, which is brighter than the left edge.
    EXPECT_NEAR(metal.ScanLine(0)[450], 208 + 5, 5);
    EXPECT_NEAR(metal.ScanLine(0)[0], 160 + 5, 6);
}
