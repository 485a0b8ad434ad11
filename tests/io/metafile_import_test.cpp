/*
 * Checks how pictures stored as drawing commands become bitmaps: when loaded, when imported at a
 * chosen size, and when drawn over an existing picture. One small built-in picture, twice as wide
 * as high and painted only on its left, serves as input from memory and from a temporary file.
 * Single pixels on either side of the paint's edge then show whether scale, position and alpha are
 * right.
 */
#include <gtest/gtest.h>

#include "io/doors/metafile_door.h"

#include <QTemporaryFile>

#include "bitmap/metafile/sized_metafile.h"
#include "bitmap/pxxBitmaps.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "support/printing.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// Returns a metafile of one inch by half an inch, in twips, whose left half is red and whose right half is
// empty.
QByteArray HalfRed() {
    const uint16_t words[] = {0xCDD7, 0x9AC6, 0, 0,     0,    1440, 720, 1440,  0, 0,   0, 1, 9, 0x300, 0,
                              0,      0,      0, 0,     0,    7,    0,   0x2FC, 0, 255, 0, 0, 4, 0,     0x12D,
                              0,      9,      0, 0x61D, 0x21, 0xF0, 720, 720,   0, 0,   3, 0, 0};
    // QByteArray copies the words, so the result outlives the local array.
    return {reinterpret_cast<const char*>(words), sizeof words};
}

}

TEST(MetafileImport, SizeKeepsToTheLimits) {
    // The longer side becomes 8000 and the other follows: 20000 by 10000 gives 3999, not 4000, so
    // the rounding is pinned too. A side of 2 beside 2000000000 must end as 1, not 0.
    const std::pair<TSize, TSize> cases[] = {
        {{20000, 10000}, {8000, 3999}}, {{12000, 12000}, {8000, 8000}},
        {{10000, 8000}, {8000, 6399}},  {{16000, 2000}, {8000, 1000}},
        {{2000000000, 2}, {8000, 1}},   {{2000000000, 2000000000}, {8000, 8000}}};
    for (const auto& [own, limited] : cases)
        EXPECT_EQ(LimitMetafileRasterSize(own, {-1, -1}, true), limited) << own.Width;
}

TEST(MetafileImport, IsFoundByContentAndTransparentWhereNothingIsPainted) {
    TPXBitmap bitmap;
    TPixolanIO io(bitmap);
    TMemoryStream file(HalfRed());
    ASSERT_TRUE(io.LoadFromStream(file, 0));
    EXPECT_EQ(io.Params().FileType, ioWMF);
    ASSERT_EQ((TSize{bitmap.Width(), bitmap.Height()}), (TSize{96, 48}));
    EXPECT_EQ(bitmap.Pixels(10, 10).ToColor(), clRed);
    EXPECT_EQ(bitmap.Alpha(10, 10), 255);
    EXPECT_EQ(bitmap.Alpha(80, 10), 0);

    file.SetPosition(0);
    ASSERT_TRUE(io.ImportMetafile(file, 0, 0, true, clBlue, true));
    EXPECT_EQ((TSize{bitmap.Width(), bitmap.Height()}), (TSize{96, 48}));
    file.SetPosition(0);
    TMetafile sized(file);
    // -1 leaves the width to the proportions, so height 10 gives 20, and the passed metafile takes
    // on that size. The unpainted half, here x = 15, holds the background blue under an alpha of
    // 0.
    ASSERT_TRUE(io.ImportMetafile(sized, -1, 10, true, clBlue, true));
    EXPECT_EQ(sized.Width(), 20);
    EXPECT_EQ(bitmap.Pixels(15, 5).ToColor(), clBlue);
    EXPECT_EQ(bitmap.Alpha(15, 5), 0);
    EXPECT_EQ(bitmap.Alpha(5, 5), 255);

    ASSERT_TRUE(io.ImportMetafile(TestData("metafiles/figures.emf"), 40, -1, true));
    EXPECT_EQ(io.Params().FileType, ioEMF);
    // Without its last three words the data is refused, and the picture imported just before must
    // stay.
    TMemoryStream cut(HalfRed().chopped(6));
    EXPECT_FALSE(io.LoadFromStream(cut, 0));
    EXPECT_EQ(bitmap.Pixels(10, 10).ToColor(), clRed);
}

TEST(MetafileImport, MergeDrawsOverThePictureAndSparesItsLastRow) {
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    file.write(HalfRed());
    file.close();
    // Height 20 implies width 40, whose red half spans x = -5 to 14. Rows 10 to 28 are painted;
    // row 29 stays lime.
    const std::pair<TPoint, TColor> expected[] = {
        {{0, 9}, clLime}, {{0, 10}, clRed}, {{14, 28}, clRed}, {{15, 28}, clLime}, {{14, 29}, clLime}};
    for (TPXPixelFormat format : {px24RGB, px8p, px32RGB, px48RGB}) {
        TPXBitmap bitmap(50, 50, clLime);
        bitmap.SetPixelFormat(format);
        TPixolanIO(bitmap).MergeMetafile(file.fileName(), -5, 10, -1, 20);
        EXPECT_EQ(bitmap.PixelFormat(), format == px8p ? px24RGB : format);
        for (const auto& [at, color] : expected)
            EXPECT_EQ(bitmap.Pixels(at.X, at.Y).ToColor(), color) << format << ": " << at.X << ", " << at.Y;
    }
}
