/*
 * Checks soft shadows, which fall outside a shape, and inner shadows, which darken its edge from
 * within. Most cases use a radius of 0, so that the shadow is an exact copy of the shape, moved by
 * the offset, and single pixels can be predicted. Alpha shows where a soft shadow lies, whereas an
 * inner shadow changes the colours and leaves alpha alone. The last test goes through
 * TPixolanProc, which takes a corner in place of an offset.
 */
#include "processing/transparency/shadows.h"

#include "pictures.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// TRGB lists blue, green and red in this order.
constexpr TRGB Red{0, 0, 255};
constexpr TRGB Blue{255, 0, 0};

// Draws a red square of 10 x 10 pixels in the middle of a transparent blue picture.
static void DrawSquare(TPXBitmap& bitmap, TPXPixelFormat format) {
    // The blue ground has alpha 0, so it is visible only to a test that reads the colours. The
    // conversion comes last, after the alpha channel is complete.
    bitmap.Allocate(30, 30, px24RGB, clBlue, 0);
    bitmap.FillRect(10, 10, 19, 19, clRed);
    bitmap.AlphaFillRect(10, 10, 19, 19, 255);
    if (format != px24RGB)
        bitmap.SetPixelFormat(format);
}

TEST(ShadowExtent, CoversOffsetAndRadius) {
    EXPECT_EQ(CalcShadowExtent(0, 0, 0), 1);
    EXPECT_EQ(CalcShadowExtent(-3, 2, 2.5), 18);
    // INT32_MIN has no positive counterpart in 32 bits, and 1e300 fits into no integer. The result
    // must still be a positive number, not an overflowed one.
    EXPECT_GT(CalcShadowExtent(INT32_MIN, 0, 1e300), 0);
}

TEST(SoftShadow, FallsBesideTheShapeInColorFormats) {
    for (TPXPixelFormat format : {px24RGB, px32RGB}) {
        TPXBitmap picture;
        DrawSquare(picture, format);
        TSoftShadowOptions options;
        // The picture keeps its 30 x 30 pixels, so the coordinates below are those of the drawing.
        options.AdaptSize = false;
        options.Intensity = 0;
        // The square covers 10 to 19 in both directions, so its shadow covers columns 13 to 22 and
        // rows 12 to 21. (22,21) is the shadow's last pixel, and (23,21) lies just beside it.
        ApplySoftShadow(picture, {3, 2, 0, {}}, options);
        EXPECT_EQ(picture.PixelFormat(), format);
        EXPECT_EQ(picture.Pixels(19, 19), Red);
        EXPECT_EQ(picture.Alpha(10, 10), 255);
        EXPECT_EQ(picture.Pixels(22, 21), TRGB{});
        EXPECT_EQ(picture.Alpha(22, 21), 255 / 3); // reduced by the intensity
        EXPECT_EQ(picture.Pixels(23, 21), Blue);
        EXPECT_EQ(picture.Alpha(23, 21), 0);
        EXPECT_EQ(picture.Alpha(12, 11), 255);
        EXPECT_EQ(picture.Alpha(12, 20), 0);
    }
}

TEST(SoftShadow, MakesRoomForItself) {
    TPXBitmap picture(100, 50, px24RGB, clRed);
    ApplySoftShadow(picture, {4, 4, 2, {}}, {});
    // Nine pixels are added on each side, so the picture now covers (9,9) to (108,58).
    ASSERT_TRUE(picture.IsSize(118, 68));
    EXPECT_EQ(picture.Pixels(9, 9), Red);
    EXPECT_EQ(picture.Alpha(108, 58), 255);
    EXPECT_EQ(picture.Pixels(110, 60), TRGB{});
    EXPECT_GT(picture.Alpha(110, 60), 100);
    EXPECT_EQ(picture.Alpha(0, 0), 0);
    EXPECT_FALSE(picture.AlphaChannelOpt()->Full());
}

