// Tests writing the small formats, and loading and saving them through the IO component. Reading is compared
// with other programs in codecs/pictures_test.cpp.
#include <QDateTime>
#include <QImage>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "foundation/desktop/file_names.h"
#include "io/formats/detection.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "support/printing.h"
#include "support/shell.h"
#include "tiny_format.h"

using namespace pixolan;

namespace {

// Draws runs and single pixels, in a width that doesn't fill whole bytes.
void Paint(TPXBitmap& bitmap, int colors, int width = 71) {
    bitmap.Allocate(width, 5, px24RGB);
    for (int y = 0; y < 5; ++y)
        for (int x = 0; x < width; ++x) {
            // Row 2 has one colour; in the others the index moves on after y + 1 pixels, so row 0
            // has single pixels and row 4 runs of five. For colors = 60, x = 3 and y = 1, n is 3 /
            // 2 + 1 = 2 and the pixel {8, 154, 253}. Two colours give black and white. colors must
            // be at least 2 because of the division, and ~n keeps up to 256 colours apart.
            const int n = (y == 2 ? 1 : x / (y + 1) + y) % colors, level = n * 255 / (colors - 1);
            bitmap.SetPixels(
                x, y,
                {uint8_t(level), uint8_t(colors > 2 ? n * 77 : level), uint8_t(colors > 2 ? ~n : level)});
        }
}

// Works on a copy, so the conversion to 24 bits leaves the source as it was. Fully transparent
// pixels are left out, as a format may change their colour; an opaque white one gives "ffffff/255
// ".
QByteArray Looks(const TPXBitmap& source) {
    TPXBitmap bitmap(source);
    bitmap.SetPixelFormat(px24RGB);
    QByteArray looks;
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            if (const TRGB color = bitmap.Pixels(x, y); bitmap.Alpha(x, y) > 0)
                looks += QByteArray::number(color.ToColor(), 16) + '/' +
                         QByteArray::number(bitmap.Alpha(x, y)) + ' ';
    return looks;
}

QByteArray Saved(TPixolanIO& io, TIOFileType type) {
    TMemoryStream stream;
    io.SaveToStream(stream, type);
    EXPECT_FALSE(io.Aborting());
    return stream.Bytes();
}

bool Load(TPixolanIO& io, const QByteArray& file, TIOFileType type = 0) {
    return io.LoadFromBuffer(file.constData(), file.size(), type);
}

}

