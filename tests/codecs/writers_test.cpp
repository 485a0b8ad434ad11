// Checks how another reader sees the files that the library writes.
#include <QBuffer>
#include <QImage>
#include <QLoggingCategory>
#include <QRgba64>

#include <gtest/gtest.h>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/bmp.h"
#include "codecs/gif/gif.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/png/png.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "platform/files/streams.h"

using namespace pixolan;

namespace {

// OnOrOff gives only 0 or 255, which a file with a single transparent palette entry can hold;
// Gradual gives in-between values, so it needs a real alpha channel.
enum TAlpha { Opaque, OnOrOff, Gradual };

// One row of the table below. The fields with defaults stand last, so a row can stop as soon as
// the rest is ordinary; Choose defaults to a function that does nothing, so the loop can call it
// without a check.
struct TCase {
    const char* Name;
    void (*Write)(TStream&, TPXBitmap&, TIOParams&, TProgressRec&);
    TPXPixelFormat PixelFormat;
    int Bits; // bits of a sample
    // Together with PixelFormat this decides the kind of file: px24RGB with 3 samples stays in
    // full colour, px24RGB with 1 sample must be reduced to a palette.
    int Samples = 1;
    TAlpha Alpha = Opaque;
    // The largest error allowed in a channel. It is 0 for the lossless formats and 3 to 8 for
    // JPEG.
    int Tolerance = 0;
    void (*Choose)(TIOParams&) = [](TIOParams&) {};
};

// BmpWriteStream takes one argument more than the Write pointer of TCase allows, so the template
// parameter fixes that argument and leaves a function of the right type.
template <bool HandlesTransparency = false>
void WriteBMP(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress) {
    BmpWriteStream(stream, bitmap, params, progress, HandlesTransparency);
}

// The width is odd, so that rows end in the middle of a byte.
constexpr int Width = 37, Height = 23;

// Draws in px8p or px24RGB, converts to the format of the case and sets the alpha last, so that
// the conversion can't disturb it. What the conversion loses isn't blamed on the writer, because
// the converted bitmap is the one that is both written and compared.
std::unique_ptr<TPXBitmap> MakePicture(const TCase& c) {
    // Colour pictures for files with a palette have few colours, so that the palette can hold them all.
    const bool hasPalette = c.PixelFormat == px8p || (c.PixelFormat == px24RGB && c.Samples == 1);
    auto bitmap = std::make_unique<TPXBitmap>(Width, Height, hasPalette ? px8p : px24RGB);
    // 4 bits give 16 colours and 1 bit gives 2. With 8 bits only 200 of the 256 palette entries
    // are used.
    const int colors = c.Bits < 8 ? 1 << c.Bits : 200;
    // The first component wraps around at 256 (entry 7 gets 259 - 256 = 3), but the last one is
    // the index itself, so no two entries are alike and a wrong index shows up as a wrong colour.
    for (int i = 0; hasPalette && i < 256; ++i)
        bitmap->SetPalette(i, {uint8_t(i * 37), uint8_t(255 - i), uint8_t(i)});
    // Palette pixels come in runs of three, shifted from row to row by y * y, which gives the run
    // length cases something to pack. In the other branch no byte overflows: the components reach
    // at most 216 and 220, and the third stays between 142 and 200.
    for (int y = 0; y < Height; ++y)
        for (int x = 0; x < Width; ++x)
            if (hasPalette)
                bitmap->SetPixels_px8(x, y, uint8_t((x / 3 + y * y) % colors));
            else
                bitmap->SetPixels_px24RGB(x, y, {uint8_t(x * 6), uint8_t(y * 10), uint8_t(200 - x - y)});
    bitmap->SetPixelFormat(c.PixelFormat);
    // Gradual runs from 0 in the first column to 36 * 7 = 252 in the last. OnOrOff makes columns 0
    // and 1 transparent, 2 to 4 opaque, 5 and 6 transparent, and so on.
    for (int y = 0; c.Alpha != Opaque && y < Height; ++y)
        for (int x = 0; x < Width; ++x)
            bitmap->SetAlpha(x, y, uint8_t(c.Alpha == Gradual ? x * 7 : x % 5 < 2 ? 0 : 255));
    return bitmap;
}

// Returns the largest error of any channel in any pixel. Both pictures must measure Width by
// Height, and the caller must have brought the wanted one to px24RGB.
int WorstDifference(const QImage& found, TPXBitmap& wanted) {
    int worst = 0;
    for (int y = 0; y < Height; ++y)
        for (int x = 0; x < Width; ++x) {
            const QRgb pixel = found.pixel(x, y);
            const TRGB color = wanted.Pixels_px24RGB(x, y);
            // A bitmap without an alpha channel counts as opaque, so a file that turns out
            // transparent without reason fails as well.
            const int alpha = wanted.HasAlphaChannel() ? wanted.Alpha(x, y) : 255;
            worst = std::max(worst, std::abs(qAlpha(pixel) - alpha));
            // The colour of a fully transparent pixel isn't compared: a palette file with one
            // transparent entry can't keep it.
            if (alpha > 0)
                worst = std::max({worst, std::abs(qRed(pixel) - color.r), std::abs(qGreen(pixel) - color.g),
                                  std::abs(qBlue(pixel) - color.b)});
        }
    return worst;
}

}

