// Tests DICOM, JPEG 2000 and WebP through the IO component.
#include <QTemporaryDir>
#include <gtest/gtest.h>

#include "bitmap/metadata/dicom_tags.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/picture_form.h"
#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/printing.h"
#include "support/test_data.h"

using namespace pixolan;

// Colours and alpha depend on the position, so that a shifted row, column or channel is noticed.
// Blue is cut to 8 bits: at (36, 3) it is 540, stored as 28.
static void MakePicture(TPXBitmap& bitmap) {
    bitmap.Allocate(37, 20, px24RGB);
    for (int y = 0; y < 20; ++y)
        for (int x = 0; x < 37; ++x) {
            bitmap.SetPixels_px24RGB(x, y,
                                     {.b = uint8_t(x * y * 5), .g = uint8_t(255 - y), .r = uint8_t(x * 7)});
            bitmap.SetAlpha(x, y, uint8_t(100 + x + y));
        }
    // DICOM pictures are shown from their darkest to their brightest value.
    bitmap.SetPixels_px24RGB(1, 1, {});
    // Opaque, so that this pixel stays black when the picture is laid over white. With green at
    // 255 in row 0, the values then span the whole range, and DICOM shows them unchanged.
    bitmap.SetAlpha(1, 1, 255);
}

TEST(EngineFormats, ComeBackByTheirContentFromTheMiddleOfAStream) {
    for (TIOFileType type : {ioDICOM, ioJP2, ioJ2K, ioWEBP})
        for (bool isNative : {false, true}) {
            SCOPED_TRACE(type);
            TPixolanIO saver, loader;
            MakePicture(*saver.PXBitmap());
            saver.Params().Lossless = true;
            saver.Params().J2000_Rate = 1;
            TMemoryStream stream;
            // These five bytes move the picture away from the start, so an offset counted from the
            // beginning of the stream would lead to the wrong place.
            stream.WriteBytes("ahead");
            saver.SaveToStream(stream, type);
            stream.SetPosition(5);
            loader.Params().NativePixelFormat = isNative;
            ASSERT_TRUE(loader.LoadFromStream(stream, 0));
            EXPECT_EQ(loader.Params().FileType, type);
            if (type == ioDICOM) // it has no transparency
                LayOverWhite(*saver.PXBitmap());
            // The first pixel, one in the last column and one in the last row.
            for (const auto& [x, y] : {std::pair(0, 0), {36, 3}, {11, 19}}) {
                EXPECT_EQ(loader.PXBitmap()->Pixels(x, y), saver.PXBitmap()->Pixels(x, y));
                EXPECT_EQ(loader.PXBitmap()->Alpha(x, y), type == ioDICOM ? 255 : 100 + x + y);
            }
        }
}

TEST(EngineFormats, WebPQualityIsAShareOrPercent) {
    TPixolanIO io;
    MakePicture(*io.PXBitmap());
    const auto saved = [&](double quality) {
        TMemoryStream stream;
        io.Params().SetImageQuality(quality);
        io.SaveToStreamWebP(stream);
        return stream.Bytes();
    };
    EXPECT_EQ(saved(0.75), saved(75));
    EXPECT_LT(saved(0.1).size(), saved(0.75).size());

    const QByteArray file = saved(75);
    // In a WebP file the EXIF chunk follows the image data, so cutting 30 bytes before it takes
    // away the end of the picture.
    TMemoryStream cut(file.left(file.indexOf("EXIF") - 30));
    EXPECT_FALSE(io.LoadFromStreamWebP(cut));
}

TEST(EngineFormats, AMedicalPictureThatIsCodedAnewIsToldFromTheOldOne) {
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(TestData("dicom/rgb.dcm"), true));
    // Saves the picture and reads only the tags back. The number of the instance is stored twice,
    // in the file's header and in the data set, and both must agree.
    const auto savedInstance = [&] {
        TMemoryStream file;
        io.SaveToStreamDICOM(file);
        file.SetPosition(0);
        TIOParams saved;
        EXPECT_TRUE(saved.Read(file, ioDICOM));
        EXPECT_EQ(saved.DICOM_Tags().GetTagString(0x0002, 0x0003),
                  saved.DICOM_Tags().GetTagString(0x0008, 0x0018));
        return saved.DICOM_Tags().GetTagString(0x0008, 0x0018);
    };
    const QString first = savedInstance();
    // After the prefix 2.25. comes a 128-bit number in decimal, which has at most 39 digits: 5 +
    // 39 = 44.
    EXPECT_TRUE(first.startsWith("2.25.") && first.size() <= 44) << qPrintable(first);
    EXPECT_NE(savedInstance(), first);
    io.Params().DICOM_Tags().SetTagString(0x0008, 0x0018, "1.2.3.4");
    EXPECT_EQ(savedInstance(), "1.2.3.4") << "the caller has numbered it himself";
}

TEST(EngineFormats, AMirroredMedicalPictureTellsTheSidesOfThePatientUntilThatIsUndone) {
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(TestData("dicom/rgb.dcm"), true));
    io.Params().DICOM_Tags().SetTagString(0x0020, 0x0037, "1\\0\\0\\0\\1\\0");
    // The first three numbers are the direction of a row. The first flip turns 1 into -1, the
    // second one turns it back, as the same picture is flipped in both rounds.
    for (const char* orientation : {"-1\\0\\0\\0\\1\\0", "1\\0\\0\\0\\1\\0"}) {
        TPixolanProc(*io.PXBitmap()).Flip(fdHorizontal);
        TMemoryStream file;
        io.SaveToStreamDICOM(file);
        file.SetPosition(0);
        TIOParams saved;
        EXPECT_TRUE(saved.Read(file, ioDICOM));
        // DICOM pads texts to an even length: the second value has 11 characters and gets a space,
        // which is trimmed here.
        EXPECT_EQ(saved.DICOM_Tags().GetTagString(0x0020, 0x0037).trimmed(), orientation);
    }
}

TEST(EngineFormats, AMedicalReportHasTagsAndSpoilsNoLaterPicture) {
    TPixolanIO io;
    MakePicture(*io.PXBitmap());
    TMemoryStream report, picture;
    io.Params().DICOM_ContainsImage = false;
    io.Params().DICOM_Tags().SetTagString(0x0010, 0x0010, "Nobody");
    io.SaveToStreamDICOM(report);
    report.SetPosition(0);
    ASSERT_TRUE(io.LoadFromStreamDICOM(report));
    EXPECT_TRUE(io.PXBitmap()->IsEmpty());
    EXPECT_EQ(io.Params().DICOM_Tags().GetTagString(0x0010, 0x0010), "Nobody");

    const QTemporaryDir folder;
    QFile file(folder.filePath("report.dcm"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(report.Bytes()) > 0);
    file.close();
    ASSERT_TRUE(io.LoadFromFile(file.fileName(), true));
    MakePicture(*io.PXBitmap());
    EXPECT_EQ(WayBackInto(file.fileName(), io), TWayBack::None) << "the report would be lost";
    TMemoryStream put;
    io.SaveToStreamDICOM(put);
    // More than 37 * 20 = 740 bytes can't be tags alone, so the pixels are written again although
    // the report had none.
    EXPECT_GT(put.Size(), io.PXBitmap()->Width() * io.PXBitmap()->Height());

    ASSERT_TRUE(io.LoadFromFile(TestData("webp/lossy.webp"), true));
    io.SaveToStreamDICOM(picture);
    // Loading a WebP picture also has to end the state of the report: 45 * 33 pixels of 3 bytes
    // are 4455.
    EXPECT_GT(picture.Size(), 45 * 33 * 3);
}
