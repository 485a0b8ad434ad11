// Tests fills, the alpha channel, tone settings and merging.
#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {
namespace {

// Colour records hold blue first, so clRed reads back as {0, 0, 255} and its fourth byte stays 0.
TEST(Fills, OfEachFormat) {
    TPXBitmap rgba(2, 2, px32RGB, clRed);
    EXPECT_EQ(rgba.Pixels_px32RGB(1, 1), (TRGBA{0, 0, 255, 0}));
    TPXBitmap image(2, 2, px24RGB);
    // A 24-bit pixel has no room for the fourth component, so the 128 has to turn up in the alpha
    // channel instead.
    image.Fill(TRGBA{10, 20, 30, 128});
    EXPECT_EQ(image.Pixels(1, 1), (TRGB{10, 20, 30}));
    EXPECT_EQ(image.Alpha(1, 1), 128);
    TPXBitmap floats(2, 2, px32f, 0.5);
    EXPECT_EQ(floats.Pixels_px32f(1, 1), 0.5f);
    // clNone is stored as white with alpha 0, so code that ignores the alpha channel still sees a
    // light background.
    TPXBitmap transparent(2, 2, px24RGB, clNone);
    EXPECT_EQ(transparent.Pixels(1, 1), (TRGB{255, 255, 255}));
    EXPECT_EQ(transparent.Alpha(1, 1), 0);
}

TEST(Fills, RectanglesIncludeTheirEdgesAndAreClipped) {
    for (TPXPixelFormat format : {px1g, px8g, px16g, px24RGB, px48RGB}) {
        TPXBitmap image(20, 20, format, 0);
        // Both corners belong to the rectangle: columns 3 to 12 and rows 4 to 5 give 10 * 2 = 20
        // pixels. With exclusive edges there would be 9.
        image.FillRect(3, 4, 12, 5, clWhite);
        int filled = 0;
        for (int y = 0; y < 20; ++y)
            for (int x = 0; x < 20; ++x)
                filled += image.Pixels(x, y) == TRGB{255, 255, 255};
        EXPECT_EQ(filled, 20) << format;
        image.FillRect(-5, -5, 1000, 1000, clWhite);
        EXPECT_EQ(image.Pixels(19, 19), (TRGB{255, 255, 255}));
    }
}

TEST(Fills, Gradients) {
    // With 256 columns for the values 0 to 255, each column must hold exactly its own x.
    TPXBitmap image(256, 3, px8g);
    image.GradientFill(0, 255, gdHorizontal);
    for (int x = 0; x < 256; ++x)
        EXPECT_EQ(image.Pixels_px8(x, 2), x);
    // Start and end column are the same, so there is no distance to interpolate over, and the
    // start value 77 wins over 99.
    image.GradientFillRect(5, 0, 5, 2, 77, 99, gdHorizontal); // a single column
    EXPECT_EQ(image.Pixels_px8(5, 1), 77);
}

TEST(Alpha, ComesOnDemandAndGoesWhenItSaysNothing) {
    TPXBitmap image(4, 4, px24RGB, clRed);
    EXPECT_FALSE(image.HasAlphaChannel());
    // Asking for an alpha value yields 255 and leaves a channel behind, which is why the order of
    // these checks matters. With true, HasAlphaChannel looks at the content too, and a channel of
    // nothing but 255 does not count. One pixel of 254 is enough to change that.
    EXPECT_EQ(image.Alpha(0, 0), 255);
    EXPECT_TRUE(image.HasAlphaChannel(false));
    EXPECT_FALSE(image.HasAlphaChannel(true));
    image.SetAlpha(3, 3, 254);
    EXPECT_TRUE(image.HasAlphaChannel(true));
    // The alpha channel is a bitmap itself, but has no alpha channel of its own.
    EXPECT_EQ(image.AlphaChannel()->AlphaChannel(), nullptr);
    image.AlphaFill(128, true);
    EXPECT_EQ(image.Alpha(0, 0), 128);
}

TEST(Alpha, RemovingItOntoABackground) {
    TPXBitmap image(1, 1, px24RGB, RGB(200, 100, 0), 128);
    image.RemoveAlphaChannel(true, clWhite);
    // Alpha 128 leaves 127/255 of the white background, which adds 127 to each channel. Blue is 0
    // + 127, green 100 * 128/255 + 127 = 177 and red 200 * 128/255 + 127 = 227.
    EXPECT_EQ(image.Pixels(0, 0), (TRGB{127, 177, 227}));
    EXPECT_FALSE(image.HasAlphaChannel());
}

TEST(Tone, SettingsBakedIntoThePixels) {
    TPXBitmap image(4, 1, px8g);
    const uint8_t samples[] = {50, 75, 100, 101}, stretched[] = {0, 128, 255, 255};
    std::copy_n(samples, 4, image.Scanline(0));
    image.AutoCalcBWValues();
    EXPECT_EQ(image.BlackValue(), 50);
    EXPECT_EQ(image.WhiteValue(), 101);
    // Lowering the white value from 101 to 100 leaves one sample beyond the range. 75 becomes (75
    // - 50) * 255 / 50 = 127.5, rounded to 128, and 101 is held at 255 instead of wrapping around.
    image.SetWhiteValue(100);
    image.StretchValues();
    EXPECT_TRUE(std::equal(stretched, stretched + 4, image.Scanline(0)));

    TPXBitmap color(1, 1, px24RGB, RGB(138, 140, 250));
    color.SetContrast(100);
    TPXBitmap shown(1, 1, px24RGB);
    // Drawing applies the contrast to the target, while FixContrast writes it into the image's own
    // pixels. The drawing has to come first, as afterwards it would only copy finished pixels.
    // Both ways must agree, including the clipping: red 138 becomes 238, but green 140 already
    // stops at 255.
    color.DrawToTPXBitmap(shown, 0, 0);
    color.FixContrast();
    EXPECT_EQ(color.Pixels(0, 0), (TRGB{255, 255, 238}));
    EXPECT_EQ(color.Pixels(0, 0), shown.Pixels(0, 0));

    // The range is entirely negative, so the smallest value must be mapped to 0 and the largest to
    // 1, whatever their signs.
    TPXBitmap floats(2, 1, px32f, -2);
    floats.SetPixels_px32f(1, 0, -1);
    floats.Normalize();
    EXPECT_EQ(floats.Pixels_px32f(0, 0), 0);
    EXPECT_EQ(floats.Pixels_px32f(1, 0), 1);
}

TEST(Merging, ColourAndAlphaOfBothImages) {
    // White is merged onto black. At half opacity an opaque lower pixel turns grey (128) and stays
    // opaque. A transparent lower pixel adds no colour, so the result keeps pure white and carries
    // the half in its alpha. A transparent upper pixel leaves the lower one as it was.
    struct {
        int UpperAlpha, LowerAlpha;
        double Opacity;
        int Grey, Alpha;
    } cases[] = {
        {255, 255, 1, 255, 255}, {255, 255, 0.5, 128, 255}, {255, 0, 0.5, 255, 128}, {0, 200, 1, 0, 200}};
    for (const auto& c : cases) {
        TPXBitmap upper(1, 1, px24RGB, clWhite), lower(1, 1, px24RGB, clBlack);
        upper.SetAlpha(0, 0, uint8_t(c.UpperAlpha));
        lower.SetAlpha(0, 0, uint8_t(c.LowerAlpha));
        lower.MergeWithAlpha(upper, 0, 0, -1, -1, 255, rfNone, pxlNormal, true, 0, 0, c.Opacity);
        EXPECT_EQ(lower.Pixels(0, 0).g, c.Grey) << c.UpperAlpha << " over " << c.LowerAlpha;
        EXPECT_EQ(lower.Alpha(0, 0), c.Alpha) << c.UpperAlpha << " over " << c.LowerAlpha;
    }
    TPXBitmap upper(4, 4, px24RGB, clWhite), lower(4, 4, px24RGB, clBlack);
    // At -3 only the last column of the upper image lands in the lower one, at x = 0, and at 2
    // only rows 2 and 3 are covered. The size of 100 is cut to what both images have.
    lower.MergeWithAlpha(upper, -3, 2, 100, 100, 255, rfNone, pxlNormal, false); // more than the picture has
    EXPECT_EQ(lower.Pixels(0, 3).g, 255);
    EXPECT_EQ(lower.Pixels(1, 3).g, 0);
    EXPECT_THROW(lower.MergeWithAlpha(TPXBitmap(1, 1, px8g), 0, 0), EPXException);
}

TEST(Content, Tests) {
    // A width of 17 leaves a single pixel in the third byte of each row, so the test for a blank
    // image also meets a partly used byte.
    TPXBitmap stripes(17, 3, px1g);
    EXPECT_TRUE(stripes.IsBlank());
    for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 17; x += 2)
            stripes.SetPixels_px1g(x, y, true);
    EXPECT_FALSE(stripes.IsBlank());
    TPXBitmap color(3, 3, px24RGB, RGB(10, 12, 10));
    EXPECT_TRUE(color.IsBlank());
    EXPECT_FALSE(color.IsGrayScale());
    // The channels 10, 12 and 10 differ by 2, which is just within this tolerance.
    EXPECT_TRUE(color.IsGrayScale(2));
    EXPECT_FALSE(color.IsAllBlack());
}

}

}
