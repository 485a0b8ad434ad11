// Tests HEIF, HD Photo, DirectDraw surfaces and Qt's image plug-ins.
#include <QBuffer>
#include <QImage>
#include <QScopeGuard>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "codecs/system/dds_blocks.h"
#include "codecs/system/wic_reader.h"
#include "codecs/system/wic_writer.h"
#include "foundation/pxsettings.h"
#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "support/printing.h"
#include "tiny_format.h"

using namespace pixolan;

namespace {

// The ramp lets a pixel be told from its neighbours: blue, the first byte of a TRGB, grows with x,
// green grows with y, and red falls with both. The values reach 69 * 3 = 207 at most and red ends
// at 255 - 69 - 65 = 121, so no byte overflows. The colours are set in 24 bits and converted
// afterwards, so each format starts from the same picture. 70 and 66 are no multiples of 4 or 16,
// so codecs that work in blocks meet incomplete ones at the edges.
void Paint(TPXBitmap& bitmap, TPXPixelFormat format, bool withAlpha) {
    bitmap.Allocate(70, 66, px24RGB, clBlack);
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            bitmap.SetPixels(x, y, {uint8_t(x * 3), uint8_t(y * 3), uint8_t(255 - x - y)});
    bitmap.SetPixelFormat(format);
    // The left part gets an alpha of 100. The tests rely on x = 3 lying inside it and on x = 50
    // and 69 staying opaque.
    if (withAlpha)
        bitmap.AlphaFillRect(0, 0, 34, 65, 100);
}

// The worst channel counts, not the sum: differences of 2, 0 and 3 give 3. The bytes become int
// before they are subtracted, so a negative difference doesn't wrap.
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
        // Bytes that must occur in the file. hvcC and av1C tell HEVC from AV1, which share the
        // type ioHEIF and are chosen here by the extension alone.
        const char* Mark;
    } cases[] = {
        {"a.heic", ioHEIF, px24RGB, true, "hvcC"},   {"a.avif", ioHEIF, px24RGB, false, "av1C"},
        {"a.jxr", ioHDP, px24RGB, false, "WMPHOTO"}, {"a.jxr", ioHDP, px32RGB, true, "WMPHOTO"},
        {"a.jxr", ioHDP, px1g, false, "WMPHOTO"},    {"a.jxr", ioHDP, px48RGB, false, "WMPHOTO"},
        {"a.jxr", ioHDP, pxCMYK, false, "WMPHOTO"},  {"a.jxr", ioHDP, px48RGB, true, "WMPHOTO"},
        {"a.dds", ioDDS, px32RGB, true, "DDS "},
    };
    const QTemporaryDir folder;
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.Name << ", format " << int(c.Format));
        TPixolanIO writer, reader;
        Paint(*writer.PXBitmap(), c.Format, c.HasAlpha);
        // Without this the tolerance of 1 below would be too narrow for codecs that lose detail.
        writer.Params().Lossless = true;
        writer.SaveToFile(folder.filePath(c.Name), 0);
        const QByteArray file = ReadFile(folder.filePath(c.Name));
        EXPECT_TRUE(file.contains(c.Mark));
        // A buffer has no name and the type is given as 0, so the format has to be found from the
        // bytes.
        ASSERT_TRUE(reader.LoadFromBuffer(file.constData(), file.size(), 0));
        EXPECT_EQ(reader.Params().FileType, c.Type);
        // One point in the part with alpha, the last pixel of the picture, which lies in an
        // incomplete block, and an opaque one near the top.
        for (TPoint at : {TPoint{3, 60}, {69, 65}, {50, 2}})
            EXPECT_LE(Distance(reader.PXBitmap()->Pixels(at.X, at.Y), writer.PXBitmap()->Pixels(at.X, at.Y)),
                      1);
        EXPECT_EQ(reader.PXBitmap()->Alpha(3, 60), c.HasAlpha ? 100 : 255);
        if (c.Format == px48RGB) {
            reader.Params().NativePixelFormat = true;
            ASSERT_TRUE(reader.LoadFromBuffer(file.constData(), file.size(), 0));
            EXPECT_EQ(reader.PXBitmap()->PixelFormat(), px48RGB);
        }
        // Images are counted from 0, so this asks for a second one, which the file doesn't have.
        reader.Params().SetImageIndex(1);
        EXPECT_FALSE(reader.LoadFromBuffer(file.constData(), file.size(), 0));
        // The writer tries the half file, because the reader still has its index at 1 and would
        // fail for that reason.
        EXPECT_FALSE(writer.LoadFromBuffer(file.constData(), file.size() / 2, c.Type));
    }
}

