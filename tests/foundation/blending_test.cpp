/*
 * Checks pixel blending by laying one colour over another and comparing the outcome with fixed
 * values. Equal channels let one number stand for a whole pixel, while unequal ones show which
 * pixel supplies which channel. The remaining tests cover modes that depend on the row or mix hue,
 * saturation and luminosity.
 */
#include "foundation/colors/blending.h"

#include <gtest/gtest.h>

#include "foundation/colors/color_spaces.h"

using namespace pixolan;

namespace {

// BlendPixel changes its second argument in place, so dst is taken by value and the changed copy
// returned.
TRGB Blend(TRGB src, TRGB dst, TPXRenderOperation op, int row = 0) {
    BlendPixel(src, dst, op, row);
    return dst;
}

TRGB Grey(int level) {
    return CreateTRGB(uint8_t(level), uint8_t(level), uint8_t(level));
}

}

TEST(Blending, EdgesOfTheChannelRules) {
    // Several results depend on dividing by 256 instead of 255: pxlMul of 255 and 255 gives 65025
    // / 256 = 254, and pxlOverlay of 255 over 127 gives 2 * 255 * 127 / 256 = 253. A zero source
    // in pxlDiv leaves the lower 77 as it is.
    struct {
        TPXRenderOperation op;
        int src, dst, result;
    } cases[] = {
        {pxlAdd, 200, 100, 255},         {pxlSub, 200, 100, 100},        {pxlDiv, 0, 77, 77},
        {pxlDiv, 255, 255, 1},           {pxlMul, 255, 255, 254},        {pxlScreen, 128, 128, 191},
        {pxlNegation, 255, 255, 0},      {pxlExclusion, 255, 255, 2},    {pxlOverlay, 255, 127, 253},
        {pxlHardLight, 127, 255, 253},   {pxlXFader, 255, 255, 254},     {pxlColorEdge, 255, 0, 255},
        {pxlColorBurn, 0, 255, 0},       {pxlInverseColorBurn, 9, 0, 0}, {pxlReflect, 255, 0, 255},
        {pxlGlow, 16, 254, 255},         {pxlFreeze, 0, 255, 0},         {pxlSubtractive, 128, 128, 0},
        {pxlSubtractive, 255, 255, 254}, {pxlInterpolation, 0, 0, 0},    {pxlInterpolation, 255, 255, 255},
        {pxlStamp, 0, 200, 0},           {pxlStamp, 255, 100, 255},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Blend(Grey(c.src), Grey(c.dst), c.op), Grey(c.result))
            << "operation " << int(c.op) << " of " << c.src << " over " << c.dst;
}

TEST(Blending, ChannelsAreTakenFromTheRightPixel) {
    TRGB src = CreateTRGB(10, 20, 30), dst = CreateTRGB(100, 150, 200);
    EXPECT_EQ(Blend(src, dst, pxlRed), CreateTRGB(10, 150, 200));
    EXPECT_EQ(Blend(src, dst, pxlStereoColor), CreateTRGB(100, 20, 30));
    EXPECT_EQ(Blend(src, dst, pxlStereoRedGreen), CreateTRGB(100, 20, 0));
    EXPECT_EQ(Blend(src, dst, pxlStereoBW), CreateTRGB(143, 18, 18));
    EXPECT_EQ(Blend(CreateTRGB(255, 0, 0), Grey(128), pxlSoftLight), CreateTRGB(180, 64, 64));
    // An operation number without a rule must leave the lower pixel unchanged.
    EXPECT_EQ(Blend(src, dst, TPXRenderOperation(45)), dst);
}

TEST(Blending, InterlacedStereoLooksAtTheRow) {
    TRGB src = Grey(1), dst = Grey(2);
    EXPECT_EQ(Blend(src, dst, pxlStereoEven, 0), src);
    EXPECT_EQ(Blend(src, dst, pxlStereoEven, 1), dst);
    EXPECT_EQ(Blend(src, dst, pxlStereoOdd, 0), dst);
    EXPECT_EQ(Blend(src, dst, pxlStereoOdd, 1), src);
}

// These are the colours that librsvg shows for the modes of these names.
TEST(Blending, HueSaturationColorAndLuminosityAreThoseOfOtherPrograms) {
    // In the first case the channels of Lower span 160 - 40 = 120 and Hue keeps that (161 - 40),
    // while Color takes the 200 - 40 = 160 of Upper (189 - 28), give or take one for rounding.
    const struct {
        TRGB Upper, Lower, Hue, Saturation, Color, Luminosity;
    } cases[] = {{CreateTRGB(200, 40, 40), CreateTRGB(40, 80, 160), CreateTRGB(161, 40, 40),
                  CreateTRGB(27, 81, 188), CreateTRGB(189, 28, 28), CreateTRGB(51, 91, 171)},
                 {CreateTRGB(250, 220, 10), CreateTRGB(30, 20, 90), CreateTRGB(37, 33, 0),
                  CreateTRGB(28, 0, 201), CreateTRGB(37, 33, 0), CreateTRGB(206, 197, 255)},
                 {CreateTRGB(20, 30, 120), CreateTRGB(250, 240, 200), CreateTRGB(236, 238, 255),
                  CreateTRGB(255, 241, 183), CreateTRGB(236, 238, 255), CreateTRGB(47, 38, 0)}};
    const auto expectNear = [](TRGB found, TRGB expected) {
        EXPECT_NEAR(found.r, expected.r, 1);
        EXPECT_NEAR(found.g, expected.g, 1);
        EXPECT_NEAR(found.b, expected.b, 1);
    };
    for (const auto& c : cases) {
        expectNear(Blend(c.Upper, c.Lower, pxlHue), c.Hue);
        expectNear(Blend(c.Upper, c.Lower, pxlSaturation), c.Saturation);
        expectNear(Blend(c.Upper, c.Lower, pxlColor), c.Color);
        expectNear(Blend(c.Upper, c.Lower, pxlLuminosity), c.Luminosity);
    }
    // The upper grey has no saturation, so the result is grey at the lower colour's weighted
    // brightness: 0.3 * 200 + 0.59 * 40 + 0.11 * 40 = 88.
    EXPECT_EQ(Blend(Grey(90), CreateTRGB(200, 40, 40), pxlSaturation), Grey(88)); // nothing to divide by
    const TRGB blended = Blend(CreateTRGB(200, 40, 40), CreateTRGB(40, 80, 160), pxlLuminosity2);
    EXPECT_NEAR(TRGBToYCbCr(blended).Y, TRGBToYCbCr(CreateTRGB(200, 40, 40)).Y, 1);
}
