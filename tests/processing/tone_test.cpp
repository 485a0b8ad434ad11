/*
 * Runs tone operations on small bitmaps and compares the pixels with colours worked out
 * beforehand. Changed fills a bitmap with one colour, lets an operation work on it through an
 * attached TPixolanProc and returns a pixel, so a case needs just a colour, a lambda and the
 * expected result. The tests of negatives and of 16-bit pictures need many levels at once and
 * build their bitmaps themselves.
 */
#include <cstdlib>
#include <numeric>

#include <gtest/gtest.h>

#include "processing/tone/tone.h"

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "processing/pixolanproc.h"
#include "processing/tone/hue_saturation.h"

using namespace pixolan;

namespace {

// Returns what an operation makes of one colour.
template <typename Operation>
TRGB Changed(TRGB color, Operation operation) {
    TPXBitmap bitmap;
    bitmap.Allocate(3, 2, px24RGB);
    for (int y = 0; y < 2; ++y)
        std::fill_n(bitmap.Row<TRGB>(y), 3, color);
    TPixolanProc proc;
    proc.SetAttachedPXBitmap(&bitmap);
    operation(proc);
    // The first and the last pixel must agree, so an operation that misses a row or the end of one
    // fails here, whatever colour the caller expects.
    EXPECT_EQ(bitmap.Row<TRGB>(0)[0], bitmap.Row<TRGB>(1)[2]);
    return bitmap.Row<TRGB>(1)[2];
}

constexpr TRGB someColor = CreateTRGB(10, 20, 30);

}

TEST(Tone, NeutralParametersKeepTheColour) {
    TRGB color = CreateTRGB(200, 100, 50);
    EXPECT_EQ(Changed(color, [](auto& p) { p.Contrast(0); }), color);
    EXPECT_EQ(Changed(color, [](auto& p) { p.Contrast3(0, 50); }), color);
    EXPECT_EQ(Changed(someColor, [](auto& p) { p.AdjustBrightnessContrastSaturation(0, 0, 0); }), someColor);
    EXPECT_EQ(Changed(color, [](auto& p) { p.Intensity(100, 101, 50, true); }), color);
    EXPECT_EQ(Changed(color, [](auto& p) { p.GammaCorrect(1, {pxcRed, pxcGreen, pxcBlue}); }), color);
    EXPECT_EQ(Changed(color, [](auto& p) { p.HSLvar(0, 0, 0); }), color);
    EXPECT_EQ(Changed(color, [](auto& p) { p.AdjustSaturation(0); }), color);
}

TEST(Tone, ChangesFollowTheirFormulas) {
    // 10 + 300 and 30 - 300 leave the range and stop at 255 and 0 instead of wrapping round.
    EXPECT_EQ(Changed(someColor, [](auto& p) { p.IntensityRGBAll(300, 0, -300); }), CreateTRGB(255, 20, 0));
    // The distance from 100 doubles: 110 becomes 120, 90 becomes 80, and 250 would reach 400 and
    // stops at 255.
    EXPECT_EQ(Changed(CreateTRGB(110, 90, 250), [](auto& p) { p.Contrast3(50, 0); }),
              CreateTRGB(120, 80, 255));
    // 255 * sqrt(64 / 255) is about 127.7, rounded to 128. Green and blue aren't listed and stay.
    EXPECT_EQ(Changed(CreateTRGB(64, 128, 255), [](auto& p) { p.GammaCorrect(2, {pxcRed}); }),
              CreateTRGB(128, 128, 255));
    EXPECT_EQ(Changed(CreateTRGB(100, 150, 200), [](auto& p) { p.Intensity(100, 200, 50, false); }),
              CreateTRGB(101, 201, 201));
    EXPECT_EQ(Changed(CreateTRGB(255, 0, 0), [](auto& p) { p.HSLvar(120, 0, 0); }), CreateTRGB(0, 255, 0));
    EXPECT_EQ(Changed(CreateTRGB(90, 90, 90), [](auto& p) { p.HSLvar(0, 50, 0); }), CreateTRGB(90, 90, 90));
    // Zero changes don't give the exact colour back here: the way to HSV and back moves 100 to 103
    // and 50 to 52.
    EXPECT_EQ(Changed(CreateTRGB(201, 100, 50), [](auto& p) { p.HSVvar(0, 0, 0); }),
              CreateTRGB(201, 103, 52));
    EXPECT_EQ(Changed(CreateTRGB(255, 0, 0), [](auto& p) { p.AdjustTint(180); }), CreateTRGB(0, 152, 152));
    EXPECT_EQ(Changed(CreateTRGB(255, 0, 0),
                      [](auto& p) {
                          p.AdjustTint(180, TPoint{0, 0});
                      }),
              CreateTRGB(255, 0, 0));
    // Black leaves just the tint: twice the depth of 100 on red, once on green and nothing on
    // blue.
    EXPECT_EQ(Changed(CreateTRGB(0, 0, 0), [](auto& p) { p.ConvertToSepia(100); }), CreateTRGB(200, 100, 0));
    // A plain mean would be 116. With weights of about 0.21, 0.71 and 0.08 the sum is 21 + 142 + 4
    // = 167.
    EXPECT_EQ(Changed(CreateTRGB(100, 200, 50), [](auto& p) { p.ConvertToGray(); }),
              CreateTRGB(167, 167, 167));
}

