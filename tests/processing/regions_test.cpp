/*
 * Checks flood selection, outline tracing and the search for separate objects on small drawn
 * pictures whose results can be counted by hand. Selections are compared as text: Draw turns rows
 * of characters into a picture, and Show turns a mask back into such rows. Boxes are inclusive, so
 * Right and Bottom name the last column and row that belong to them. Outlines come in two kinds,
 * one running along pixel edges and one through the border pixels themselves.
 */
#include "processing/analysis/regions.h"

#include "bitmap/mask/mask.h"
#include "pictures.h"
#include "processing/pixolanproc.h"

namespace pixolan {

// Draws a picture from text, in which '#' is black and everything else white.
static void Draw(TPXBitmap& bitmap, const std::vector<std::string>& rows) {
    // The first row sets the width, so there must be at least one row, and a row shorter than the
    // first would be read past its end.
    bitmap.Allocate(int(rows[0].size()), int(rows.size()), clWhite);
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            if (rows[size_t(y)][size_t(x)] == '#')
                bitmap.SetPixels(x, y, {});
}

static std::vector<std::string> Show(const TPXMask& mask) {
    std::vector<std::string> rows(size_t(mask.Height()));
    for (int y = 0; y < mask.Height(); ++y)
        for (int x = 0; x < mask.Width(); ++x)
            rows[size_t(y)] += mask.IsPointInside(x, y) ? '#' : '.';
    return rows;
}

// From (6,0) the selection runs down to row 4, left to column 0 and up again, and through (3,3)
// into the ring. The white hole at (3,1) stays out, as do (7,5) and the bar in column 8, which are
// reached only across corners.
TEST(MagicWand, FollowsTurnsButNeitherCornersNorHoles) {
    TPXBitmap image;
    Draw(image, {"#.###.#..", //
                 "#.#.#.#..", //
                 "#.###.#..", //
                 "#..#..#.#", //
                 "#######.#", //
                 ".......#."});
    for (int bits : {1, 8}) {
        TPXMask mask;
        mask.AllocateBits(9, 6, bits);
        // A start point outside the picture must select nothing.
        MagicWandFloodMask(image, {{-1, 0}}, mask, 255);
        EXPECT_TRUE(mask.IsEmpty());
        MagicWandFloodMask(image, {{6, 0}}, mask, 255);
        EXPECT_EQ(Show(mask), (std::vector<std::string>{"#.###.#..", "#.#.#.#..", "#.###.#..", "#..#..#..",
                                                        "#######..", "........."}));
        EXPECT_EQ(mask.Box(), (TRect{0, 0, 6, 4}));

        // Allocating again drops the first selection, whose box would otherwise still begin at
        // column 0.
        mask.AllocateBits(9, 6, bits);
        // The lone pixel (7,5) grows by one in each direction, to columns 6 to 8 and rows 4 to 5,
        // as row 6 doesn't exist.
        MagicWandFloodMask(image, {.Point = {7, 5}, .MaxFilter = true}, mask, 255);
        EXPECT_EQ(mask.Box(), (TRect{6, 4, 8, 5}));
        // The value 0 takes the black pixels out of the selection. Row 4 keeps only column 7, row
        // 5 keeps columns 6 and 8, and so the box stays the same.
        SelectColorRangeMask(image, {{7, 5}}, mask, 0);
        EXPECT_EQ(Show(mask)[4], ".......#.");
        EXPECT_EQ(mask.Box(), (TRect{6, 4, 8, 5}));
    }
}

// The points are pixel corners in pairs, the start and the end of each edge. Pixel (5,5) therefore
// reaches to (6,6), and inner corners appear twice in a row.
TEST(MagicWand, OutlineRunsAlongTheOuterEdges) {
    TPXBitmap image(12, 12, clWhite);
    image.SetPixels(5, 5, {});
    EXPECT_EQ(MagicWandOutline(image, {{5, 5}}),
              (std::vector<TPoint>{{5, 5}, {6, 5}, {6, 5}, {6, 6}, {6, 6}, {5, 6}, {5, 6}, {5, 5}}));

    // The outline surrounds the opaque white pixels, without the hole.
    image.AlphaFillRect(0, 0, 11, 2, 0);
    image.AlphaFillRect(0, 0, 3, 4, 0);
    std::vector<TPoint> outline = MagicWandOutline(image, {.Point = {9, 9}, .CheckAlpha = true});
    // Dropping the repeated points leaves one point per corner, with the starting point again at
    // the end.
    outline.erase(std::unique(outline.begin(), outline.end()), outline.end());
    EXPECT_EQ(outline, (std::vector<TPoint>{{0, 5}, {4, 5}, {4, 3}, {12, 3}, {12, 12}, {0, 12}, {0, 5}}));
}

// These points are pixels of the shape, so the rectangle from 3 to 7 ends at 7 and not at 8. The
// path stops at (3,3), one pixel before its start.
TEST(MaskOutlines, AreTheCornersOfBorderPixels) {
    TPXMask mask;
    mask.AllocateBits(20, 10, 1);
    mask.SetRectangle(3, 2, 7, 5, 1);
    mask.SetRectangle(10, 3, 18, 9, 1);
    // The hole gets an outline of its own, the third, which runs through the four set pixels
    // around it.
    mask.SetPixel(14, 6, 0);
    const auto outlines = TraceMaskOutlines(mask, mask.Box(), 4);
    ASSERT_EQ(outlines.size(), 3u);
    EXPECT_EQ(outlines[0], (std::vector<TPoint>{{3, 2}, {7, 2}, {7, 5}, {3, 5}, {3, 3}}));
    EXPECT_EQ(outlines[2], (std::vector<TPoint>{{14, 5}, {15, 6}, {14, 7}, {13, 6}}));
}

TEST(SeparateObjects, FindsExactBoxes) {
    TPXBitmap page(40, 30, clWhite);
    // Only column 10 separates left from right, and dot is a single pixel. This decides which of
    // them are joined or dropped in the calls below.
    const TRect left{0, 4, 9, 12}, right{11, 6, 20, 14}, dot{30, 25, 30, 25};
    for (TRect box : {left, right, dot})
        page.FillRect(box.Left, box.Top, box.Right, box.Bottom, clNavy);
    page.FillRect(13, 8, 17, 11, clWhite); // a light spot in a photo is no object
    TPixolanProc proc(page);
    using TBoxes = std::vector<TRect>;
    EXPECT_EQ(proc.SeparateObjects(4, false, 2), (TBoxes{left, right, dot}));
    EXPECT_EQ(proc.SeparateObjects(4, true, 4), (TBoxes{{0, 4, 20, 14}}));
    EXPECT_EQ(proc.SeparateObjects(4, false, {250, 250, 250}, {255, 255, 255}, 4), (TBoxes{left, right}));
    page.SetPixelFormat(px8g);
    proc.SetAutoConvertFormat(false);
    EXPECT_EQ(proc.SeparateObjects(4, false, 2), (TBoxes{left, right, dot}));
}

// The first and the third bar are one column apart and are joined to {2,2,30,20}. Only this larger
// box covers the second bar, which is 11 rows away from the third.
TEST(SeparateObjects, AGrownBoxTakesInWhatLiesAbove) {
    TPXBitmap page(40, 30, clWhite);
    page.FillRect(2, 2, 4, 20, clBlack);
    page.FillRect(20, 4, 24, 6, clBlack);
    page.FillRect(6, 18, 30, 20, clBlack);
    EXPECT_EQ(TPixolanProc(page).SeparateObjects(4, true, 2), (std::vector<TRect>{{2, 2, 30, 20}}));
}

}
