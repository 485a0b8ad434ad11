// Reads files whose tags were written by another program.
#include <gtest/gtest.h>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/metadata_blocks.h"
#include "codecs/tiff/tiff.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "platform/files/streams.h"
#include "support/test_data.h"

using namespace pixolan;
using namespace Qt::StringLiterals;

// Reads the same camera data from a page of a TIFF file and from a bare Exif block, and holds both
// to one list of expected values. The values are those of the prepared files, so the list and both
// files have to change together. Further tests put metadata into an existing file and turn
// pictures by their Exif orientation, using small pictures whose pixels can be followed one by
// one.
static void ExpectExif(TIOParams& params) {
    EXPECT_TRUE(params.EXIF_HasEXIFData);
    EXPECT_EQ(params.EXIF_Make, "Maker");
    EXPECT_EQ(params.EXIF_Artist, "Jörg");
    EXPECT_EQ(params.EXIF_ExposureTime2(), "1/250");
    EXPECT_EQ(params.EXIF_FNumber2(), "f/2.8");
    // -0.7 has no exact binary form. The coordinates below end in halves or quarters and can be
    // compared exactly.
    EXPECT_NEAR(params.EXIF_ExposureBiasValue(), -0.7, 1e-6);
    EXPECT_EQ(params.EXIF_ISOSpeedRatings[0], 400);
    EXPECT_EQ(params.EXIF_Flash(), 16);
    EXPECT_EQ(params.EXIF_DateTimeOriginal, "2020:02:28 10:00:00");
    EXPECT_EQ(params.EXIF_UserComment, "Grüße");
    EXPECT_EQ(params.EXIF_XPTitle, "Ünicode");
    EXPECT_EQ(params.EXIF_LensModel, "Lens 35");
    // Southern latitudes are negative.
    EXPECT_EQ(params.EXIF_GPSLatitude(), -33.5);
    EXPECT_EQ(params.EXIF_GPSLongitude(), 151.25);
    EXPECT_EQ(params.EXIF_GPSAltitude, 12.5);
    EXPECT_EQ(params.EXIF_InteropIndex, "R03");
}

TEST(TiffMetadata, OfAPage) {
    TFileStream stream(TestData("tiff/metadata.tif"), fmOpenRead);
    TIOParams params;
    TSilentProgress progress;
    int pages = 0;
    // Without a bitmap only the parameters are filled.
    TiffReadStream(stream, nullptr, params, progress, pages);
    EXPECT_FALSE(progress.HasFailed);
    ExpectExif(params);
    EXPECT_EQ(params.Width, 8);
    // The file has 200 and 100 pixels per centimetre. The parameters are always in inches.
    EXPECT_EQ(params.DpiX(), 508);
    EXPECT_EQ(params.DpiY(), 254);
    // 2 is the TIFF number for inches, in line with the converted resolution.
    EXPECT_EQ(params.EXIF_ResolutionUnit, 2);
    // 5 and 25 are the IPTC numbers of the title and the keywords. Keywords come back as one text
    // with commas.
    EXPECT_EQ(params.IPTC_Photoshop(5), "Title");
    EXPECT_EQ(params.IPTC_Photoshop(25), "one, two");
    EXPECT_TRUE(params.XMP_Info().contains("<rdf:li>me</rdf:li>"));
}

TEST(TiffMetadata, GoesIntoNoPageWithoutSize) {
    QByteArray file = TFileStream(TestData("tiff/metadata.tif"), fmOpenRead).ReadBytes(1 << 20);
    // The start of a little-endian entry: tag 0x0100 for the width, type 3 for short integers, and
    // a count of 1.
    const qsizetype width = file.indexOf("\x00\x01\x03\x00\x01\x00"_ba);
    ASSERT_GT(width, 0);
    for (const bool hasWidth : {true, false}) {
        // Changes the high byte of the tag. With 0 there the entry has tag 0 and the page no
        // width, while 1 leaves the file as it was.
        file[width + 1] = hasWidth ? 1 : 0;
        TMemoryStream source(file), target;
        TIOParams params;
        params.EXIF_HasEXIFData = true;
        EXPECT_EQ(InjectMetadataIntoTIFF(source, target, params, {}, 0), hasWidth);
    }
}

