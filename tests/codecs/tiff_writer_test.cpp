// Checks how ImageMagick reads the TIFF files that the library writes.
#include <algorithm>
#include <bit>
#include <cmath>

#include <QLoggingCategory>
#include <QProcess>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_tree.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"

using namespace pixolan;

namespace {

// Writes pictures as TIFF into memory and checks them in several ways: ImageMagick decodes them,
// TiffReadStream reads them back, or the stored bytes are searched. Each TCase is a row of the
// first test's table, from which Paint makes the picture and the test the parameters. The fixture
// shares one progress, and its Write clears an earlier failure before it starts. Other tests
// change written bytes to get files that the writer itself doesn't produce, or insert a page into
// a stream and check that a refusal leaves it alone.
struct TCase {
    const char* Name;
    TPXPixelFormat PixelFormat;
    // Bits and Samples are what the parameters ask for. The writer may decide otherwise: grey with
    // 3 samples of 8 bits is still written with 8 bits per pixel.
    int Bits;
    int Samples;
    TIOTIFFCompression Compression;
    int WrittenBits; // bits of a pixel
    bool HasAlpha = false;
    // The largest difference allowed in any channel, in steps of 255.
    int Tolerance = 0;
    // Changes the parameters after the common ones are set. The default does nothing, so it can be
    // called for each case.
    void (*Choose)(TIOParams&) = [](TIOParams&) {};
};

// The picture is large enough for several threads, and its rows end in the middle of a byte.
constexpr int Width = 301, Height = 230;

TPXBitmap& Paint(TPXBitmap& bitmap, const TCase& c) {
    // Palettes and bits need few colours. Steps of 85 leave 0, 85 and 170 in each direction, since
    // the gradients end at 254 and 229. That makes 9 colours, which fit into a palette of 16. At x
    // = 200, 200 * 255 / 301 = 169 becomes 85.
    const int step = c.Samples == 1 && c.PixelFormat != px8g && c.PixelFormat != px16g ? 85 : 1;
    bitmap.Allocate(Width, Height, px24RGB);
    for (int y = 0; y < Height; ++y)
        for (int x = 0; x < Width; ++x)
            bitmap.SetPixels_px24RGB(x, y,
                                     {uint8_t(x * 255 / Width / step * step), uint8_t(y / step * step), 170});
    bitmap.SetPixelFormat(c.PixelFormat);
    // Alpha runs from 20 to 170. It never reaches 0, so no pixel loses its colour altogether.
    for (int y = 0; c.HasAlpha && y < Height; ++y)
        for (int x = 0; x < Width; ++x)
            bitmap.SetAlpha(x, y, uint8_t(x / 2 + 20));
    return bitmap;
}

class TiffWriter : public testing::Test {
protected:
    // Inks have to become RGB without a profile, because the result is compared with that of
    // ImageMagick.
    void SetUp() override { PXGlobalSettings().SetUseCMYKProfile(false); }

    // Returns 1 if the page was written and 0 if not. With insert the page is added to the file
    // that the stream already holds.
    int Write(TStream& stream, bool insert, TPXBitmap& bitmap, TIOParams& params) {
        fProgress.HasFailed = false;
        return TiffWriteStream(stream, insert, bitmap, params, fProgress);
    }

    TSilentProgress fProgress;
};

}

