/*
 * Checks single pixels of colour gradients, across and down, and that pixels outside the rectangle
 * stay white.
 */
#include "foundation/colors/gradient_fill.h"

#include <gtest/gtest.h>

#include "platform/graphics/bitmap.h"

namespace pixolan {
namespace {

TEST(GradientFill, TheSecondColourLiesJustOutside) {
    TBitmap bitmap(6, 4, pf24bit);
    GradientFillRectGDI(bitmap.Canvas(), {1, 1, 5, 3}, clBlack, RGB(200, 100, 40), false);
    EXPECT_EQ(bitmap.Canvas().Pixels(0, 1), clWhite);
    EXPECT_EQ(bitmap.Canvas().Pixels(1, 1), clBlack);
    // The rectangle is 4 wide and this is step 3, so three quarters of 200, 100 and 40.
    EXPECT_EQ(bitmap.Canvas().Pixels(4, 2), RGB(150, 75, 30));
    EXPECT_EQ(bitmap.Canvas().Pixels(5, 2), clWhite);
    GradientFillRectGDI(bitmap.Canvas(), {0, 0, 6, 4}, clBtnFace, clBlack, true);
    EXPECT_EQ(bitmap.Canvas().Pixels(5, 0), RGB(240, 240, 240));
    EXPECT_EQ(bitmap.Canvas().Pixels(0, 2), RGB(120, 120, 120));
}

}

}
