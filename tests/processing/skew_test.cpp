/*
 * Checks how the tilt of a page and its orientation in quarter turns are found. MakePage draws
 * rows of word-like blocks and turns them by a known angle, which the detection has to return.
 * Other pages hold what could mislead it: single lines, frames, a large black block, a narrow
 * strip and nothing at all. A page without an answer must give 0, not a chance angle.
 */
#include "pictures.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// Draws lines of blocks that resemble words, turned clockwise.
static void MakePage(TPXBitmap& page, double tilt) {
    std::mt19937 random(1);
    page.Allocate(900, 700, clWhite);
    for (int y = 90; y < 620; y += 30)
        for (int x = 80; x < 800;) {
            // A word is 21 to 60 pixels wide, as both ends are filled, and 11 white pixels follow
            // it.
            const int length = 20 + int(random() % 40);
            page.FillRect(x, y, x + length, y + 9, clBlack);
            x += length + 12;
        }
    // Rotate turns counterclockwise for positive angles, hence the sign.
    page.Rotate(-tilt, pxrBilinear, clWhite);
}

TEST(Skew, IsTheAngleThatStraightensThePage) {
    for (double tilt : {-7.3, 0.0, 2.6}) {
        TPXBitmap page;
        MakePage(page, tilt);
        TPixolanProc proc(page);
        EXPECT_NEAR(proc.SkewDetection(800), tilt, 0.15);
        // The fine search starts 0.4 degrees beside the true angle and has to find its way back.
        EXPECT_NEAR(proc.SkewDetectionFine(tilt + 0.4, 0.2, 1, true), tilt, 0.15);
        // From here on the same page is measured again in black and white.
        proc.ConvertToBWThreshold(128);
        EXPECT_NEAR(proc.SkewDetection(0, 30, 0.1, true), tilt, 0.15);
        EXPECT_NEAR(proc.SkewDetectionFine(tilt + 0.3, 0.1, 2, true), tilt, 0.05);
    }
}

TEST(Skew, AStraightLineOrFrameIsLeftStraight) {
    for (const bool isFrame : {false, true})
        for (const int width : {1, 2, 3}) {
            TPXBitmap page(900, 700, clWhite);
            // The single line is 250 pixels long and a side of the frame 800. Thicker lines must
            // not give a small angle either, so the result has to be exactly 0.
            page.FillRect(50, 50, isFrame ? 849 : 299, 50 + width - 1, clBlack);
            if (isFrame) {
                page.FillRect(50, 650, 849, 650 + width - 1, clBlack);
                page.FillRect(50, 50, 50 + width - 1, 650, clBlack);
                page.FillRect(850 - width, 50, 849, 650, clBlack);
            }
            TPixolanProc proc(page);
            proc.ConvertToBWThreshold(128);
            EXPECT_EQ(proc.SkewDetection(0, 30, 0.1, false), 0) << isFrame << ' ' << width;
        }
}

// The diagonal of a black block has more black pixels than any line of letters.
TEST(Skew, ABlackBlockIsNoLine) {
    TPXBitmap page;
    MakePage(page, 0);
    // The block covers the beginnings of several lines of words, so both compete on the same page.
    page.FillRect(80, 40, 350, 260, clBlack);
    TPixolanProc proc(page);
    proc.ConvertToBWThreshold(128);
    EXPECT_NEAR(proc.SkewDetection(), 0, 0.15);
}

TEST(Skew, OrientationSurvivesATilt) {
    for (double tilt : {-9.0, 2.0, 4.4}) {
        // Thin strokes like those of letters make the sums of the columns uneven.
        std::mt19937 random(1);
        TPXBitmap page(600, 500, clWhite);
        for (int y = 60; y < 440; y += 14)
            for (int x = 50; x < 550; x += 6 + int(random() % 5)) {
                // Each letter is an upright stroke two pixels wide, with a bar of five pixels at
                // its top and its foot.
                page.FillRect(x, y, x + 1, y + 7, clBlack);
                page.FillRect(x, y, x + 4, y, clBlack);
                page.FillRect(x, y + 7, x + 4, y + 7, clBlack);
            }
        page.Rotate(tilt, pxrBilinear, clWhite);
        TPixolanProc proc(page);
        EXPECT_EQ(proc.CalcOrientation(), 0) << tilt;
        // The quarter turn is added to the tilt, and only the quarter turn may be reported.
        proc.Rotate(90);
        EXPECT_EQ(proc.CalcOrientation(), 90) << tilt;
    }
}

// If this strip were enlarged to 600 columns, it would have 12 million rows.
TEST(Skew, ANarrowStripIsNotEnlarged) {
    TPXBitmap strip(1, 20000, clWhite);
    TPixolanProc proc(strip);
    EXPECT_EQ(proc.SkewDetection(), 0);
    EXPECT_EQ(proc.SkewDetectionFine(0, 0.5, 2, false), 0);
}

TEST(Skew, OrientationAndPagesWithoutAnAnswer) {
    TPXBitmap page;
    MakePage(page, 0);
    TPixolanProc proc(page);
    EXPECT_EQ(proc.CalcOrientation(), 0);
    proc.Rotate(90);
    EXPECT_EQ(proc.CalcOrientation(), 90);
    // The page is still turned by 90 degrees here, so its lines run upright and give no skew.
    EXPECT_EQ(proc.SkewDetection(100, 30, 0.05), 0);
    // With 0 as the second argument the starting angle comes back unchanged.
    EXPECT_EQ(proc.SkewDetectionFine(3, 0, 2, false), 3);
    proc.Fill(clWhite);
    EXPECT_EQ(proc.SkewDetection(100), 0);
}

}