TEST(TiffMetadata, OfAnExifBlock) {
    const QByteArray block =
        TFileStream(TestData("tiff/exif_with_thumbnail.bin"), fmOpenRead).ReadBytes(1 << 20);
    TIOParams params;
    EXPECT_FALSE(ParseExifBlock(block, params, true)) << "there is no header";
    // The stored block begins directly with its TIFF data, so the six bytes that introduce Exif
    // data are put in front.
    EXPECT_TRUE(ParseExifBlock(QByteArray("Exif\0\0", 6) + block, params, true));
    ExpectExif(params);
    EXPECT_EQ(params.EXIF_Orientation(), 6);
    // Stops here if the thumbnail is missing, since the next line uses it.
    ASSERT_NE(params.EXIF_Bitmap(), nullptr);
    EXPECT_EQ(params.EXIF_Bitmap()->Width(), 4);
}

TEST(Orientation, TurnsPicturesUpright) {
    // The stored picture shows an L of three pixels. The cases tell where its corner and its two ends belong.
    struct {
        // For orientation 6, a quarter turn clockwise, a stored point (x, y) goes to (1 - y, x).
        // The corner goes from (0, 0) to (1, 0), the long end from (3, 0) to (1, 3) and the short
        // end from (0, 1) to (0, 0).
        int orientation;
        TPoint corner, longEnd, shortEnd;
    } cases[] = {{1, {0, 0}, {3, 0}, {0, 1}}, {2, {3, 0}, {0, 0}, {3, 1}}, {3, {3, 1}, {0, 1}, {3, 0}},
                 {4, {0, 1}, {3, 1}, {0, 0}}, {5, {0, 0}, {0, 3}, {1, 0}}, {6, {1, 0}, {1, 3}, {0, 0}},
                 {7, {1, 3}, {1, 0}, {0, 3}}, {8, {0, 3}, {0, 0}, {1, 3}}};
    for (TPXPixelFormat format : {px1g, px8g, px24RGB, px48RGB})
        for (auto& test : cases) {
            TPXBitmap bitmap(4, 2, format, 0);
            const int bits = bitmap.BitCount();
            // Looks at the first byte of a pixel, or at its bit, where the leftmost pixel has the
            // highest one.
            auto sample = [&](int x, int y) -> int {
                const uint8_t* row = bitmap.Scanline(y);
                return bits == 1 ? (row[0] >> (7 - x) & 1) : row[x * bits / 8];
            };
            // Bits are only added, never cleared, so the bitmap has to start with zeros.
            auto set = [&](int x, int y, int value) {
                uint8_t* row = bitmap.Scanline(y);
                if (bits == 1)
                    row[0] |= uint8_t((value != 0) << (7 - x));
                else
                    row[x * bits / 8] = uint8_t(value);
            };
            set(0, 0, 1);
            set(3, 0, 2);
            set(0, 1, 3);
            ApplyExifOrientation(bitmap, test.orientation);
            // Orientations from 5 on exchange width and height.
            EXPECT_EQ(bitmap.Width(), test.orientation < 5 ? 4 : 2);
            EXPECT_EQ(sample(test.corner.X, test.corner.Y), 1) << int(format) << " " << test.orientation;
            // One bit can't tell the three marks apart, so there each of them reads as 1.
            EXPECT_EQ(sample(test.longEnd.X, test.longEnd.Y), bits == 1 ? 1 : 2) << test.orientation;
            EXPECT_EQ(sample(test.shortEnd.X, test.shortEnd.Y), bits == 1 ? 1 : 3) << test.orientation;
        }
}