// Writes each case, lets Qt decode the bytes and compares the result with the bitmap that was
// written.
TEST(Writers, OthersSeeTheSamePicture) {
    // Other programs don't know the profile of a press.
    PXGlobalSettings().SetUseCMYKProfile(false);
    // The reductions to a palette can demand a tolerance of 0 because MakePicture uses no more
    // colours than the file can hold: "BMP, colours to 16" starts from 24-bit pixels with at most
    // 16 different colours. PNG knows no inks, so the pxCMYK case also covers the way back to RGB.
    const TCase cases[] = {
        {"PNG, colours", PngWriteStream, px24RGB, 8, 3},
        {"PNG, 16 bits a sample", PngWriteStream, px48RGB, 16, 3},
        {"PNG, inks", PngWriteStream, pxCMYK, 8, 4},
        {"PNG, alpha", PngWriteStream, px24RGB, 8, 3, Gradual},
        {"PNG, alpha in the pixels", PngWriteStream, px32RGB, 8, 4, Gradual},
        {"PNG, interlaced", PngWriteStream, px24RGB, 8, 3, Gradual, 0,
         [](TIOParams& params) { params.PNG_Interlaced = true; }},
        {"PNG, grey", PngWriteStream, px8g, 8},
        {"PNG, palette", PngWriteStream, px8p, 8},
        {"PNG, transparent palette", PngWriteStream, px8p, 8, 1, OnOrOff},
        {"PNG, colours to a palette", PngWriteStream, px24RGB, 8},
        {"PNG, colours to a transparent palette", PngWriteStream, px24RGB, 8, 1, OnOrOff},
        {"PNG, 1 bit", PngWriteStream, px1g, 1},
        {"PNG, transparent 1 bit", PngWriteStream, px1g, 1, 1, OnOrOff},
        {"BMP, colours", WriteBMP, px24RGB, 8, 3},
        {"BMP, alpha", WriteBMP<true>, px24RGB, 8, 3, Gradual},
        {"BMP, alpha in the pixels", WriteBMP<true>, px32RGB, 8, 4, Gradual},
        {"BMP, grey", WriteBMP, px8g, 8},
        {"BMP, palette", WriteBMP, px8p, 8},
        {"BMP, 16 colours", WriteBMP, px8p, 4},
        {"BMP, colours to 16", WriteBMP, px24RGB, 4},
        {"BMP, 1 bit", WriteBMP, px1g, 1},
        {"BMP, run lengths", WriteBMP, px8p, 8, 1, Opaque, 0,
         [](TIOParams& params) { params.BMP_Compression = ioBMP_RLE; }},
        {"BMP, run lengths of 16 colours", WriteBMP, px8p, 4, 1, Opaque, 0,
         [](TIOParams& params) { params.BMP_Compression = ioBMP_RLE; }},
        {"BMP, OS/2", WriteBMP, px8p, 8, 1, Opaque, 0,
         [](TIOParams& params) { params.BMP_Version = ioBMP_BMOS2V1; }},
        {"GIF, palette", GifWriteStream, px8p, 8},
        {"GIF, colours", GifWriteStream, px24RGB, 8},
        {"GIF, colours with transparency", GifWriteStream, px24RGB, 8, 1, OnOrOff},
        {"GIF, interlaced, with transparency", GifWriteStream, px8p, 8, 1, OnOrOff, 0,
         [](TIOParams& params) { params.GIF_Interlaced = true; }},
        {"GIF, 1 bit", GifWriteStream, px1g, 1},
        {"GIF, transparent 1 bit", GifWriteStream, px1g, 1, 1, OnOrOff},
        {"GIF, comments", GifWriteStream, px8g, 8, 1, Opaque, 0,
         [](TIOParams& params) {
             // A data block of a GIF holds at most 255 bytes, so the long comment has to be split.
             // A wrong split, or a wrong end of the empty comment, would make a decoder lose its
             // place in the file.
             params.GIF_Comments = {"", QString(600, QChar(0x416)), "end"};
         }},
        {"JPEG", JpegWriteStream, px24RGB, 8, 3, Opaque, 8},
        {"JPEG, grey", JpegWriteStream, px8g, 8, 1, Opaque, 3,
         [](TIOParams& params) { params.JPEG_ColorSpace = ioJPEG_GRAYLEV; }},
        {"JPEG, red, green, blue", JpegWriteStream, px24RGB, 8, 3, Opaque, 3,
         [](TIOParams& params) { params.JPEG_ColorSpace = ioJPEG_RGB; }},
        {"JPEG, inks", JpegWriteStream, px24RGB, 8, 3, Opaque, 5,
         [](TIOParams& params) { params.JPEG_ColorSpace = ioJPEG_CMYK; }},
    };
    for (const TCase& c : cases) {
        std::unique_ptr<TPXBitmap> bitmap = MakePicture(c);
        // New for each case, so that a choice such as interlacing doesn't reach the next one.
        TIOParams params;
        params.BitsPerSample = c.Bits;
        params.SamplesPerPixel = c.Samples;
        params.JPEG_Quality = 98;
        // Comes after the common values, so that a case may override them.
        c.Choose(params);
        TMemoryStream stream;
        TSilentProgress progress;
        c.Write(stream, *bitmap, params, progress);
        EXPECT_FALSE(progress.HasFailed) << c.Name;

        // No format is named, so Qt has to recognize the file by its content.
        const QImage image = QImage::fromData(stream.Bytes());
        // Must stop the test on failure, since WorstDifference reads pixels by Width and Height.
        // An unreadable file gives a null image of size 0 x 0 and ends here.
        ASSERT_EQ(image.size(), QSize(Width, Height)) << c.Name;
        // The writer may need other pixels for the file, but the caller's bitmap has to keep its
        // format. This must be checked before the next line converts it.
        EXPECT_EQ(bitmap->PixelFormat(), c.PixelFormat) << c.Name;
        bitmap->SetPixelFormat(px24RGB);
        EXPECT_LE(WorstDifference(image, *bitmap), c.Tolerance) << c.Name;
    }
}

