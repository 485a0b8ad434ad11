/*
 * Checks the Fourier transform of pictures, first against the sum that defines it and then by
 * filtering a picture whose frequencies are known. BuildFT or FTCreateImage makes the transform,
 * LoPass and HiPass change it in place, and FTConvertFrom turns it back into pixels.
 */
#include "processing/pxfft.h"

#include <complex>
#include <numbers>

#include "pictures.h"

namespace pixolan {

TEST(Fourier, EqualsTheSumThatDefinesIt) {
    for (TSize size : {TSize{1, 1}, TSize{2, 1}, TSize{7, 4}, TSize{27, 32}}) {
        TPXBitmap image(size.Width, size.Height, px24RGB);
        FillRandomly(image, 2);
        // A white pixel gives the 1 x 1 picture a value other than zero, whatever the random fill.
        image.SetPixels(0, 0, {255, 255, 255});
        TPXFtImage transform;
        transform.BuildFT(image, pxitRGB);
        const int side = transform.ComplexWidth();
        // The picture lies in the middle of a square. In a square of 8, for example, 7 x 4 pixels
        // would start at column 0 and row 2.
        const int left = (side - size.Width) / 2, top = (side - size.Height) / 2;
        for (int v = 0; v < side; ++v)
            for (int u = 0; u < side; ++u) {
                std::complex<double> sum;
                for (int y = 0; y < size.Height; ++y)
                    for (int x = 0; x < size.Width; ++x) {
                        // The zero frequency is at side / 2, so u and v count from there. Dividing
                        // by side below gives the transform and its inverse the same scale.
                        const double turns =
                            double((u - side / 2) * (x + left) + (v - side / 2) * (y + top)) / side;
                        sum += std::polar(image.Pixels(x, y).b / 255.0 / side, -2 * std::numbers::pi * turns);
                    }
                const TPXComplexColor found = transform.GetComplexImage(u, v);
                ASSERT_LT(std::abs(std::complex<double>(*found.real_Blue, *found.imag_Blue) - sum), 1e-5)
                    << u << ", " << v << " of " << side;
            }
    }
}

TEST(Fourier, ComesBackAndLosesWhatWasFilteredOut) {
    // The picture shows a block under stripes of the highest frequency.
    TPXBitmap image(64, 64, clBlack, 9);
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x) {
            const auto level = uint8_t((y >= 16 && y < 48 ? 155 : 0) + x % 2 * 100);
            image.SetPixels(x, y, {level, level, level});
        }
    TPXBitmap result(image);
    TPixolanProc proc(result);
    const auto transform = proc.FTCreateImage(pxitGrayscale, -1, -1);
    proc.FTConvertFrom(*transform);
    EXPECT_LE(LargestDifference(result, image), 1);

    TPXFtImage smoothed;
    // The filters overwrite their transform, so they get copies and the original stays usable to
    // the end.
    smoothed.Assign(*transform);
    // The stripes have the frequency 32, just above the limit, and shrink to their mean of 50. The
    // block then has 155 + 50 = 205.
    smoothed.LoPass(31);
    proc.FTConvertFrom(smoothed);
    EXPECT_NEAR(result.Pixels(10, 30).r, 205, 1);
    EXPECT_NEAR(result.Pixels(11, 3).r, 50, 1);
    // The transform holds no alpha, so the target must keep its own.
    EXPECT_EQ(result.Alpha(5, 5), 9);

    TPXFtImage withoutMean;
    withoutMean.Assign(*transform);
    // The mean is 127.5. Levels 0 and 255 are 127.5 away from it, 100 and 155 are 27.5 away; these
    // two distances become 255 and 0.
    withoutMean.HiPass(0);
    proc.FTConvertFrom(withoutMean);
    EXPECT_NEAR(result.Pixels(10, 3).r, 255, 1) << "the farthest from the mean";
    EXPECT_NEAR(result.Pixels(10, 30).r, 0, 1);

    proc.FTDisplayFrom(*transform);
    EXPECT_EQ(result.Pixels(32, 32).r, 255) << "the zero frequency";
}

}
