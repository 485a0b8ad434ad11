/*
 * Checks colour conversions between packed integers, RGB, YCbCr, HSL, HSV and Lab, and the reading
 * and writing of colour text. Round trips run over a grid of colours and allow for rounding where
 * a model needs it, while fixed pairs pin down scales, byte order and the handling of bad input.
 */
#include "foundation/colors/color_spaces.h"

#include <gtest/gtest.h>

using namespace pixolan;

namespace {

constexpr TRGB red = CreateTRGB(255, 0, 0);
constexpr TRGB blue = CreateTRGB(0, 0, 255);

// Calls `check` for every combination of some levels, including 0 and 255.
template <typename Check>
void ForColours(Check check) {
    // 255 / 15 = 17 steps give 18 levels per channel, so check runs 18 * 18 * 18 = 5832 times.
    for (int r = 0; r < 256; r += 15)
        for (int g = 0; g < 256; g += 15)
            for (int b = 0; b < 256; b += 15)
                check(CreateTRGB(uint8_t(r), uint8_t(g), uint8_t(b)));
}

int Distance(TRGB a, TRGB b) {
    return std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)});
}

}

TEST(ColorSpaces, PackingKeepsChannelsApart) {
    EXPECT_EQ(ColorToTRGB(clRed), red);
    // TColor holds red in its lowest byte and blue in its third, the reverse of the ARGB and RGB
    // values below.
    EXPECT_EQ(TRGBToColor(red), 0x0000FF);
    EXPECT_EQ(ColorToARGB(clRed, 128), 0x80FF0000u);
    EXPECT_EQ(ColorToRGBValue(clRed), 0xFF0000u);
    EXPECT_EQ(RGBValueToTRGB(0x0000FF), blue);
    EXPECT_EQ(ColorSwapRB(clRed), clBlue);
    EXPECT_EQ(ColorToTRGB(clBtnFace), CreateTRGB(0xF0, 0xF0, 0xF0));
}

TEST(ColorSpaces, GreysStayNeutralInEveryModel) {
    for (int level = 0; level < 256; ++level) {
        TRGB grey = CreateTRGB(uint8_t(level), uint8_t(level), uint8_t(level));
        EXPECT_EQ(TRGBToYCbCr(grey), (TYCbCr{level, 128, 128}));
        EXPECT_EQ(YCbCrToTRGB({level, 128, 128}), grey);
        EXPECT_EQ(TRGBToHSL(grey).S, 0);
        TCIELab lab = TRGBToCIELab(grey);
        EXPECT_EQ(lab.a, 0) << level;
        EXPECT_EQ(lab.b, 0) << level;
    }
    // The lightness runs to 255 here, not to the 100 that is usual for Lab.
    EXPECT_EQ(TRGBToCIELab(CreateTRGB(255, 255, 255)).l, 255);
}

TEST(ColorSpaces, ConversionsLeadBack) {
    ForColours([](TRGB colour) {
        // HSL is kept in floating point and must return exactly; the other two models store whole
        // numbers and lose a little.
        EXPECT_EQ(HSLToTRGB(TRGBToHSL(colour)), colour);
        EXPECT_LE(Distance(YCbCrToTRGB(TRGBToYCbCr(colour)), colour), 3);
        EXPECT_LE(Distance(HSVToRGBBytes(RGBToHSVBytes(colour)), colour), 5);
    });
}

// The expected values come from another program, which uses profiles.
TEST(ColorSpaces, LabIsThatOfFiles) {
    const std::pair<TRGB, TCIELab> cases[] = {{CreateTRGB(90, 16, 254), {90, 69, -102}},
                                              {CreateTRGB(255, 0, 0), {138, 81, 70}},
                                              {CreateTRGB(0, 255, 0), {224, -79, 81}},
                                              {CreateTRGB(200, 160, 40), {174, 7, 63}},
                                              {CreateTRGB(12, 60, 30), {55, -23, 14}}};
    for (const auto& [color, expected] : cases) {
        const TCIELab lab = TRGBToCIELab(color);
        EXPECT_NEAR(lab.l, expected.l, 1);
        EXPECT_NEAR(lab.a, expected.a, 1);
        EXPECT_NEAR(lab.b, expected.b, 1);
        EXPECT_LE(Distance(CIELabToTRGB(expected), color), 14); // one step of a dark channel
    }
}

TEST(ColorSpaces, HueWrapsAndTiesGoToRed) {
    EXPECT_EQ(HSLToTRGB({0, 1, 0.5}), red);
    EXPECT_DOUBLE_EQ(TRGBToHSL(blue).H, 2.0 / 3);
    EXPECT_EQ(TRGBToHSV(CreateTRGB(255, 255, 0)).H, 60);
    // The hue wraps by whole turns, -10 + 360 = 350, and 100 must give the same as 99 for
    // saturation and value.
    EXPECT_EQ(HSVToTRGB({-10, 100, 100}), HSVToTRGB({350, 99, 99}));
    EXPECT_EQ(HSVToRGBBytes({360, 255, 255}), red);
}

TEST(ColorSpaces, ColourTextIsReadAndWritten) {
    // Short forms double each digit: #1A3 is red 11, green AA, blue 33, which TColor stores as
    // 0x33AA11. Text that can't be read yields the given default, here clLime.
    struct {
        const char* text;
        TColor color;
    } cases[] = {{"#FF0000", clRed},      {"#fff", clWhite},   {"\"none\"", clNone}, {"red", clRed},
                 {"Transparent", clNone}, {"#GG0000", clLime}, {"nonsense", clLime}, {"", clLime},
                 {"\"", clLime},          {"#1A3", 0x33AA11}};
    for (const auto& c : cases)
        EXPECT_EQ(HtmlToColor(c.text, clLime), c.color) << c.text;

    EXPECT_EQ(StringToColorDef("clRed", clLime), clRed);
    EXPECT_EQ(StringToColorDef("$00102030", clLime), 0x102030u);
    // -16777201 is 0xFF00000F as a signed 32-bit number, the system colour with index 15.
    EXPECT_EQ(StringToColorDef("-16777201", clLime), clBtnFace);
    EXPECT_EQ(StringToColorDef("$", clLime), clLime);
    EXPECT_EQ(ColorToHtml(0x0010FF, false), "#FF1000");
    EXPECT_EQ(ColorToHtml(clBtnFace, false), "#0F0000");
    EXPECT_EQ(ColorToHtml(clNone, true), "none");
}