TEST(Tone, ANegativeChangesItsRegionOnlyAndTwiceGivesTheImageBack) {
    for (TPXPixelFormat format : {px1g, px8p, px8g, px16g, px24RGB, px48RGB, px32RGB}) {
        TPXBitmap bitmap;
        bitmap.Allocate(21, 3, format);
        for (int y = 0; y < 3; ++y)
            for (int64_t i = 0; i < bitmap.RowLen(); ++i)
                bitmap.Row<uint8_t>(y)[i] = uint8_t(i * 37 + y);
        TPXBitmap before;
        before.Assign(bitmap);
        // Columns 3 to 17 begin and end inside a byte of px1g, so the other bits of these bytes
        // must survive.
        const TRect region{3, 0, 18, 2};
        InvertBitmapColors(bitmap, region, {});
        // With px8p the pixels outside the region change too, as they share the palette with those
        // inside. An inverted level can't equal the old one, because 255 and 65535 are odd.
        for (int y = 0; y < 3; ++y)
            for (int x = 0; x < 21; ++x)
                EXPECT_EQ(bitmap.Pixels(x, y) != before.Pixels(x, y),
                          format == px8p || region.Contains({x, y}))
                    << "format " << int(format) << " at " << x << ", " << y;
        InvertBitmapColors(bitmap, region, {});
        EXPECT_EQ(bitmap.GetHash(QCryptographicHash::Md5), before.GetHash(QCryptographicHash::Md5));
    }
}

TEST(Tone, GammaWithoutChannelsTakesAllThree) {
    TPXBitmap image(2, 2, RGB(64, 64, 64));
    TPixolanProc(image).GammaCorrect(2, {});
    EXPECT_EQ(image.Pixels(0, 0), (TRGB{128, 128, 128}));
}

TEST(Tone, ADarkPictureOf16BitsIsSpreadWithAllItsLevels) {
    constexpr int Levels = 2000; // as many as 8 levels of 8 bits
    constexpr struct {
        const char* Name;
        void (*Run)(TPixolanProc&);
    } operations[] = {
        {"HistAutoEqualize", [](TPixolanProc& p) { p.HistAutoEqualize(); }},
        {"HistEqualize",
         [](TPixolanProc& p) {
             p.HistEqualize({}, {8, 8, 8});
         }},
        {"AdjustLevels", [](TPixolanProc& p) { p.AdjustLevels(0, 128, 8, 0, 255); }},
        {"AutoImageEnhance1", [](TPixolanProc& p) { p.AutoImageEnhance1(); }},
    };
    for (const TPXPixelFormat format : {px16g, px48RGB})
        for (const auto& operation : operations) {
            SCOPED_TRACE(testing::Message() << operation.Name << ": format " << int(format));
            TPXBitmap ramp;
            ramp.Allocate(Levels, 3, px16g);
            for (int y = 0; y < 3; ++y)
                std::iota(ramp.Row<uint16_t>(y), ramp.Row<uint16_t>(y) + Levels, uint16_t(0));
            ramp.SetPixelFormat(format);
            operation.Run(*std::make_unique<TPixolanProc>(ramp));
            EXPECT_EQ(ramp.PixelFormat(), px24RGB);
            int darkest = 255, lightest = 0, widestStep = 0;
            for (int x = 1; x < Levels; ++x) {
                const int grey = ramp.Pixels(x, 1).g;
                darkest = std::min(darkest, grey);
                lightest = std::max(lightest, grey);
                widestStep = std::max(widestStep, std::abs(grey - ramp.Pixels(x - 1, 1).g));
            }
            EXPECT_LT(darkest, 5);
            // AdjustLevels takes level 8 of 8 bits, about 2048 of 16 bits, as the new white, so
            // the lightest level, 1999, comes to about 248.
            EXPECT_GT(lightest, 245);
            // Had the ramp been cut to 8 bits first, its 8 levels would lie some 255 / 7 = 36
            // apart.
            EXPECT_LE(widestStep, 8);
        }
}
