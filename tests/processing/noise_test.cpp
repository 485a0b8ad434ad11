/*
 * Checks the removal of small specks from one-bit, colour and gray pictures against pictures
 * loaded from disk, rows of text and single pixels. `Draw` turns rows of text into a one-bit
 * picture and `TextOf` turns a picture back into rows, so that a failed comparison shows both as
 * text. The filters change the bitmap they are given, so the KFill test draws its picture again
 * before it tries other settings.
 */
#include "processing/filters/noise.h"

#include "pictures.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"

namespace pixolan {

// Draws white pixels from text.
static void Draw(TPXBitmap& bitmap, const std::vector<QByteArray>& rows) {
    // The first row sets the width, so there must be at least one row and the others must be as
    // long as it.
    bitmap.Allocate(int(rows[0].size()), int(rows.size()), px1g, 0);
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            bitmap.SetPixels_px1g(x, y, rows[size_t(y)][x] == '#');
}

static std::vector<QByteArray> TextOf(const TPXBitmap& bitmap) {
    std::vector<QByteArray> rows;
    for (int y = 0; y < bitmap.Height(); ++y) {
        rows.emplace_back();
        for (int x = 0; x < bitmap.Width(); ++x)
            rows.back() += bitmap.Pixels_px1g(x, y) ? '#' : '.';
    }
    return rows;
}

TEST(IsolatedPixels, RemovesTheClustersThatAnIndependentLabellingFinds) {
    for (bool diagonals : {false, true})
        for (bool white : {false, true}) {
            // The files hold white specks. For black ones both pictures are inverted below, so the
            // same pair serves both colours.
            TPXBitmap picture, expected;
            LoadPicture("specks.png", picture);
            LoadPicture(diagonals ? "specks_without_8.png" : "specks_without_4.png", expected);
            picture.SetPixelFormat(px1g);
            expected.SetPixelFormat(px1g);
            if (!white)
                for (TPXBitmap* bitmap : {&picture, &expected})
                    for (int y = 0; y < bitmap->Height(); ++y)
                        for (int x = 0; x < bitmap->Width(); ++x)
                            bitmap->SetPixels_px1g(x, y, !bitmap->Pixels_px1g(x, y));
            RemoveIsolatedPixels1Bit(picture, WholeBitmap(picture), white, 6, diagonals);
            EXPECT_EQ(TextOf(picture), TextOf(expected)) << diagonals << white;
        }
}

TEST(IsolatedPixels, OfAnyColorTakeTheMostSimilarNeighbour) {
    TPXBitmap picture(40, 30, px24RGB, clBlue);
    picture.FillRect(20, 0, 39, 29, 0x0000C0);
    // `TRGB` lists blue first, so this is pure red in the blue half, beside the darker red that
    // starts at x = 20. It has to take that red, though most of its neighbours are blue.
    picture.SetPixels(19, 10, {0, 0, 255});
    picture.SetPixels(20, 20, {250, 0, 0});
    // Both corners are included, so this block has 2 x 2 = 4 pixels: it outlives a limit of 3 and
    // goes with a limit of 4.
    picture.FillRect(5, 5, 6, 6, clLime);
    RemoveIsolatedPixelsBitmap(picture, WholeBitmap(picture), 3, true);
    EXPECT_EQ(picture.Pixels(19, 10), (TRGB{0, 0, 0xC0}));
    EXPECT_EQ(picture.Pixels(20, 20), (TRGB{255, 0, 0}));
    EXPECT_EQ(picture.Pixels(5, 5), (TRGB{0, 255, 0}));
    RemoveIsolatedPixelsBitmap(picture, WholeBitmap(picture), 4, true);
    EXPECT_EQ(picture.Pixels(5, 5), (TRGB{255, 0, 0}));
}

TEST(IsolatedPixels, StayWhereThereIsNoOtherColor) {
    TPXBitmap picture(5, 5, px24RGB, clRed);
    // All 25 pixels are below the limit of 100, but there is no neighbour to take a colour from.
    RemoveIsolatedPixelsBitmap(picture, WholeBitmap(picture), 100, false);
    EXPECT_EQ(picture.Pixels(2, 2), (TRGB{0, 0, 255}));
    EXPECT_TRUE(picture.IsBlank());
}

TEST(KFill, RemovesSpecksFirstAndPinholesThen) {
    const std::vector<QByteArray> noisy{"..........", ".#........", ".......##.", "...#######",
                                        "...##.####", "...#######", ".#..######", "#........."},
        first{"..........", "..........", ".......##.", "...#######",
              "...##.####", "...#######", "....######", "#........."};
    TPXBitmap picture;
    Draw(picture, noisy);
    TKFill fill;
    KFillBitmap(picture, fill);
    EXPECT_EQ(TextOf(picture), first);
    Draw(picture, noisy);
    fill.Iterations = 2;
    KFillBitmap(picture, fill);
    // The pinhole at (5, 4) was still open after the first run and is closed only with the second
    // iteration.
    EXPECT_TRUE(picture.Pixels_px1g(5, 4));
    EXPECT_FALSE(picture.Pixels_px1g(1, 1));

    // `Invert` exchanges the roles of black and white.
    TPXBitmap negative;
    Draw(negative, noisy);
    fill.Invert = true;
    fill.Iterations = 1;
    KFillBitmap(negative, fill);
    // One iteration is now enough for the pinhole, while the speck at (1, 1) is still there.
    EXPECT_TRUE(negative.Pixels_px1g(5, 4));
    EXPECT_TRUE(negative.Pixels_px1g(1, 1));
}

TEST(KFill, EndsWithBlackAndWhiteHoweverLongItRuns) {
    for (int window : {3, 6}) {
        TPXBitmap alpha(90, 70, px8g);
        FillRandomly(alpha, 5);
        KFillBitmap(alpha, {false, false, false, window, 100000});
        // The outermost pixels are left out of this check.
        for (int y = 1; y < 69; ++y)
            for (int x = 1; x < 89; ++x)
                ASSERT_TRUE(alpha.Pixels_px8(x, y) == 0 || alpha.Pixels_px8(x, y) == 255) << x << ", " << y;
    }
}

TEST(RemoveNoise, WorksThroughTheComponent) {
    TPXBitmap picture;
    Draw(picture, {".....", ".....", "..#..", ".....", "....#"});
    TPixolanProc proc(picture);
    proc.RemoveNoise(1, false);
    // The result is read from `picture` itself, as the component works on the bitmap it was
    // constructed with.
    EXPECT_FALSE(picture.Pixels_px1g(2, 2));
    EXPECT_TRUE(picture.Pixels_px1g(4, 4));
}

}