TEST_F(TiffWriter, WritesWhatOthersRead) {
    const TCase cases[] = {
        {"Huffman", px1g, 1, 1, ioTIFF_CCITT1D, 1},
        {"Group 3, lowest bit first", px1g, 1, 1, ioTIFF_G3FAX1D, 1, false, 0,
         [](TIOParams& p) { p.TIFF_FillOrder = 2; }},
        {"Group 3 in two dimensions", px1g, 1, 1, ioTIFF_G3FAX2D, 1},
        {"Group 4, more strips than rows", px1g, 1, 1, ioTIFF_G4FAX, 1, false, 0,
         [](TIOParams& p) { p.TIFF_StripCount = 1000; }},
        {"fax coding of colours", px24RGB, 8, 3, ioTIFF_G4FAX, 24},
        {"bits as PackBits", px1g, 1, 1, ioTIFF_PACKBITS, 1},
        {"16 colours", px24RGB, 4, 1, ioTIFF_LZW, 4},
        {"palette", px8p, 8, 1, ioTIFF_ZIP, 8},
        {"grey, with the parameters of colours", px8g, 8, 3, ioTIFF_LZW, 8},
        {"deep grey", px16g, 16, 1, ioTIFF_DEFLATE, 16, false, 1},
        {"predictor", px24RGB, 8, 3, ioTIFF_LZW, 24},
        {"straight alpha", px24RGB, 8, 3, ioTIFF_LZW, 32, true},
        {"deep colours with alpha", px48RGB, 16, 3, ioTIFF_PACKBITS, 64, true, 1},
        {"ink with alpha", pxCMYK, 8, 4, ioTIFF_UNCOMPRESSED, 40, true, 1},
        {"JPEG", px24RGB, 8, 3, ioTIFF_JPEG, 24, false, 12},
        {"JPEG with the colours of each pixel", px24RGB, 8, 3, ioTIFF_JPEG, 24, false, 12,
         [](TIOParams& p) { p.JPEG_CromaSubsampling = ioJPEG_NONE; }},
        {"JPEG with those of every other", px24RGB, 8, 3, ioTIFF_JPEG, 24, false, 12,
         [](TIOParams& p) { p.JPEG_CromaSubsampling = ioJPEG_MEDIUM; }},
        {"JPEG of ink", px24RGB, 8, 3, ioTIFF_JPEG, 32, false, 12,
         [](TIOParams& p) { p.TIFF_JPEGColorSpace = ioJPEG_CMYK; }},
    };
    for (const TCase& c : cases) {
        SCOPED_TRACE(c.Name);
        TPXBitmap bitmap;
        TIOParams params;
        params.BitsPerSample = c.Bits;
        params.SamplesPerPixel = c.Samples;
        params.TIFF_Compression = c.Compression;
        params.TIFF_StripCount = 7;
        c.Choose(params);
        TMemoryStream stream;
        stream.WriteBytes("odd"); // offsets count from the TIFF header
        ASSERT_EQ(Write(stream, false, Paint(bitmap, c), params), 1);

        int pages = 0;
        TIOParams found;
        stream.SetPosition(3);
        // The stream stands behind the three extra bytes, and offsets are counted from there.
        TiffReadStream(stream, nullptr, found, fProgress, pages, nullptr, {.OffsetsFromHere = true});
        // The product is compared because the writer may change both factors.
        EXPECT_EQ(found.BitsPerSample * found.SamplesPerPixel, c.WrittenBits);
        if (c.Compression >= ioTIFF_PACKBITS) { // Deflate has two numbers
            EXPECT_EQ(found.TIFF_Compression, c.Compression);
        }

        QProcess convert;
        // Asks for 8-bit samples in the order of TRGBA, so that the output can be read as an array
        // of it.
        convert.start("convert", {"tiff:-", "-colorspace", "sRGB", "-depth", "8", "bgra:-"});
        // ImageMagick expects the header at the start, so the extra bytes are left out.
        convert.write(stream.Bytes().mid(3));
        // The program waits for the end of its input, which it sees only when the channel is
        // closed.
        convert.closeWriteChannel();
        ASSERT_TRUE(convert.waitForFinished(-1));
        const QByteArray seen = convert.readAllStandardOutput();
        // The loop below runs over the output without further checks, so its size must be right.
        ASSERT_EQ(seen.size(), Width * Height * 4) << convert.readAllStandardError().constData();
        // The bitmap serves as its own reference after the same loss of colours as in the file.
        bitmap.SetPixelFormat(px24RGB);
        int worst = 0;
        const auto* pixel = reinterpret_cast<const TRGBA*>(seen.constData());
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x, ++pixel) {
                const TRGB color = bitmap.Pixels_px24RGB(x, y);
                // Keeps one value for the whole picture, where a check for each sample could
                // report 276,920 differences. Without an alpha channel the output has to be
                // opaque.
                worst = std::max({worst, std::abs(pixel->r - color.r), std::abs(pixel->g - color.g),
                                  std::abs(pixel->b - color.b), std::abs(pixel->a - bitmap.Alpha(x, y))});
            }
        EXPECT_LE(worst, c.Tolerance);
    }
}

