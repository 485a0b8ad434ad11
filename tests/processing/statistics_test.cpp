/*
 * Checks the figures taken from a picture, such as colour counts, means, histograms and dominant
 * colours, and the comparison and joining of two pictures. The photo serves for figures known from
 * elsewhere, and tiny drawn pictures for those that can be worked out by hand. The functions are
 * called directly as well as through TPixolanProc.
 */
#include "processing/analysis/statistics.h"

#include "pictures.h"
#include "processing/analysis/comparison.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// The expected numbers for the photo come from another program.
TEST(Statistics, CountsAndMeansOfAPhoto) {
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    // The rectangle reaches far beyond the photo and must be cut down to it.
    EXPECT_EQ(CountImageColors(photo, {0, 0, 9999, 9999}), 3152);
    TRGB mean = CalcAverageColor(photo, {0, 0, 9999, 9999});
    EXPECT_EQ(mean.r, 116);
    EXPECT_EQ(mean.g, 136);
    EXPECT_EQ(mean.b, 136);
    TPXHistogram histogram = CalcHistogram(photo, {0, 0, 96, 64}, {hkRed, hkGreen});
    ASSERT_EQ(histogram.size(), 256u);
    EXPECT_EQ(histogram[120].R, 55u);
    EXPECT_EQ(histogram[140].G, 358u);
    // Blue wasn't asked for, so its counts stay 0.
    EXPECT_EQ(histogram[140].B, 0u);
    EXPECT_EQ(CalcHistogram(photo, {0, 0, 96, 64}, {hkHue}).size(), 360u);
}

TEST(Statistics, MeansOfFewPixels) {
    TPXBitmap empty, two(2, 1, clBlack), dot(1, 1, RGB(1, 2, 3));
    TChannelAverages none = CalcAverageRGBAll(empty);
    // Without pixels there is no mean, and a medium grey takes its place, which avoids a division
    // by zero.
    EXPECT_EQ(none.Red, 128);
    two.SetPixels(0, 0, {0, 0, 255});
    // 255 / 2 = 127.5 is rounded down.
    EXPECT_EQ(CalcAverageRGBAll(two).Red, 127);
    EXPECT_EQ(EstimateBackgroundColor(dot), (TRGB{3, 2, 1}));
    EXPECT_EQ(CalcAverageColorSampled(dot, {0, 0, 1, 1}, 100).Color, (TRGB{3, 2, 1}));
}

TEST(Statistics, DominantColours) {
    TPXBitmap flag(10, 10, clRed);
    // Blue fills three rows and white one, which leaves 60 percent red, 30 percent blue and 10
    // percent white.
    flag.FillRect(0, 0, 9, 2, clBlue);
    flag.FillRect(0, 3, 9, 3, clWhite);
    auto colors = FindDominantColors(flag, {0, 0, 10, 10}, 5);
    ASSERT_EQ(colors.size(), 3u);
    EXPECT_EQ(colors[0].Color, clRed);
    EXPECT_DOUBLE_EQ(colors[1].Percentage, 30);
    const TColor red[] = {clRed};
    TPixolanProc proc(flag);
    // The colours handed over are passed by, so the second most frequent one is returned.
    EXPECT_EQ(proc.GetDominantColor(red).Color, clBlue);
    EXPECT_EQ(proc.GetDominantColors(9, 200, -1), (std::vector<TColor>{clRed, clBlue}));
}

TEST(Comparison, ErrorsAndLikeness) {
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    TPXBitmap darker(photo);
    // Three bytes per pixel are changed, which needs a photo in 24 bits. A value of 0 stays 0, so
    // the error is at most 1.
    for (int y = 0; y < darker.Height(); ++y)
        for (int i = 0; i < darker.Width() * 3; ++i)
            darker.Scanline(y)[i] = uint8_t(std::max(0, darker.Scanline(y)[i] - 1));
    auto same = CalcImageErrorStats(photo, photo), near = CalcImageErrorStats(photo, darker);
    ASSERT_TRUE(same && near);
    EXPECT_TRUE(same->Equal);
    // Equal pictures have no error to divide by, and their ratio is given as 0, not as infinity.
    EXPECT_EQ(same->PeakSignalToNoise.Max, 0);
    EXPECT_FALSE(near->Equal);
    EXPECT_EQ(near->PeakAbsolute.Max, 1);
    // An error of 1 in every value gives 20 * log10(255 / 1) = 48.13.
    EXPECT_NEAR(near->PeakSignalToNoise.Min, 48.13, 0.1);

    TPXBitmap black(40, 10, clBlack), white(40, 10, clWhite), map;
    TCompareOptions options;
    options.Differences = &map;
    EXPECT_EQ(CompareBitmaps(photo, photo, options), 1);
    EXPECT_EQ(map.Pixels_px8(5, 5), 0);
    for (TPXCompareMethod method : {pxcwGrayScale, pxcwColorMetric})
        for (double coverage : {1.0, 0.25}) {
            options.Method = method;
            options.Coverage = coverage;
            EXPECT_NEAR(CompareBitmaps(black, white, options), 0, 0.001);
        }
    // Here 0 means equal, whereas CompareBitmaps returns 1 for equal pictures.
    EXPECT_EQ(CompareBitmapHistograms(photo, photo, pxcmpRMSE, false), 0);
}

// The comparison of a strip ends as soon as it can't succeed. This must not change the result.
TEST(Comparison, JoinFindsTheOverlap) {
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    for (bool exhaustive : {false, true})
        for (bool vertically : {false, true}) {
            TPXBitmap first, second, joined;
            // The halves share rows 28 to 39, which are 12, or columns 40 to 59, which are 20.
            // Joined at the right place they give the photo again.
            first.AssignRect(photo, vertically ? TRect{0, 0, 95, 39} : TRect{0, 0, 59, 63});
            second.AssignRect(photo, vertically ? TRect{0, 28, 95, 63} : TRect{40, 0, 95, 63});
            EXPECT_EQ(joined.JoinBitmaps(&first, &second, vertically, clWhite, true, 0.99, exhaustive, 1),
                      vertically ? 12 : 20);
            EXPECT_EQ(LargestDifference(joined, photo), 0);
        }
}

TEST(Statistics, MeasuresOfTheComponent) {
    TPXBitmap image(4, 2, clBlack);
    image.FillRect(0, 0, 1, 1, RGB(200, 200, 200));
    TPixolanProc proc(image);
    // Half of the pixels are 200 and half 0, so each is 100 away from the mean of 100.
    EXPECT_NEAR(proc.CalcStdDev(), 100, 1e-6);
    // The arguments are the largest values of the two profiles. Both rows are equally bright and
    // get 10, the bright columns get 50 and the black ones 0.
    const TDensityProfiles density = proc.CalcDensityHistogram(10, 50);
    EXPECT_EQ(density.Rows, (std::vector{10, 10}));
    EXPECT_EQ(density.Columns, (std::vector{50, 50, 0, 0}));
    std::array<TRGB, 4> palette;
    EXPECT_EQ(proc.CalcImagePalette(palette), 2);
    // Only two colours exist, and the last entry, which is left over, must be white.
    EXPECT_EQ(palette[3], (TRGB{255, 255, 255}));
}

}
