// Tests what pictures_test.cpp can't: parts of a page, lost pixels and colour management.
#include <QImage>

#include <gtest/gtest.h>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/tiff/tiff.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// Reads prepared TIFF files into a bitmap and compares chosen pixels with a reference picture,
// with black, or with a second read under other settings. Read reports a failure as its result,
// since one test expects it, and takes a bitmap that may still hold an earlier picture.
bool Read(const char* name, TIOParams& params, TPXBitmap& bitmap) {
    TFileStream stream(TestData(name), fmOpenRead);
    TSilentProgress progress;
    int pages = 0;
    TiffReadStream(stream, &bitmap, params, progress, pages);
    return !progress.HasFailed;
}

TRGB ColorAt(const QImage& image, int x, int y) {
    const QRgb color = image.pixel(x, y);
    return {uint8_t(qBlue(color)), uint8_t(qGreen(color)), uint8_t(qRed(color))};
}

}

TEST(TiffReader, ReadsOneTileOrASubImage) {
    const QImage whole(TestData("tiff/pyramid.tif.png"));
    TPXBitmap bitmap;
    TIOParams tile;
    // Tiles count from 0 along the rows, so number 3 is the second tile of the second row and
    // starts at (32, 16).
    tile.TIFF_GetTile = 3; // there are two columns of tiles of 32 x 16 pixels
    ASSERT_TRUE(Read("tiff/pyramid.tif", tile, bitmap));
    EXPECT_EQ(QSize(bitmap.Width(), bitmap.Height()), QSize(32, 16));
    EXPECT_EQ(bitmap.Pixels(5, 7), ColorAt(whole, 32 + 5, 16 + 7));

    TIOParams reduced;
    reduced.TIFF_SubIndex = 0; // has every fourth pixel
    ASSERT_TRUE(Read("tiff/pyramid.tif", reduced, bitmap));
    EXPECT_EQ(QSize(bitmap.Width(), bitmap.Height()), QSize(12, 10));
    // Pixel (5, 7) comes from (4 * 5, 4 * 7) of the whole picture.
    EXPECT_EQ(bitmap.Pixels(5, 7), ColorAt(whole, 20, 28));
    EXPECT_EQ(reduced.ImageCount(), 1);
}

TEST(TiffReader, LeavesNothingOfThePictureBefore) {
    // Any red found after the refused file would be left over from this picture.
    TPXBitmap bitmap(200, 200, clRed);
    TIOParams params;
    EXPECT_FALSE(Read("tiff/refused/small_jpeg.tif", params, bitmap));
    EXPECT_EQ(bitmap.Pixels(100, 0), TRGB{});
    EXPECT_EQ(bitmap.Pixels(5, 100), TRGB{});
}

TEST(TiffReader, AppliesTheProfileToJPEGBlocksOnce) {
    TIOParams params;
    params.InputICCProfile().Assign_AdobeRGB1998();
    TPXBitmap plain, managed;
    ASSERT_TRUE(Read("tiff/jpeg/jpeg_planes.tif", params, plain));
    PXGlobalSettings().SetEnableCMS(true);
    // Doesn't stop the test on failure, so the global setting is switched off again for the tests
    // that follow.
    EXPECT_TRUE(Read("tiff/jpeg/jpeg_planes.tif", params, managed));
    PXGlobalSettings().SetEnableCMS(false);
    EXPECT_NE(managed.Pixels(40, 3), plain.Pixels(40, 3));
    // Both reads share the parameters, and the profile must be marked as applied after the managed
    // one.
    EXPECT_TRUE(params.InputICCProfile().IsApplied());
}
