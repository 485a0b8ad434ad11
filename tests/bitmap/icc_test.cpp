/*
 * Checks colour conversion between profiles, for single pixels and for whole bitmaps, and the
 * conversion between CMYK and RGB with and without a profile. A TPXICC is first given a profile,
 * and then converts to another TPXICC with a pixel layout named for each side. It keeps a
 * transform between calls, which must not be used for another destination. Whether CMYK uses a
 * profile is a global setting, so the tests that change it put it back at the end.
 */
#include "bitmap/color_profile/icc.h"

#include <thread>

#include <QStandardPaths>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "platform/engines/color_management.h"
#include "platform/files/streams.h"

using namespace pixolan;

namespace {

// Remembers the global setting when it is made and restores it when it goes out of scope, also if
// a check leaves the test early. It must therefore be declared before the setting is changed.
struct TKeepUseCMYKProfile {
    bool Old = PXGlobalSettings().UseCMYKProfile();
    ~TKeepUseCMYKProfile() { PXGlobalSettings().SetUseCMYKProfile(Old); }
};

}

// The expected values were computed by transicc with the same profiles and intent.
TEST(ColorProfile, ConvertsRowsAsOthersDo) {
    TPXICC adobe, phone, screen, press, lab;
    adobe.Assign_AdobeRGB1998();
    phone.LoadFromBuffer(RGBProfile(0, {0.3127, 0.3290, 0.68, 0.32, 0.265, 0.69, 0.15, 0.06}));
    screen.Assign_sRGBProfile();
    press.Assign_CMYKProfile();
    lab.LoadFromFile(
        QStandardPaths::locate(QStandardPaths::GenericDataLocation, "color/icc/ghostscript/lab.icc"));
    ASSERT_TRUE(adobe.IsValid() && screen.IsValid());
    // Without a press profile the whole test is skipped, including the cases that use no inks.
    if (!press.IsValid())
        GTEST_SKIP() << "no press profile is installed";
    EXPECT_EQ(press.InputColorSpace(), "CMYK");
    EXPECT_EQ(adobe.Description(), "Adobe RGB (1998)");

    // Bytes stand in the order of the layout, so for BGR the last one is red. A 16-bit sample of
    // 200, 200 is 200 * 257, the same shade as 200 in 8 bits; with the high byte first, 200, 0 is
    // nearly the same. The two ink cases describe one colour: pxcmsCMYK counts down from 255, so
    // 204 is as much ink as 255 - 204 = 51 in pxcmsCMYK6, whose last two channels don't change the
    // result.
    const struct {
        const char* name;
        TPXICC& from;
        TPXICC& to;
        TPXCMSColorSpace input;
        TPXCMSColorSpace output;
        std::vector<int> pixel;
        std::vector<int> result;
    } cases[] = {
        {"to the screen", adobe, screen, pxcmsBGR, pxcmsBGR, {50, 100, 200}, {42, 100, 227}},
        {"from the screen", screen, adobe, pxcmsRGB, pxcmsBGR, {200, 100, 50}, {56, 100, 177}},
        {"from a phone", phone, screen, pxcmsBGR, pxcmsBGR, {50, 100, 200}, {31, 93, 215}},
        {"dark", phone, screen, pxcmsBGR, pxcmsBGR, {3, 16, 9}, {2, 16, 7}},
        {"too green for the screen", phone, screen, pxcmsBGR, pxcmsBGR, {61, 245, 27}, {0, 249, 0}},
        {"16 bits", screen, adobe, pxcmsRGB48, pxcmsBGR, {200, 200, 100, 100, 50, 50}, {56, 100, 177}},
        {"16 bits, high byte first",
         screen,
         adobe,
         pxcmsRGB48_SE,
         pxcmsBGR,
         {200, 0, 100, 0, 50, 0},
         {56, 100, 177}},
        {"inks", press, screen, pxcmsCMYK, pxcmsBGR, {204, 153, 102, 204}, {98, 133, 171}},
        {"six channels", press, screen, pxcmsCMYK6, pxcmsBGR, {51, 102, 153, 51, 9, 9}, {98, 133, 171}},
        {"to inks", screen, press, pxcmsBGR, pxcmsCMYK, {50, 100, 200}, {213, 64, 0, 242}},
        {"Lab", screen, lab, pxcmsBGR, pxcmsCIELab, {50, 100, 200}, {138, 38, 46}},
        {"neutral Lab", screen, lab, pxcmsBGR, pxcmsCIELab, {128, 128, 128}, {137, 0, 0}},
        {"from Lab", lab, screen, pxcmsCIELab, pxcmsBGR, {138, 38, 46}, {50, 100, 200}},
    };
    for (const auto& c : cases) {
        std::vector<uint8_t> pixel(c.pixel.begin(), c.pixel.end()), result(8);
        ASSERT_TRUE(c.from.Transform(c.to, c.input, c.output, pixel.data(), result.data(), 1)) << c.name;
        // The difference is taken as a signed byte because a and b of Lab can be negative: -1 is
        // stored as 255 and is still only one away from 0.
        for (size_t i = 0; i < c.result.size(); ++i)
            EXPECT_LE(std::abs(int8_t(result[i] - c.result[i])), 1)
                << c.name << " " << i << " " << int(result[i]);
    }
}

