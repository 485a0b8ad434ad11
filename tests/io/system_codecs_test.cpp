// HEIF, HD Photo, DirectDraw surfaces and Qt's image plug-ins.
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "codecs/system/wic_formats.h"
#include "io/pixolanio.h"
#include "support/printing.h"
#include "tiny_format.h"

using namespace pixolan;

namespace {

void Paint(TPXBitmap& bitmap, TPXPixelFormat format, bool withAlpha) {
    bitmap.Allocate(70, 66, px24RGB, clBlack);
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            bitmap.SetPixels(x, y, {uint8_t(x * 3), uint8_t(y * 3), uint8_t(255 - x - y)});
    bitmap.SetPixelFormat(format);
    if (withAlpha)
        bitmap.AlphaFillRect(0, 0, 34, 65, 100);
}

int Distance(TRGB a, TRGB b) {
    return std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)});
}

}

TEST(SystemCodecs, ReadWhatTheyWriteUnderAnyName) {
    const struct {
        const char* Name;
        TIOFileType Type;
        TPXPixelFormat Format;
        bool HasAlpha;
        const char* Mark;
    } cases[] = {
        {"a.heic", ioHEIF, px24RGB, true, "hvcC"},   {"a.avif", ioHEIF, px24RGB, false, "av1C"},
        {"a.jxr", ioHDP, px24RGB, false, "WMPHOTO"}, {"a.jxr", ioHDP, px32RGB, true, "WMPHOTO"},
        {"a.jxr", ioHDP, px1g, false, "WMPHOTO"},    {"a.jxr", ioHDP, px48RGB, false, "WMPHOTO"},
        {"a.jxr", ioHDP, pxCMYK, false, "WMPHOTO"},  {"a.dds", ioDDS, px32RGB, true, "DDS "},
    };
    const QTemporaryDir folder;
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.Name << ", format " << int(c.Format));
        TPixolanIO writer, reader;
        Paint(*writer.PXBitmap(), c.Format, c.HasAlpha);
        writer.Params().Lossless = true;
        writer.SaveToFile(folder.filePath(c.Name), 0);
        const QByteArray file = ReadFile(folder.filePath(c.Name));
        EXPECT_TRUE(file.contains(c.Mark));
        ASSERT_TRUE(reader.LoadFromBuffer(file.constData(), file.size(), 0));
        EXPECT_EQ(reader.Params().FileType, c.Type);
        for (TPoint at : {TPoint{3, 60}, {69, 65}, {50, 2}})
            EXPECT_LE(Distance(reader.PXBitmap()->Pixels(at.X, at.Y), writer.PXBitmap()->Pixels(at.X, at.Y)),
                      1);
        EXPECT_EQ(reader.PXBitmap()->Alpha(3, 60), c.HasAlpha ? 100 : 255);
        reader.Params().SetImageIndex(1);
        EXPECT_FALSE(reader.LoadFromBuffer(file.constData(), file.size(), 0));
        EXPECT_FALSE(writer.LoadFromBuffer(file.constData(), file.size() / 2, c.Type));
    }
}

TEST(SystemCodecs, HDPhotoIsReadAtHalfSizeAndSurvivesDamage) {
    TPixolanIO io;
    Paint(*io.PXBitmap(), px24RGB, false);
    TMemoryStream stream;
    io.SaveToStreamHDP(stream);
    io.Params().JPEG_Scale = ioJPEG_HALF;
    ASSERT_TRUE(io.LoadFromBuffer(stream.Memory(), stream.Size(), ioHDP));
    EXPECT_EQ(io.PXBitmap()->Width(), 35);
    EXPECT_EQ(io.Params().OriginalWidth, 70);
    EXPECT_EQ(io.Params().JPEG_Scale_Used, 2);

    // The library stops its process at some of these.
    const qsizetype header = stream.Bytes().indexOf("WMPHOTO");
    for (qsizetype at : {8, 9, 10, 11, 16, 17, 18, 19, 20, 24}) {
        QByteArray damaged = stream.Bytes();
        damaged[header + at] = char(~damaged[header + at]);
        io.LoadFromBuffer(damaged.constData(), damaged.size(), ioHDP);
    }
}

TEST(SystemCodecs, ReducedCopiesOfATextureAreFrames) {
    TMemoryStream file;
    file.WriteValue(std::array<uint32_t, 32>{0x20534444, 124, 0, 2, 3, 0, 0, 2, 0,  0, 0,
                                             0,          0,   0, 0, 0, 0, 0, 0, 32, 4, 0x31545844});
    // Blue before red: three colours and transparent. Then red before blue: four.
    file.WriteBytes(QByteArray::fromHex("1F0000F8 24030000 00F81F00 02000000"));
    file.SetPosition(0);
    EXPECT_EQ(GetWICFrameCount(file), 2);
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromStream(file, 0));
    EXPECT_EQ(io.PXBitmap()->Pixels(1, 0), (TRGB{0, 0, 255}));
    EXPECT_EQ(io.PXBitmap()->Pixels(2, 0), (TRGB{127, 0, 127}));
    EXPECT_EQ(io.PXBitmap()->Alpha(0, 1), 0);
    file.SetPosition(0);
    ASSERT_EQ(io.Seek(pxioSeekNext, file, ioDDS), 1);
    EXPECT_EQ(io.PXBitmap()->Pixels(0, 0), (TRGB{85, 0, 170}));
}

TEST(SystemCodecs, OtherFormatsGoToQtAndOwnOnesToTheirDoors) {
    TMemoryStream xpm(
        "/* XPM */\nstatic char* a[] = {\"2 1 2 1\", \"r c #FF0000\", \". c None\", \"r.\"};\n"),
        png;
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromStream(xpm, 0));
    EXPECT_EQ(io.Params().FileType, ioOtherWIC);
    EXPECT_EQ(io.PXBitmap()->Pixels(0, 0), (TRGB{0, 0, 255}));
    EXPECT_EQ(io.PXBitmap()->Alpha(1, 0), 0);
    io.SaveToStreamWIC(png, ioPNG);
    png.SetPosition(0);
    ASSERT_TRUE(io.LoadFromStreamWIC(png, ioOtherWIC));
    EXPECT_EQ(io.Params().FileType, ioPNG);
}