TEST(SystemCodecs, APanoramaThatWasSavedOpens) {
    for (const bool isAV1 : {false, true}) {
        TPixolanIO io;
        io.PXBitmap()->Allocate(33000, 64, px24RGB, clRed);
        const QTemporaryDir folder;
        const QString file = folder.filePath(isAV1 ? "a.avif" : "a.heic");
        io.SaveToFile(file, 0);
        // A failed save shows in Aborting, so this is asked before the file is opened.
        ASSERT_FALSE(io.Aborting());
        ASSERT_TRUE(io.LoadFromFile(file, true));
        EXPECT_EQ(io.PXBitmap()->Width(), 33000);
    }
    // A picture that no decoder would accept isn't saved.
    TPixolanIO io;
    io.PXBitmap()->Allocate(65529, 64, px24RGB, clRed);
    const QTemporaryDir folder;
    io.SaveToFile(folder.filePath("a.heic"), 0);
    EXPECT_TRUE(io.Aborting());
}

TEST(SystemCodecs, HDPhotoIsReadAtHalfSizeAndSurvivesDamage) {
    TPixolanIO io;
    Paint(*io.PXBitmap(), px24RGB, false);
    TMemoryStream stream;
    io.SaveToStreamHDP(stream);
    // The setting named after JPEG works for HD Photo too. The width of 70 becomes 35, while
    // OriginalWidth keeps the 70.
    io.Params().JPEG_Scale = ioJPEG_HALF;
    ASSERT_TRUE(io.LoadFromBuffer(stream.Memory(), stream.Size(), ioHDP));
    EXPECT_EQ(io.PXBitmap()->Width(), 35);
    EXPECT_EQ(io.Params().OriginalWidth, 70);
    EXPECT_EQ(io.Params().JPEG_Scale_Used, 2);

    // The library ends its process at some of these values.
    const qsizetype header = stream.Bytes().indexOf("WMPHOTO");
    for (qsizetype at : {8, 9, 10, 11, 16, 17, 18, 19, 20, 24}) {
        // Each round starts from a fresh copy, so just one byte is wrong, with all its bits turned
        // over. The result of the load isn't looked at; what counts is that the process is still
        // running afterwards.
        QByteArray damaged = stream.Bytes();
        damaged[header + at] = char(~damaged[header + at]);
        io.LoadFromBuffer(damaged.constData(), damaged.size(), ioHDP);
    }
}

TEST(SystemCodecs, HDPhotoCodedGreyWithAlphaKeepsItsTonesWhenReduced) {
    TPXBitmap picture;
    Paint(picture, px32RGB, true);
    TMemoryStream file;
    TPXWICWriter writer;
    ASSERT_TRUE(writer.Open(file, ioHDP));
    writer.UseCodecOptions = true;
    // With 0 only grey is coded. The options have to be set before PutFrame, which writes the
    // picture.
    writer.Subsampling = 0;
    writer.PutFrame(picture);
    writer.Close();

    TPixolanIO whole, half;
    half.Params().JPEG_Scale = ioJPEG_HALF;
    ASSERT_TRUE(whole.LoadFromBuffer(file.Memory(), file.Size(), ioHDP));
    ASSERT_TRUE(half.LoadFromBuffer(file.Memory(), file.Size(), ioHDP));
    ASSERT_EQ(half.PXBitmap()->Width(), 35);
    for (int x : {5, 30}) {
        // Both pictures come from the file, as grey can't be compared with the painted colours.
        // Column x of the half picture stands for 2x and 2x + 1 of the whole one, and the
        // tolerance allows for their mixing. Column 5 lies in the part with alpha, column 30
        // stands for 60 and is opaque.
        EXPECT_LE(Distance(half.PXBitmap()->Pixels(x, 30), whole.PXBitmap()->Pixels(x * 2, 60)), 4);
        EXPECT_EQ(half.PXBitmap()->Alpha(x, 30), x == 5 ? 100 : 255);
    }
}