TEST(ColorProfile, AnEmptyOneConvertsNothing) {
    TPXICC screen, lab;
    screen.Assign_sRGBProfile();
    EXPECT_FALSE(lab.IsValid());
    // CheckTransform gives true even without a profile, so it doesn't tell whether InitTransform
    // will succeed.
    EXPECT_TRUE(lab.CheckTransform(pxcmsBGR));
    EXPECT_FALSE(lab.InitTransform(screen, pxcmsCIELab, pxcmsBGR));
}

TEST(ColorProfile, WholeBitmapsGetPixelsOfTheRightLength) {
    TPXICC adobe, screen;
    adobe.Assign_AdobeRGB1998();
    screen.Assign_sRGBProfile();
    TPXBitmap picture(5, 3, px24RGB, clRed), converted, deep(5, 3, px48RGB);
    // The empty target gets its size and format from the call. Full red of Adobe RGB lies beyond
    // that of sRGB and is clipped to pure red, which is why the last pixel can be compared with
    // the source below.
    ASSERT_TRUE(adobe.Apply(picture, pxcmsBGR, converted, pxcmsRGB48, screen));
    EXPECT_EQ(converted.PixelFormat(), px48RGB);
    EXPECT_EQ(QSize(converted.Width(), converted.Height()), QSize(5, 3));
    EXPECT_EQ(converted.Pixels(4, 2), picture.Pixels(4, 2));

    // Each of these calls names a layout of 6 bytes per pixel for a bitmap that has 3, as the
    // target or as the source. They must be refused before anything is written, and the picture
    // stays red.
    EXPECT_FALSE(adobe.Apply2(picture, pxcmsBGR, pxcmsRGB48, screen));
    EXPECT_FALSE(adobe.Apply(deep, pxcmsRGB48, picture, pxcmsRGB48, screen));
    EXPECT_FALSE(adobe.Apply(picture, pxcmsRGB48, deep, pxcmsRGB48, screen));
    EXPECT_EQ(picture.Pixels(4, 2).ToColor(), clRed);
}

TEST(ColorProfile, AnotherDestinationIsAnotherTransform) {
    TPXICC source, wide, screen;
    source.Assign_sRGBProfile();
    wide.Assign_AdobeRGB1998();
    screen.Assign_sRGBProfile();
    const TRGB green{0, 255, 0};
    TRGB asWide, asScreen;
    ASSERT_TRUE(source.Transform(wide, pxcmsBGR, pxcmsBGR, &green, &asWide, 1));
    // The source now holds a transform to the wide profile. If it were used again, red would be
    // about 144 here too, but green stays pure between two equal profiles.
    ASSERT_TRUE(source.Transform(screen, pxcmsBGR, pxcmsBGR, &green, &asScreen, 1));
    EXPECT_NEAR(asWide.r, 144, 2);
    EXPECT_LE(asScreen.r, 1);
    // IsApplied is false while a transform is held and true after it has been freed.
    EXPECT_FALSE(source.IsApplied());
    source.FreeTransform();
    EXPECT_TRUE(source.IsApplied());
}

