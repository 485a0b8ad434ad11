/*
 * Checks the frames of transitions and the rectangles between which a pan or zoom moves.
 * PrepareTransitionBitmaps has to take the pictures before CreateTransitionBitmap can draw a frame
 * for a progress in percent, and it can be called again on the same component for the next case.
 */
#include <gtest/gtest.h>

#include "processing/pixolanproc.h"
#include "processing/transitions/transitions.h"
#include "support/printing.h"

using namespace pixolan;

namespace {

TEST(Transitions, ADissolveMixesBothPicturesInOneFrameAndLeavesThemAlone) {
    const TPXBitmap start(100, 50, TColor(0x000028)), end(80, 60, TColor(0x0000F0));
    TPixolanProc proc;
    TPXBitmap frame;
    EXPECT_THROW(proc.CreateTransitionBitmap(50, frame), EPXException);
    const TPixolanProc::TTransitionImages images{.Size = {-1, -1}, .Background = clBlue};
    EXPECT_THROW(proc.PrepareTransitionBitmaps(&start, nullptr, pxttCrossDissolve, images, {}), EPXException);

    // Red goes from 40 to 240, so 25 percent gives 40 + 200 / 4 = 90. At half time the exponential
    // timing has come a quarter of the way and the logarithmic one three quarters. An unknown
    // effect dissolves, and 130 percent counts as 100.
    const struct {
        TPXTransitionType Effect;
        TPXTransitionTiming Timing;
        float Progress;
        int Red;
    } cases[] = {{pxttCrossDissolve, pxttLinear, 25, 90},
                 {pxttCrossDissolve, pxttExponential, 50, 90},
                 {pxttCrossDissolve, pxttLogarithmic, 50, 190},
                 {TPXTransitionType(77), pxttLinear, 50, 140},
                 {pxttCrossDissolve, pxttLinear, 130, 240}};
    for (const auto& [effect, timing, progress, red] : cases) {
        proc.PrepareTransitionBitmaps(&start, &end, effect, images, 255, timing);
        proc.CreateTransitionBitmap(progress, frame);
        // The frame takes the larger width and the larger height. Both pictures are centred: start
        // fills rows 5 to 54 and end columns 10 to 89, so (5, 2) shows the background.
        ASSERT_TRUE(frame.IsSize(100, 60));
        EXPECT_EQ(frame.Pixels(50, 30).r, red);
        EXPECT_EQ(frame.Pixels(5, 2).b, 255); // outside both pictures
    }
    EXPECT_TRUE(start.IsSize(100, 50) && end.IsSize(80, 60));
}

TEST(Transitions, APanMovesByWholePixelsOrBetweenThem) {
    TPXBitmap ramp(25, 10, px24RGB);
    for (int y = 0; y < 10; ++y)
        for (int x = 0; x < 25; ++x)
            ramp.Row<TRGB>(y)[x] = {0, 0, uint8_t(10 * x)};
    const TPixolanProc::TTransitionImages images{{0, 0, 10, 10}, {10, 0, 20, 10}, true, {10, 10}};
    TPixolanProc proc;
    TPXBitmap frame;
    // At 24 percent the view begins at 2.4. Column 5 then shows column 7 without smoothing, red
    // 70, and 7.4 with it, red 74.
    for (const auto& [smoothing, red] : {std::pair{0, 70}, {1, 74}}) {
        proc.PrepareTransitionBitmaps(&ramp, nullptr, pxttPanZoom, images, smoothing, pxttLinear);
        proc.CreateTransitionBitmap(24, frame);
        EXPECT_NEAR(frame.Pixels(5, 5).r, red, 1);
    }
}

TEST(Transitions, PanAndZoomStayInsideThePicture) {
    const TPXPanZoomRects in = CalcPanZoomRects({100, 100}, {400, 200}, pxpzZoomIn, 100);
    // The largest square in 400 x 200 is 200 wide and lies in the middle. A zoom of 100 halves it
    // about the same centre.
    EXPECT_EQ(in.StartRect, (TRect{100, 0, 300, 200}));
    EXPECT_EQ(in.EndRect, (TRect{150, 50, 250, 150}));
    EXPECT_EQ(CalcPanZoomRects({100, 100}, {400, 200}, pxpzZoomOut, 100).EndRect, in.StartRect);
    const TPXPanZoomRects down = CalcPanZoomRects({100, 100}, {200, 400}, pxpzPan, 0);
    EXPECT_EQ(down.StartRect, (TRect{0, 0, 200, 200}));
    EXPECT_EQ(down.EndRect, (TRect{0, 200, 200, 400}));
}

}