// The profile describes RGB colours. It fits YCbCr files too, since these are decoded to RGB, but
// not files of grey levels or inks.
TEST(Writers, GiveAJpegOnlyAProfileOfItsColors) {
    TPXBitmap bitmap(8, 8, clRed);
    TIOParams params;
    TSilentProgress progress;
    // Writes a file and reads it back into parameters of its own, so that a profile from an
    // earlier call can't be mistaken for one in this file.
    const auto hasProfile = [&](TIOJPEGColorspace colors) {
        TIOParams read;
        TMemoryStream stream;
        params.JPEG_ColorSpace = colors;
        JpegWriteStream(stream, bitmap, params, progress);
        stream.SetPosition(0);
        // Only the parameters matter here, so no bitmap is passed.
        JpegReadStream(stream, nullptr, read, progress);
        return read.InputICCProfile_Assigned();
    };
    params.InputICCProfile().Assign_AdobeRGB1998();
    EXPECT_TRUE(hasProfile(ioJPEG_YCbCr));
    EXPECT_FALSE(hasProfile(ioJPEG_GRAYLEV));
    EXPECT_FALSE(hasProfile(ioJPEG_CMYK));
    EXPECT_TRUE(hasProfile(ioJPEG_RGB));
    // Without a profile in the parameters the file has none either, so the profile found above did
    // come from them.
    params.ResetInfo({pxrICC});
    EXPECT_FALSE(hasProfile(ioJPEG_YCbCr));
}

// Some cameras leave extra bytes behind the profile. The PNG library would then drop it.
TEST(Writers, GivePNGFilesAProfileThatIsTooLong) {
    TPXBitmap bitmap(8, 8, clRed);
    TIOParams params, read;
    TSilentProgress progress;
    params.InputICCProfile().Assign_AdobeRGB1998();
    const QByteArray profile = params.InputICCProfile().Raw();
    // An ICC profile states its own length in its header; the two zero bytes lie beyond it.
    params.InputICCProfile().LoadFromBuffer(profile + QByteArray(2, '\0'));
    TMemoryStream stream;
    PngWriteStream(stream, bitmap, params, progress);
    stream.SetPosition(0);
    PngReadStream(stream, nullptr, read, progress);
    ASSERT_TRUE(read.InputICCProfile_Assigned());
    // Compares with the copy taken before the bytes were added: the profile must arrive, and
    // without them.
    EXPECT_EQ(read.InputICCProfile().Raw(), profile);
}