TEST(ColorProfile, DamagedProfilesSayLessButHarmNobody) {
    TPXICC profile;
    profile.Assign_sRGBProfile();
    const QByteArray bytes = profile.Raw();
    // These two loops expect nothing of the values; they pass if no load crashes or throws. One
    // object is used throughout, so each load also has to cope with what the one before left
    // behind.
    for (int length = 0; length < bytes.size(); length += 7)
        profile.LoadFromBuffer(bytes.left(length));
    for (int at = 0; at < bytes.size() && at < 600; ++at) {
        QByteArray damaged = bytes;
        damaged[at] = char(0xFF);
        profile.LoadFromBuffer(damaged);
    }
    QByteArray manyTags = bytes;
    // The number of tags is stored with the high byte first in bytes 128 to 131, right after the
    // header.
    manyTags[130] = 0x03;
    manyTags[131] = char(0xE9); // 1001 tags
    profile.LoadFromBuffer(manyTags);
    EXPECT_TRUE(profile.Description().isEmpty());
    // The colour space is read from the header, so it is known even when the tags are not. Its
    // name has four characters, hence the space at the end.
    EXPECT_EQ(profile.InputColorSpace(), "RGB ");

    TMemoryStream stream;
    // A length of 2^30 bytes, far more than the stream holds. With `false` the length is read
    // first and the load must throw; with `true`, from position 4, the rest of the stream is the
    // profile.
    stream.WriteValue(int32_t(1 << 30));
    stream.WriteBytes(bytes);
    stream.SetPosition(0);
    EXPECT_THROW(profile.LoadFromStream(stream, false), std::exception);
    stream.SetPosition(4);
    profile.LoadFromStream(stream, true);
    EXPECT_EQ(profile.Raw(), bytes);
}

TEST(CMYK, PureInksWithoutAProfile) {
    TKeepUseCMYKProfile keep;
    PXGlobalSettings().SetUseCMYKProfile(false);
    const struct {
        TCMYK ink; // 255 means no ink
        TRGB color;
    } cases[] = {
        {{255, 255, 255, 255}, {255, 255, 255}}, {{255, 255, 255, 0}, {0, 0, 0}},
        {{0, 255, 255, 255}, {255, 255, 0}},     {{255, 0, 255, 255}, {255, 0, 255}},
        {{255, 255, 0, 255}, {0, 255, 255}},     {{0, 0, 255, 255}, {255, 0, 0}},
        {{255, 0, 0, 255}, {0, 0, 255}},         {{0, 255, 0, 255}, {0, 255, 0}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(ConvertCMYKToRGB(c.ink), c.color) << int(c.ink.c) << int(c.ink.m) << int(c.ink.y);
        EXPECT_EQ(ConvertRGBToCMYK(c.color), c.ink);
    }
    // Lays half of the new colour over the old one.
    const TCMYK black{255, 255, 255, 0};
    TRGB mixed{200, 100, 0};
    // Shares count in parts of 1 << 18, so this is one half: 200 becomes 200 * 131072 / 262144 =
    // 100 over black.
    const int half = 1 << 17;
    ConvertCMYKRowToRGB(&black, &mixed, 1, &half);
    EXPECT_EQ(mixed, (TRGB{100, 50, 0}));
}

TEST(CMYK, ManyThreadsMayBeTheFirst) {
    TKeepUseCMYKProfile keep;
    PXGlobalSettings().SetUseCMYKProfile(true);
    std::vector<TCMYK> row(5000, TCMYK{10, 100, 200, 230});
    // All results have their full size before the threads start, so each thread writes only to its
    // own row and no vector grows meanwhile.
    std::vector<std::vector<TRGB>> results(8, std::vector<TRGB>(row.size()));
    std::vector<std::thread> threads;
    for (auto& result : results)
        threads.emplace_back([&] { ConvertCMYKRowToRGB(row.data(), result.data(), int(row.size())); });
    for (std::thread& thread : threads)
        thread.join();
    // The rows are compared with each other and not with fixed colours, since the colours depend
    // on the profile that is installed.
    for (const auto& result : results)
        EXPECT_EQ(result, results[0]);
}
