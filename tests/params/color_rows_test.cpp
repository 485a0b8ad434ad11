/*
 * Converts single pixels between color spaces with ConvertColorSpaceRow and compares the resulting
 * bytes. The first test passes no parameters and expects exact values, while the other two pass an
 * input profile and allow a difference of 1 where it is applied. The settings are global, so each
 * test turns its switch at the start and sets the opposite value at the end for the tests after
 * it.
 */
#include <gtest/gtest.h>

#include "bitmap/color_profile/icc.h"
#include "foundation/pxsettings.h"
#include "params/io_params.h"
#include "platform/engines/color_management.h"

using namespace pixolan;

TEST(ColorRows, EveryLayoutBecomesBGR) {
    PXGlobalSettings().SetUseCMYKProfile(false);
    // A sample of 16 bits keeps one byte, the second for pxcmsGray16 and pxcmsRGB48 and the first
    // for pxcmsRGB48_SE. In pxcmsCMYK 255 means no ink, but in pxcmsCMYK6 it means full ink, and
    // the last two bytes there have no effect.
    const struct {
        TPXCMSColorSpace space;
        std::vector<uint8_t> pixel;
        TRGB color; // blue, green, red
    } cases[] = {
        {pxcmsRGB, {10, 20, 30}, {30, 20, 10}},
        {pxcmsBGR, {10, 20, 30}, {10, 20, 30}},
        {pxcmsCMYK, {255, 0, 255, 255}, {255, 0, 255}},
        {pxcmsCMYK6, {0, 255, 0, 0, 7, 7}, {255, 0, 255}},
        {pxcmsCIELab, {255, 0, 0}, {255, 255, 255}},
        {pxcmsGray8, {77}, {77, 77, 77}},
        {pxcmsGray16, {1, 77}, {77, 77, 77}},
        {pxcmsRGB48, {1, 10, 1, 20, 1, 30}, {30, 20, 10}},
        {pxcmsRGB48_SE, {10, 1, 20, 1, 30, 1}, {30, 20, 10}},
        {pxcmsYCBCR, {76, 85, 255}, {0, 0, 254}},
    };
    for (const auto& c : cases) {
        std::vector<uint8_t> pixel = c.pixel;
        TRGB color;
        ConvertColorSpaceRow(pixel.data(), c.space, &color, pxcmsBGR, 1, nullptr);
        EXPECT_EQ(color, c.color) << int(c.space) << " " << int(color.b) << " " << int(color.g) << " "
                                  << int(color.r);
        EXPECT_EQ(pixel, c.pixel) << "the caller's row is changed";
    }
    PXGlobalSettings().SetUseCMYKProfile(true);
}

// Skipping the conversion saves time, and a picture keeps its profile.
TEST(ColorRows, ColoursThatAreSRGBAlreadyStayAsTheyAre) {
    // The white point of sRGB, then its red, green and blue. The profile built from them differs
    // from sRGB in its linear curve: 128 / 255 = 0.502 is encoded as 0.737, which is 188.
    const std::array<double, 8> places = {0.3127, 0.329, 0.64, 0.33, 0.3, 0.6, 0.15, 0.06};
    PXGlobalSettings().SetEnableCMS(true);
    for (const bool isUsual : {true, false}) {
        TIOParams params;
        params.InputICCProfile().LoadFromBuffer(isUsual ? SRGBProfile() : RGBProfile(1, places));
        TRGB color{128, 128, 128};
        // Source and target are the same pixel, so the conversion has to work in place.
        ConvertColorSpaceRow(&color, pxcmsBGR, &color, pxcmsBGR, 1, &params);
        EXPECT_NEAR(color.g, isUsual ? 128 : 188, 1);
        EXPECT_EQ(params.InputICCProfile().IsTransforming(), !isUsual);
    }
    PXGlobalSettings().SetEnableCMS(false);
}

TEST(ColorRows, AProfileThatWasAppliedIsNotAppliedAgain) {
    PXGlobalSettings().SetEnableCMS(true);
    TIOParams params;
    params.InputICCProfile().Assign_AdobeRGB1998();
    const TRGB color{50, 100, 200};
    TRGB converted, plain;
    ConvertColorSpaceRow(&color, pxcmsBGR, &converted, pxcmsBGR, 1, &params);
    EXPECT_NEAR(converted.r, 227, 1);
    // Without its transform the profile still counts as applied, so the second call has to leave
    // 50, 100, 200 as they are.
    params.InputICCProfile().FreeTransform();
    ConvertColorSpaceRow(&color, pxcmsBGR, &plain, pxcmsBGR, 1, &params);
    EXPECT_EQ(plain, color);
    PXGlobalSettings().SetEnableCMS(false);
}