TEST(SystemCodecs, ReducedCopiesOfATextureAreFrames) {
    TMemoryStream file;
    // The header describes a DXT1 texture, 3 wide and 2 high, with two levels, so the second level
    // is 1 by 1. Values that aren't listed are zero.
    file.WriteValue(std::array<uint32_t, 32>{0x20534444, 124, 0, 2, 3, 0, 0, 2, 0,  0, 0,
                                             0,          0,   0, 0, 0, 0, 0, 0, 32, 4, 0x31545844});
    // If blue comes before red, a block has three colours and transparency. If red comes before blue, it has
    // four.
    file.WriteBytes(QByteArray::fromHex("1F0000F8 24030000 00F81F00 02000000"));
    file.SetPosition(0);
    // Counting must leave the stream where it was, for the load below starts from there without
    // another SetPosition.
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

TEST(SystemCodecs, AHeightMapWith16BitsKeepsThem) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("height.dds");
    // 32 values for the header, 5 for its DX10 extension and one for the pixels of a picture 2
    // wide and 1 high.
    std::array<uint32_t, 38> file{0x20534444, 124, 0, 1, 2};
    file[19] = 32;
    file[20] = 4;
    file[21] = 0x30315844; // "DX10"
    file[32] = 56;         // R16_UNORM
    // The lower half comes first in the file, so pixel 0 is 1234 and pixel 1 is FFFE.
    file[37] = 0xFFFE1234;
    // The stream is a temporary, so it is gone before the file is loaded.
    TFileStream(name, fmCreate).WriteValue(file);
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(name, true));
    // With 8 bits the upper byte remains, 12 of 1234.
    EXPECT_EQ(io.PXBitmap()->Pixels(0, 0), (TRGB{0x12, 0x12, 0x12}));
    EXPECT_EQ(WayBackInto(name, io), TWayBack::None) << "only 8 bits would be written";
    io.Params().NativePixelFormat = true;
    ASSERT_TRUE(io.LoadFromFile(name, true));
    ASSERT_EQ(io.PXBitmap()->PixelFormat(), px48RGB);
    EXPECT_EQ(io.PXBitmap()->Row<uint16_t>(0)[0], 0x1234);
    // A pixel has three values, so index 5 is the last channel of pixel 1.
    EXPECT_EQ(io.PXBitmap()->Row<uint16_t>(0)[5], 0xFFFE);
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
    // The type passed in is only a general one; the type reported afterwards must be that of the
    // bytes.
    ASSERT_TRUE(io.LoadFromStreamWIC(png, ioOtherWIC));
    EXPECT_EQ(io.Params().FileType, ioPNG);
}

TEST(SystemCodecs, ServeJpegAndPngAsTheEngineOrForFastLoading) {
    TPixolanIO writer;
    Paint(*writer.PXBitmap(), px24RGB, true);
    writer.Params().EXIF_Model = " Box ";
    writer.Params().EXIF_HasEXIFData = true;
    // The engines are global settings, so they are set back even if an ASSERT leaves the test
    // early.
    const QScopeGuard reset([] {
        PXGlobalSettings().SetJPEGEngine(pxenAuto);
        PXGlobalSettings().SetPNGEngine(pxenAuto);
    });
    for (TIOFileType type : {ioJPEG, ioPNG}) {
        TMemoryStream file;
        // The order matters, because the three rounds share one file. The first writes it, pxenWIC
        // empties and writes it again, and pxenNone only reads what pxenWIC has written, this time
        // by fast loading.
        for (TPXImagingEngine engine : {pxenAuto, pxenWIC, pxenNone}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", engine " << int(engine));
            PXGlobalSettings().SetJPEGEngine(engine);
            PXGlobalSettings().SetPNGEngine(engine);
            file.SetPosition(0);
            // Otherwise the end of a longer file from the round before could remain behind the new
            // one.
            if (engine == pxenWIC)
                file.SetSize(0);
            if (engine != pxenNone)
                writer.SaveToStream(file, type);
            TPixolanIO reader;
            reader.WicFastLoading = engine == pxenNone;
            reader.Params().NativePixelFormat = true;
            ASSERT_TRUE(reader.LoadFromBuffer(file.Memory(), file.Size(), type));
            const bool bySystem = engine != pxenAuto;
            EXPECT_EQ(reader.Params().WIC_CodecInfo.Name.isEmpty(), !bySystem);
            EXPECT_EQ(reader.PXBitmap()->PixelFormat(), bySystem && type == ioPNG ? px32RGB : px24RGB);
            EXPECT_EQ(reader.PXBitmap()->Alpha(3, 60), type == ioPNG ? 100 : 255);
            // The model was set as " Box ", so the spaces around it must be gone.
            EXPECT_EQ(reader.Params().RAW_Camera, bySystem ? "Box" : "");
            EXPECT_LE(Distance(reader.PXBitmap()->Pixels(50, 9), writer.PXBitmap()->Pixels(50, 9)), 8);
        }
    }
    // JPEG stores no alpha, yet saving one must not take the alpha from the writer's own bitmap.
    EXPECT_EQ(writer.PXBitmap()->Alpha(3, 60), 100);
}