TEST(SimpleFormats, ComeBackAsTheyWereWrittenAndAreKnownByContent) {
    const struct {
        TIOFileType Type;
        // Colors must not exceed what the depth can hold, or the picture couldn't come back
        // exactly: 2 for 1 bit, 16 for 4 bits and, through a palette, 60 for 8 bits.
        int Bits, Samples, Colors;
        std::function<void(TIOParams&)> Set = [](TIOParams&) {};
        int Alpha = 255; // of one pixel
    } cases[] = {
        {ioPCX, 1, 1, 2},
        {ioPCX, 4, 1, 16},
        {ioPCX, 8, 1, 60},
        {ioPCX, 8, 4, 60},
        {ioPCX, 8, 3, 60, [](TIOParams& p) { p.PCX_Compression = ioPCX_UNCOMPRESSED; }},
        {ioDCX, 8, 1, 60},
        {ioTGA, 1, 1, 2},
        {ioTGA, 4, 1, 16},
        {ioTGA, 8, 1, 60},
        {ioTGA, 8, 1, 2, [](TIOParams& p) { p.TGA_GrayLevel = true; }},
        {ioTGA, 8, 3, 60, [](TIOParams& p) { p.TGA_Descriptor = "like PCX!"; }},
        {ioTGA, 8, 3, 60, [](TIOParams& p) { p.TGA_Descriptor.fill('x', 300); }, 100},
        {ioPXM, 1, 1, 2},
        {ioPXM, 8, 1, 2},
        {ioPXM, 16, 3, 60},
        {ioPXM, 8, 3, 60, [](TIOParams& p) { p.PXM_Comments << "two\n3 lines"; }},
        {ioICO, 8, 3, 60, [](TIOParams&) {}, 0},
        {ioICO, 8, 3, 2,
         [](TIOParams& p) {
             p.ICO_Sizes = {TSize{71, 5}}, p.ICO_BitCount = {1};
         }},
        {ioICO, 8, 3, 15,
         [](TIOParams& p) {
             // 15 colours and the black that a transparent pixel gets make 16, as many as 4 bits
             // can tell apart.
             p.ICO_Sizes = {TSize{71, 5}}, p.ICO_BitCount = {4};
         },
         0},
        {ioICO, 8, 3, 60,
         [](TIOParams& p) {
             p.ICO_Sizes = {TSize{71, 5}, TSize{256, 256}}, p.ICO_BitCount = {32, 8};
         },
         100},
        {ioICO, 8, 4, 60,
         [](TIOParams& p) {
             p.ICO_Sizes = {TSize{71, 5}}, p.ICO_BitCount = {0}, p.ICO_Format = pxifPNG;
         },
         100},
        {ioPSD, 8, 3, 60, [](TIOParams&) {}, 100},
        {ioWBMP, 8, 3, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        TPixolanIO writer, reader;
        Paint(*writer.PXBitmap(), c.Colors);
        if (c.Alpha < 255)
            writer.PXBitmap()->SetAlpha(3, 1, uint8_t(c.Alpha));
        writer.Params().BitsPerSample = c.Bits;
        writer.Params().SamplesPerPixel = c.Samples;
        c.Set(writer.Params());
        // The looks are taken ahead of the save, since declarators run from left to right. They
        // are compared with both the loaded picture and the writer's, which saving must not alter.
        const QByteArray before = Looks(*writer.PXBitmap()), file = Saved(writer, c.Type);
        const TIOFileType hint = c.Type == ioWBMP ? ioWBMP : 0; // the format has no signature

        ASSERT_TRUE(reader.ParamsFromBuffer(file.constData(), file.size(), hint));
        EXPECT_EQ(reader.Params().FileType, c.Type);
        EXPECT_EQ(reader.Params().Width, 71);
        EXPECT_TRUE(reader.PXBitmap()->IsEmpty());
        ASSERT_TRUE(Load(reader, file, hint));
        EXPECT_EQ(Looks(*reader.PXBitmap()), before);
        EXPECT_EQ(Looks(*writer.PXBitmap()), before);
    }
}

// Programs use the directory to choose an image before they read any.
TEST(SimpleFormats, AnIconsDirectoryTellsTheDepthOfItsImages) {
    TPixolanIO io;
    Paint(*io.PXBitmap(), 60);
    io.Params().ICO_Sizes = {TSize{16, 16}, TSize{16, 16}, TSize{16, 16}};
    io.Params().ICO_BitCount = {32, 24, 8};
    for (const TIOICOFormat format : {pxifICO, pxifPNG}) {
        io.Params().ICO_Format = format;
        const QByteArray file = Saved(io, ioICO);
        // The directory starts at byte 6 and has 16 bytes for an image. 1010 is 16 x 16, 0100 the
        // planes and 2000 the 32 bits, low byte first. The third entry gives a number of colours,
        // ff, and zeros for planes and depth.
        EXPECT_EQ(file.mid(6, 8).toHex(), "1010000001002000") << int(format);
        EXPECT_EQ(file.mid(22, 8).toHex(), "1010000001001800") << int(format);
        EXPECT_EQ(file.mid(38, 8).toHex(), "1010ff0000000000") << int(format);
    }
}

// The pixels behind an icon are combined with the colours under its mask, bit by bit.
TEST(SimpleFormats, AnIconIsBlackWhereItIsTransparent) {
    QTemporaryDir folder;
    TPixolanIO io;
    for (const int colors : {2, 9, 200}) {
        Paint(*io.PXBitmap(), colors, 20);
        // White is the opposite of the expected black, so a colour kept under the mask would show.
        // With -alpha off, convert prints the stored colour regardless of the transparency.
        io.PXBitmap()->SetPixels(7, 2, {255, 255, 255});
        io.PXBitmap()->SetAlpha(7, 2, 0);
        for (const int bits : {1, 4, 8, 24}) {
            io.Params().ICO_Sizes = {TSize{20, 5}};
            io.Params().ICO_BitCount = {bits};
            io.SaveToFile(folder.filePath("a.ico"), ioICO);
            EXPECT_EQ(Shell(folder.path(), "convert a.ico -alpha off -format '%[hex:p{7,2}]' info:").left(6),
                      "000000")
                << colors << ' ' << bits;
        }
    }
}

TEST(SimpleFormats, CodeRunsAsTheFormatsWant) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(71, 1, px24RGB, 0x010203);
    io.PXBitmap()->SetPixels(70, 0, {4, 5, 0xC5});
    // After the 128 bytes of the header comes the red plane: 70 times 03 is split into ff (63) and
    // c7 (7), as a run has at most 63. The value c5 looks like a run itself, so it needs c1 in
    // front. 00 fills the 71 bytes up to an even number.
    EXPECT_EQ(Saved(io, ioPCX).mid(128, 7).toHex(), "ff03c703c1c500");
    io.PXBitmap()->Allocate(201, 1, px24RGB, 0x010203);
    io.PXBitmap()->SetPixels(0, 0, {4, 5, 6});
    // Packet 00 holds one pixel as it is, ff repeats the next one 128 times and c7 72 times,
    // together 201.
    EXPECT_EQ(Saved(io, ioTGA).mid(18, 12).toHex(), "00040506ff010203c7010203");
    // The blue plane ends the file: 00 04 is a single byte, 81 stands for 257 - 129 = 128 copies
    // of 01 and b9 for 257 - 185 = 72.
    EXPECT_TRUE(Saved(io, ioPSD).endsWith(QByteArray::fromHex("00048101b901")));
}

