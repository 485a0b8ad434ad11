/*
 * Compares resampled pictures with reference files and with properties that must hold for any
 * picture: a block gives its mean, a uniform picture stays uniform, and a part equals the same
 * part of the whole. Further cases settle the pixel format of the result, the alpha channel and
 * the size that a request stands for. Random pictures use fixed seeds, so that a failure can be
 * repeated. One test changes the global number of threads and has to put it back, since the
 * setting is shared with whatever runs later.
 */
#include "processing/resample/resampling.h"

#include "foundation/pxsettings.h"
#include "pictures.h"
#include "processing/analysis/statistics.h"
#include "processing/pixolanproc.h"
#include "processing/resample/resample_means.h"

namespace pixolan {

// Other programs made the references from the same photo, with the centres of the first and the last pixels
// in the same place.
TEST(Resampling, FiltersAgreeWithOtherPrograms) {
    // One reference can serve several filters: area_24x16.png is expected of rfFastLinear,
    // rfWICFant and rfBilinear alike, with a tolerance of its own for each.
    struct TCase {
        const char* Reference;
        TResampleFilter Filter;
        int Tolerance, Border;
    };
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    for (TCase c :
         {TCase{"lanczos3_35x23.png", rfLanczos3, 4, 3}, TCase{"lanczos3_131x90.png", rfLanczos3, 4, 3},
          TCase{"triangle_40x27.png", rfTriangle, 3, 3}, TCase{"area_24x16.png", rfFastLinear, 2, 1},
          TCase{"area_24x16.png", rfWICFant, 1, 0}, TCase{"area_24x16.png", rfBilinear, 1, 0}}) {
        TPXBitmap reference;
        LoadPicture(c.Reference, reference);
        TPXBitmap resampled(reference.Width(), reference.Height(), px24RGB);
        ResampleBitmap(photo, resampled, c.Filter);
        EXPECT_LE(LargestDifference(resampled, reference, c.Border), c.Tolerance)
            << c.Reference << ' ' << int(c.Filter);
    }
}

// This includes the pixels at the right and the bottom, where plans have their frame.
TEST(Resampling, EveryPixelOfABlockCountsForItsMean) {
    // The formats take three different routes below: px1g goes through Resample1BitBitmap, px8p
    // through TakeMeans, and the others through ResampleFiltered.
    for (TPXPixelFormat format : {px24RGB, px8g, px8p, px16g, px1g})
        for (TSize size : {TSize{61, 45}, TSize{30, 2000}, TSize{900, 4}}) {
            SCOPED_TRACE(::testing::Message() << int(format) << ' ' << size.Width);
            // The mean of palette colours or of bits is in general neither in the palette nor
            // black or white, so these two formats need a target in true colour.
            const bool becomesTrueColor = format == px8p || format == px1g;
            TPXBitmap source(size.Width, size.Height, px24RGB),
                target(7, 3, becomesTrueColor ? px24RGB : format);
            // The colours are drawn at random in 24 bits and converted afterwards, so that the
            // palette or the bits come from a real conversion.
            FillRandomly(source, 5);
            source.SetPixelFormat(format);
            if (format == px1g)
                Resample1BitBitmap(source, target, rfFastLinear);
            else if (format == px8p)
                TakeMeans(source, target, {0, 0, 7, 3});
            else
                ResampleFiltered(source, target, rfFastLinear);
            // Correct rounding is at most 0.5 away from the mean. TRGB has 8 bits per channel, so
            // with px16g both the summed pixels and the result have lost their low bits, which can
            // add up to about one step more.
            const double tolerance = format == px16g ? 1.1 : 0.51;
            for (int y = 0; y < 3; ++y)
                for (int x = 0; x < 7; ++x) {
                    double red = 0, blue = 0, count = 0;
                    // Integer division sets the borders of the blocks. With 61 columns and 7
                    // target pixels they lie at 0, 8, 17, 26, 34, 43, 52 and 61, so blocks are 8
                    // or 9 wide and no column is left out or counted twice.
                    for (int row = y * size.Height / 3; row < (y + 1) * size.Height / 3; ++row)
                        for (int column = x * size.Width / 7; column < (x + 1) * size.Width / 7; ++column) {
                            const TRGB pixel = source.Pixels(column, row);
                            red += pixel.r;
                            blue += pixel.b;
                            ++count;
                        }
                    // Red and blue are compared separately, so exchanged channels would show as
                    // well.
                    EXPECT_NEAR(target.Pixels(x, y).r, red / count, tolerance);
                    EXPECT_NEAR(target.Pixels(x, y).b, blue / count, tolerance);
                }
        }
}

TEST(Resampling, AScanInBlackAndWhiteLooksLikeItsGreyCopy) {
    TPXBitmap scan(5200, 3600, px1g); // more than is resampled at once
    std::mt19937 random(5);
    // A row of 5200 pixels takes 650 bytes. Each random number is cut to its low byte and fills
    // eight pixels.
    for (int y = 0; y < scan.Height(); ++y)
        std::generate_n(scan.Scanline(y), scan.Width() / 8, random);
    TPXBitmap copy(scan);
    copy.SetPixelFormat(px8g);
    for (const int percent : {4, 10, 30, 50, 75, 90, 150}) {
        // One percent of the scan is 52 x 36 pixels. The negative start cuts off the left edge,
        // and from 30 percent on the picture is larger than the view in both directions, so
        // clipping is covered too.
        const TPXRectangle place{-percent, 0, 52 * percent, 36 * percent};
        TPXBitmap shown(500, 400, px24RGB), expected(shown);
        scan.RenderToTPXBitmap(shown, place, {0, 0, 5200, 3600}, {.Filter = rfWICCubicHQ});
        copy.RenderToTPXBitmap(expected, place, {0, 0, 5200, 3600}, {.Filter = rfWICCubicHQ});
        // Only the reduction to 4 percent gets the wide tolerance of 8. From 10 percent on, the
        // 1-bit route and the grey one may differ by a single step.
        EXPECT_LE(LargestDifference(shown, expected), percent < 5 ? 8 : 1) << percent;
    }
}

// A view repaints parts of a zoomed image, between which no seam may be visible.
TEST(Resampling, PartsAreEqualToTheWhole) {
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    std::mt19937 random(7);
    for (TPXPixelFormat format : {px24RGB, px8g}) {
        TPXBitmap source(photo);
        source.SetPixelFormat(format);
        // The photo has 96 x 64 pixels, so the first size enlarges it, the second reduces it, and
        // the third enlarges the width while it reduces the height.
        for (TSize size : {TSize{250, 333}, TSize{41, 30}, TSize{200, 20}})
            for (TResampleFilter filter :
                 {rfTriangle, rfLanczos3, rfFastLinear, rfBilinear, rfBicubic, rfWICFant}) {
                TPXBitmap whole(size.Width, size.Height, format), part(size.Width, size.Height, format);
                ResampleFiltered(source, whole, filter);
                for (int round = 0; round < 6; ++round) {
                    int x1 = int(random() % size.Width), x2 = int(random() % size.Width);
                    int y1 = int(random() % size.Height), y2 = int(random() % size.Height);
                    // Both corners belong to the part. Two equal random numbers give a part that
                    // is one column or one row wide, which must work too.
                    TRect rect{std::min(x1, x2), std::min(y1, y2), std::max(x1, x2), std::max(y1, y2)};
                    // The same target serves all six rounds and keeps pixels of earlier parts, so
                    // only the pixels inside the current rect are compared.
                    ResampleFiltered(source, part, filter, &rect);
                    for (int y = rect.Top; y <= rect.Bottom; ++y)
                        for (int x = rect.Left; x <= rect.Right; ++x)
                            ASSERT_EQ(part.Pixels(x, y), whole.Pixels(x, y))
                                << x << ',' << y << " filter " << filter;
                }
            }
    }
}

// If the weights of a filter didn't add up to exactly one, the colour would drift. A source of 1 x
// 1 has no neighbours at all to take weights from, and 1500 columns reduced to 2 add up very many
// small weights.
TEST(Resampling, UniformImagesStayUniform) {
    for (TPXPixelFormat format : {px24RGB, px8g, px16g, px32RGB, px48RGB})
        for (TSize size : {TSize{1, 1}, TSize{1500, 2}})
            for (int filter = rfNone; filter <= rfWICCubicHQ; ++filter) {
                // The loop counts through the numeric values of the filters, and the two
                // projections are left out.
                if (filter == rfProjectBW || filter == rfProjectWB)
                    continue;
                // The same byte in all four places gives the same colour whatever the order of the
                // channels.
                TPXBitmap source(size.Width, size.Height, format, 0xC8C8C8C8), target(2, 3, format);
                ResampleBitmap(source, target, TResampleFilter(filter));
                for (int y = 0; y < 3; ++y)
                    for (int x = 0; x < 2; ++x)
                        ASSERT_EQ(target.Pixels(x, y), source.Pixels(0, 0))
                            << "format " << format << " filter " << filter;
            }
}

// In so strong a reduction, weights in units of 1/256 would all be rounded to 0.
TEST(Resampling, StrongReductionIsNotBlack) {
    // Each target pixel stands for 1000 columns, so an even weight would be 256 / 1000 = 0.256
    // units and be rounded to 0. The sum must nevertheless be 128, the grey of the source.
    TPXBitmap source(3000, 4, px24RGB, 0x808080), target(3, 4, px24RGB);
    for (TResampleFilter filter : {rfTriangle, rfBSpline, rfLanczos3}) {
        ResampleBitmap(source, target, filter);
        EXPECT_EQ(target.Pixels(1, 1).g, 128);
    }
}

TEST(Resampling, FormatsOfTheResult) {
    struct TCase {
        TPXPixelFormat Source;
        TResampleFilter Filter;
        TPXPixelFormat Result;
    };
    // A palette picture stays one with rfNone, which makes no new colours, but turns into true
    // colour when a filter mixes them. In the same way px1g survives a projection but not
    // rfBilinear or rfMitchell.
    for (TCase c : {TCase{px8p, rfNone, px8p}, TCase{px8p, rfLanczos3, px24RGB},
                    TCase{px1g, rfProjectWB, px1g}, TCase{px1g, rfBilinear, px24RGB},
                    TCase{px1g, rfMitchell, px24RGB}, TCase{px48RGB, rfBicubic, px48RGB},
                    TCase{px32RGB, rfWICFant, px32RGB}, TCase{px16g, rfHermite, px16g},
                    TCase{px48RGB, rfLanczos3, px48RGB}, TCase{pxCMYK, rfFastLinear, pxCMYK}}) {
        TPXBitmap bitmap(40, 30, c.Source, 0);
        // From 40 x 30 to 23 x 50 the width shrinks while the height grows, so both directions are
        // needed in one call.
        ResampleBitmapInPlace(bitmap, {23, 50}, c.Filter);
        EXPECT_TRUE(bitmap.IsSize(23, 50, c.Result)) << "format " << c.Source << " filter " << c.Filter;
    }
}

TEST(Resampling, ProjectionKeepsThinLines) {
    // In this format 1 is white and 0 is black.
    TPXBitmap page(200, 200, px1g, 1);
    // The line is one pixel wide, a tenth of what a target pixel covers. A mean would be nearly
    // white, and the line would vanish after rounding to one bit.
    page.FillRect(77, 0, 77, 199, 0);
    ResampleBitmapInPlace(page, {20, 20}, rfProjectBW);
    int black = 0;
    for (int x = 0; x < 20; ++x)
        black += !page.Pixels_px1g(x, 10);
    // Exactly one black pixel means that the line is neither lost nor widened into a second
    // column.
    EXPECT_EQ(black, 1);
}

TEST(Resampling, AlphaChannelGoesAlong) {
    TPXBitmap bitmap(64, 64, px24RGB, 0xFFFFFF);
    // The left half is transparent. In the reduced picture the border lies at column 16, so
    // columns 4 and 28 are far enough away not to be mixed by the filter.
    bitmap.AlphaFillRect(0, 0, 31, 63, 0);
    ResampleBitmapInPlace(bitmap, {32, 16}, rfTriangle);
    ASSERT_TRUE(bitmap.HasAlphaChannel());
    EXPECT_EQ(bitmap.Alpha(4, 8), 0);
    EXPECT_EQ(bitmap.Alpha(28, 8), 255);

    // A target may still have the alpha channel of its former picture.
    TPXBitmap opaque(100, 100, px24RGB, clRed);
    // The target brings along the alpha channel in which (4,8) was 0 just before. An opaque source
    // must make this pixel opaque again.
    TPixolanProc(opaque).ResampleTo(bitmap, 32, 16, rfTriangle, false);
    EXPECT_EQ(bitmap.Alpha(4, 8), 255);

    TPXBitmap veil(64, 64, px32RGB);
    // The opacity of 100 stands in the fourth byte of the pixels. Whether a filter copies pixels
    // or mixes them, the smaller picture must still report it through Alpha.
    veil.Fill(TRGBA{0, 0, 255, 100});
    veil.SetAlphaLocation(iaRGBA);
    veil.ReplaceAlphaChannel(nullptr);
    for (const TResampleFilter filter : {rfNone, rfWICNearestNeighbor, rfTriangle}) {
        TPXBitmap smaller;
        TPixolanProc(veil).ResampleTo(smaller, 32, 16, filter, false);
        EXPECT_EQ(smaller.Alpha(4, 8), 100) << int(filter);
    }
}

TEST(Resampling, ThreadsChangeNothing) {
    TPXBitmap source(600, 500, px24RGB);
    FillRandomly(source, 3);
    // The old setting is kept here and restored after the loop. The loop uses EXPECT, since a
    // failed ASSERT would leave the test at once and skip the restoring.
    int threads = PXGlobalSettings().ImageProcMaxThreads();
    for (TResampleFilter filter : {rfNone, rfLanczos3, rfFastLinear, rfBicubic, rfWICCubicHQ}) {
        // The 203 rows can't be divided evenly among four threads, so the bands differ in height,
        // and their borders must not show.
        TPXBitmap one(301, 203, px24RGB), four(301, 203, px24RGB);
        PXGlobalSettings().SetImageProcMaxThreads(1);
        ResampleBitmap(source, one, filter);
        PXGlobalSettings().SetImageProcMaxThreads(4);
        ResampleBitmap(source, four, filter);
        EXPECT_EQ(LargestDifference(one, four), 0) << "filter " << filter;
    }
    PXGlobalSettings().SetImageProcMaxThreads(threads);
}

TEST(Resampling, SizesThatARequestStandsFor) {
    struct TCase {
        TSize Requested, Original;
        bool Fit;
        TSize Result;
    };
    // A -1 follows from the proportions: 300 * 1000 / 500 = 600. A 0 takes the original size, and
    // two negative values come back unchanged. Fitting into 800 x 800 gives 800 x 400, for a small
    // original too. The result is at least 1, both for 1 * 1 / 500 and for an empty original,
    // whose proportions would mean a division by zero.
    for (TCase c :
         {TCase{{-1, 300}, {1000, 500}, false, {600, 300}}, TCase{{0, 300}, {1000, 500}, false, {1000, 300}},
          TCase{{-400, -1}, {1000, 500}, false, {-400, -1}}, TCase{{800, 800}, {1000, 500}, true, {800, 400}},
          TCase{{800, 800}, {100, 50}, true, {800, 400}}, TCase{{-1, 1}, {1, 500}, false, {1, 1}},
          TCase{{-1, 10}, {0, 0}, false, {1, 10}}})
        EXPECT_EQ(CalcResampleSize(c.Requested, c.Original, c.Fit), c.Result)
            << c.Requested.Width << " x " << c.Requested.Height;
}

TEST(Resampling, NearestNeighbourMakesNoNewGreys) {
    for (TPXPixelFormat format : {px1g, px8p}) {
        // Enlarging from 8 to 50 is a factor of 6.25. As this isn't a whole number, a filter that
        // mixes neighbours would leave greys at the edges of the square.
        TPXBitmap dots(8, 8, clWhite);
        dots.FillRect(2, 2, 4, 4, clBlack);
        dots.SetPixelFormat(format);
        ResampleBitmapInPlace(dots, {50, 50}, rfWICNearestNeighbor);
        // Both formats are counted in true colour, in which any grey would be a third colour.
        dots.SetPixelFormat(px24RGB);
        EXPECT_EQ(CountImageColors(dots, {0, 0, 50, 50}), 2) << format;
    }
}

}
