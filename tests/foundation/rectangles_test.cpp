/*
 * Checks rectangle conversions, the point where a line from the centre leaves a rectangle, and the
 * lookup and packing of pixels, with literal inputs and results.
 */
#include "foundation/geometry/rectangles.h"

#include <gtest/gtest.h>

#include "foundation/colors/palettes.h"
#include "foundation/definitions/errors.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

TEST(Rectangles, ConvertAndOrder) {
    EXPECT_EQ(OrderRect({10, 20, 0, 5}), (TRect{0, 5, 10, 20}));
    EXPECT_EQ(DRectToRectangle({0.6, 0.6, 10.4, 10.6}), (TPXRectangle{0, 0, 10, 10}));
    EXPECT_EQ(RectangleToRect({1, 2, 3, 4}), (TRect{1, 2, 4, 6}));
    EXPECT_TRUE(PointInRectangle({1, 2, 3, 4}, {3, 5}));
    EXPECT_FALSE(PointInRectangle({1, 2, 3, 4}, {4, 5}));
}

TEST(Rectangles, LinesLeaveAtTheBorder) {
    // The line from the centre (50, 25) to (60, 125) goes 10 across for 100 down. It leaves after
    // 25 down, at 52.5 across, which is given as 52.
    struct {
        TPoint Towards, Border;
    } cases[] = {{{200, 25}, {100, 25}}, {{50, 100}, {50, 50}}, {{50, 25}, {50, 25}},
                 {{-150, -75}, {0, 0}},  {{60, 125}, {52, 50}}, {{50, -9}, {50, 0}}};
    for (auto& c : cases)
        EXPECT_EQ(RectBorderPointTowards({0, 0, 100, 50}, c.Towards), c.Border) << c.Towards.X;
}

TEST(Pixels, NearestEntryAndPackedRows) {
    const TRGB palette[] = {{0, 0, 0}, {10, 10, 10}, {20, 20, 20}};
    // 15 is equally far from 10 and 20, and the lower index wins.
    EXPECT_EQ(NearestPaletteIndex(palette, {15, 15, 15}), 1);
    EXPECT_EQ(NearestPaletteIndex({}, {}), -1);
    EXPECT_FALSE(ColorsWithinTolerance(palette[0], palette[1], 9));

    TBitmap bitmap(3, 2, pf24bit);
    bitmap.ScanLine(1)[0] = 7;
    TPXArrayOfByte bytes = BitmapToByteArray(bitmap);
    // Rows are packed without padding: 3 pixels of 3 bytes make 9, so row 1 begins at byte 9.
    ASSERT_EQ(bytes.size(), 18u);
    EXPECT_EQ(bytes[9], 7);
    EXPECT_THROW(BitmapToByteArray(TBitmap(1, 1, pf8bit)), EPXException);
}

}