TEST_F(TiffWriter, MeasuredValuesKeepTheirNumbers) {
    const auto read = [&](TMemoryStream& file, TPXBitmap& bitmap, TIOParams& params) {
        int pages = 0;
        file.SetPosition(0);
        TiffReadStream(file, &bitmap, params, fProgress, pages, nullptr);
    };
    // NaN marks places without a value. It isn't the first value of the range either.
    TPXBitmap values(4, 1, px32f);
    // When stretched, the range from 10 to 30 becomes 0 to 1, so 20 gives (20 - 10) / 20 = 0.5.
    // NaN takes no part in the range and stays NaN.
    const float numbers[] = {NAN, 10, 30, 20};
    std::ranges::copy(numbers, values.Row<float>(0));
    TMemoryStream file;
    TIOParams params;
    ASSERT_EQ(Write(file, false, values, params), 1);
    const auto readFloats = [&](TMemoryStream& stream, TPXBitmap& found, bool isStretched) {
        TIOParams native;
        // Keeps the values as floats in the bitmap instead of turning them into a picture for
        // display.
        native.NativePixelFormat = true;
        native.TIFF_Normalize32fImages = isStretched;
        read(stream, found, native);
    };
    for (const bool isStretched : {false, true}) {
        TPXBitmap found;
        readFloats(file, found, isStretched);
        ASSERT_EQ(found.PixelFormat(), px32f);
        EXPECT_TRUE(std::isnan(found.Pixels_px32f(0, 0)));
        EXPECT_EQ(found.Pixels_px32f(1, 0), isStretched ? 0 : 10);
        EXPECT_EQ(found.Pixels_px32f(3, 0), isStretched ? 0.5 : 20);
    }

    // Counts and the labels of cells have long integers. The floats have the bits of 0, 2^29 and 2^30.
    TPXBitmap bits(3, 1, px32f);
    for (const uint32_t i : {0, 1, 2})
        bits.Row<float>(0)[i] = std::bit_cast<float>(i << 29);
    TMemoryStream labels;
    ASSERT_EQ(Write(labels, false, bits, params), 1);
    // The directory entry for the sample format: tag 0x0153, a short integer, one value. 3 stands
    // for floats and 1 for unsigned integers, so the replacement makes the same 32 bits count as
    // integers.
    const auto format = [](char value) { return QByteArray("\x53\1\3\0\1\0\0\0", 8) + value; };
    TMemoryStream integers(QByteArray(labels.Bytes()).replace(format(3), format(1)));
    for (const bool isStretched : {false, true}) {
        TPXBitmap found;
        readFloats(integers, found, isStretched);
        ASSERT_EQ(found.PixelFormat(), px32f);
        // The largest value is 2^30, so 2^29 is stretched to 0.5. As a power of two it is also
        // exact as a float.
        EXPECT_EQ(found.Pixels_px32f(1, 0), isStretched ? 0.5 : 1 << 29);
    }

    // Greys whose white is 0 look the same as others, but other programs may read the bare numbers.
    for (const TPXPixelFormat format : {px1g, px8g, px16g}) {
        TPXBitmap greys(8, 1, format);
        for (int i = 0; i < greys.RowLen(); ++i)
            greys.Scanline(0)[i] = uint8_t(17 * i);
        // Eight pixels take as many bytes as a pixel has bits: 1, 8 or 16. Bytes behind them are
        // padding and not compared.
        QByteArray inverted(reinterpret_cast<const char*>(greys.Scanline(0)), greys.BitCount());
        for (char& byte : inverted)
            byte = char(~byte);
        TMemoryStream stored;
        TIOParams white, seen;
        white.SamplesPerPixel = 1;
        white.BitsPerSample = greys.BitCount();
        white.TIFF_PhotometInterpret = ioTIFF_WHITEISZERO;
        ASSERT_EQ(Write(stored, false, greys, white), 1);
        // The file must hold the complement of each sample, and reading must turn it back, so that
        // the last check finds the original greys.
        EXPECT_TRUE(stored.Bytes().contains(inverted)) << format;
        TPXBitmap found;
        seen.NativePixelFormat = true;
        read(stored, found, seen);
        EXPECT_EQ(seen.TIFF_PhotometInterpret, ioTIFF_WHITEISZERO);
        EXPECT_TRUE(found.Equals(greys)) << format;
    }
    // Floats are inverted by subtraction from 1, not bit by bit.
    TPXBitmap greys(1, 1, px32f, 0.25);
    TMemoryStream stored;
    TIOParams white;
    white.TIFF_PhotometInterpret = ioTIFF_WHITEISZERO;
    ASSERT_EQ(Write(stored, false, greys, white), 1);
    EXPECT_TRUE(stored.Bytes().contains(QByteArray::fromHex("0000403f"))) << "0.75";
}