TEST(SystemCodecs, AJpegWithoutAThumbnailComesWhole) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(1300, 1300, px24RGB, clBlack);
    TMemoryStream file;
    io.SaveToStream(file, ioJPEG);
    for (bool bySystem : {false, true}) {
        TPixolanIO reader;
        reader.WicFastLoading = bySystem;
        reader.Params().SetGetThumbnail(true);
        ASSERT_TRUE(reader.LoadFromBuffer(file.Memory(), file.Size(), ioJPEG));
        // The comparison works both ways: by the system the picture must be 1300 wide, and
        // otherwise it must not be.
        EXPECT_EQ(reader.PXBitmap()->Width() == 1300, bySystem);
    }
}

TEST(SystemCodecs, APngKeepsSixteenBitsOfColourAsNativePixels) {
    QImage deep(2, 1, QImage::Format_RGBX64);
    deep.fill(QColor::fromRgba64(0x1234, 0x5678, 0x9ABC));
    QBuffer png;
    ASSERT_TRUE(deep.save(&png, "png"));
    TPixolanIO io;
    io.WicFastLoading = true;
    ASSERT_TRUE(io.LoadFromBuffer(png.data().constData(), png.size(), 0));
    // Without NativePixelFormat the same file gives 8 bits a channel.
    EXPECT_EQ(io.PXBitmap()->PixelFormat(), px24RGB);
    io.Params().NativePixelFormat = true;
    ASSERT_TRUE(io.LoadFromBuffer(png.data().constData(), png.size(), 0));
    ASSERT_EQ(io.PXBitmap()->PixelFormat(), px48RGB);
    // TRGB48 begins with red, unlike TRGB, so the values stand in the order that fromRgba64 took
    // them.
    EXPECT_EQ(io.PXBitmap()->Row<TRGB48>(0)[1], (TRGB48{0x1234, 0x5678, 0x9ABC}));
}

TEST(SystemCodecs, PagesOfATiffFileAreFramesWithTheirOwnTags) {
    TMemoryStream file;
    TPXBitmap picture, frame;
    Paint(picture, px24RGB, true);
    TIOParams params;
    params.EXIF_HasEXIFData = true;
    TPXWICWriter writer;
    ASSERT_TRUE(writer.Open(file, ioTIFF));
    writer.TIFFCompressionMethod = pxWICTiffCompressionZIP;
    // Without parameters the frame follows the writer's ZIP setting and gets no maker. The second
    // frame brings its own parameters, whose LZW goes before that setting.
    writer.PutFrame(picture);
    params.EXIF_Make = "Maker";
    params.SetEXIF_FNumber(2.5);
    params.TIFF_Compression = ioTIFF_LZW;
    writer.PutFrame(picture, &params);
    writer.Close();

    file.SetPosition(0);
    TPXWICReader reader;
    ASSERT_TRUE(reader.Open(file));
    ASSERT_EQ(reader.FrameCount(), 2);
    ASSERT_TRUE(reader.GetFrame(0, &frame));
    // The query answers for the frame that GetFrame fetched last, so the order of these calls
    // matters. In TIFF, 271 is the maker, 259 the compression, with 5 for LZW, and 33437 the
    // f-number.
    EXPECT_FALSE(reader.QueryMetadata("/ifd/{ushort=271}").isValid());
    ASSERT_TRUE(reader.GetFrame(1, &frame));
    EXPECT_EQ(reader.QueryMetadata("/ifd/{ushort=259}").toInt(), 5);
    EXPECT_EQ(reader.QueryMetadata("/ifd/{ushort=271}").toString(), "Maker");
    EXPECT_EQ(reader.QueryMetadata("/ifd/exif/{ushort=33437}").toDouble(), 2.5);
    EXPECT_EQ(frame.Alpha(0, 0), 100);
    EXPECT_FALSE(reader.GetFrame(2, &frame));
}

