// Tests changing JPEG files without decoding them.
#include <random>

#include <QProcess>
#include <QTemporaryDir>
#include <QtEndian>

#include <gtest/gtest.h>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "io/editing/jpeg_transforms.h"
#include "io/pixolanio.h"
#include "params/tiff/tiff_bytes.h"
#include "support/printing.h"
#include "support/shell.h"
#include "tiny_format.h"

using namespace pixolan;

namespace {

class JpegEditing : public testing::Test {
protected:
    JpegEditing() {
        TPXBitmap& picture = *fIO.PXBitmap();
        picture.Allocate(100, 60, px24RGB);
        std::minstd_rand random;
        for (int y = 0; y < picture.Height(); ++y)
            std::generate_n(picture.Scanline(y), picture.Width() * 3, [&] { return uint8_t(random()); });
    }

    void Save() {
        fIO.SaveToFile(fFile, ioJPEG);
        ASSERT_FALSE(fIO.Aborting());
    }

    QByteArray Jpegtran(const QString& options) {
        QProcess judge;
        judge.start("jpegtran", options.split(' ', Qt::SkipEmptyParts) << "-copy"
                                                                       << "none" << fFile);
        EXPECT_TRUE(judge.waitForFinished(-1) && judge.exitCode() == 0);
        return judge.readAllStandardOutput();
    }

    QTemporaryDir fFolder;
    const QString fFile = fFolder.filePath("photo.jpg");
    TPixolanIO fIO;
};

}

TEST_F(JpegEditing, TransformsAsJpegtranDoes) {
    const struct {
        TJpegTransformOptions Options;
        const char* Judge;
    } cases[] = {
        {{jtNone}, ""},
        {{jtFlipHorizontal}, "-trim -flip horizontal"},
        {{jtFlipVertical}, "-trim -flip vertical"},
        {{jtTranspose}, "-trim -transpose"},
        {{jtTransverse}, "-trim -transverse"},
        {{jtRotate90}, "-trim -rotate 90"},
        {{jtRotate180}, "-trim -rotate 180"},
        {{jtRotate270}, "-trim -rotate 270"},
        {{jtRotate90, true}, "-trim -rotate 90 -grayscale"},
        {{.Transform = jtCrop, .CutRect = {17, 18, 62, 45}}, "-crop 48x32+16+16"},
        {{.Transform = jtCrop, .CutRect = {82, 50, 500, 500}}, "-crop 20x12+80+48"},
        {{.Transform = jtCrop, .CutRect = {0, 16, 99, 59}}, "-crop 100x44+0+16"},
    };
    for (TIOJPEGCromaSubsampling subsampling : {ioJPEG_HIGH, ioJPEG_MEDIUM, ioJPEG_NONE}) {
        fIO.Params().JPEG_CromaSubsampling = subsampling;
        fIO.Params().JPEG_Progressive = subsampling == ioJPEG_MEDIUM;
        Save();
        for (const auto& c : cases) {
            TMemoryStream input(ReadFile(fFile)), output;
            ASSERT_TRUE(JpegTransformStream(input, output, c.Options, false)) << c.Judge;
            EXPECT_TRUE(output.Bytes() == Jpegtran(c.Judge))
                << c.Judge << ", subsampling " << int(subsampling);
        }
    }
}

