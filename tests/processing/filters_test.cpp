// Compares the fast forms of convolution and morphology with their definitions, and tests the other window
// filters.
#include <QTemporaryDir>
#include <QThread>

#include "pictures.h"
#include "platform/files/streams.h"
#include "processing/filters/convolution.h"
#include "processing/filters/morphology.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

// Pixels beyond the limits repeat the nearest one inside. The limits are exclusive at the right
// and at the bottom, hence the - 1.
static TRGB ClampedPixel(const TPXBitmap& image, const TRect& limits, int x, int y) {
    return image.Pixels(std::clamp(x, limits.Left, limits.Right - 1),
                        std::clamp(y, limits.Top, limits.Bottom - 1));
}

TEST(Convolution, EqualsItsDefinitionInEveryBandAndAtTheBorders) {
    // The negative weights drive some results below 0, and the sum of 11.5 times the gain of 0.09
    // keeps the mean brightness nearly unchanged. The same 15 weights serve as a 5 x 3 window and
    // as a column of 15.
    const std::vector<double> weights{1, -2, 0.3, 0, 4, 0.7, 1, 2, -1, 3, 0.1, 0, 2, 1, -0.6};
    const TRect whole{0, 0, 301, 260}; // large enough for several bands
    TPXBitmap source(whole.Right, whole.Bottom, px24RGB);
    FillRandomly(source, 3);
    for (TSize size : {TSize{5, 3}, TSize{1, 15}})
        for (TRect region : {whole, TRect{7, 250, 301, 253}}) {
            TPXBitmap result(source);
            ConvolveBitmap(result, region, {weights, size, 0.09});
            for (int y = 0; y < whole.Bottom; ++y)
                for (int x = 0; x < whole.Right; ++x) {
                    // Weights are read row by row: in the 5 x 3 window, i = 0 belongs to the pixel
                    // two to the left and one above. Neighbours are clamped to the picture and not
                    // to the region, so a region must be filtered from the real pixels around it.
                    double sum = 0;
                    for (int i = 0; i < 15; ++i)
                        sum += weights[size_t(i)] * ClampedPixel(source, whole,
                                                                 x + i % size.Width - size.Width / 2,
                                                                 y + i / size.Width - size.Height / 2)
                                                        .r;
                    // Outside the region the pixels must be untouched. Inside, nearbyint rounds
                    // halves to the even number.
                    const double expected = region.Contains({x, y})
                                                ? std::clamp(std::nearbyint(sum * 0.09), 0.0, 255.0)
                                                : source.Pixels(x, y).r;
                    ASSERT_EQ(result.Pixels(x, y).r, expected) << x << ", " << y;
                }
        }
}

TEST(Convolution, PresetsTakeTheMagnitudeAndSurviveAFile) {
    TPXBitmap image(3, 3, RGB(10, 10, 10));
    image.SetPixels(1, 1, {30, 30, 30});
    // The results fit a centre of 8 against eight neighbours of 1: 8 * 30 - 8 * 10 = 160. At the
    // corner the repeated border gives 8 * 10 - (7 * 10 + 30) = -20, whose magnitude is 20.
    TPixolanProc(image).ApplyFilterPreset(2);
    EXPECT_EQ(image.Pixels(1, 1).g, 160);
    EXPECT_EQ(image.Pixels(0, 0).g, 20);
    // Indices start at 0, so the count itself is the first invalid one.
    EXPECT_THROW(GetFilterPreset(GetFilterPresetCount()), EPXException);

    const QTemporaryDir folder;
    const QString name = folder.filePath("emboss.flt");
    SaveGraphFilterToFile(name, GetFilterPreset(3));
    EXPECT_EQ(TFileStream(name, fmOpenRead).ReadBytes(7).toHex(), "010303ffffffff");
    TGraphFilter loaded;
    EXPECT_TRUE(LoadGraphFilterFromFile(name, loaded));
    // The stream is a temporary that closes at the end of the statement, before the file is loaded
    // again.
    TFileStream(name, fmOpenReadWrite).SetSize(42);
    EXPECT_FALSE(LoadGraphFilterFromFile(name, loaded));
    // A failed load must leave the filter as the successful one had set it.
    EXPECT_EQ(FormatGraphFilter(loaded), "-1/10/11/1-1/11/11/1-1/10/11/1");
}

