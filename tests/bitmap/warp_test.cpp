/*
 * Drags parts of small test images with TPXWarper and checks where the pixels end up. A drag
 * starts with BeginWarp, which takes the centre and radii of the brush, is followed by UpdateWarp
 * with the mouse position and finished by EndWarp. The warper exposes the area it works on as an
 * image with a position, so the tests add that position to get coordinates of the whole picture.
 */
#include "bitmap/pixels/warp.h"

#include <gtest/gtest.h>

using namespace pixolan;

namespace {

// Paints a red square of 5 x 5 pixels on white.
void PaintSquare(TPXBitmap& bitmap, TPXPixelFormat format, int left, int top) {
    ASSERT_TRUE(bitmap.Allocate(100, 80, format, clWhite));
    // Two bytes of each white pixel are overwritten, blue and green, so red stays at 255. This
    // works for 24 and 32 bits alike.
    for (int y = top; y < top + 5; ++y)
        for (int x = left; x < left + 5; ++x)
            std::memset(bitmap.Scanline(y) + x * bitmap.BitCount() / 8, x == left + 2 && y == top + 2 ? 1 : 9,
                        2);
}

// Returns the middle of all pixels that aren't white, in coordinates of the image.
TDPoint MiddleOfSquare(TPXWarper& warper) {
    TPXBitmap& image = warper.WarpedImage();
    double sumX = 0, sumY = 0, count = 0;
    for (int y = 0; y < image.Height(); ++y)
        for (int x = 0; x < image.Width(); ++x)
            if (image.Scanline(y)[x * image.BitCount() / 8] < 128) {
                sumX += x;
                sumY += y;
                ++count;
            }
    // If the square has vanished, 0 / 0 gives NaN, and the comparisons in the tests fail.
    return {warper.WarpedImagePosition().X + sumX / count, warper.WarpedImagePosition().Y + sumY / count};
}

}

// The area is four times the radius wide, so a radius of 5 gives 20 x 20 from (40, 30). Growing it
// to contain (99, 10) moves the top to 10 and the right edge to column 99, which makes 60 x 40.
// Column 100 lies outside the image, so nothing grows.
TEST(Warp, TheGridGrowsUpToTheImage) {
    TPXWarper warper(TPXBitmap(100, 80, px24RGB, clWhite));
    warper.BeginWarp({50, 40}, {5, 5});
    EXPECT_EQ(QSize(warper.WarpedImage().Width(), warper.WarpedImage().Height()), QSize(20, 20));
    EXPECT_TRUE(warper.ResizeGrid({99, 10}));
    EXPECT_EQ(warper.WarpedImagePosition(), (TPoint{40, 10}));
    EXPECT_EQ(QSize(warper.WarpedImage().Width(), warper.WarpedImage().Height()), QSize(60, 40));
    EXPECT_FALSE(warper.ResizeGrid({100, 10}));
}

TEST(Warp, ThePictureFollowsTheDrag) {
    for (TPXPixelFormat format : {px24RGB, px32RGB}) {
        TPXBitmap bitmap;
        PaintSquare(bitmap, format, 48, 38);
        TPXWarper warper(bitmap);
        warper.BeginWarp({50, 40}, {12, 12});
        EXPECT_EQ(warper.WarpedImagePosition(), (TPoint{26, 16}));
        // A drag that hasn't moved must leave the square centred on 50, the middle of columns 48
        // to 52.
        warper.UpdateWarp({50, 40});
        EXPECT_NEAR(MiddleOfSquare(warper).X, 50, 0.01);
        warper.UpdateWarp({60, 34});
        TDPoint middle = MiddleOfSquare(warper);
        EXPECT_GT(middle.X, 54) << int(format);
        EXPECT_LT(middle.Y, 38) << int(format);
        warper.EndWarp();
        // The finished picture may differ slightly from the preview, but must not jump back.
        EXPECT_NEAR(MiddleOfSquare(warper).X, middle.X, 1.5);
    }
}

// The transparent pixels around the logo are black. If colours were interpolated without regard to
// alpha, black would seep into the edges, so each pixel that is at all visible must keep the exact
// colour of the logo.
TEST(Warp, HiddenColoursDontComeToLight) {
    for (TPXAlphaLocation place : {iaAlphaChannel, iaRGBA}) {
        TPXBitmap logo(100, 80, px24RGB, clBlack, 0);
        for (int y = 30; y < 50; ++y)
            for (int x = 40; x < 60; ++x) {
                logo.SetPixels(x, y, {40, 200, 90});
                logo.SetAlpha(x, y, 255);
            }
        if (place == iaRGBA)
            logo.SetPixelFormat(px32RGB);
        logo.SetAlphaLocation(place);
        TPXWarper warper(logo);
        // The second drag continues from the result of the first.
        for (const TPoint to : {TPoint{63, 37}, TPoint{48, 47}}) {
            warper.BeginWarp({50, 40}, {12, 12});
            warper.UpdateWarp(to);
            warper.EndWarp();
            TPXBitmap& warped = warper.WarpedImage();
            int soft = 0;
            for (int y = 0; y < warped.Height(); ++y)
                for (int x = 0; x < warped.Width(); ++x)
                    if (const int alpha = warped.Alpha(x, y); alpha > 0) {
                        soft += alpha < 255;
                        ASSERT_EQ(warped.Pixels(x, y), (TRGB{40, 200, 90})) << x << ", " << y;
                    }
            // Without partly transparent pixels, the edges wouldn't have been interpolated and the
            // check above would prove little.
            EXPECT_GT(soft, 10);
        }
    }
}

TEST(Warp, AnAlphaChannelOfAnotherSizeIsScaled) {
    TPXBitmap bitmap(2, 2, clRed, 90);
    // Only the picture is replaced, so the alpha channel still measures 2 x 2 and must be
    // stretched to 60 x 60.
    bitmap.AssignImage(TPXBitmap(60, 60, clBlue));
    TPXWarper warper(bitmap);
    // Four times this radius overflows 32 bits; the area must end up covering the image, or pixel
    // (50, 50) wouldn't exist.
    warper.BeginWarp({30, 30}, {INT32_MAX, INT32_MAX});
    warper.UpdateWarp({35, 32});
    EXPECT_NEAR(warper.WarpedImage().AlphaChannelOpt()->Pixels_px8(50, 50), 90, 1);
}

// Updates without a drag, with an empty brush or with a start outside the image must pass without
// harm, and so must ending such a drag.
TEST(Warp, NothingToWarp) {
    TPXBitmap bitmap;
    PaintSquare(bitmap, px24RGB, 10, 10);
    TPXWarper warper(bitmap);
    warper.UpdateWarp({5, 5});
    warper.BeginWarp({50, 40}, {0, 0});
    warper.UpdateWarp({5, 5});
    warper.BeginWarp({500, 40}, {10, 10});
    warper.UpdateWarp({5, 5});
    warper.EndWarp();
    // Near the corner, the area is smaller than the brush. A mouse position outside the image is moved to its
    // border.
    warper.BeginWarp({3, 3}, {10, 10});
    EXPECT_EQ(warper.WarpedImage().Width(), 40);
    warper.UpdateWarp({-500, 900});
    warper.EndWarp();
}