TEST(SoftShadow, ShinesThroughHalfTransparentParts) {
    TPXBitmap picture(9, 1, px24RGB, clRed, 100);
    TSoftShadowOptions options;
    options.AdaptSize = false;
    // Without offset or radius the shadow lies exactly beneath the picture.
    ApplySoftShadow(picture, {0, 0, 0, Blue}, options);
    // The red of the picture is mixed with the blue shadow below it, which has the same alpha.
    const int under = (155 * 255) / 255, red = (155 * under + 100 * 255) / 255;
    // In numbers, this is blue 60 and red 194. The alpha below is 100 + 60 = 160.
    EXPECT_EQ(picture.Pixels(4, 0), (TRGB{uint8_t(155 * 100 / 255), 0, uint8_t(red)}));
    EXPECT_EQ(picture.Alpha(4, 0), 100 + 155 * 100 / 255);
    // A weak shadow is equally weak under the shape and beside it.
    TPXBitmap edge(9, 1, px24RGB, clRed, 100);
    // The shadow's alpha falls from 100 to 50, of which 155 * 50 / 255 = 30 is added, so the
    // result is 130.
    options.Intensity = 50;
    ApplySoftShadow(edge, {0, 0, 0, Blue}, options);
    EXPECT_EQ(edge.Alpha(4, 0), 100 + 155 * 50 / 255);
    options.Intensity = 100;
    // The pixels are too faint to count as part of the shape, so that only the shadow is visible.
    TPXBitmap faint(9, 1, px24RGB, clRed, 100);
    options.AlphaThreshold = 128;
    ApplySoftShadow(faint, {0, 0, 0, Blue}, options);
    EXPECT_EQ(faint.Pixels(4, 0), Blue);
    EXPECT_EQ(faint.Alpha(4, 0), 100);
}

TEST(InnerShadow, DarkensTheSideThatTheLightComesFrom) {
    for (TPXPixelFormat format : {px24RGB, px32RGB}) {
        TPXBitmap picture;
        DrawSquare(picture, format);
        // An offset of (2,2) darkens two columns at the left and two rows at the top, that is 10
        // and 11. (12,12) is the first pixel that stays red.
        ApplyInnerShadow(picture, {2, 2, 0, {}});
        EXPECT_EQ(picture.Pixels(11, 15), TRGB{});
        EXPECT_EQ(picture.Pixels(15, 11), TRGB{});
        EXPECT_EQ(picture.Pixels(12, 12), Red);
        EXPECT_EQ(picture.Pixels(19, 19), Red);
        EXPECT_EQ(picture.Alpha(11, 15), 255);
        // The first shadow is painted into the picture, so the square is drawn anew before the
        // white one.
        DrawSquare(picture, format);
        ApplyInnerShadow(picture, {2, 2, 0, {255, 255, 255}});
        EXPECT_EQ(picture.Pixels(11, 15), (TRGB{255, 255, 255}));
    }
}

TEST(Shadows, OfReducedMasksAreTheSame) {
    for (const bool isInner : {false, true}) {
        // Neither side is a multiple of 4, so the reduced mask has incomplete blocks at the right
        // and the bottom.
        TPXBitmap whole(601, 403, clRed), reduced(whole);
        for (auto [bitmap, reduction] : {std::pair(&whole, 1), std::pair(&reduced, 4)})
            if (isInner)
                ApplyInnerShadow(*bitmap, {8, 0, 20, {}, reduction});
            else
                ApplySoftShadow(*bitmap, {8, 0, 20, {}, reduction}, {});
        // An inner shadow lowers the red of an opaque picture, while a soft one shows in the alpha
        // of the added margin.
        const auto strength = [=](TPXBitmap& bitmap, int x, int y) {
            return isInner ? bitmap.Pixels(x, y).r : bitmap.Alpha(x, y);
        };
        int most = 0;
        for (int y = 0; y < whole.Height(); ++y)
            for (int x = 0; x < whole.Width(); ++x)
                most = std::max(most, std::abs(strength(whole, x, y) - strength(reduced, x, y)));
        EXPECT_LE(most, 3) << isInner;
        EXPECT_EQ(reduced.Pixels(whole.Width() / 2, whole.Height() / 2), Red);
    }
}

TEST(Shadows, OfTheComponentKnowTheirCorners) {
    // Dark is the outermost pixel of the shadow in its corner: the square from 10 to 19, moved by
    // two pixels to the top left, begins at (8,8). Clear is its counterpart in the opposite
    // corner.
    struct {
        TPXShadowPosition Position;
        TPoint Dark, Clear;
    } cases[] = {{pxspTopLeft, {8, 8}, {21, 21}},
                 {pxspTopRight, {21, 8}, {8, 21}},
                 {pxspBottomLeft, {8, 21}, {21, 8}},
                 {pxspBottomRight, {21, 21}, {8, 8}}};
    for (const auto& c : cases) {
        TPXBitmap picture;
        DrawSquare(picture, px24RGB);
        TPixolanProc proc(picture);
        proc.AddSoftShadow(0, -2, c.Position, false);
        EXPECT_EQ(picture.Alpha(c.Dark.X, c.Dark.Y), 255) << c.Position;
        EXPECT_EQ(picture.Alpha(c.Clear.X, c.Clear.Y), 0) << c.Position;
    }
}

}