TEST(SystemCodecs, HDPhotoInTilesLosesNothing) {
    TPXBitmap picture, frame;
    Paint(picture, px32RGB, true);
    TMemoryStream file;
    TPXWICWriter writer;
    ASSERT_TRUE(writer.Open(file, ioHDP));
    writer.UseCodecOptions = true;
    writer.HorizontalTileSlices = 2;
    // Far more than can be had: 66 or 70 pixels make only 5 blocks of 16.
    writer.VerticalTileSlices = 100;
    writer.PutFrame(picture);
    // The file takes a single frame. Refusing the second must leave the writer able to close and
    // the first frame readable.
    EXPECT_THROW(writer.PutFrame(picture), EPXException);
    writer.Close();
    const qsizetype flags = file.Bytes().indexOf("WMPHOTO") + 9;
    // The two highest bits of this byte must both be set, which gives 3 after the shift.
    EXPECT_EQ(uint8_t(file.Bytes()[flags]) >> 6, 3) << "tiles and frequency order";

    file.SetPosition(0);
    TPXWICReader reader;
    ASSERT_TRUE(reader.Open(file, ioHDP) && reader.GetFrame(0, &frame));
    for (TPoint at : {TPoint{3, 60}, {69, 65}, {50, 2}})
        EXPECT_EQ(frame.Pixels(at.X, at.Y), picture.Pixels(at.X, at.Y));
    EXPECT_EQ(frame.Alpha(3, 60), 100);
}

TEST(SystemCodecs, TwoColoursKeepTheirPaletteAsNativePixels) {
    TMemoryStream xbm("#define a_width 2\n#define a_height 1\nstatic char a_bits[] = {0x01};\n");
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromStream(xbm, 0));
    EXPECT_EQ(io.PXBitmap()->PixelFormat(), px1g);

    QImage flag(2, 1, QImage::Format_Mono);
    // Blue and yellow can't pass for black and white, so a lost palette would show. Natively a
    // pixel is one byte with its index, and yellow reads as 0, 255, 255 since blue comes first.
    flag.setColorTable({qRgb(0, 0, 255), qRgb(255, 255, 0)});
    flag.fill(0);
    flag.setPixel(1, 0, 1);
    QBuffer png;
    ASSERT_TRUE(flag.save(&png, "png"));
    io.WicFastLoading = io.Params().NativePixelFormat = true;
    ASSERT_TRUE(io.LoadFromBuffer(png.data().constData(), png.size(), 0));
    EXPECT_EQ(io.PXBitmap()->PixelFormat(), px8p);
    EXPECT_EQ(io.PXBitmap()->Scanline(0)[1], 1);
    EXPECT_EQ(io.PXBitmap()->Pixels(1, 0), (TRGB{0, 255, 255}));
}

// Random blocks, one for each mode, with a checksum of the pixels that Pillow decodes from them
TEST(SystemCodecs, TextureBlocksInEveryModeOfBC7) {
    // The mode of a BC7 block is the number of zero bits below the lowest set bit of its first
    // byte. 63 ends in a 1 and is mode 0, 64 is 1100100 in bits and mode 2, 80 has only its top
    // bit and is mode 7.
    const std::pair<const char*, uint32_t> cases[] = {
        {"63B2959515F3CFC6332847BE7159D3FB", 0x41964691}, {"C656FDBD34ACD767D34F4B84DBFA6AC8", 0xF5226551},
        {"64A8F39E479DB0DA4EFEBC133B85C376", 0xC609B5CD}, {"581AAAD0930A266ADCE51018EEC26696", 0x8AD64424},
        {"D07AC9E821991C8F27211631D978BD8C", 0x6F752B71}, {"203D4D74729B6B3873BC9F728577E812", 0x83523F7A},
        {"C0FEB814D0952B591B570B4D41EE45DE", 0xFA3A884D}, {"80EAB108FE9DCA4B773988F89F141C41", 0x29402E4E}};
    for (const auto& [hex, expected] : cases) {
        // The sum wraps at 32 bits, which is well defined for unsigned values. The factor of 31
        // makes it depend on the order, so swapped pixels are noticed, which a plain sum would
        // miss.
        uint32_t sum = 0;
        for (QRgb pixel :
             DecodeDDSBlock(dcBC7, reinterpret_cast<const uint8_t*>(QByteArray::fromHex(hex).constData())))
            sum = sum * 31 + pixel;
        EXPECT_EQ(sum, expected) << hex;
    }
}
