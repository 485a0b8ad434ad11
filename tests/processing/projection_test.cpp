/*
 * Checks drawing a bitmap into any four corners, the corners and mirror image of a turned card,
 * tiling, joining, and copying a polygon. The corners are those of the source in the order upper
 * left, upper right, lower right, lower left, so a different start turns the picture. Expected
 * pixels are worked out from the sizes and positions, and corners without a visible area must
 * leave the target as it was.
 */
#include "processing/geometry/projection.h"

#include "pictures.h"
#include "platform/graphics/bitmap.h"
#include "processing/pixolanproc.h"

namespace pixolan {

TEST(Projection, DrawsBetweenItsCorners) {
    TPXBitmap photo, target(200, 160, clLime);
    LoadPicture("photo.png", photo);
    // The photo is turned by 90 degrees, so that its upper left corner lies at the upper right.
    DrawBitmapPerspective(photo, target, {130, 20, 130, 116, 66, 116, 66, 20}, {-1, -1, false, 255});
    // The photo's x runs down from row 20 and its y runs left from column 130, so (100, 60) shows
    // the photo at (60 - 20, 130 - 100) = (40, 30).
    EXPECT_EQ(target.Pixels(129, 21), photo.Pixels(1, 1));
    EXPECT_EQ(target.Pixels(100, 60), photo.Pixels(40, 30));
    EXPECT_EQ(target.Pixels(131, 60).ToColor(), clLime);

    TPXBitmap black(20, 20, clBlack);
    DrawBitmapPerspective(TPXBitmap(9, 9, clWhite), black, {2, 2, 18, 2, 18, 18, 2, 18}, {-1, -1, true, 255});
    EXPECT_EQ(black.Pixels(9, 9).ToColor(), clWhite);

    TPXBitmap untouched(50, 50, clLime);
    // In turn: corners on one line, all corners in one point, and a square wholly outside the
    // target.
    for (TPXQuadCoords corners :
         {TPXQuadCoords{0, 0, 10, 10, 20, 20, 30, 30}, TPXQuadCoords{5, 5, 5, 5, 5, 5, 5, 5},
          TPXQuadCoords{-90, -90, -50, -90, -50, -50, -90, -50}})
        DrawBitmapPerspective(photo, untouched, corners, {});
    EXPECT_TRUE(untouched.IsBlank());
}

TEST(Projection, ACardSeenFromTheFront) {
    TProjectedCard card{{100, 80}, {60, 40}, {7, -9}, 1000, 0, 0};
    // Without rotation the corners are the centre plus or minus half the size: 100 - 30 = 70 and
    // 80 - 20 = 60.
    EXPECT_EQ(CalcProjectedCorners(card), (TPXQuadCoords{70, 60, 130, 60, 130, 100, 70, 100}));
    card.RotateY = 40;
    TPXQuadCoords turned = CalcProjectedCorners(card);
    // Turning by 40 degrees narrows 60 to about 60 * cos 40 = 46.
    EXPECT_LT(turned.x1 - turned.x0, 50);
    EXPECT_NE(turned.y3 - turned.y0, turned.y2 - turned.y1) << "the far side is shorter";
}

TEST(Projection, MirrorImageFadesWithinItsLimits) {
    TPXBitmap card(20, 20, clRed), target(60, 80, clBlack);
    TDrawnAlpha alpha{0, 128, false, 255};
    DrawProjectedCard(card, target, {10, 10, 40, 10, 40, 40, 10, 40}, alpha);
    EXPECT_EQ(target.Alpha(20, 20), 255);
    EXPECT_EQ(target.Alpha(20, 42), 128);
    EXPECT_LT(target.Alpha(20, 66), 60);

    TPXBitmap veil(10, 10, clRed, 128);
    DrawBitmapPerspective(veil, target, {0, 0, 10, 0, 10, 10, 0, 10}, {0, 255, false, 255});
    // The alpha falls by a tenth per row over the height of 10: 128 * 0.9 = 115 in row 1 and 128 *
    // 0.8 = 102 in row 2.
    EXPECT_EQ(target.Alpha(3, 1), 115) << "a copy's own alpha is scaled";
    EXPECT_EQ(target.Alpha(3, 2), 102);
}

TEST(Projection, TilesAndJoins) {
    TPXBitmap photo;
    LoadPicture("photo.png", photo);
    TPXBitmap image(photo);
    TPixolanProc proc(image);
    proc.MakeTile(3, 2);
    ASSERT_TRUE(image.IsSize(photo.Width() * 3, photo.Height() * 2));
    EXPECT_EQ(image.Pixels(photo.Width() * 2 + 5, photo.Height() + 6), photo.Pixels(5, 6));
    // A count of 0 is refused, and the picture keeps its two rows of tiles.
    proc.MakeTile(0, 5);
    EXPECT_EQ(image.Height(), photo.Height() * 2);

    TPXBitmap first(100, 50, clRed), second(80, 30, clBlue), joined;
    joined.JoinBitmaps(&first, &second, true, clYellow);
    ASSERT_TRUE(joined.IsSize(100, 80));
    // The narrower bitmap is centred, with (100 - 80) / 2 = 10 columns of the background on its
    // left.
    EXPECT_EQ(joined.Pixels(9, 50).ToColor(), clYellow);
    EXPECT_EQ(joined.Pixels(10, 50).ToColor(), clBlue);
    EXPECT_EQ(joined.Pixels(0, 49).ToColor(), clRed);
}

TEST(Projection, CopiesPolygons) {
    TBitmap source(40, 40, pf24bit), target(10, 10, pf24bit);
    for (int y = 0; y < 40; ++y)
        memset(source.ScanLine(y), y, 120);
    std::vector<TPoint> diamond{{20, 10}, {30, 20}, {20, 30}, {10, 20}};
    CopyPolygonFromBitmap(source, diamond, {5, 5}, target);
    ASSERT_EQ(target.Width(), 25);
    // Rows are filled with their own number. The diamond's bounds start at (10, 10) and go to (5,
    // 5), so (15, 15) comes from row 20.
    EXPECT_EQ(target.ScanLine(15)[15 * 3], 20);
    EXPECT_NE(target.ScanLine(6)[6 * 3], 11) << "outside the diamond";
    // Two points enclose nothing, so the target keeps its size.
    CopyPolygonFromBitmap(source, std::span(diamond).first(2), {0, 0}, target);
    EXPECT_EQ(target.Width(), 25);
}

}
