/*
 * Checks how pixels become transparent: by a range of colours, by feathering around a transparent
 * pixel, and by a chroma key whose matches go into the alpha channel or a mask. DrawScene supplies
 * a red square before a green backdrop to several tests, so the expected alpha follows from the
 * coordinates. The last tests go through TPixolanProc, with points outside the image, a guessed
 * key and a picked one.
 */
#include "processing/transparency/transparency.h"

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "pictures.h"
#include "processing/pixolanproc.h"
#include "processing/rows/bands.h"

namespace pixolan {

TEST(TransparentColors, ByRangeInEveryFormat) {
    for (TPXPixelFormat format : {px24RGB, px32RGB}) {
        TPXBitmap picture(6, 4, px24RGB, TColor(0x102030));
        picture.SetPixels(2, 1, CreateTRGB(0x31, 0x20, 0x10));
        picture.SetPixels(3, 1, CreateTRGB(0x33, 0x20, 0x10));
        picture.SetPixelFormat(format);
        // A tolerance of 1 around 0x30 takes in 0x31 but not 0x33.
        picture.SetTransparentColorsAround(CreateTRGB(0x30, 0x20, 0x10), 1, 7);
        EXPECT_EQ(picture.Alpha(0, 0), 7);
        EXPECT_EQ(picture.Alpha(2, 1), 7);
        EXPECT_EQ(picture.Alpha(3, 1), 255);
        if (format == px32RGB) {
            EXPECT_EQ(picture.Pixels_px32RGB(0, 0).a, 7);
        }
    }
    TPXBitmap bilevel(9, 2, px1g, 0);
    bilevel.SetPixels_px1g(8, 0, true);
    // A bilevel picture has just black and white. The range from 90 to 160 holds neither, so
    // nothing changes; the one from 200 holds white, the pixel in column 8.
    bilevel.SetTransparentColors(RGB(90, 90, 90), RGB(160, 160, 160), 0);
    EXPECT_EQ(bilevel.Alpha(0, 0), 255);
    EXPECT_EQ(bilevel.Alpha(8, 0), 255);
    bilevel.SetTransparentColors(RGB(200, 200, 200), clWhite, 0);
    EXPECT_EQ(bilevel.Alpha(0, 0), 255);
    EXPECT_EQ(bilevel.Alpha(8, 0), 0);
}

TEST(FeatherAlphaEdges, RisesStepByStepFromATransparentPixel) {
    TPXBitmap picture(300, 240, px24RGB, clRed); // large enough for several threads
    picture.AlphaChannel();
    const TPoint hole{150, 120};
    picture.SetAlpha(hole.X, hole.Y, 0);
    picture.FeatherAlphaEdges(4, true);
    for (int y = 0; y < 240; ++y)
        for (int x = 0; x < 300; ++x) {
            // Steps count along rows and columns, not diagonally. Each adds 256 / 4 = 64, and the
            // fourth would reach 256, hence the limit of 255.
            const int steps = std::abs(x - hole.X) + std::abs(y - hole.Y);
            ASSERT_EQ(picture.Alpha(x, y), std::min(64 * steps, 255)) << x << ", " << y;
        }
    // Smoothing takes the mean of the neighbours, but doesn't change transparent pixels.
    picture.FeatherAlphaEdges(0, false);
    EXPECT_EQ(picture.Alpha(hole.X, hole.Y), 0);
    // The neighbours are the hole with 0 and three pixels two steps away from it with 128. The
    // pixel's own 64 doesn't count.
    EXPECT_EQ(picture.Alpha(hole.X + 1, hole.Y), (0 + 3 * 128) / 4);
    EXPECT_EQ(picture.Alpha(0, 0), 255);
    EXPECT_EQ(picture.Alpha(299, 239), 255);
}

// Draws a red square in front of a slightly uneven green backdrop.
static void DrawScene(TPXBitmap& picture) {
    picture.Allocate(60, 45, px24RGB, TColor(0x10C020));
    for (int y = 0; y < 45; ++y)
        for (int x = y % 2; x < 60; x += 2)
            picture.SetPixels(x, y, CreateTRGB(0x22, 0xC4, 0x12));
    // These corners are inclusive: the square covers columns 20 to 39 and rows 15 to 29.
    picture.FillRect(20, 15, 39, 29, 0x2020D0);
}

TEST(ChromaKey, FindsAndRemovesTheBackdrop) {
    TPXBitmap picture;
    DrawScene(picture);
    const TGuessedKey key = DetectChromaKeyColor(picture, true);
    // The backdrop alternates between the greens 0xC0 and 0xC4, so the key should lie in the
    // middle.
    EXPECT_NEAR(key.Color.g, 0xC2, 2);
    EXPECT_GT(key.Tolerance, 0);
    EXPECT_LT(key.Tolerance, 0.1);
    ChromaKeyToAlpha(picture, {key.Color, key.Tolerance});
    for (int y = 0; y < 45; ++y)
        for (int x = 0; x < 60; ++x) {
            const bool isThing = x >= 20 && x < 40 && y >= 15 && y < 30;
            ASSERT_EQ(picture.Alpha(x, y), isThing ? 255 : 0) << x << ", " << y;
        }
    EXPECT_EQ(picture.Pixels(30, 20), CreateTRGB(0xD0, 0x20, 0x20));
    // Removed pixels also lose their colour and turn white.
    EXPECT_EQ(picture.Pixels(0, 0), (TRGB{255, 255, 255}));
}

TEST(ChromaKey, SaturationDecidesByTheKindOfKey) {
    TPXBitmap picture(3, 1, px24RGB);
    picture.SetPixels(0, 0, CreateTRGB(200, 200, 200));
    picture.SetPixels(1, 0, CreateTRGB(200, 190, 180)); // saturation 9
    picture.SetPixels(2, 0, CreateTRGB(200, 100, 100)); // saturation 49
    TPXBitmap again(picture);
    // A white key takes the pixels below the saturation limit of 10, and the red key further down
    // takes those above it.
    ChromaKeyToAlpha(picture, {CreateTRGB(255, 255, 255), 3, 10});
    EXPECT_EQ(picture.Alpha(0, 0), 0);
    EXPECT_EQ(picture.Alpha(1, 0), 0);
    EXPECT_EQ(picture.Alpha(2, 0), 255);
    ChromaKeyToAlpha(again, {CreateTRGB(255, 0, 0), 3, 10});
    EXPECT_EQ(again.Alpha(0, 0), 255);
    EXPECT_EQ(again.Alpha(2, 0), 0);

    const TRGB sky = CreateTRGB(150, 170, 200); // saturation 25
    TPXBitmap pale(3, 1, px24RGB);
    pale.SetPixels(0, 0, sky);
    pale.SetPixels(1, 0, CreateTRGB(190, 190, 190));
    pale.SetPixels(2, 0, CreateTRGB(235, 205, 190)); // skin
    // Sky, grey and skin have saturations of 25, 0 and 19, below the limit of 30, so here the
    // limit can't tell them apart and the distance in colour must.
    ChromaKeyToAlpha(pale, {sky, 0.42, 30});
    EXPECT_EQ(pale.Alpha(0, 0), 0);
    EXPECT_EQ(pale.Alpha(1, 0), 255);
    EXPECT_EQ(pale.Alpha(2, 0), 255);
}

TEST(ChromaKey, TakesTheBackdropsLightOffTheRest) {
    TPXBitmap picture(2, 1, px24RGB);
    picture.SetPixels(0, 0, CreateTRGB(150, 200, 150)); // greenish
    picture.SetPixels(1, 0, CreateTRGB(201, 33, 207));  // the opposite colour
    // The green cast is taken out of the first pixel until it is grey. The second has no such cast
    // and may move by 4 levels at most.
    ChromaKeyToAlpha(picture, {CreateTRGB(0, 255, 0), 0.1, 0, 0, 4});
    const TRGB grayed = picture.Pixels(0, 0);
    EXPECT_EQ(grayed.r, grayed.g);
    EXPECT_EQ(grayed.b, grayed.g);
    const TRGB other = picture.Pixels(1, 0);
    EXPECT_NEAR(other.r, 201, 4);
    EXPECT_NEAR(other.g, 33, 4);
}

TEST(ChromaKey, CleansAMaskAndLeavesTheImage) {
    TPXBitmap picture;
    DrawScene(picture);
    picture.SetPixels(5, 5, {}); // a speck in the backdrop
    TPXBitmap before(picture);
    TChromaKey key{CreateTRGB(0x20, 0xC0, 0x10), 0.1};
    key.RemoveNoise = true;
    for (bool invert : {false, true}) {
        TPXMask mask;
        mask.AllocateBits(60, 45, 8);
        // RemoveNoise makes the black speck count as backdrop, so it gets 200 like its
        // surroundings. With invert, 200 and 0 change places.
        ChromaKeyToMask(picture, key, mask, 200, invert);
        EXPECT_EQ(mask.GetPixel(5, 5), invert ? 0 : 200);
        EXPECT_EQ(mask.GetPixel(50, 40), invert ? 0 : 200);
        EXPECT_EQ(mask.GetPixel(30, 22), invert ? 200 : 0);
    }
    EXPECT_FALSE(picture.HasAlphaChannel());
    EXPECT_EQ(LargestDifference(picture, before), 0);
}

TEST(ChromaKey, ErasesUnderARoundBrush) {
    TPXBitmap picture(21, 21, px24RGB, clLime);
    // The right and bottom edges are exclusive, so the brush is 11 wide around (10, 10). (5, 10)
    // lies on its rim, the corner (5, 5) outside the circle and column 16 outside the rectangle.
    RemoveChromaKeyInRect(picture, {5, 5, 16, 16}, true, {CreateTRGB(0, 255, 0), 0.1}, 40);
    EXPECT_EQ(picture.Alpha(10, 10), 40);
    EXPECT_EQ(picture.Alpha(5, 10), 40);
    EXPECT_EQ(picture.Alpha(5, 5), 255);
    EXPECT_EQ(picture.Alpha(16, 10), 255);
    // A brush of a single pixel must still erase that pixel.
    RemoveChromaKeyInRect(picture, {0, 0, 1, 1}, true, {CreateTRGB(0, 255, 0), 0.1}, 40);
    EXPECT_EQ(picture.Alpha(0, 0), 40);
}

TEST(ChromaKey, APointOutsideTheImageKeysNothing) {
    TPXBitmap picture;
    DrawScene(picture);
    TPixolanProc proc(picture);
    proc.SetAutoUndo(true);
    // Column 60 is just past the last one. Two negative coordinates ask for the guessed key, as
    // the next test shows, but (-1, 3) must not. Neither call may leave an undo step.
    proc.RemoveChromaKey(60, 0, 1, 0, 0, 0, false);
    proc.RemoveChromaKey(-1, 3, 1, 0, 0, 0, false);
    EXPECT_FALSE(picture.HasAlphaChannel());
    EXPECT_FALSE(proc.CanUndo());
}

TEST(ChromaKey, ThroughTheComponentTakesTheGuessedOrTheGivenKey) {
    for (int corner : {-1, 2}) {
        TPXBitmap picture;
        DrawScene(picture);
        TPixolanProc proc(picture);
        double tolerance = 0;
        const TRGB key = proc.GuessChromaKeyColor(tolerance);
        EXPECT_NEAR(key.g, 0xC2, 2);
        proc.RemoveChromaKey(corner, corner, 2 * tolerance, 0, 0, 0, false);
        EXPECT_EQ(picture.Alpha(0, 0), 0);
        EXPECT_EQ(picture.Alpha(30, 20), 255);
    }
}

}
