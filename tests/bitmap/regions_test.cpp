// Tests regions of an image that are drawn on, moved, cut off or filled with a shape.
#include <gtest/gtest.h>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"

namespace pixolan {
namespace {

// Builds the same image for the same arguments, so a second call serves as the untouched original.
// Bytes wrap around at 256, which gives neighbouring pixels different values.
std::unique_ptr<TPXBitmap> Pattern(TPXPixelFormat format, bool withAlpha) {
    auto image = std::make_unique<TPXBitmap>(9, 9, format);
    for (int y = 0; y < 9; ++y)
        for (int i = 0; i < image->RowLen(); ++i)
            image->Scanline(y)[i] = uint8_t(y * 37 + i * 11);
    for (int i = 0; i < image->PaletteLength(); ++i)
        image->SetPalette(i, {uint8_t(i), uint8_t(i * 7), uint8_t(255 - i)});
    // A 32-bit image can keep alpha in its own fourth byte. The other formats get a separate
    // channel that runs from 0 on the left to 255 on the right.
    if (withAlpha && format == px32RGB)
        image->SetAlphaLocation(iaRGBA);
    else if (withAlpha)
        image->AlphaFill(0, 255, gdHorizontal);
    return image;
}

TEST(Regions, OnlyWhatIsDrawnChanges) {
    for (TPXPixelFormat format : {px1g, px8p, px8g, px16g, px24RGB, pxCMYK, px48RGB, pxCIELab, px32RGB})
        for (bool withAlpha : {false, true})
            for (bool compositing : {false, true}) {
                SCOPED_TRACE(testing::Message() << int(format) << " " << withAlpha << " " << compositing);
                const auto image = Pattern(format, withAlpha), original = Pattern(format, withAlpha);
                // The regions are released at once without any drawing. As they hand their content
                // back on release, this shows that the way there and back loses nothing, even
                // where a region reaches over the edge.
                image->CreateROICanvas({-3, -3, 5, 5}, true, true, compositing).reset();
                image->CreateROIBitmap({4, -2, 12, 6}, pxNull, compositing).reset();
                EXPECT_TRUE(image->Equals(*original));

                // An image with a palette can only show its entries exactly, so one of them is
                // drawn.
                const TRGB color = format == px8p ? image->Palette(200) : TRGB{255, 255, 255};
                // The region starts at -3, so its pixel (5, 4) is (2, 1) in the image. The
                // temporary region ends with this statement, which brings the pixel back before
                // the checks.
                image->CreateROIBitmap({-3, -3, 5, 5}, px24RGB, compositing)->SetPixels(5, 4, color);
                EXPECT_NEAR(image->Pixels(2, 1).g, color.g, 2);
                EXPECT_EQ(image->Pixels(3, 1), original->Pixels(3, 1));
            }
}

TEST(Regions, AChannelBesideAFourthByteChangesOnlyWhereSomethingIsDrawn) {
    TPXBitmap image(9, 9, px32RGB);
    image.Fill(TRGBA{10, 20, 30, 255});
    // The image now has alpha twice: 255 in the fourth bytes and 40 in a channel beside them.
    // Pixel (2, 2) of the region is (3, 3) in the image, and only there may the channel take over
    // the drawn 255.
    image.AlphaFill(40);
    image.CreateROIBitmap({1, 1, 6, 6})->SetPixels_px32RGB(2, 2, {0, 0, 200, 255});
    EXPECT_EQ(image.Alpha(3, 3), 255);
    EXPECT_EQ(image.Alpha(4, 3), 40);
}

TEST(Regions, ACanvasDrawsInTheCoordinatesOfTheImage) {
    TPXBitmap image(20, 20, clBlack);
    {
        // The rectangle starts at 0, not at 10, yet fills pixels of the region: the canvas counts
        // from the image's origin. Column 14 lies right of the rectangle and column 9 outside the
        // region. The block ends the canvas before the pixels are read.
        auto canvas = image.CreateROICanvas({10, 10, 14, 14}, false);
        canvas->Brush().SetColor(clRed);
        canvas->FillRect(TRect{0, 0, 13, 20});
    }
    EXPECT_EQ(image.Pixels(10, 14).ToColor(), clRed);
    EXPECT_EQ(image.Pixels(14, 12).ToColor(), clBlack);
    EXPECT_EQ(image.Pixels(9, 12).ToColor(), clBlack);
}

TEST(Regions, MovingLeavesTheBackgroundBehind) {
    const auto image = Pattern(px24RGB, false), original = Pattern(px24RGB, false);
    // Both corners are included, so 4 by 4 pixels move by 2 and (3, 3) arrives at (5, 5). Source
    // and target overlap at (2, 2), where the moved pixel must win over the red background.
    image->MoveRegion(0, 0, 3, 3, 2, 2, clRed, true);
    EXPECT_EQ(image->Pixels(1, 1).ToColor(), clRed);
    EXPECT_EQ(image->Pixels(2, 2), original->Pixels(0, 0));
    EXPECT_EQ(image->Pixels(5, 5), original->Pixels(3, 3));
}

TEST(Regions, AShapeWithAlphaIsTransparentAround) {
    TPXBitmap image;
    image.FillWithShape(pxsEllipse, 20, 20, clNone, 0, clRed, true);
    EXPECT_EQ(image.Pixels(10, 10).ToColor(), clRed);
    EXPECT_EQ(image.Alpha(10, 10), 255);
    EXPECT_EQ(image.Alpha(0, 0), 0);
}

TEST(Regions, ImpossibleCutsDoNoHarm) {
    TPXBitmap image(12, 12, clRed);
    // The two cuts would take 14 of the 12 columns. The call raises before anything has changed.
    EXPECT_THROW(image.ResizeBorders(-4, 0, -10, 0), EPXException);
    EXPECT_EQ(image.Width(), 12);
    const TDPoint crossed[] = {{10, 11}, {2, 2}, {5, 1}, {2, 7}}; // the transformation goes through infinity
    image.Crop(crossed);
    EXPECT_FALSE(image.IsEmpty());
}

}

}