// In the first file, no side is a whole number of blocks. In the others, one side is shorter than a block.
TEST_F(JpegEditing, ATurnKeepsTheWholePictureWhereThatIsWanted) {
    const struct {
        TIOJPEGColorspace Colors;
        TSize Size;
        const char* Rows;
    } files[] = {
        {ioJPEG_YCbCr, {99, 62}, "rgb"}, {ioJPEG_GRAYLEV, {200, 6}, "gray"}, {ioJPEG_CMYK, {5, 90}, "cmyk"}};
    const std::pair<TJpegTransform, const char*> turns[] = {
        {jtRotate90, "-rotate 90"},    {jtRotate180, "-rotate 180"}, {jtRotate270, "-rotate 270"},
        {jtFlipHorizontal, "-flop"},   {jtFlipVertical, "-flip"},    {jtTranspose, "-transpose"},
        {jtTransverse, "-transverse"},
    };
    for (const auto& file : files) {
        TPXBitmap& picture = *fIO.PXBitmap();
        picture.Allocate(file.Size.Width, file.Size.Height, px24RGB);
        for (int y = 0; y < picture.Height(); ++y)
            for (int x = 0; x < picture.Width(); ++x)
                picture.SetPixels(x, y, {uint8_t(x), uint8_t(x + y), uint8_t(250 - 2 * y)});
        fIO.Params().JPEG_ColorSpace = file.Colors;
        fIO.Params().JPEG_Quality = 95;
        Save();
        for (const auto& [turn, judge] : turns) {
            ASSERT_TRUE(JpegTransformFile(fFile, fFolder.filePath("turned.jpg"),
                                          {.Transform = turn, .KeepsWholePicture = true}, true));
            const QString size = " -format '%wx%h ' -write info: ",
                          rows = QString("-depth 8 %1:-").arg(file.Rows);
            const QByteArray wanted =
                                 Shell(fFolder.path(), "convert photo.jpg " + QString(judge) + size + rows),
                             found = Shell(fFolder.path(), "convert turned.jpg" + size + rows);
            ASSERT_EQ(found.size(), wanted.size()) << judge;
            int worst = 0;
            for (qsizetype i = 0; i < found.size(); ++i)
                worst = std::max(worst, std::abs(uint8_t(found[i]) - uint8_t(wanted[i])));
            EXPECT_LE(worst, 12) << judge << ", " << file.Rows;
        }
        const bool isShort = std::min(file.Size.Width, file.Size.Height) < 8;
        EXPECT_EQ(JpegTransformFile(fFile, fFolder.filePath("cut.jpg"), {jtRotate180}, false), !isShort);
    }
}

TEST_F(JpegEditing, ATurnRenewsOrientationSizeAndThumbnail) {
    TIOParams& params = fIO.Params();
    params.EXIF_HasEXIFData = true;
    params.EXIF_Make = "Maker";
    params.SetEXIF_Orientation(6);
    params.SetEXIF_ExifImageWidth(100);
    params.SetEXIF_ExifImageHeight(60);
    Save();
    ASSERT_TRUE(JpegTransformFileInPlace(fFile, {jtRotate90}, true, false));
    TIOParams turned;
    ASSERT_TRUE(turned.Read(fFile, ioJPEG));
    EXPECT_EQ(turned.EXIF_Make, "Maker");
    EXPECT_EQ(turned.EXIF_Orientation(), 1);
    EXPECT_EQ(turned.EXIF_ExifImageWidth(), 48);
    ASSERT_TRUE(turned.EXIF_Bitmap());
    EXPECT_LT(turned.EXIF_Bitmap()->Width(), turned.EXIF_Bitmap()->Height());
}

TEST_F(JpegEditing, ATurnResetsTheOrientationOfTheXmpPacket) {
    const TJpegTransformOptions turn{jtRotate90}, crop{.Transform = jtCrop, .CutRect = {0, 0, 31, 31}};
    const struct {
        QByteArray Packet;
        TJpegTransformOptions Options;
        bool UpdateEXIF;
        char Digit;
    } cases[] = {
        {" tiff:Make='\xC3\xA4' tiff:Orientation=\"#\" tiff:Model='6'/>", turn, true, '1'},
        {"><tiff:Orientation>#</tiff:Orientation></r:Description>", turn, true, '1'},
        {" tiff:Orientation='#'/>", turn, false, '6'},
        {" tiff:Orientation='#'/>", crop, true, '6'},
    };
    const QByteArray start = "<r:Description xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'";
    for (bool hasExif : {false, true})
        for (const auto& c : cases) {
            fIO.Params().EXIF_HasEXIFData = hasExif;
            fIO.Params().SetXMP_Info(start + QByteArray(c.Packet).replace('#', '6'));
            Save();
            ASSERT_TRUE(JpegTransformFileInPlace(fFile, c.Options, c.UpdateEXIF, false));
            TIOParams turned;
            ASSERT_TRUE(turned.Read(fFile, ioJPEG));
            EXPECT_EQ(turned.XMP_Info(), start + QByteArray(c.Packet).replace('#', c.Digit));
        }
}

