/*
 * Checks two edge detectors, Sobel against a stored picture and Shen-Castan against a drawn shape
 * whose outline is known. Both may work in place; Shen-Castan delivers px1g with black edges on
 * white, whereas Sobel delivers grey levels and must keep an existing alpha.
 */
#include "processing/filters/edges.h"

#include "pictures.h"

namespace pixolan {

TEST(Sobel, EqualsAnIndependentFilter) {
    TPXBitmap picture, expected;
    LoadPicture("photo.png", picture);
    LoadPicture("sobel.png", expected);
    // The copies for the other two cases are taken now, because SobelBitmap overwrites its
    // argument.
    TPXBitmap surface(picture);
    surface.SetLocation(pxTBitmap);
    TPXBitmap gray(picture);
    gray.SetPixelFormat(px8g);
    SobelBitmap(gray);
    EXPECT_EQ(LargestDifference(gray, expected), 0);
    SobelBitmap(picture);
    EXPECT_EQ(picture.PixelFormat(), px8g);
    EXPECT_EQ(LargestDifference(picture, expected), 0);
    SobelBitmap(surface);
    // A picture located in a TBitmap keeps its 24-bit format, unlike the one above, which turns
    // into px8g.
    EXPECT_EQ(surface.PixelFormat(), px24RGB);
    EXPECT_EQ(LargestDifference(surface, expected), 0);
}

TEST(ShenCastan, OutlinesAShapeAndNothingElse) {
    TPXBitmap picture(160, 120, px24RGB, TColor(0x404040));
    picture.FillRect(50, 40, 109, 79, 0xC0C0C0);
    ShenCastanEdges(picture, picture, {});
    ASSERT_EQ(picture.PixelFormat(), px1g);
    // All black pixels must lie within two pixels of the outline, and there must be some all along it.
    auto distance = [](int x, int y) {
        // The value is positive outside the rectangle and negative inside: x = 47 gives 3 and x =
        // 52 gives -2 at half height. The absolute value is the distance from the outline on
        // either side.
        const int outside = std::max({50 - x, x - 109, 40 - y, y - 79});
        return std::abs(outside);
    };
    int blacks = 0, far = 0;
    for (int y = 0; y < 120; ++y)
        for (int x = 0; x < 160; ++x)
            if (!picture.Pixels_px1g(x, y)) {
                ++blacks;
                far += distance(x, y) > 2;
            }
    EXPECT_EQ(far, 0);
    // The outline of 60 x 40 pixels has 196. The number alone doesn't tell whether a side is
    // missing, so isCrossed walks 20 pixels across each of the four sides.
    EXPECT_GT(blacks, 150);
    auto isCrossed = [&](TPoint from, TPoint step) {
        for (int i = 0; i < 20; ++i, from = {from.X + step.X, from.Y + step.Y})
            if (!picture.Pixels_px1g(from.X, from.Y))
                return true;
        return false;
    };
    EXPECT_TRUE(isCrossed({40, 60}, {1, 0}));
    EXPECT_TRUE(isCrossed({100, 60}, {1, 0}));
    EXPECT_TRUE(isCrossed({80, 30}, {0, 1}));
    EXPECT_TRUE(isCrossed({80, 70}, {0, 1}));
}

TEST(ShenCastan, TakesPicturesOfAnySize) {
    for (TSize size : {TSize{1, 1}, TSize{3, 40}, TSize{26, 2}, TSize{300, 260}}) {
        TPXBitmap picture(size.Width, size.Height, px24RGB), edges;
        FillRandomly(picture, 1);
        ShenCastanEdges(picture, edges, {0.5, 5, 1000, 2, true});
        // The sizes include pictures narrower or lower than a filter window is likely to be. The
        // leftmost column must stay white even in noise.
        ASSERT_TRUE(edges.IsSize(size.Width, size.Height, px1g));
        for (int y = 0; y < size.Height; ++y)
            EXPECT_TRUE(edges.Pixels_px1g(0, y));
    }
    TPXBitmap even(90, 90, px24RGB, TColor(0x335577));
    ShenCastanEdges(even, even, {});
    EXPECT_TRUE(even.IsBlank());
}

TEST(Sobel, KeepsTransparencyFromTheFourthByte) {
    TPXBitmap image(6, 6, clRed, 40);
    image.SetAlphaLocation(iaRGBA);
    // Writing TRGBA values presupposes four bytes per pixel, so it follows SetAlphaLocation. Row 3
    // gets 90 where the rest has 40, which shows that alpha is kept pixel by pixel.
    std::fill_n(image.Row<TRGBA>(3), 6, TRGBA{0, 0, 255, 90});
    SobelBitmap(image);
    EXPECT_EQ(image.Alpha(2, 3), 90);
}

}
