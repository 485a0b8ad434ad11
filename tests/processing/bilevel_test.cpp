/*
 * Checks the reduction of pictures to black and white or to a palette, mostly by counting white
 * pixels or comparing mean levels with values worked out from the input. Where the exact result
 * matters, as with local thresholds and nearest colours, the tests compute it again the slow,
 * plain way and compare. Synthetic pages have known areas of paper and ink, so their counts are
 * exact. Dithered results are mostly held to a tolerance, because there the tone counts and not
 * the single pixel.
 */
#include "processing/convert/bilevel.h"

#include "pictures.h"
#include "processing/convert/color_reduction.h"
#include "processing/convert/nearest_colors.h"

namespace pixolan {

// The bitmap must already be px1g, where a white pixel reads as 1.
static int CountWhite(const TPXBitmap& bitmap) {
    int count = 0;
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            count += bitmap.Pixels_px1g(x, y);
    return count;
}

TEST(Bilevel, AutomaticThresholdsKeepWhatIsThere) {
    struct TCase {
        const char* Name;
        TColor Page, Mark;
        int White;
    };
    // Four white pixels among 10000 raise the mean to only 0.1, and four black ones lower it to
    // 254.9. A threshold rounded to the wrong side would lose the dot, and a page of one level has
    // nothing to separate at all.
    for (int threshold : {ThresholdMeanGray, ThresholdMaximumEntropy})
        for (TCase c :
             {TCase{"black page", clBlack, clBlack, 0}, TCase{"white page", clWhite, clWhite, 10000},
              TCase{"white dot on black", clBlack, clWhite, 4},
              TCase{"black dot on white", clWhite, clBlack, 9996}}) {
            TPXBitmap page(100, 100, c.Page);
            // FillRect includes its right and bottom edges, so this mark is 2 by 2 pixels.
            page.FillRect(50, 50, 51, 51, c.Mark);
            ConvertToBilevelThreshold(page, threshold);
            EXPECT_EQ(CountWhite(page), c.White) << c.Name << ", threshold " << threshold;
        }
}

// The mean level of a scanned page is that of its paper, which is never quite even.
TEST(Bilevel, PaperDoesNotBecomeNoise) {
    for (const int ink : {20, 150, 0}) { // 0 means no ink
        TPXBitmap page(200, 100, px8g);
        // The paper runs from 229 at the left to 242 at the right, with a mean of about 235. A cut
        // at the mean itself would turn a large part of it black.
        for (int y = 0; y < 100; ++y)
            for (int x = 0; x < 200; ++x)
                page.Scanline(y)[x] = uint8_t(229 + x / 20 + (x * 7 + y * 13) % 5);
        if (ink > 0)
            page.FillRect(50, 50, 69, 59, ink);
        const int threshold = ConvertToBilevelThreshold(page, ThresholdMeanGray);
        // The ink covers 20 by 10 pixels, which leaves 19800 of 20000 white.
        EXPECT_EQ(CountWhite(page), ink > 0 ? 19800 : 20000) << ink << ", threshold " << threshold;
    }
}

TEST(Bilevel, ThinLinesAndGreyPrintStay) {
    struct TCase {
        int Page, Panel, Ink, Faint;
    };
    // The last case is light print on dark paper, so there the print has to become white and the
    // page black.
    for (const auto& [paper, panel, ink, faint] :
         {TCase{255, 255, 0, 200}, {245, 225, 30, 180}, {40, 40, 255, 110}}) {
        TPXBitmap page(200, 100, px8g);
        page.FillRect(0, 0, 199, 99, paper);
        // The panel is a slightly different paper and must end up on the same side as the page.
        page.FillRect(0, 60, 199, 99, panel);
        page.FillRect(20, 70, 59, 79, ink);
        // The line is one pixel high and much closer to the paper than the ink is, but it still
        // counts as print.
        page.FillRect(20, 20, 119, 20, faint);
        ConvertToBilevelThreshold(page, ThresholdMeanGray);
        const int printed = 40 * 10 + 100;
        EXPECT_EQ(CountWhite(page), ink < paper ? 20000 - printed : printed) << "paper " << paper;
    }
}

// With equally frequent levels, the entropy is greatest when both sides get the same number of them, wherever
// they lie.
TEST(Bilevel, MaximumEntropyHalvesEquallyFrequentLevels) {
    TPXBitmap grays(8, 1, px8g);
    std::memcpy(grays.Scanline(0), std::array<uint8_t, 8>{10, 20, 30, 40, 50, 60, 250, 251}.data(), 8);
    // Four levels, 10 to 40, lie below 41 and four above. Any threshold from 41 to 50 divides them
    // so, and the lowest is expected. A cut at the mean would divide them six to two.
    EXPECT_EQ(ConvertToBilevelThreshold(grays, ThresholdMaximumEntropy), 41); // the mean is 88
}

TEST(Bilevel, ThresholdSeparatesBelowFromTheRest) {
    TPXBitmap grays(256, 1, px24RGB);
    for (int x = 0; x < 256; ++x)
        grays.SetPixels(x, 0, {uint8_t(x), uint8_t(x), uint8_t(x)});
    EXPECT_EQ(ConvertToBilevelThreshold(grays, 128), 128);
    // Each level occurs once. 0 to 127 become black, and 128 itself is already white.
    EXPECT_EQ(CountWhite(grays), 128);
    EXPECT_TRUE(grays.Pixels_px1g(128, 0));
}

TEST(Bilevel, DitheringKeepsTheMeanGray) {
    TPXBitmap ordered(64, 64, RGB(128, 128, 128)), diffused(64, 64, RGB(60, 60, 60));
    DitherToBWOrdered(ordered);
    // The ordered pattern must hit half of the pixels exactly. Diffusion has a tolerance: a gray
    // of 60 should leave about 963 of 4096 white.
    EXPECT_EQ(CountWhite(ordered), 64 * 64 / 2);
    FloydSteinbergTo1Bit(diffused);
    EXPECT_NEAR(CountWhite(diffused), 64 * 64 * 60 / 255, 30);
}

TEST(Bilevel, LocalThresholdLooksAtTheWindow) {
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    photo.SetPixelFormat(px8g);
    int width = photo.Width(), height = photo.Height();
    for (TPXThreshMode mode : {pxtMean, pxtMedian, pxtMeanMinMax})
        for (int windowSize : {1, 7, 30, 400}) {
            TPXBitmap result;
            LocalThresholdTo1Bit(photo, result, windowSize, mode, 3);
            // The window reaches from half - 1 pixels before the point to half pixels after it,
            // and is clipped at the borders. A size of 30 gives 30 pixels, 7 gives only 6, and 1
            // still gives 2.
            int half = std::max(1, windowSize / 2);
            for (int y = 0; y < height; y += 5)
                for (int x = 0; x < width; x += 3) {
                    std::vector<int> window;
                    for (int j = std::max(0, y - half + 1); j <= std::min(height - 1, y + half); ++j)
                        for (int i = std::max(0, x - half + 1); i <= std::min(width - 1, x + half); ++i)
                            window.push_back(photo.Pixels_px8(i, j));
                    std::sort(window.begin(), window.end());
                    int sum = 0;
                    for (int value : window)
                        sum += value;
                    // Divisions drop the remainder, and with an even number of values the median
                    // is the upper of the middle two. The comparison is exact, so a different
                    // rounding would fail.
                    int threshold = mode == pxtMean     ? sum / int(window.size())
                                    : mode == pxtMedian ? window[window.size() / 2]
                                                        : (window.front() + window.back()) / 2;
                    // The 3 passed above lowers the threshold: a pixel turns black only when it is
                    // more than 3 levels below the local value.
                    ASSERT_EQ(result.Pixels_px1g(x, y), photo.Pixels_px8(x, y) >= threshold - 3)
                        << "mode " << mode << " window " << windowSize << " at " << x << ',' << y;
                }
        }
}

TEST(ColorReduction, TwoColoursBecomeBits) {
    TPXBitmap image(30, 10, clWhite);
    // A picture of a single colour isn't converted, and neither is one with a third colour, even
    // if that is just one pixel.
    EXPECT_FALSE(ConvertTwoColorTo1Bit(image).Bitmap);
    image.FillRect(9, 2, 20, 2, RGB(90, 0, 0));
    TBilevelCopy copy = ConvertTwoColorTo1Bit(image);
    ASSERT_TRUE(copy.Bitmap);
    // TRGB lists blue first, so this is the dark red RGB(90, 0, 0). The darker colour gets index
    // 0, though white comes first in the picture.
    EXPECT_EQ(copy.Colors[0], (TRGB{0, 0, 90}));
    EXPECT_EQ(CountWhite(*copy.Bitmap), 300 - 12);
    image.SetPixels(0, 9, {1, 2, 3});
    EXPECT_FALSE(ConvertTwoColorTo1Bit(image).Bitmap);

    TPXBitmap blackLast(4, 1, clRed);
    // Black comes last here and must still get index 0, which leaves red at index 1.
    blackLast.SetPixels(3, 0, {0, 0, 0});
    copy = ConvertTwoColorTo1Bit(blackLast);
    ASSERT_TRUE(copy.Bitmap);
    EXPECT_EQ(copy.Colors[1], (TRGB{.b = 0, .g = 0, .r = 255}));
}

TEST(ColorReduction, NearestColourIsTheFirstOfTheNearest) {
    std::mt19937 random(11);
    std::vector<TRGB> palette(200);
    // Channels are multiples of 13 up to 247. Such a coarse grid makes equal distances likelier,
    // and those are what the rule about the first entry is for.
    for (TRGB& entry : palette)
        entry = {uint8_t(random() % 20 * 13), uint8_t(random() % 20 * 13), uint8_t(random() % 20 * 13)};
    TNearestColors nearest(palette);
    for (int round = 0; round < 20000; ++round) {
        TRGB color{uint8_t(random()), uint8_t(random()), uint8_t(random())};
        int best = 0, bestDistance = INT32_MAX;
        for (int i = 0; i < int(palette.size()); ++i) {
            int r = palette[size_t(i)].r - color.r, g = palette[size_t(i)].g - color.g,
                b = palette[size_t(i)].b - color.b;
            // The strict comparison keeps the lowest index among equally near entries.
            if (r * r + g * g + b * b < bestDistance) {
                bestDistance = r * r + g * g + b * b;
                best = i;
            }
        }
        ASSERT_EQ(nearest(color), best);
    }
}

TEST(ColorReduction, PalettesAndPatternsKeepTheTone) {
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    // The green channel alone stands for the tone.
    auto mean = [](const TPXBitmap& bitmap) {
        double sum = 0;
        for (int y = 0; y < bitmap.Height(); ++y)
            for (int x = 0; x < bitmap.Width(); ++x)
                sum += bitmap.Pixels(x, y).g;
        return sum / bitmap.Width() / bitmap.Height();
    };
    // Gray palettes are measured against the gray version of the photo, because its green channel
    // can have another mean than its brightness.
    TPXBitmap grayPhoto(photo);
    grayPhoto.SetPixelFormat(px8g);
    // The loops count through the enumerations, so they depend on the order in which the palettes
    // and dither types are declared.
    for (int palette = pxptFixedBW; palette <= pxptFixedGray256; ++palette)
        for (int dither = pxdtOrdered4x4; dither <= pxdtErrorDiffusion; ++dither) {
            TPXBitmap converted;
            std::vector<TRGB> colors = FixedPalette(TPXPaletteType(palette));
            ASSERT_LE(colors.size(), 256u);
            ASSERT_TRUE(ConvertWithPalette(photo, converted, px8p, colors, TPXDitherType(dither)));
            bool gray = palette == pxptFixedBW || palette >= pxptFixedGray4;
            EXPECT_NEAR(mean(converted), mean(gray ? grayPhoto : photo), 4) << palette << ' ' << dither;
        }
    TPXBitmap refused;
    // A target format that can't be made is refused by returning false, not by an exception.
    EXPECT_FALSE(ConvertWithPalette(photo, refused, pxCIELab, {}, pxdtSolid));
}

TEST(ColorReduction, PatternsLeaveThePalettesOwnColoursAlone) {
    // The second and third colours are only 4 apart in each channel, so a pattern that shifts
    // values slightly could mix them. The middle entry tested, 5 / 2 = 2, is one of the two.
    const std::vector<TRGB> scattered{{0, 0, 0}, {10, 200, 30}, {14, 204, 34}, {250, 3, 90}, {255, 255, 255}};
    for (const std::vector<TRGB>& palette : {FixedPalette(pxptFixedGray16), FixedPalette(pxptFixedGray256),
                                             FixedPalette(pxptFixedHalftone256), scattered})
        for (TRGB entry : {palette.front(), palette[palette.size() / 2], palette.back()}) {
            TPXBitmap flat(16, 16, entry.ToColor()), converted;
            ConvertWithPalette(flat, converted, px8p, palette, pxdtOrdered8x8);
            EXPECT_EQ(LargestDifference(flat, converted), 0) << palette.size();
        }
}

TEST(ColorReduction, BlackAndWhiteFollowsBrightness) {
    // Lime and fuchsia complement each other to white, so their shares add up to 100. A plain mean
    // of the channels would give 33 and 67 instead.
    for (TPXDitherType dither : {pxdtErrorDiffusion, pxdtOrdered16x16})
        for (auto [color, percent] : {std::pair(clLime, 71), std::pair(clFuchsia, 29)}) {
            TPXBitmap converted;
            ConvertWithPalette(TPXBitmap(100, 100, color), converted, px1g, {}, dither);
            // Of 10000 pixels, a hundredth of the count is the percentage.
            EXPECT_NEAR(CountWhite(converted) / 100.0, percent, 1.5);
        }
}

TEST(ColorReduction, TheFormatThatAPictureHasKeepsIt) {
    TPXBitmap photo, converted;
    LoadPicture("photo.png", photo);
    // Neither a palette nor dithering is needed when the target is the format that the picture
    // already has, and no pixel may change.
    ASSERT_TRUE(ConvertWithPalette(photo, converted, px24RGB, {}, pxdtSolid));
    EXPECT_EQ(LargestDifference(photo, converted), 0);
}

}