TEST(SimpleFormats, TargaKeepsItsExtensionArea) {
    TPixolanIO writer, reader;
    Paint(*writer.PXBitmap(), 9);
    TIOParams &in = writer.Params(), &out = reader.Params();
    // The field has 41 bytes with its closing zero, so 40 of the 50 letters come back.
    in.TGA_Author.fill('a', 50);
    in.TGA_Date = DateTimeToDays(QDateTime({2021, 2, 28}, {13, 14, 15}));
    in.TGA_Background = {1, 2, 3};
    in.TGA_AspectRatio = 7.5;
    ASSERT_TRUE(Load(reader, Saved(writer, ioTGA)));
    EXPECT_EQ(out.TGA_Author, QByteArray(40, 'a'));
    EXPECT_EQ(out.TGA_Date, in.TGA_Date);
    EXPECT_EQ(out.TGA_Background, in.TGA_Background);
    EXPECT_EQ(out.TGA_AspectRatio, 7.5);
    EXPECT_EQ(out.TGA_Gamma, 2.2);
}

TEST(SimpleFormats, PcxPicturesFollowOneAnotherBehindHeaders) {
    TPixolanIO io;
    io.StreamHeaders = true;
    io.Params().SamplesPerPixel = 1; // gives each page a palette at its end
    TMemoryStream stream;
    QByteArrayList looks;
    for (int colors : {20, 30}) {
        Paint(*io.PXBitmap(), colors);
        looks << Looks(*io.PXBitmap());
        io.SaveToStreamPCX(stream);
    }
    // A load has to stop right behind its picture, palette included, or the next one would start
    // at the wrong place.
    stream.SetPosition(0);
    for (const QByteArray& expected : looks) {
        ASSERT_TRUE(io.LoadFromStreamPCX(stream));
        EXPECT_EQ(Looks(*io.PXBitmap()), expected);
    }
}