// Python's usual library believes the sides in the description more than those of the page, and ImageJ
// believes the number of planes.
TEST_F(TiffWriter, NoDescriptionGivesTheSidesOfAnotherPicture) {
    // Each pair has the description that is given and the one expected in the file, for a picture
    // 30 pixels wide and 20 high. Shapes name the rows first, so [20, 30] fits and stays, while
    // [30, 20] is removed.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"shape": [20, 30]})", R"({"shape": [20, 30]})"},
        {R"({"shape": [30, 20], "axes": "YX"})", ""},
        {R"({"shape": [5, 20, 30]})", ""},
        {"shape=(40,60)", ""},
        {"The shape of water", "The shape of water"},
        {R"(<OME><Pixels SizeX="60" SizeY="40" PhysicalSizeX="0.25"/></OME>)",
         R"(<OME><Pixels SizeX="30" SizeY="20" PhysicalSizeX="0.5"/></OME>)"},
        {R"(<OME><Pixels SizeZ="3" SizeC="2" SizeT="1"><Channel><LightPath/></Channel><Channel ID="b"/>)"
         R"(<TiffData IFD="0"><UUID FileName="a.tif">1</UUID></TiffData><TiffData IFD="1"/></Pixels></OME>)",
         R"(<OME><Pixels SizeZ="1" SizeC="1" SizeT="1"><TiffData IFD="0" PlaneCount="1"/></Pixels></OME>)"},
        {"ImageJ=1.52i\nimages=5\nslices=5\nunit=um", "ImageJ=1.52i\nunit=um"}};
    for (const auto& [description, written] : cases)
        for (const bool hasExif : {false, true}) {
            TPXBitmap greys(30, 20, px8g);
            // The picture counts as reduced to half its size. In the OME text a width of 60
            // therefore becomes 30, and the size of a pixel grows from 0.25 to 0.5.
            greys.SetTurns({.Growth = {0.5, 0.5}});
            TMemoryStream file;
            TIOParams params, found;
            params.BitsPerSample = 8;
            params.SamplesPerPixel = 1;
            params.EXIF_HasEXIFData = hasExif;
            params.EXIF_ImageDescription = description;
            ASSERT_EQ(Write(file, false, greys, params), 1);
            int pages = 0;
            file.SetPosition(0);
            TiffReadStream(file, nullptr, found, fProgress, pages, nullptr);
            EXPECT_EQ(found.EXIF_ImageDescription, written) << description;
            // The writer has to adjust a copy of the description and leave the caller's parameters
            // alone.
            EXPECT_EQ(params.EXIF_ImageDescription, description) << "of the picture in memory";
        }
}

// Other programs read every page with old-style JPEG as YCbCr unless it is grey.
TEST_F(TiffWriter, JPEGOfTheOldStyleHasOneKindOfColours) {
    for (const TIOJPEGColorspace colors : {ioJPEG_RGB, ioJPEG_YCbCr, ioJPEG_CMYK, ioJPEG_YCbCrK}) {
        TPXBitmap bitmap(30, 20, clRed);
        TIOParams params, found;
        params.TIFF_Compression = ioTIFF_OLDJPEG;
        params.TIFF_JPEGColorSpace = colors;
        TMemoryStream stream;
        ASSERT_EQ(Write(stream, false, bitmap, params), 1);
        int pages = 0;
        stream.SetPosition(0);
        TiffReadStream(stream, &bitmap, found, fProgress, pages);
        EXPECT_EQ(found.TIFF_PhotometInterpret, ioTIFF_YCBCR) << colors;
        // Red may be off by a few steps because JPEG is lossy.
        EXPECT_GT(bitmap.Pixels(15, 10).r, 250);
        EXPECT_LT(bitmap.Pixels(15, 10).g, 5);
    }
}

