// Tests distortions, drawings, noise, hidden data and scrambling.
#include <numeric>

#include "foundation/pxsettings.h"
#include "pictures.h"
#include "processing/analysis/statistics.h"
#include "processing/effects/distortion.h"
#include "processing/effects/morphing.h"
#include "processing/effects/pencil_sketch.h"
#include "processing/effects/stylizing.h"
#include "processing/effects/vision_effects.h"
#include "processing/pixolanproc.h"

namespace pixolan {

namespace {

// The processor works directly on fImage, so the tests change the picture through either of them
// and read results from fImage. fImage is declared first and therefore outlives the processor that
// points to it. With automatic undo on, UndoCount tells whether a call has stored an entry.
class Effects : public testing::Test {
protected:
    Effects() {
        LoadPicture("../effects/source.png", fImage);
        fProc.SetAttachedPXBitmap(&fImage);
        fProc.SetAutoUndo(true);
    }

    TPXBitmap fImage;
    TPixolanProc fProc;
};

QByteArray BytesOfRow(const TPXBitmap& image, int y) {
    // Takes the pixel bytes without any padding at the end of the row. Each byte gives two hex
    // digits, so 12 pixels of 8 bits give 24.
    return QByteArray(image.Row<char>(y), image.Width() * image.BitCount() / 8).toHex();
}

}

TEST_F(Effects, DistortionsEqualTheirReferences) {
    const TMorphLine from[] = {{{5, 5}, {30, 6}}, {{7, 7}, {7, 7}}, {{10, 20}, {12, 9}}};
    const TMorphLine to[] = {{{8, 2}, {28, 11}}, {{1, 1}, {9, 9}}, {{4, 22}, {15, 12}}};
    // Cases named "source" have parameters that must leave the picture as it is: no morph lines, a
    // lens of strength 1, a swirl of 0. The lambdas refer to fImage and thus see the picture that
    // the loop loads anew for each case.
    const std::pair<QString, std::function<void()>> cases[] = {
        {"lens", [&] { fProc.Lens(18, 12, 26, 18, 1.7); }},
        {"lens_concave", [&] { fProc.Lens(18, 12, 26, 18, -2.5); }},
        {"wave", [&] { fProc.Wave(3, 5, 40, false); }},
        {"wave_reflective", [&] { fProc.Wave(2, 9, 10, true); }},
        {"swirl", [&] { fProc.Swirl(0.37); }},
        {"stretch", [&] { fProc.RadialStretch(0.11, 0, 0, 0.9, 0, 0.23, 0, 0.7, 0, 0, -0.31, 1.6); }},
        {"bump",
         [&] {
             fProc.BumpMapping(12, 9, 30, 20, 40, {100, 200, 255});
         }},
        {"morph", [&] { fImage.Assign(*CreateMorphingFrames(fImage, from, to, 3).at(0)); }},
        {"source", [&] { fImage.Assign(*CreateMorphingFrames(fImage, {}, {}, 2).at(0)); }},
        {"source", [&] { fProc.Lens(18, 12, 90, 90, 1); }},
        {"source", [&] { fProc.Swirl(0, 5, 20, 1); }},
    };
    for (const auto& [name, change] : cases) {
        TPXBitmap reference;
        LoadPicture("../effects/source.png", fImage);
        LoadPicture("../effects/" + name + ".png", reference);
        change();
        // Neighbouring pixels differ by 7.
        EXPECT_LE(LargestDifference(fImage, reference), 1) << name.toStdString();
    }
}

TEST_F(Effects, AlphaMovesWithTheColours) {
    const std::function<void()> changes[] = {
        [&] { fProc.Lens(18, 12, 26, 18, -2.5); },
        [&] { fProc.Wave(3, 5, 40, false); },
        [&] { fProc.RadialStretch(0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 2); },
        [&] { fProc.Swirl(0.37); },
        [&] {
            fProc.Warp({18, 12}, 5, 3, 8);
        },
    };
    // Alpha is set to the blue of each pixel, so after the change it must equal the blue of an
    // opaque run of the same change. The blue of the transparent run is no measure, since its
    // colours are mixed by their alpha.
    const TPXBitmap before(fImage);
    for (const auto& change : changes) {
        fImage.Assign(before);
        change();
        const TPXBitmap opaque(fImage);
        fImage.Assign(before);
        for (int y = 0; y < fImage.Height(); ++y)
            for (int x = 0; x < fImage.Width(); ++x)
                fImage.SetAlpha(x, y, fImage.Pixels(x, y).b);
        change();
        for (int y = 0; y < fImage.Height(); ++y)
            for (int x = 0; x < fImage.Width(); ++x)
                ASSERT_NEAR(fImage.Alpha(x, y), opaque.Pixels(x, y).b, 1) << &change - changes;
    }
}

TEST_F(Effects, AWarpCarriesWhatItTakesHoldOf) {
    const TPXBitmap before(fImage);
    fProc.Warp({16, 12}, 4, 0, 20);
    // Red is 7 * x. Pixel 19 must have less than the 126 of column 18, so its colour has come from
    // more than one column further left.
    EXPECT_LT(fImage.Pixels(19, 12).r, before.Pixels(18, 12).r);
    // This pixel lies 18 columns from the centre and is out of reach.
    EXPECT_EQ(fImage.Pixels(34, 12), before.Pixels(34, 12));
}

TEST_F(Effects, CornersAndReflectionsFade) {
    fImage.Allocate(12, 10, clRed);
    fProc.RoundImage(4, 3);
    const char* const rows[] = {"0000000000ffff0000000000", "000000ffffffffffff000000",
                                "00ffffffffffffffffffff00", "ffffffffffffffffffffffff"};
    // Gives the index in rows for each of the ten lines: the corners take three lines at the top
    // and, mirrored, three at the bottom.
    const int shapes[] = {0, 1, 2, 3, 3, 3, 3, 2, 1, 0};
    for (int y = 0; y < 10; ++y)
        EXPECT_EQ(BytesOfRow(*fImage.AlphaChannel(), y), rows[shapes[y]]) << y;

    fImage.Allocate(2, 10, clRed);
    // A pixel of its own colour in the last row shows that the reflection starts with that row,
    // not with the first.
    fImage.SetPixels(1, 9, {1, 2, 3});
    fProc.Reflection(10, 220, 100);
    ASSERT_TRUE(fImage.IsSize(2, 20));
    EXPECT_EQ(fImage.Pixels(1, 10), (TRGB{1, 2, 3}));
    // The picture itself stays opaque. The fade is gentle at both ends, 220 to 204 and 25 to 10,
    // where an even slope would lose 23 per row.
    for (auto [y, alpha] : {std::pair{9, 255}, {10, 220}, {11, 204}, {18, 25}, {19, 10}})
        EXPECT_EQ(fImage.Alpha(0, y), alpha) << y;
}

TEST_F(Effects, DenoisingASmallPictureInBandsLeavesNoSeams) {
    const int threads = PXGlobalSettings().ImageProcMaxThreads();
    TPXBitmap one(90, 200, px24RGB);
    FillRandomly(one, 5);
    TPXBitmap four(one);
    PXGlobalSettings().SetImageProcMaxThreads(1);
    DenoiseBitmap(one, 30);
    PXGlobalSettings().SetImageProcMaxThreads(4);
    DenoiseBitmap(four, 30);
    // The number of threads is a global setting, so the following tests need the old value back.
    PXGlobalSettings().SetImageProcMaxThreads(threads);
    EXPECT_EQ(LargestDifference(one, four), 0);
}

TEST_F(Effects, APencilKeepsTonesAndDarkensContours) {
    for (bool isSmooth : {false, true}) {
        TPXBitmap image(300, 240, clWhite); // large enough for threads
        image.FillRect(100, 0, 199, 239, RGB(128, 128, 128));
        image.FillRect(200, 0, 299, 239, clBlack);
        PencilSketchBitmap(image, {.LevelSteps = 3, .EdgeAmount = 2, .AntialiasedLines = isSmooth});
        // The mean leaves out 20 columns or so next to the steps between the three tones, where
        // contours darken the picture.
        auto tone = [&](int left, int right) { return CalcAverageColor(image, {left, 30, right, 210}).g; };
        // The sketch has two levels, as three would need 65 sheets. 58.5 % of a dark sheet is graphite. Dark
        // sheets make up 48.8 % of white, 87.6 % of grey and 99.2 % of black. Smooth strokes are a little
        // wider.
        const int wider = isSmooth ? 10 : 0;
        EXPECT_NEAR(tone(20, 80), 205 - wider, 8);
        EXPECT_NEAR(tone(120, 180), 140 - wider, 9);
        EXPECT_NEAR(tone(220, 280), 120 - wider, 10);
        // Columns 99 and 100 lie on both sides of the step from white to grey. The contour must
        // halve the tone there, from about 205 to about 102.
        EXPECT_NEAR(tone(99, 100), tone(20, 80) / 2, 8);
    }
    // In each call one of the three values is 0, which leaves nothing to draw. Such calls, like
    // the refused one below, must not store an undo entry.
    for (auto [thickness, alpha, lightness] : {std::tuple{0.0, 0.2, 1.8}, {1, 0, 1.8}, {1, 0.2, 0}})
        fProc.PencilSketch(false, 7, 50, 7, 0.5, thickness, 0.95, alpha, 0.5, lightness, true);
    EXPECT_EQ(ErrorOf([&] { fProc.PencilSketch(false, 1, 50, 7, 0.5, 1, 0.95, 0.2, 0.5, 1.8, true); }),
              "Invalid steps value");
    EXPECT_EQ(fProc.UndoCount(), 0);
}

TEST_F(Effects, ACartoonKeepsLinesAndDropsSpecks) {
    for (bool overlay : {false, true}) {
        fImage.Allocate(40, 30, clYellow);
        fImage.FillRect(10, 0, 10, 29, clBlack);
        // TRGB lists blue first, so the speck is a dark yellow. One pixel is too small to be drawn
        // as a line, unlike the black column.
        fImage.SetPixels(30, 15, {0, 100, 100});
        fProc.Cartoonify(clBlue, overlay, 0, 3, 4, 4, 30);
        EXPECT_GE(fImage.Pixels(10, 15).b, 253);
        EXPECT_LE(fImage.Pixels(10, 15).r, 1);
        // With overlay the lines are laid over the old picture, so the speck keeps its colour.
        // Without it the ground becomes white.
        EXPECT_EQ(fImage.Pixels(30, 15), (overlay ? TRGB{0, 100, 100} : TRGB{255, 255, 255}));
    }
    fImage.SetPixelFormat(px8g);
    // Without automatic conversion the filter has to cope with px8g itself.
    fProc.SetAutoConvertFormat(false);
    fProc.Cartoonify(clBlue, false, 0, 3, 4, 4, 30);
    EXPECT_EQ(fImage.Pixels(35, 5), (TRGB{255, 255, 255})) << "in every format";
}

TEST_F(Effects, BlocksAreAveragedWholeAndWrittenInsideTheRegion) {
    fProc.SetSelected(true);
    fProc.SetSelectedRect({1, 0, 11, 10});
    // The first block covers columns 1 to 4, with a mean of 7 * 2.5 = 17.5, stored as 17. The last
    // one reads columns 11 and 12 for its mean of 73.5 but writes just 9 and 10, as the region
    // ends before column 11.
    fProc.Pixelize(0.1, true);             // 3.15, rounded up to 4
    EXPECT_EQ(fImage.Pixels(1, 0).r, 17);  // red is 7 * x
    EXPECT_EQ(fImage.Pixels(10, 9).r, 73); // mean of columns 9 to 12
    EXPECT_EQ(fImage.Pixels(11, 9).r, 77);

    int finished = 0;
    fProc.OnFinishWork = [&](TPixolanProc&) { ++finished; };
    fProc.Pixelize(1, false);
    fProc.Pixelize(-5, false);
    // Of these two calls one alone may report finished work.
    EXPECT_EQ(finished, 1);
}

TEST_F(Effects, NoiseHasItsMeanAndDeviation) {
    fImage.Allocate(300, 300, px8g);
    // Both values are shares of 255: a mean of 102 and a deviation of 25.5. With 90000 samples the
    // mean strays by about 25.5 / 300 = 0.09, far less than the tolerance.
    fProc.Random(0.4, 0.1);
    double sum = 0, squares = 0;
    for (int y = 0; y < 300; ++y) {
        const uint8_t* row = fImage.Scanline(y);
        sum += std::accumulate(row, row + 300, 0);
        squares += std::inner_product(row, row + 300, row, 0);
    }
    EXPECT_NEAR(sum / 90000, 102, 1);
    // The variance is the mean of the squares less the square of the mean.
    EXPECT_NEAR(std::sqrt(squares / 90000 - std::pow(sum / 90000, 2)), 25.5, 1);
}

TEST_F(Effects, HiddenDataIsWrittenWholeOrNotAtAll) {
    fImage.Allocate(5, 8, px24RGB, RGB(3, 255, 254)); // the header takes more than four rows
    // Each colour byte carries one bit. Of the 5 * 8 * 3 = 120 bits the header takes 64, and the
    // other 56 make 7 bytes.
    ASSERT_EQ(fProc.GetHiddenDataSpace(), 7);
    EXPECT_EQ(fProc.WriteHiddenText("too long"), 0);
    EXPECT_EQ(fProc.UndoCount(), 0);
    EXPECT_EQ(fProc.ReadHiddenText(), "");

    EXPECT_EQ(fProc.WriteHiddenText("h\xE4idden"), 7);
    // The length starts at bit 32, which is the third byte of this row, with the lowest bit first:
    // 7 gives 1, 1, 1 and then zeros. A byte whose bit has to change goes up by one, 03 to 04,
    // except that ff goes down to fe.
    EXPECT_EQ(BytesOfRow(fImage, 2), "fefe03ffff04fefe04fefe04fefe04"); // the lowest bits hold the length
    EXPECT_EQ(fProc.ReadHiddenText(), "h\xE4idden");
    char begin[2];
    // The result is the length of the hidden data, even if the buffer takes just two bytes of it.
    EXPECT_EQ(fProc.ReadHiddenData(begin), 7);
    EXPECT_EQ(begin[1], '\xE4');

    // The width must stay 5, or the header would be torn apart. Seven rows have 105 bits, so 41
    // are left after the header, enough for five bytes and not for seven.
    fImage.Crop(0, 0, 4, 6); // the header now states more data than fits
    EXPECT_EQ(fProc.ReadHiddenText(), "");
    for (auto remove : {&TPixolanProc::ClearHiddenText, &TPixolanProc::InvalidateHiddenData}) {
        ASSERT_EQ(fProc.WriteHiddenText("abc"), 3);
        (fProc.*remove)();
        EXPECT_EQ(fProc.ReadHiddenText(), "");
    }
}

// Stored pictures depend on these bytes, which were computed independently of this library.
TEST_F(Effects, ScramblingGivesTheKnownBytesAndIsUndoneByItsKey) {
    const std::pair<TPXEncryptionAlgorithm, QByteArray> cases[] = {{pxeaTEA, "faf28d984c1c1458c2c2"},
                                                                   {pxeaTEA2, "c57799a697b733d0c2c2"}};
    for (const auto& [algorithm, lastBytes] : cases) {
        // A row of 298 bytes has 37 blocks of 8 and two bytes over. The 20 hex digits compared
        // below are the last block and those two bytes, which come out as c2c2 with both
        // algorithms.
        fImage.Allocate(298, 240, px8g, 7, 200); // large enough for threads
        const TPXBitmap before(fImage);
        fProc.Encrypt("p\xE4ss phrase", algorithm);
        EXPECT_EQ(BytesOfRow(fImage, 239).right(20), lastBytes);
        // Alpha was 200 throughout, so if it is no longer uniform it has been scrambled along with
        // the colours.
        EXPECT_FALSE(fImage.AlphaChannel()->IsBlank());
        fProc.Decrypt("p\xE4ss phrase", algorithm);
        EXPECT_TRUE(fImage.Equals(before));
    }
    // A TEA key has 16 bytes. One byte less must be refused, not filled up.
    const uint8_t shortKey[15] = {};
    EXPECT_THROW(fProc.Encrypt(shortKey), EPXException);
}

}
