/*
 * Checks blur and sharpening filters against slow models computed pixel by pixel, against stored
 * pictures, or against simple properties such as an even area that stays even. The filters work in
 * place, so the models take their input from a copy made beforehand. BlurredLine is the model for
 * the Gaussian blur and handles one line at a time: the rows go through it first, then the columns
 * of the rounded result.
 */
#include "processing/filters/blur.h"

#include <cmath>

#include "pictures.h"
#include "processing/rows/bands.h"

namespace pixolan {

TEST(GaussianBlur, EqualsAnIndependentFilter) {
    for (int sigma : {1, 8}) {
        TPXBitmap picture, expected;
        LoadPicture("photo.png", picture);
        LoadPicture(QString("blur_%1.png").arg(sigma), expected);
        GaussianBlurBitmap(picture, sigma);
        EXPECT_LE(LargestDifference(picture, expected), 1) << "sigma " << sigma;
    }
}

// Blurs a line by the definition, with integer weights. For a picture, all rows are blurred and rounded
// before the columns.
static std::vector<uint8_t> BlurredLine(const std::vector<uint8_t>& line, double sigma) {
    // The weights reach 100 pixels to each side and are scaled to a sum of about 65536. Rounding
    // them shifts that sum by at most 201 * 0.5, which even at level 255 amounts to less than the
    // 32768 added for rounding, so an even line keeps its level.
    std::vector<double> profile;
    double sum = 0;
    for (int i = -100; i <= 100; ++i) {
        profile.push_back(std::exp(-i * i / (2 * sigma * sigma)));
        sum += profile.back();
    }
    std::vector<uint8_t> out;
    for (int x = 0; x < int(line.size()); ++x) {
        int64_t total = 32768;
        // Beyond the ends of the line its first or last pixel is repeated.
        for (int i = -100; i <= 100; ++i)
            total += int64_t(std::nearbyint(profile[size_t(i + 100)] * 65536 / sum)) *
                     line[size_t(std::clamp(x + i, 0, int(line.size()) - 1))];
        out.push_back(uint8_t(total >> 16));
    }
    return out;
}

TEST(GaussianBlur, TakesOnlyItsRectangleAndIsExactOnAllThreads) {
    TPXBitmap picture(310, 270, px8g);
    FillRandomly(picture, 1);
    for (int y = 100; y < picture.Height(); ++y) // one colour, like most of a mask
        std::fill_n(picture.Scanline(y), picture.Width(), uint8_t(255));
    for (double sigma : {1.0, 2.3, 30.0}) {
        // Right and Bottom are exclusive here. The lines given to the model end at the rectangle,
        // so pixels outside it neither change nor flow into it.
        const TRect area{7, 5, 301, 262};
        TPXBitmap expected(picture);
        for (int y = area.Top; y < area.Bottom; ++y) {
            uint8_t* row = expected.Scanline(y);
            std::vector<uint8_t> line = BlurredLine({row + area.Left, row + area.Right}, sigma);
            std::copy(line.begin(), line.end(), row + area.Left);
        }
        // The columns read rows that are already rounded to bytes. Rounding only once, after both
        // directions, could miss the exact match demanded below.
        for (int x = area.Left; x < area.Right; ++x) {
            std::vector<uint8_t> line;
            for (int y = area.Top; y < area.Bottom; ++y)
                line.push_back(expected.Scanline(y)[x]);
            line = BlurredLine(line, sigma);
            for (int y = area.Top; y < area.Bottom; ++y)
                expected.Scanline(y)[x] = line[size_t(y - area.Top)];
        }
        // The picture is not refilled between rounds: each further sigma blurs the result of the
        // one before, and expected starts from a fresh copy of it.
        GaussianBlurGray8Rect(picture, area, sigma);
        ASSERT_EQ(LargestDifference(picture, expected), 0) << "sigma " << sigma;
    }
}

TEST(GaussianBlur, LeavesThePictureForATinyRadius) {
    TPXBitmap picture(40, 30, px24RGB), before;
    FillRandomly(picture, 2);
    before.Assign(picture);
    for (double sigma : {-1.0, 0.0, 0.1, 0.2})
        GaussianBlurBitmap(picture, sigma);
    EXPECT_EQ(LargestDifference(picture, before), 0);
}

TEST(Sharpen, MovesAwayFromTheMeanOfTheWindowWithoutItsCross) {
    struct {
        TPXPixelFormat Format;
        int Width, Height, Intensity, Neighbourhood;
    } cases[] = {{px24RGB, 23, 17, 7, 4}, {px32RGB, 23, 17, 25, 3},  {px24RGB, 9, 5, 12, 100},
                 {px24RGB, 1, 9, 10, 4},  {px24RGB, 280, 250, 5, 9}, {px24RGB, 23, 17, 5, 1}};
    for (const auto& c : cases) {
        TPXBitmap picture(c.Width, c.Height, c.Format);
        FillRandomly(picture, 3);
        const TPXBitmap before(picture);
        // The left edge is 2, but 0 for the picture one pixel wide, where 2 would lie outside.
        const TRect area{2 * (c.Width > 2), 1, c.Width, c.Height - 1};
        SharpenBitmap(picture, area, c.Intensity, c.Neighbourhood);
        // The half is rounded down: 4 gives 2 and a window of 5 x 5, 100 gives 50 and covers the
        // whole 9 x 5 picture, 1 gives 0 and leaves no neighbours.
        const int half = c.Neighbourhood / 2, step = picture.BitCount() / 8;
        for (int y = 0; y < c.Height; ++y)
            for (int x = 0; x < c.Width; ++x)
                for (int channel = 0; channel < step; ++channel) {
                    const int own = before.Scanline(y)[x * step + channel];
                    int sum = 0, count = 0, expected = own;
                    // The window is clipped at the picture, not at the area. Pixels in the same
                    // row or column are skipped, so a full 5 x 5 window counts 16.
                    for (int v = std::max(0, y - half); v <= std::min(c.Height - 1, y + half); ++v)
                        for (int u = std::max(0, x - half); u <= std::min(c.Width - 1, x + half); ++u)
                            if (u != x && v != y) {
                                sum += before.Scanline(v)[u * step + channel];
                                ++count;
                            }
                    if (area.Contains({x, y}) && channel < 3) {
                        // Intensity is in tenths: own 100, mean 90 and intensity 7 give a change
                        // of 70 and (1000 + 70) / 10 = 107. Without neighbours the mean is 0, so
                        // intensity 5 turns 100 into 150.
                        const int change = (own - (count ? sum / count : 0)) * c.Intensity;
                        expected = std::clamp((own * 10 + change) / 10, 0, 255);
                    }
                    ASSERT_EQ(picture.Scanline(y)[x * step + channel], expected)
                        << c.Width << " x " << c.Height << " at " << x << ", " << y << ", " << channel;
                }
    }
}

TEST(UnsharpMask, ChangesOnlyWhatDiffersEnough) {
    TPXBitmap picture, blurred;
    LoadPicture("photo.png", picture);
    const TPXBitmap before(picture);
    blurred.Assign(picture);
    GaussianBlurBitmap(blurred, 2);
    UnsharpMaskBitmap(picture, {10, 0, 96, 64}, {2, 1.5, 0.1});
    int changed = 0;
    for (int y = 0; y < 64; ++y)
        for (int i = 0; i < 96 * 3; ++i) {
            const int own = before.Scanline(y)[i], difference = own - blurred.Scanline(y)[i];
            // The threshold 0.1 is a share of 255 and is compared with twice the difference: 12
            // gives 24 and stays, 13 gives 26 and is sharpened, so that 100 becomes 119.5 and then
            // 120. Byte 30 is where column 10 starts.
            const bool sharpens = i >= 30 && 2 * std::abs(difference) >= 25.5;
            const int expected =
                sharpens ? std::clamp(int(std::nearbyint(own + difference * 1.5)), 0, 255) : own;
            changed += sharpens;
            ASSERT_EQ(picture.Scanline(y)[i], expected) << i << ", " << y;
        }
    // Without this the test would also pass if no pixel reached the threshold.
    EXPECT_GT(changed, 100);
}

TEST(AutoSharp, SharpensEdgesAndLeavesEvenAreas) {
    TPXBitmap picture(200, 120, px24RGB, TColor(0x505050));
    picture.FillRect(100, 0, 199, 119, 0xB0B0B0);
    AutoSharpBitmap(picture, 20, 0.99);
    EXPECT_EQ(picture.Pixels(60, 60), (TRGB{0x50, 0x50, 0x50}));
    EXPECT_EQ(picture.Pixels(140, 60), (TRGB{0xB0, 0xB0, 0xB0}));
    // The edge lies between columns 99 and 100. Sharpening overshoots on both sides of it.
    EXPECT_LT(picture.Pixels(99, 60).g, 0x50);
    EXPECT_GT(picture.Pixels(100, 60).g, 0xB0);
}

TEST(MotionBlur, DrawsATrailAgainstTheDirection) {
    // The light of a dot appears in the pixels from which the direction leads to it.
    struct {
        double Angle;
        int X, Y;
    } cases[] = {{0, -1, 0}, {90, 0, -1}, {180, 1, 0}, {270, 0, 1}, {45, -1, -1}};
    for (const auto& c : cases) {
        TPXBitmap picture(31, 31, px24RGB, clBlack);
        picture.SetPixels(15, 15, {255, 255, 255});
        TPXBitmap cutOut(picture); // the dot without its ground
        cutOut.AlphaChannel()->Fill(0);
        cutOut.SetAlpha(15, 15, 255);
        MotionBlurBitmap(picture, c.Angle, 5, 2);
        MotionBlurBitmap(cutOut, c.Angle, 5, 2);
        const int own = picture.Pixels(15, 15).g, trail = picture.Pixels(15 + c.X, 15 + c.Y).g;
        EXPECT_GT(own, 30) << c.Angle;
        EXPECT_GT(trail, 30) << c.Angle;
        EXPECT_EQ(picture.Pixels(15 - c.X, 15 - c.Y).g, 0) << c.Angle;
        // The white dot spreads the same share of 255 as light in one picture and as alpha in the
        // other. The trail's colour stays pure white, so the transparent black ground must not
        // darken it.
        EXPECT_NEAR(cutOut.Alpha(15 + c.X, 15 + c.Y), trail, 1) << c.Angle;
        EXPECT_EQ(cutOut.Pixels(15 + c.X, 15 + c.Y).g, 255) << c.Angle;
    }
    TPXBitmap even(300, 240, px8g, 200);
    // Where a trail reaches past the border, no light may be lost, or the edges would turn darker
    // than 200.
    MotionBlurBitmap(even, 30, 40, 9);
    EXPECT_TRUE(even.IsBlank());
    EXPECT_EQ(even.Pixels_px8(0, 0), 200);
}

}
