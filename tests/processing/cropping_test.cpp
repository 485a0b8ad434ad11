/*
 * Checks how content bounds are found and how bitmaps are cropped, straightened and given a new
 * canvas. Bounds come back as a TRect whose Right and Bottom are still inside the content, and
 * negative values there mean that nothing was found. Crop takes such inclusive frames as well,
 * optionally turned by an angle, or four corner points. Places outside the old picture become
 * transparent unless a colour is given.
 */
#include "processing/geometry/cropping.h"

#include <cmath>

#include "pictures.h"

namespace pixolan {

TEST(Cropping, FindsContentOnAPage) {
    TPXBitmap page(200, 100, clWhite);
    TRGB white{255, 255, 255};
    TRect none = FindAutoCropBounds(page, white, 0, 0);
    EXPECT_LT(none.Right, 0);
    EXPECT_LT(none.Bottom, 0);
    EXPECT_TRUE(page.AutoCrop(0, clWhite, 0).Right < 0 && page.IsSize(200, 100));

    page.FillRect(50, 40, 59, 49, clBlack);
    EXPECT_EQ(FindAutoCropBounds(page, white, 0, 0), (TRect{50, 40, 59, 49}));
    // Differs from white by 5, which the tolerance of 5 in the next search just covers.
    page.SetPixels(3, 95, {250, 250, 250}); // dust
    EXPECT_EQ(FindAutoCropBounds(page, white, 5, 0), (TRect{50, 40, 59, 49}));
    page.SetPixelFormat(px8g);
    EXPECT_EQ(FindAutoCropBounds(page, white, 5, 0), (TRect{50, 40, 59, 49}));
}

TEST(Cropping, InnerScanMovesEdgesThatAreMostlyBackground) {
    // The top row has 11 pixels, but the share is computed from 10.
    for (int background : {5, 6}) {
        TPXBitmap image(11, 11, clBlack);
        image.FillRect(0, 0, background - 1, 0, clWhite);
        // 5 of 10 is exactly the share of 0.5 and keeps the row; 6 of 10 exceeds it and moves the
        // edge.
        EXPECT_EQ(FindInnerCropBounds(image, {255, 255, 255}, 0, 0.5).Top, background == 6 ? 1 : 0);
    }
    // With a width of 1 that count would be 0, so the share cannot be computed; the frame must
    // stay whole.
    TPXBitmap line(1, 5, clWhite);
    EXPECT_EQ(FindInnerCropBounds(line, {255, 255, 255}, 0, 0.5), (TRect{0, 0, 0, 4}));
}

TEST(Cropping, AlphaBounds) {
    TPXBitmap image(20, 20, clRed);
    EXPECT_EQ(GetAlphaBoundingRect(image, 0), (TRect{0, 0, 19, 19}));
    image.AlphaFill(0);
    EXPECT_LT(GetAlphaBoundingRect(image, 0).Right, 0);
    EXPECT_FALSE(image.CropAlpha(100));
    image.AlphaFillRect(3, 4, 7, 8, 255);
    EXPECT_TRUE(image.CropAlpha(100));
    EXPECT_TRUE(image.IsSize(5, 5));
}

TEST(Cropping, BeyondTheImage) {
    TPXBitmap image(10, 10, clBlue), open(10, 10, clBlue);
    // From -2 to 11 inclusive makes 14 pixels. The old image then fills 2 to 11, and 12 is the
    // first new column behind it.
    image.Crop(-2, -2, 11, 11, clRed);
    ASSERT_TRUE(image.IsSize(14, 14));
    EXPECT_EQ(image.Pixels(1, 5).ToColor(), clRed);
    EXPECT_EQ(image.Pixels(2, 2).ToColor(), clBlue);
    EXPECT_EQ(image.Pixels(12, 12).ToColor(), clRed);
    open.Crop(-2, 0, 9, 9);
    EXPECT_EQ(open.Alpha(1, 3), 0);
    EXPECT_EQ(open.Alpha(2, 3), 255);
}

// Cropping to a quadrilateral with upright sides equals a plain crop. A turned rectangle comes out upright.
TEST(Cropping, StraightensWhatIsTurned) {
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    TPXBitmap part(photo), plain(photo), turned(photo);
    // Corner points lie on pixel borders, so 10 to 60 covers the same 50 columns as the inclusive
    // frame 10 to 59.
    std::array<TDPoint, 4> corners{TDPoint(10, 5), TDPoint(60, 5), TDPoint(60, 45), TDPoint(10, 45)};
    part.Crop(corners);
    plain.Crop(10, 5, 59, 44);
    EXPECT_LE(LargestDifference(part, plain), 1);

    turned.Rotate(20, pxrBilinear, clWhite);
    // Turning enlarges the bitmap around its centre, so the frame moves by half of the growth.
    // Dropping the fractions can misplace it by part of a pixel, hence only the mean difference is
    // limited.
    double shiftX = (turned.Width() - photo.Width()) / 2.0, shiftY = (turned.Height() - photo.Height()) / 2.0;
    turned.Crop(TRect{int(20 + shiftX), int(20 + shiftY), int(75 + shiftX), int(43 + shiftY)}, 20,
                pxrBilinear);
    ASSERT_TRUE(turned.IsSize(56, 24));
    EXPECT_FALSE(turned.HasAlphaChannel());
    int sum = 0;
    for (int y = 0; y < 24; ++y)
        for (int x = 0; x < 56; ++x)
            sum += std::abs(turned.Pixels(x, y).g - photo.Pixels(x + 20, y + 20).g);
    EXPECT_LT(sum / (56 * 24), 8);

    TPXBitmap untouched(photo);
    // All four points lie on one diagonal and enclose no area, so the crop must do nothing.
    std::array<TDPoint, 4> line{TDPoint(0, 0), TDPoint(10, 10), TDPoint(20, 20), TDPoint(30, 30)};
    untouched.Crop(line);
    EXPECT_EQ(LargestDifference(untouched, photo), 0);
}

// A photograph that is straightened and cropped exactly at its edges must not get transparent corners.
TEST(Cropping, OnlyWhatLiesBesideThePictureIsTransparent) {
    for (const auto mode : {pxrNone, pxrFast, pxrBilinear, pxrBicubic})
        for (int angle = 1; angle < 180; angle += 4) {
            SCOPED_TRACE(testing::Message() << angle << " degrees, mode " << int(mode));
            // The turned 40 x 20 frame reaches 20c + 10s to the left of its centre and 20s + 10c
            // above it. At 1 degree these are 20.17 and 10.35, rounded up to 21 and 11, so left
            // and top are both 1.
            const double c = std::abs(std::cos(angle * std::acos(-1) / 180)), s = std::sqrt(1 - c * c);
            // The first frame, when turned, touches the left and the upper edge of the picture.
            const int left = int(std::ceil(20 * c + 10 * s)) - 20, top = int(std::ceil(20 * s + 10 * c)) - 10;
            TPXBitmap picture(80, 80, clRed), beside(picture);
            picture.Crop(TRect{left, top, left + 39, top + 19}, angle, mode);
            EXPECT_TRUE(picture.Equals(TPXBitmap(40, 20, clRed)));
            // Rounding up left less than one pixel of room, so 3 pixels further left the frame
            // sticks out.
            beside.Crop(TRect{left - 3, top, left + 36, top + 19}, angle, mode);
            EXPECT_TRUE(beside.HasAlphaChannel());
        }
    for (const TPXPixelFormat format : {px24RGB, px48RGB}) { // a fax is cropped by its corners
        TPXBitmap fax(80, 80, format, clRed);
        fax.AlphaChannel();
        // Each corner lies on a different edge of the picture, so the crop uses it to the very
        // border without leaving it.
        fax.Crop(std::array{TDPoint(30.2, 0), TDPoint(80, 50.3), TDPoint(50, 80), TDPoint(0, 29.6)});
        EXPECT_FALSE(fax.HasAlphaChannel(true));
        fax.SetPixelFormat(px24RGB);
        EXPECT_TRUE(fax.Equals(TPXBitmap(fax.Width(), fax.Height(), clRed)));
    }
}

TEST(Canvas, ResizeAlignsTheContent) {
    struct TCase {
        int Width;
        TPXHAlign Align;
        int First, Last; // visible columns of the old image; At is the new place of the first one
        int At;
    };
    for (TCase c : {TCase{20, pxhCenter, 0, 9, 5}, TCase{20, pxhRight, 0, 9, 10}, TCase{6, pxhRight, 4, 9, 0},
                    TCase{6, pxhCenter, 2, 7, 0}, TCase{6, pxhLeft, 0, 5, 0}}) {
        TPXBitmap image(10, 4, px24RGB, clBlack);
        // The first member of TRGB is blue, so blue holds the old column number and shows where a
        // column went. Narrowing 10 columns to 6 around the centre drops 2 on each side and keeps
        // 2 to 7.
        for (int x = 0; x < 10; ++x)
            image.SetPixels(x, 1, {uint8_t(x), 0, 200});
        image.Resize(c.Width, 4, clWhite, 255, c.Align, pxvTop);
        ASSERT_EQ(image.Width(), c.Width);
        EXPECT_EQ(image.Pixels(c.At, 1).b, c.First);
        EXPECT_EQ(image.Pixels(c.At + c.Last - c.First, 1).b, c.Last);
        if (c.At > 0) {
            EXPECT_EQ(image.Pixels(c.At - 1, 1), (TRGB{255, 255, 255}));
        }
    }
    TPXBitmap image(10, 10, clRed);
    image.Resize(20, 20, clNone);
    EXPECT_EQ(image.Alpha(9, 9), 255);
    EXPECT_EQ(image.Alpha(10, 9), 0);
    EXPECT_FALSE(image.AlphaChannel()->Full());
    // Positive borders add and negative ones cut: 20 + 2 = 22 wide, 20 - 5 = 15 high.
    image.ResizeBorders(2, 0, 0, -5, clBlack);
    EXPECT_TRUE(image.IsSize(22, 15));
    EXPECT_THROW(image.Resize(-1, 4), EPXException);
}

}