TEST(Writers, KeepAll16BitsOfGreyPNG) {
    TPXBitmap bitmap(300, 2, px16g);
    // The largest value, 299 * 217 = 64883, still fits 16 bits. The low bytes vary, so a detour
    // through 8 bits would show: 217 itself would lose everything, as its high byte is 0.
    for (int x = 0; x < 300; ++x)
        bitmap.SetPixels_px16g(x, 1, uint16_t(x * 217));
    TIOParams params;
    params.BitsPerSample = 16;
    params.SamplesPerPixel = 1;
    TMemoryStream stream;
    TSilentProgress progress;
    PngWriteStream(stream, bitmap, params, progress);

    const QImage image = QImage::fromData(stream.Bytes());
    // The loop below reads the row as 16-bit numbers, which is right for this format only.
    ASSERT_EQ(image.format(), QImage::Format_Grayscale16);
    TPXBitmap again;
    params.NativePixelFormat = true;
    stream.SetPosition(0);
    PngReadStream(stream, &again, params, progress);
    ASSERT_EQ(again.PixelFormat(), px16g);
    for (int x = 0; x < 300; ++x) {
        EXPECT_EQ(reinterpret_cast<const uint16_t*>(image.constScanLine(1))[x], x * 217);
        EXPECT_EQ(again.Pixels_px16g(x, 1), x * 217);
    }
}

// Here Qt writes the first file, so the reader is tested on foreign data before the writer has to
// give the same picture back.
TEST(Writers, KeepAll16BitsOfColorsInAPNG) {
    QImage image(300, 2, QImage::Format_RGBX64);
    // Red rises to 64883 and green falls to 35934, so nothing wraps. Adding y to blue makes the
    // two rows differ, which reveals swapped or repeated rows.
    for (int y = 0; y < 2; ++y)
        for (int x = 0; x < 300; ++x)
            reinterpret_cast<QRgba64*>(image.scanLine(y))[x] =
                qRgba64(uint16_t(x * 217), uint16_t(65535 - x * 99), uint16_t(x * 31 + y), 65535);
    QBuffer file;
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && image.save(&file, "PNG"));

    TMemoryStream stream(file.data()), again;
    TIOParams params;
    params.NativePixelFormat = true;
    TSilentProgress progress;
    TPXBitmap bitmap;
    PngReadStream(stream, &bitmap, params, progress);
    EXPECT_EQ(bitmap.PixelFormat(), px48RGB);
    PngWriteStream(again, bitmap, params, progress);
    // Images of different formats are never equal in Qt, hence the conversion before the
    // comparison.
    EXPECT_EQ(QImage::fromData(again.Bytes()).convertToFormat(QImage::Format_RGBX64), image);
}

// A save to a full disk must report an error.
TEST(Writers, TellWhenTheStreamTakesNoMore) {
    // Refuses a whole block if it would take the stream past 500 bytes: with 490 bytes stored, 10
    // more are accepted and 11 are not. A refused block returns 0 and leaves the stream as it was.
    class TFullStream : public TMemoryStream {
        int64_t Write(const void* buffer, int64_t count) override {
            return Size() + count > 500 ? 0 : TMemoryStream::Write(buffer, count);
        }
    };
    // The failures are wanted here, so their log messages are held back until the rules are reset
    // at the end.
    QLoggingCategory::setFilterRules("pixolan.codecs=false");
    for (auto write : {PngWriteStream, WriteBMP, GifWriteStream, JpegWriteStream}) {
        TPXBitmap bitmap(200, 200, px8g);
        // The squares make a pattern that packs badly, so that the compressed formats go beyond
        // 500 bytes as well. The largest, 39999 * 39999, is about 1.6 billion and fits an int.
        for (int i = 0; i < 200 * 200; ++i)
            bitmap.SetPixels_px8(i % 200, i / 200, uint8_t(i * i >> 7));
        TIOParams params;
        params.SamplesPerPixel = 1;
        TFullStream stream;
        TSilentProgress progress;
        write(stream, bitmap, params, progress);
        EXPECT_TRUE(progress.HasFailed);
    }
    QLoggingCategory::setFilterRules({});
}

// Takes an alpha of 90 through a BMP into a px32RGB bitmap and from there into a PNG, where Qt
// must still find it.
TEST(Writers, KeepTheAlphaOfABmpInItsOwnPixelFormat) {
    TPXBitmap bitmap(4, 4, clRed, 90);
    TIOParams params;
    params.NativePixelFormat = true;
    TSilentProgress progress;
    TMemoryStream bmp, png;
    BmpWriteStream(bmp, bitmap, params, progress, true);
    bmp.SetPosition(0);
    TPXBitmap native;
    BmpReadStream(bmp, &native, params, progress);
    ASSERT_EQ(native.PixelFormat(), px32RGB);
    PngWriteStream(png, native, params, progress);
    EXPECT_EQ(QImage::fromData(png.Bytes()).pixel(1, 1), qRgba(255, 0, 0, 90));
}