TEST(SimpleFormats, DcxTakesPagesAnywhere) {
    QTemporaryDir folder;
    const QString name = folder.filePath("pages.dcx");
    TPixolanIO io;
    // Pages end up in the order of their widths: 2 starts the file, 1 goes to the front, 4 with
    // index 99 to the end and 3 to index 2. Page n is thus n + 1 wide.
    for (const auto& [width, index] : {std::pair{2, 5}, {1, 0}, {4, 99}, {3, 2}}) {
        Paint(*io.PXBitmap(), 3, width);
        io.Params().SetImageIndex(index);
        width == 2 ? io.SaveToFileDCX(name) : io.InsertToFileDCX(name);
        ASSERT_FALSE(io.Aborting());
    }
    EXPECT_EQ(GetFileImageCount(name), 4);
    for (int page = 0; page <= 4; ++page) {
        // There is no page 4, and the failed load leaves the picture of page 3, 4 pixels wide, in
        // place.
        EXPECT_EQ(io.LoadFromFile(name + "::" + QString::number(page), ioDCX), page < 4);
        EXPECT_EQ(io.PXBitmap()->Width(), std::min(page + 1, 4));
    }

    TMemoryStream stream(ReadFile(name));
    io.SaveToStream(stream, ioDCX);
    // Saving to a stream starts a new container with one page: the signature, the offset 0c = 12
    // of the page and the zero that ends the list.
    EXPECT_EQ(stream.Bytes().first(12).toHex(), "b168de3a0c00000000000000");
    WriteFile(name, "no container");
    io.InsertToFileDCX(name);
    EXPECT_TRUE(io.Aborting());
    EXPECT_EQ(ReadFile(name), "no container");
}

TEST(SimpleFormats, PortableMapsKeepSixteenBits) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(1, 1, px48RGB);
    io.PXBitmap()->SetPixels_px48RGB(0, 0, {0x4142, 0x4344, 0x4546});
    io.Params().PXM_Comments << "note";
    EXPECT_EQ(Saved(io, ioPXM), "P6 \n# note\n1 1 65535\nABCDEF");
    io.PXBitmap()->Allocate(1, 1, px16g);
    io.PXBitmap()->SetPixels_px16g(0, 0, 0x4142);
    EXPECT_EQ(Saved(io, ioPXM), "P5 \n# note\n1 1 65535\nAB");
    ASSERT_TRUE(Load(io, "P2 #  two words \n1 1 1000 500"));
    EXPECT_EQ(io.Params().PXM_Comments, QStringList{"two words"});
    // The maximum is 1000, so 500 becomes 500 * 255 / 1000 = 127.
    EXPECT_EQ(io.PXBitmap()->Pixels(0, 0).g, 127);
    EXPECT_FALSE(Load(io, "P5 2 2 255\nabc")) << "a partial picture is no success";
}

TEST(SimpleFormats, WirelessBitmapsAreScaledDown) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(1020, 2, px24RGB, clBlack);
    io.PXBitmap()->FillRect(512, 0, 1019, 1, clWhite);
    // 1020 x 2 shrinks by 4 to 255 x 1. The width takes two bytes of 7 bits, 81 7f = 128 + 127. Of
    // the row, 128 black pixels fill 16 bytes, 127 white ones 15 bytes and 7 bits, and a zero bit
    // pads the last byte to fe.
    EXPECT_EQ(Saved(io, ioWBMP),
              QByteArray::fromHex("0000817f01") + QByteArray(16, '\0') + QByteArray(15, '\xFF') + '\xFE');
}

