// Converts every pixel format into every other.
#include <gtest/gtest.h>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {
namespace {

constexpr TPXPixelFormat Formats[] = {px1g,  px8p,   px8g,    px16g,    px24RGB,
                                      px32f, pxCMYK, px48RGB, pxCIELab, px32RGB};

// With the profile of a press, ink has no pure black.
struct TPlainInks {
    // The member initializer runs before the constructor body, so Before still sees the caller's
    // setting. The destructor puts it back even when an ASSERT leaves the test early.
    bool Before = PXGlobalSettings().UseCMYKProfile();
    TPlainInks() { PXGlobalSettings().SetUseCMYKProfile(false); }
    ~TPlainInks() { PXGlobalSettings().SetUseCMYKProfile(Before); }
};

TEST(Conversion, BlackAndWhiteSurviveEveryPair) {
    TPlainInks inks;
    for (TPXDitherMethod method : {pxThreshold, pxOrdered})
        for (TPXPixelFormat from : Formats)
            for (TPXPixelFormat to : Formats) {
                // SetPixelFormat changes the image in place, so each pair starts from a fresh one.
                // FillRect includes its last corner: columns 0 to 7 and rows 0 to 8 turn white,
                // and the right half stays black.
                TPXBitmap image(16, 9, px24RGB, clBlack);
                image.FillRect(0, 0, 7, 8, clWhite);
                image.SetDefaultDitherMethod(method);
                image.SetPixelFormat(from);
                image.SetPixelFormat(to);
                ASSERT_EQ(image.PixelFormat(), to);
                for (int y = 0; y < 9; ++y)
                    for (int x = 0; x < 16; ++x) {
                        TRGB pixel = image.Pixels(x, y);
                        int expected = x < 8 ? 255 : 0;
                        ASSERT_NEAR(pixel.b, expected, 2) << from << " to " << to;
                        ASSERT_NEAR(pixel.g, expected, 2) << from << " to " << to;
                        ASSERT_NEAR(pixel.r, expected, 2) << from << " to " << to;
                    }
            }
}

TEST(Conversion, GreyOfRedInEachDepth) {
    auto converted = [](TPXPixelFormat format) {
        auto image = std::make_unique<TPXBitmap>(1, 1, px24RGB, clRed);
        image->SetPixelFormat(format);
        return image;
    };
    EXPECT_EQ(converted(px8g)->Pixels_px8(0, 0), 53);
    // The depths don't hold one value on three scales: 53 / 255 is about 0.208, 13893 / 65535
    // about 0.212, and the float is 0.2126. Each depth therefore needs its own expected number.
    EXPECT_EQ(converted(px16g)->Pixels_px16g(0, 0), 13893);
    EXPECT_FLOAT_EQ(converted(px32f)->Pixels_px32f(0, 0), 0.2126f);
    EXPECT_EQ(converted(px48RGB)->Pixels_px48RGB(0, 0), (TRGB48{65535, 0, 0}));
    EXPECT_EQ(converted(px32RGB)->Pixels_px32RGB(0, 0), (TRGBA{0, 0, 255, 255}));
}

TEST(Conversion, FloatsBeyondTheRangeAreClamped) {
    // Without clamping, 1.004 would scale to about 65797 and wrap to 261 in 16 bits, which is
    // nearly black. 3e9 doesn't even fit a signed 32-bit integer, and -5 tests the lower end.
    for (float sample : {1.004f, 3e9f, -5.0f}) {
        TPXBitmap image(1, 1, px32f, double(sample));
        image.SetPixelFormat(px16g);
        EXPECT_EQ(image.Pixels_px16g(0, 0), sample > 0 ? 65535 : 0);
    }
}

TEST(Conversion, GreyImagesAreSeenThroughTheirWindow) {
    TPXBitmap image(4, 1, px8g);
    // The window from 50 to 150 is stretched to the range from 0 to 255: (100 - 50) / 100 * 255 =
    // 127.5, rounded to 128. The sample 200 lies above the white value and stops at 255.
    const uint8_t samples[] = {50, 100, 150, 200}, expected[] = {0, 128, 255, 255};
    std::copy_n(samples, 4, image.Scanline(0));
    image.SetBlackValue(50);
    image.SetWhiteValue(150);
    image.SetPixelFormat(px24RGB);
    for (int x = 0; x < 4; ++x)
        EXPECT_EQ(image.Pixels(x, 0).r, expected[x]);
    // The window is now part of the pixels, so the conversion has to clear it. Otherwise it would
    // be applied a second time on display.
    EXPECT_EQ(image.WhiteValue(), 0);
}

TEST(Conversion, APictureLooksTheSameInEveryFormatThroughItsWindow) {
    TPlainInks inks;
    const auto shown = [](const TPXBitmap& picture) {
        TBitmap bitmap;
        picture.AssignTo(bitmap);
        std::vector<int> greys;
        for (int x = 0; x < picture.Width(); ++x)
            greys.push_back(qGreen(bitmap.AsImage().pixel(x, 0)));
        return greys;
    };
    const std::pair<TPXPixelFormat, double> windowed[] = {
        {px8g, 255}, {px16g, 65535}, {px32f, 1}, {px24RGB, 255}, {px48RGB, 65535}};
    for (const auto& [from, white] : windowed)
        for (const TPXPixelFormat to : {px8g, px16g, px24RGB, px48RGB, px32RGB, pxCMYK}) {
            TPXBitmap image(5, 1, px24RGB);
            for (int x = 0; x < 5; ++x)
                image.Row<TRGB>(0)[x] = {uint8_t(x * 60), uint8_t(x * 60), uint8_t(x * 60)};
            image.SetPixelFormat(from);
            // On the 8-bit scale the window runs from 63.75 to 191.25, so the greys 0, 60, 120,
            // 180 and 240 are shown as about 0, 0, 112, 232 and 255.
            image.SetBlackValue(white * 0.25);
            image.SetWhiteValue(white * 0.75);
            const std::vector<int> before = shown(image);
            EXPECT_EQ(before.front(), 0);
            EXPECT_EQ(before.back(), 255);
            image.SetPixelFormat(to);
            const std::vector<int> after = shown(image);
            for (size_t x = 0; x < 5; ++x)
                EXPECT_NEAR(after[x], before[x], 2) << from << " to " << to << " at " << x;
        }
}

TEST(Conversion, InksGetTheColoursOfTheirProfileInEveryBand) {
    TPXBitmap inks(640, 400, px24RGB, clTeal);
    inks.SetPixelFormat(pxCMYK);
    for (int round = 0; round < 6; ++round) {
        TPXBitmap picture(inks);
        picture.ColorProfile().Assign_CMYKProfile(); // a new profile that hasn't converted anything yet
        picture.SetPixelFormat(px24RGB);
        const TRGB first = picture.Row<TRGB>(0)[0];
        // The last column of each row is compared with the first pixel of the image, so rows that
        // were converted with other colours are found wherever they start.
        for (int y = 0; y < picture.Height(); ++y)
            ASSERT_EQ(picture.Row<TRGB>(y)[639], first) << y;
    }
}

TEST(Conversion, KeepsTheAlphaAndLeavesTheSourceAlone) {
    TPXBitmap source(3, 3, px48RGB);
    source.SetAlpha(1, 1, 99);
    TPXBitmap target(3, 3, pxCIELab);
    QByteArray before = source.GetHash(QCryptographicHash::Md5, 0, true);
    target.CopyAndConvertFormat(source);
    EXPECT_EQ(target.Alpha(1, 1), 99);
    EXPECT_EQ(source.GetHash(QCryptographicHash::Md5, 0, true), before);
    source.SetPixelFormat(px8g);
    EXPECT_EQ(source.Alpha(1, 1), 99);
}

TEST(Conversion, AlphaInsideThePixelsMovesOut) {
    TPXBitmap image(1, 1, px32RGB);
    image.Row<TRGBA>(0)[0] = {1, 2, 3, 40};
    image.SetAlphaLocation(iaRGBA);
    // The alpha lies in the fourth byte of each pixel here, so there is no separate channel yet.
    // px24RGB has no such byte, which forces the conversion to create one.
    EXPECT_FALSE(image.HasAlphaChannel());
    image.SetPixelFormat(px24RGB);
    EXPECT_EQ(image.AlphaLocation(), iaAlphaChannel);
    EXPECT_EQ(image.Alpha(0, 0), 40);
    image.SetAlphaLocation(iaRGBA);
    EXPECT_EQ(image.Row<TRGBA>(0)[0], (TRGBA{1, 2, 3, 40}));
}

TEST(Conversion, CheckFormatTakesTheNearestAllowed) {
    // Keeping colour goes before a small size: px8p becomes px24RGB and not px1g. Without a colour
    // format to choose, px48RGB takes the deeper grey. An empty set leaves the image as it is.
    struct {
        TPXPixelFormat From;
        TPXPixelFormats Allowed;
        TPXPixelFormat To;
    } cases[] = {{px8p, {px24RGB, px1g}, px24RGB},
                 {px1g, {px24RGB, px8g}, px8g},
                 {px48RGB, {px8g, px16g}, px16g},
                 {px8g, {px1g, px32RGB}, px32RGB},
                 {px24RGB, {}, px24RGB}};
    for (const auto& c : cases) {
        TPXBitmap image(2, 2, c.From);
        EXPECT_EQ(image.CheckFormat(c.Allowed, false), c.Allowed.IsEmpty());
        EXPECT_TRUE(image.CheckFormat(c.Allowed, true));
        EXPECT_EQ(image.PixelFormat(), c.To);
    }
}

}

}
