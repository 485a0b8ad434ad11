/*
 * Checks how an image's colours are reduced to a palette and how a colour is then mapped to a
 * palette index. Constructing a quantizer fills the caller's palette in place, and GetRGBIndex
 * afterwards answers with positions in that palette, so the two must be used together. The tests
 * cover exact palettes, grey ramps, picture quality measured in decibels, odd sizes and the search
 * for the nearest entry. Algorithm and quality come from global settings, which the fixture puts
 * back after each test.
 */
#include "bitmap/neurquant.h"

#include <cmath>
#include <set>

#include <QImage>

#include <gtest/gtest.h>

#include "foundation/pxsettings.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// These values go to SetColorReductionAlgorithm as plain integers, so their numbers matter.
enum { Automatic = -1, Neural = 0, MedianCut = 1 };

class Quantizer : public testing::Test {
protected:
    // The settings outlive a test. Resetting them in the destructor also works when an ASSERT
    // leaves the test early.
    ~Quantizer() override { Use(Automatic, -1); }
    void Use(int algorithm, int quality = -1) {
        PXGlobalSettings().SetColorReductionAlgorithm(algorithm);
        PXGlobalSettings().SetColorReductionQuality(quality);
    }
};

// The file is decoded at the first call only. The tests share the result, which is const so that
// none can change it for the next.
const TPXBitmap& Picture() {
    static const TPXBitmap picture = [] {
        TPXBitmap image;
        image.Assign(QImage(TestData("bitmap/colours.jpg")));
        return TPXBitmap(image);
    }();
    return picture;
}

// Returns decibels over all channels, as ImageMagick's compare does.
double PeakSignalToNoise(const TPXBitmap& image, std::span<const TRGB> palette,
                         const TPXQuantizer& quantizer) {
    // Sums the squared differences of three channels per pixel. The mean is error / (3 * width *
    // height), and the result is 10 * log10(255 * 255 / mean). The 3.0 makes the product a double
    // before the image size comes in, so large pictures do not overflow an int. Without any error
    // the division gives infinity, which still passes as better than any limit.
    double error = 0;
    for (int y = 0; y < image.Height(); ++y)
        for (int x = 0; x < image.Width(); ++x) {
            TRGB a = image.Pixels_px24RGB(x, y), b = palette[size_t(quantizer.GetRGBIndex(a))];
            error += std::pow(a.r - b.r, 2) + std::pow(a.g - b.g, 2) + std::pow(a.b - b.b, 2);
        }
    return 10 * std::log10(255 * 255 * 3.0 * image.Width() * image.Height() / error);
}

}

TEST_F(Quantizer, KeepsFewColoursAsTheyAre) {
    TPXBitmap image(100, 3, px24RGB);
    std::vector<TRGB> colors;
    // The 300 pixels repeat 20 colours, and the first 20 pixels show each of them once. That order
    // is expected in the palette.
    for (int i = 0; i < 300; ++i) {
        TRGB color{uint8_t(i % 20 * 7), uint8_t(i % 20), 200};
        image.SetPixels_px24RGB(i % 100, i / 100, color);
        if (i < 20)
            colors.push_back(color);
    }
    std::vector<TRGB> palette(20);
    TPXQuantizer exact(image, palette);
    EXPECT_EQ(palette, colors);
    EXPECT_EQ(exact.FoundColors(), 20);
    EXPECT_EQ(exact.GetRGBIndex(colors[13]), 13);
    // With an exact palette, a colour that is not in the image has no entry and gives -1. Callers
    // that index with the result must therefore ask for colours of the image only.
    EXPECT_EQ(exact.GetRGBIndex({1, 2, 3}), -1);

    // One entry too few forces a real reduction. From then on a foreign colour also gets an entry,
    // not -1.
    palette.resize(19);
    TPXQuantizer reduced(image, palette);
    EXPECT_GE(reduced.GetRGBIndex({1, 2, 3}), 0);
}

// An edited picture that had a palette is like this one. Its most frequent colours stay as they are.
TEST_F(Quantizer, OfAFewColorsTooManyDropsTheRare) {
    TPXBitmap image(270, 40, px24RGB);
    const auto color = [](int x) { return TRGB{uint8_t(x % 16 * 16), uint8_t(x / 16 * 14), 90}; };
    // Row 0 shows 270 different colours. In the other 39 rows the columns from 256 on repeat the
    // colours 0 to 13, so the last 14 colours occur once each and the first 256 at least 40 times.
    // Exactly the 14 rare ones are too many for the palette.
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 270; ++x)
            image.SetPixels_px24RGB(x, y, color(x >= 256 && y > 0 ? x - 256 : x));
    std::vector<TRGB> palette(256);
    const TPXQuantizer quantizer(image, palette);
    for (int x = 0; x < 256; ++x)
        EXPECT_EQ(palette[size_t(quantizer.GetRGBIndex(color(x)))], color(x)) << x;
}