// Offsets in a TIFF file can't exceed 4 GB. Each of these pages has 120,000 bytes.
TEST_F(TiffWriter, CompressesPagesThatHaveNoRoomOtherwise) {
    // 30,000 pages take 3.6 billion bytes and stay below the limit of 4,294,967,296. 40,000 would
    // take 4.8 billion, so the writer has to compress them.
    for (const auto& [pages, compression] : {std::pair(30'000, ioTIFF_UNCOMPRESSED), {40'000, ioTIFF_ZIP}}) {
        TPXBitmap bitmap(200, 200, clRed), found;
        TIOParams params, foundParams;
        TMemoryStream stream;
        TTIFFWrittenParts written;
        // Only one page is really written. The announced number is enough for the choice.
        written.PagesInAll = pages;
        ASSERT_EQ(TiffWriteStream(stream, false, bitmap, params, fProgress, toFromHeader, {}, &written), 1);
        int count = 0;
        stream.SetPosition(0);
        TiffReadStream(stream, &found, foundParams, fProgress, count);
        EXPECT_EQ(foundParams.TIFF_Compression, compression) << pages;
        EXPECT_EQ(found.Pixels(199, 199), bitmap.Pixels(199, 199));
    }
}

TEST_F(TiffWriter, LeavesAStreamAloneThatGetsNoPage) {
    // The refusals below are expected and would fill the log. The filter is global and is reset at
    // the end.
    QLoggingCategory::setFilterRules("pixolan.codecs=false");
    TPXBitmap bitmap(40, 40, clRed);
    TIOParams params;
    TMemoryStream good;
    ASSERT_EQ(Write(good, false, bitmap, params), 1);
    const QByteArray file = good.Bytes();
    // Puts the offset of the first directory, bytes 4 to 7, in the place of the last four bytes.
    // These are the link to the next page, so the only directory refers to itself.
    const QByteArray looping = file.chopped(4) + file.mid(4, 4);
    // A header for big-endian data, the version number of BigTIFF, a file that lacks its last 20
    // bytes, and the loop.
    for (const QByteArray& bytes : {"MM" + file.mid(2), "II+" + file.mid(3), file.chopped(20), looping}) {
        TMemoryStream stream(bytes);
        EXPECT_EQ(Write(stream, true, bitmap, params), 0);
        EXPECT_TRUE(fProgress.HasFailed);
        EXPECT_EQ(stream.Bytes(), bytes);
    }

    good.SetPosition(0);
    // Breaks off once more than half is done. By then the writer has worked on the page, but the
    // stream must still hold the old file.
    fProgress.OnProgress = [&](void*, int percent) { fProgress.HasFailed = percent > 50; };
    EXPECT_EQ(Write(good, true, bitmap, params), 0);
    EXPECT_EQ(good.Bytes(), file);
    QLoggingCategory::setFilterRules({});
}

// Thousands of pages may refer to one table.
TEST_F(TiffWriter, PagesThatChangeTheirByteOrderGoOnSharing) {
    const QByteArray table = QByteArray("\1\2").repeated(100);
    // Copies of a QByteArray share their memory until one is changed, so both directories start
    // with the same table.
    TTIFFDirectory one{{{50000, tdShort, table}}}, other = one;
    TTIFFTurnedValues turned;
    // The same record of turned values goes into both calls. It lets the second directory take the
    // result of the first.
    ASSERT_TRUE(MakeLittleEndian(one, turned) && MakeLittleEndian(other, turned));
    EXPECT_TRUE(one.Entries[0].Values.startsWith("\2\1"));
    // Compares addresses, not contents: two equal tables in separate memory would fail.
    EXPECT_EQ(one.Entries[0].Values.constData(), other.Entries[0].Values.constData());
}