TEST(SimpleFormats, RawPixelsFollowTheirLayout) {
    const struct {
        TPXPixelFormat Format;
        QByteArray Row; // of the bitmap, two pixels
        // Row alignment counts in bits: 64 extends the 6 bytes of a row to 8, and 24 with separate
        // planes the 2 bytes of a plane's row to 3. The channel order swaps red and blue but
        // leaves CMYK alone. Sizes are given for the texts that contain zeros.
        TIOBMPRAWGroup Layout;
        QByteArray File;
    } cases[] = {
        {px24RGB, "bgrBGR", {}, "rgbRGB"},
        {px24RGB, "bgrBGR", {.BMPRAW_ChannelOrder = coBGR, .BMPRAW_RowAlign = 64}, {"bgrBGR\0\0", 8}},
        {px24RGB, "bgrBGR", {.BMPRAW_Planes = plPlanar, .BMPRAW_RowAlign = 24}, {"rR\0gG\0bB\0", 9}},
        {px48RGB, "r1g2b3R4G5B6", {}, "r1g2b3R4G5B6"},
        {px48RGB, "r1g2b3R4G5B6", {coBGR, plPlanar}, "b3B6g2G5r1R4"},
        {pxCMYK, "cmykCMYK", {coBGR, plPlanar}, "cCmMyYkK"},
        {px16g, "\x0A\x01\xFF\xFF", {.BMPRAW_DataFormat = dfTextHex}, "010A\nFFFF\n"},
        {px1g, "\x40", {.BMPRAW_DataFormat = dfTextDecimal}, "0\n1\n"},
        {px32f, {"\0\0\x80\x3E\0\0\xC0\xBF", 8}, {.BMPRAW_DataFormat = dfTextDecimal}, "0.25\n-1.5\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        TPixolanIO io;
        static_cast<TIOBMPRAWGroup&>(io.Params()) = c.Layout;
        io.PXBitmap()->CopyFromMemory(c.Row.constData(), 2, 1, c.Format, pxboTOPLEFT, c.Row.size());
        EXPECT_EQ(Saved(io, ioBMPRAW), c.File);
        // Clearing the pixels proves that the load brings them back. The raw file tells neither
        // size nor format, so both have to come from this same io.
        std::fill_n(io.PXBitmap()->Scanline(0), c.Row.size(), 0);
        io.Params().BMPRAW_HeaderSize = 3;
        ASSERT_TRUE(Load(io, "777" + c.File, ioBMPRAW));
        EXPECT_EQ(QByteArray(io.PXBitmap()->Row<char>(0), c.Row.size()), c.Row);
        io.Params().BMPRAW_RowAlign = 0;
        EXPECT_FALSE(Load(io, "777" + c.File, ioBMPRAW));
    }
}

TEST(SimpleFormats, PostScriptPlacesThePictureAndRunsNoTitle) {
    TPixolanIO io;
    io.PXBitmap()->Allocate(1000, 400, px1g, 1);
    // A line break would end the %% comment, and what follows would run as PostScript. Each of the
    // two break characters becomes a space, which makes two in the expected title.
    io.Params().PS_Title = "a\r\n(x) deletefile";
    const QByteArrayList lines = Saved(io, ioPS).replace('\r', "").split('\n');
    for (const char* line : {"%%Title: a  (x) deletefile", "%%Pages: 1     ", "%%Page: 1 1", "595 -238 scale",
                             "1000 400 1", "showpage", "%%EOF"})
        EXPECT_EQ(lines.count(line), 1) << line;
}

TEST(SimpleFormats, AnIconIsTransparentInQtPrograms) {
    for (const int samples : {1, 3}) {
        TPixolanIO io;
        Paint(*io.PXBitmap(), 60);
        io.PXBitmap()->SetAlpha(3, 1, 0);
        io.Params().SamplesPerPixel = samples;
        TPixolanMIO list;
        list.PXMBitmap()->AppendImage(*io.PXBitmap());
        list.Params(0)->SamplesPerPixel = samples;
        TMemoryStream several;
        list.SaveToStreamICO(several);
        for (const QByteArray& file : {Saved(io, ioICO), several.Bytes()}) {
            const QImage seen = QImage::fromData(file, "ICO");
            EXPECT_EQ(seen.pixelColor(3, 1).alpha(), 0) << samples;
            EXPECT_EQ(seen.pixelColor(4, 1).alpha(), 255) << samples;
        }
    }
}

TEST(SimpleFormats, AnIconWithoutSizesIsEachPictureAsItIs) {
    TPixolanIO io, read;
    // Both pictures go through the same io, so the size 71 x 5 must not stay in its parameters
    // when the second one is saved.
    for (int width : {71, 20}) {
        Paint(*io.PXBitmap(), 9, width);
        io.PXBitmap()->SetAlpha(3, 1, 200);
        TMemoryStream file(Saved(io, ioICO));
        ASSERT_TRUE(read.LoadFromStream(file, ioICO));
        EXPECT_EQ(Looks(*read.PXBitmap()), Looks(*io.PXBitmap())) << width;
    }
}

TEST(SimpleFormats, HaveNoSecondPicture) {
    QTemporaryDir folder;
    const QString name = folder.filePath("one.tga");
    TPixolanIO io;
    Paint(*io.PXBitmap(), 9);
    io.SaveToFile(name, 0);
    EXPECT_FALSE(io.LoadFromFile(name + "::1", true));
    EXPECT_TRUE(io.LoadFromFile(name + "::0", true));
}