TEST_F(Quantizer, GivesGreyImagesARamp) {
    TPXBitmap image(256, 2, px24RGB);
    for (int x = 0; x < 256; ++x)
        image.SetPixels_px24RGB(x, 0, {uint8_t(x), uint8_t(x), uint8_t(x)});
    // Sixteen entries spread evenly over 0 to 255 lie 255 / 15 = 17 apart. Grey 200 is 11.76 steps
    // up, so it goes to entry 12, which is 204.
    std::vector<TRGB> palette(16);
    TPXQuantizer ramp(image, palette);
    for (int i = 0; i < 16; ++i)
        EXPECT_EQ(palette[size_t(i)], (TRGB{uint8_t(i * 17), uint8_t(i * 17), uint8_t(i * 17)}));
    EXPECT_EQ(ramp.GetRGBIndex({200, 200, 200}), 12);
    EXPECT_FALSE(TPXQuantizer(image, palette, true).IsGrayScale());

    // If the picture has only a few greys, exactly those are better than a ramp.
    TPXBitmap drawing(3, 1, px24RGB);
    const std::vector<TRGB> greys{{90, 90, 90}, {150, 150, 150}, {200, 200, 200}};
    for (int x = 0; x < 3; ++x)
        drawing.SetPixels_px24RGB(x, 0, greys[size_t(x)]);
    // There is one entry more than greys. An even ramp of four would be 0, 85, 170 and 255, and
    // would miss all three.
    palette.resize(4);
    const TPXQuantizer own(drawing, palette);
    for (const TRGB grey : greys)
        EXPECT_EQ(palette[size_t(own.GetRGBIndex(grey))], grey);

    // A palette of a single colour has no ramp.
    std::vector<TRGB> one(1);
    EXPECT_EQ(TPXQuantizer(image, one).GetRGBIndex({200, 200, 200}), 0);
}

// Compares with `convert +dither -colors N`. A difference of one decibel is invisible.
TEST_F(Quantizer, KeepsPicturesAsWellAsOthersDo) {
    static constexpr struct {
        int Algorithm, Colors;
        double Others;
    } Cases[] = {
        {Automatic, 256, 32.00}, {Automatic, 64, 27.38}, {Automatic, 16, 23.33}, {Neural, 64, 27.38}};
    for (const auto& c : Cases) {
        Use(c.Algorithm);
        std::vector<TRGB> palette(size_t(c.Colors));
        TPXQuantizer quantizer(Picture(), palette);
        EXPECT_GT(PeakSignalToNoise(Picture(), palette, quantizer), c.Others - 1)
            << c.Algorithm << ' ' << c.Colors;
    }
}

// In a small image, sampling starts again from the top. The largest palettes have more than 256 entries.
TEST_F(Quantizer, ServesAllSizes) {
    for (int algorithm : {Neural, MedianCut})
        for (int colors : {1, 2, 7, 256, 1024})
            for (TSize size : {TSize{1, 1}, TSize{20, 20}, TSize{499, 3}, TSize{60, 60}})
                for (int quality : {-1, 0, 100, 5000}) {
                    if (colors == 1024 && quality != -1)
                        continue;
                    Use(algorithm, quality);
                    TPXBitmap image(size.Width, size.Height, px24RGB);
                    // The conversions to uint8_t wrap around on purpose of variety in the colours.
                    // The largest i is 3599, so i * i still fits an int.
                    for (int i = 0; i < size.Width * size.Height; ++i)
                        image.SetPixels_px24RGB(i % size.Width, i / size.Width,
                                                {uint8_t(i * 5), uint8_t(i / 3), uint8_t(i * i)});
                    std::vector<TRGB> palette(size_t(colors), TRGB{});
                    TPXQuantizer quantizer(image, palette);
                    // Column and row wrap around, so images with fewer than 256 pixels are simply
                    // asked again. For the 1 by 1 image this is the same pixel each time.
                    for (int i = 0; i < 256; ++i) {
                        int index = quantizer.GetRGBIndex(
                            image.Pixels_px24RGB(i % size.Width, i / size.Width % size.Height));
                        // Even if the image has fewer colours than the palette has entries, an
                        // index must lie inside the palette and never be -1.
                        ASSERT_TRUE(index >= 0 && index < colors)
                            << algorithm << ' ' << colors << ' ' << index;
                    }
                }
}

// The neighbourhood search and its cache give the same results as a search through all entries.
TEST_F(Quantizer, FindsTheNearestEntry) {
    Use(Neural);
    std::vector<TRGB> palette(200);
    TPXQuantizer quantizer(Picture(), palette);
    // Squared distances keep the order of the real ones, so no root is needed. The largest is 3 *
    // 255 * 255 = 195075.
    auto distance = [](TRGB a, TRGB b) {
        const int red = a.r - b.r, green = a.g - b.g, blue = a.b - b.b;
        return red * red + green * green + blue * blue;
    };
    // The second pass asks for the same colours again, when answers may already come from the
    // cache.
    for (int pass : {1, 2})
        for (int y = 0; y < Picture().Height(); y += 50)
            for (int x = 0; x < Picture().Width(); ++x) {
                TRGB color = Picture().Pixels_px24RGB(x, y);
                int nearest = INT32_MAX;
                for (TRGB entry : palette)
                    nearest = std::min(nearest, distance(entry, color));
                // Compares distances and not indexes, because several entries can be equally near.
                ASSERT_EQ(distance(palette[size_t(quantizer.GetRGBIndex(color))], color), nearest) << pass;
            }
}