TEST(Morphology, TakesTheFirstOfEqualsInReadingOrder) {
    // The colours have few levels of lightness, with several colours for most levels.
    const TRGB colors[] = {{0, 0, 0}, {5, 0, 0}, {0, 1, 2}, {9, 1, 0}, {255, 255, 255}, {250, 255, 255}};
    // Here the window is clamped to the region, in contrast to ConvolveBitmap. A radius of 30
    // makes it higher than the 22 rows of the region.
    const TRect region{3, 1, 140, 23};
    std::mt19937 random(8);
    for (TPXPixelFormat format : {px24RGB, px1g})
        for (int radius : {1, 6, 30})
            for (TMorphology kind : {TMorphology::Maximum, TMorphology::Minimum}) {
                const int sign = kind == TMorphology::Maximum ? 1 : -1;
                // One pixel in 40 gets any of the six colours. The others are the extreme that the
                // filter does not look for, near black for the maximum and white for the minimum,
                // so windows are full of equals.
                TPXBitmap source(141, 25, format);
                for (int y = 0; y < 25; ++y)
                    for (int x = 0; x < 141; ++x)
                        source.SetPixels(x, y,
                                         colors[random() % 40 == 0 ? random() % 6
                                                : sign < 0         ? 4
                                                                   : random() % 2 * (format != px1g)]);
                TPXBitmap result(source);
                ApplyMinMaxFilter(result, region, radius, kind);
                const TGrayRows grays(source);
                for (int y = region.Top; y < region.Bottom; ++y)
                    for (int x = region.Left; x < region.Right; ++x) {
                        TRGB expected = source.Pixels(x, y);
                        // With the sign, one comparison serves both filters: for the minimum, -10
                        // beats -200. A candidate must be greater than the best so far, so the
                        // first of equals stays. If none beats the starting value, as in a window
                        // of pure black for the maximum, the pixel keeps its own colour.
                        int best = sign > 0 ? 0 : -255;
                        for (int down = -radius; down <= radius; ++down)
                            for (int across = -radius; across <= radius; ++across)
                                if (TRGB c = ClampedPixel(source, region, x + across, y + down);
                                    sign * grays.GrayOf(c) > best) {
                                    best = sign * grays.GrayOf(c);
                                    expected = c;
                                }
                        ASSERT_EQ(result.Pixels(x, y), expected) << x << ", " << y << " at radius " << radius;
                    }
            }
}

TEST(WindowFilters, NoBandGoesOnWhenTheWorkIsCalledOff) {
    // Bands run on several threads, so the counter has to be atomic.
    std::atomic<int> rows = 0;
    const auto callOff = [](int) { throw EPXException("Called off"); };
    const auto work = [&](int) {
        // The pause gives the other bands time to notice the exception. Without it they might
        // finish their rows first.
        QThread::msleep(1);
        ++rows;
    };
    EXPECT_THROW(ForEachRow({0, 0, 100, 10000}, callOff, work), EPXException);
    // The exception must reach the caller and also stop the bands that didn't throw, well before
    // half of the 10000 rows.
    EXPECT_LT(rows, 5000);
}