TEST_F(JpegEditing, ATurnKeepsTagsThatTheParametersDoNotKnow) {
    Save();
    const QByteArray plain = ReadFile(fFile);
    // The second length leaves no room for a thumbnail.
    for (int length : {8, 65400}) {
        // Big-endian: orientation 6, and the tag 0xC4A5 with `length` bytes
        const QByteArray marker =
            QByteArray::fromHex("457869660000 4D4D002A00000008 0002 0112000300000001 00060000 C4A50007") +
            TiffBytes(uint32_t(length), false) + QByteArray::fromHex("00000026 00000000") +
            QByteArray("stranger").leftJustified(length, 'x');
        const char head[] = {'\xFF', '\xE1', char((marker.size() + 2) >> 8), char(marker.size() + 2)};
        QByteArray file = QByteArray(plain).insert(2, QByteArray(head, 4) + marker);
        for (int turns = 1; turns <= 2; ++turns) {
            TMemoryStream input(file), output;
            ASSERT_TRUE(JpegTransformStream(input, output, {jtTranspose}, true));
            file = output.Bytes();
            EXPECT_EQ(file.mid(file.indexOf("MM") + 0x26, 8), "stranger");
            TIOParams turned;
            output.SetPosition(0);
            ASSERT_TRUE(turned.Read(output, ioJPEG));
            EXPECT_EQ(turned.EXIF_Orientation(), 1);
            EXPECT_EQ(file.count("\xFF\xD8\xFF"), length == 8 ? 2 : 1);
            if (length == 8) {
                ASSERT_TRUE(turned.EXIF_Bitmap());
                EXPECT_EQ(turned.EXIF_Bitmap()->Width() > turned.EXIF_Bitmap()->Height(), turns == 2);
            }
        }
    }
}

TEST_F(JpegEditing, FurtherPicturesAreFoundAfterAnInjection) {
    // An index with one picture. Its size and offset are the last bytes before the final four.
    const QByteArray index =
        QByteArray::fromHex("FFE20030 4D504600 4D4D002A00000008 0001 B002000700000010 0000001A 00000000"
                            "00000000 00000006 00000000 00000000");
    Save();
    QByteArray file = ReadFile(fFile).insert(2, index);
    auto baseOf = [](const QByteArray& jpeg) { return jpeg.indexOf("MPF") + 4; };
    constexpr int OffsetAt = 0x1A + 8;
    qToBigEndian(uint32_t(file.size() - baseOf(file)), file.data() + baseOf(file) + OffsetAt);
    TMemoryStream input(file + "second"), output;
    fIO.Params().SetIPTC_Photoshop(5, "title");
    ASSERT_TRUE(fIO.InjectJpegIPTC(input, output));
    file = output.Bytes();
    EXPECT_EQ(file.mid(baseOf(file) + qFromBigEndian<uint32_t>(file.constData() + baseOf(file) + OffsetAt)),
              "second");
}