TEST(WindowFilters, RemoveASpeckAndKeepAnEdge) {
    const std::function<void(TPixolanProc&)> filters[] = {
        [](TPixolanProc& p) { p.MedianFilter(3, 3, 50, 50, 1, 50, mfMedianFilter); },
        [](TPixolanProc& p) { p.Opening(1); }};
    for (const auto& filter : filters) {
        TPXBitmap expected(12, 9, RGB(40, 50, 60));
        expected.FillRect(7, 0, 11, 8, RGB(200, 190, 180));
        TPXBitmap image(expected);
        // The speck is one pixel of nine in a 3 x 3 window, while beside the edge six of nine
        // pixels belong to the own side. It is bright because an opening removes bright specks,
        // not dark ones.
        image.SetPixels(3, 4, {255, 255, 255});
        TPixolanProc proc(image);
        filter(proc);
        EXPECT_EQ(LargestDifference(image, expected), 0);
    }
}

// The picture has 3 x 3 greys of 100, except for 110 in the middle and 130 above it. The test checks the
// middle.
TEST(WindowFilters, GiveWhatWasWorkedOutByHand) {
    // Level is the value expected in the middle after the filter has run.
    struct TCase {
        std::function<void(TPixolanProc&)> Filter;
        int Level;
    };
    const TCase cases[] = {
        // Weight 1 + 4.36 * 8: (110 * 35.88 - 100 * 9) / 26.88
        {[](TPixolanProc& p) { p.MedianFilter(3, 3, 50, 0, 25, 50, mfSharpen); }, 113},
        // (110 - 100) * 9 * 25 / 8 is beyond white; with a contrast of 10 it is 56
        {[](TPixolanProc& p) { p.MedianFilter(3, 3, 50, 50, 1, 50, mfEdgeExtract); }, 0},
        {[](TPixolanProc& p) { p.MedianFilter(3, 3, 50, 10, 1, 50, mfEdgeExtract); }, 255},
        // (110 + 3 * 100) / 4, as the pixel below is nearer to 110 than the 130 above
        {[](TPixolanProc& p) { p.SymmetricNearestNeighbour(1); }, 102},
        // without gain, the wanted mean replaces that of the window
        {[](TPixolanProc& p) { p.WallisFilter(2, 2, 80, 50, 0, 100, 50, false); }, 204},
        // The window contains 130 eleven times and 110 once: mean 100.77, deviation 1.0002, stretch 1.456.
        {[](TPixolanProc& p) { p.WallisFilter(2, 2, 80, 50, 50, 0, 50, false); }, 114},
    };
    for (const TCase& c : cases) {
        // The filters work in place, so each case needs a new picture.
        TPXBitmap image(3, 3, RGB(100, 100, 100));
        image.SetPixels(1, 0, {130, 130, 130});
        image.SetPixels(1, 1, {110, 110, 110});
        TPixolanProc proc(image);
        c.Filter(proc);
        EXPECT_EQ(image.Pixels(1, 1).g, c.Level) << "case " << &c - cases;
    }
}

TEST(WindowFilters, WhatChangesNothingStoresNoUndoEntry) {
    TPXBitmap image(8, 8, clGray);
    TPixolanProc proc(image);
    proc.SetAutoUndo(true);
    // Six weights fit 3 x 2, whose height is even, but not 3 x 3. Both calls must return without
    // an exception and without a change.
    const std::vector<double> six(6, 1);
    proc.Convolve(six, 3, 2, 1);
    proc.Convolve(six, 3, 3, 1);
    proc.MedianFilter(1, 1, 50, 50, 1, 50, mfEdgeExtract);
    proc.Closing(-1);
    proc.SymmetricNearestNeighbour(-1);
    // In a uniform picture there are no fields to merge, so this changes nothing either.
    proc.Deinterlace(pxdIntelliMerge);
    EXPECT_FALSE(proc.CanUndo());

    for (int y = 0; y < 8; y += 2)
        image.FillRect(0, y, 7, y, clWhite);
    // The even rows are now white between grey ones. Row 2 is replaced from its grey neighbours,
    // while row 0, with no row above it, stays white.
    proc.Deinterlace(pxdIntelliMerge);
    EXPECT_EQ(image.Pixels(0, 0).ToColor(), clWhite);
    EXPECT_EQ(image.Pixels(0, 2).ToColor(), clGray);
}

}