TEST_F(JpegEditing, MetadataChangesAndAllElseStays) {
    // A clipping path that needs two segments.
    const QByteArray header("Photoshop 3.0\0", 14);
    const QByteArray path = QByteArray("8BIM\x07\xD0\0\0\0\1\0\0", 12) + QByteArray(65536, 'p');
    TIOParams& params = fIO.Params();
    params.JPEG_MarkerList().AddMarker(237, header + path.left(60000));
    params.JPEG_MarkerList().AddMarker(237, header + path.mid(60000));
    params.SetIPTC_Photoshop(5, "saved");
    params.PixolanAnnot().LoadFromBuffer("PIXOLANANNOTobjects");
    Save();
    // Any number of these bytes may precede a marker.
    WriteFile(fFile, ReadFile(fFile).insert(2, "\xFF\xFF"));
    const QByteArray pixels = Jpegtran("");

    auto expectInFile = [&](const QString& title, const QByteArray& make) {
        TIOParams read;
        ASSERT_TRUE(read.Read(fFile, ioJPEG));
        EXPECT_EQ(read.IPTC_Photoshop(5), title);
        EXPECT_EQ(read.EXIF_Make, make);
        EXPECT_EQ(read.PixolanAnnot().SaveToBuffer(), "PIXOLANANNOTobjects");
        EXPECT_TRUE(read.JPEG_MarkerList().DataOfAll(237).join().replace(header, "").endsWith(path));
        EXPECT_TRUE(Jpegtran("") == pixels);
    };
    expectInFile("saved", "");
    params.SetIPTC_Photoshop(5, "injected");
    params.EXIF_HasEXIFData = true;
    params.EXIF_Make = "Maker";
    ASSERT_TRUE(fIO.InjectJpegIPTC(fFile));
    ASSERT_TRUE(fIO.InjectJpegEXIF(fFile, fFolder.path() + "/./photo.jpg"));
    expectInFile("injected", "Maker");
    params.IPTC_Info().Clear();
    params.EXIF_HasEXIFData = false;
    ASSERT_TRUE(fIO.InjectJpegIPTC(fFile) && fIO.InjectJpegEXIF(fFile));
    expectInFile("", "");
}

TEST_F(JpegEditing, MetadataStaysBehindTheStartMarker) {
    Save();
    const QByteArray before = QByteArray::fromHex("FFE0000361") + QByteArray(100, '\0');
    WriteFile(fFile, before + ReadFile(fFile));
    fIO.Params().EXIF_HasEXIFData = true;
    ASSERT_TRUE(fIO.InjectJpegEXIF(fFile));
    EXPECT_TRUE(ReadFile(fFile).startsWith(before + "\xFF\xD8"));
}

TEST_F(JpegEditing, AFailureLeavesTheFile) {
    Save();
    const QByteArray whole = ReadFile(fFile), tooLong(66000, 'x');
    TIOParams& params = fIO.Params();
    auto saves = [&] {
        fIO.SaveToFile(fFile, ioJPEG);
        return !fIO.Aborting();
    };
    const struct {
        const char* Name;
        QByteArray File;
        std::function<bool()> Edit;
    } cases[] = {
        {"turn of a cut file", whole.chopped(500),
         [&] { return JpegTransformFileInPlace(fFile, {jtRotate90}, true, true); }},
        {"turn of a file that only holds a JPEG", "PIXOLANLAYERS" + whole,
         [&] { return JpegTransformFileInPlace(fFile, {jtRotate90}, true, true); }},
        {"IPTC into a cut file", whole.chopped(500), [&] { return fIO.InjectJpegIPTC(fFile); }},
        {"EXIF into text", "no picture", [&] { return fIO.InjectJpegEXIF(fFile); }},
        {"crop outside", whole,
         [&] {
             return JpegTransformFile(fFile, fFile, {.Transform = jtCrop, .CutRect = {100, 0, 120, 9}},
                                      false);
         }},
        {"long IPTC", whole,
         [&] {
             params.IPTC_Info().AddBufferItem(2, 120, tooLong);
             return fIO.InjectJpegIPTC(fFile) || saves();
         }},
        {"long EXIF", whole,
         [&] {
             params.EXIF_HasEXIFData = true;
             params.EXIF_Artist = tooLong;
             return fIO.InjectJpegEXIF(fFile);
         }},
        {"long annotations", whole,
         [&] {
             params.PixolanAnnot().LoadFromBuffer("PIXOLANANNOT" + tooLong);
             return saves();
         }},
    };
    for (const auto& c : cases) {
        WriteFile(fFile, c.File);
        params.ResetInfo({});
        EXPECT_FALSE(c.Edit()) << c.Name;
        EXPECT_TRUE(ReadFile(fFile) == c.File) << c.Name;
        EXPECT_EQ(QDir(fFolder.path()).entryList(QDir::Files | QDir::Hidden).size(), 1) << c.Name;
    }
}
