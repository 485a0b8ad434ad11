// Tests the queries about the content of images, their digest and their raw form.
#include <gtest/gtest.h>

#include "bitmap/pixels/pixel_hash.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/pxvision.h"
#include "platform/engines/vision.h"
#include "platform/files/streams.h"
#include "platform/graphics/bitmap.h"

using namespace pixolan;

TEST(BitmapTests, TellUniformGreyAndEqualImages) {
    // A one-bit image filled with 0 is black, and also blank because it has one colour throughout.
    TPXBitmap image(16, 4, px1g, 0);
    EXPECT_TRUE(image.IsAllBlack());
    EXPECT_TRUE(image.IsBlank());
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 16; x += 2)
            image.SetPixels_px1g(x, y, true);
    EXPECT_FALSE(image.IsBlank()) << "stripes are no plain area though all bytes are alike";

    // The channels are 10, 11 and 12. Their spread of 2 passes as grey with a tolerance of 2, but
    // not with 0.
    TPXBitmap colors(5, 5, px24RGB, 0x0A0B0C);
    EXPECT_TRUE(colors.IsBlank());
    EXPECT_TRUE(colors.IsGrayScale(2));
    EXPECT_FALSE(colors.IsGrayScale(0));
    TPXBitmap copy(colors);
    EXPECT_TRUE(copy.Equals(colors));
    // A single pixel of alpha is enough to make two images with the same colours unequal.
    copy.SetAlpha(1, 1, 7);
    EXPECT_FALSE(copy.Equals(colors));

    TPXBitmap indexes(5, 5, px8p, 0), others(indexes);
    others.SetPalette(0, {1, 2, 3});
    EXPECT_FALSE(indexes.Equals(others)) << "the palette belongs to the picture";
}

// The expected digests come from `head -c 75 /dev/zero | tr '\0' '\377' | md5sum` and similar commands.
TEST(BitmapTests, DigestPixelsAlone) {
    // White has only bytes of 255, and 5 * 5 pixels of 3 bytes make the 75 bytes of the command
    // above.
    TPXBitmap image(5, 5, px24RGB, 0xFFFFFF);
    EXPECT_EQ(image.GetHash(), "9c888e213be64223f521b898c688a823");
    // An alignment of 8 bits lets rows of 15 bytes follow each other without a gap. The digest
    // stays the same, so bytes that only pad a row do not take part in it.
    image.SetBitAlignment(8);
    EXPECT_EQ(image.GetHash(), "9c888e213be64223f521b898c688a823");
    EXPECT_EQ(image.GetHash(QCryptographicHash::Md5, 4), "a54f0041a9e15b050f25c463f1db7449");
    EXPECT_NE(TPXBitmap().GetHash(QCryptographicHash::Md5, 4), "");
}

TEST(BitmapTests, HashAllThatCanBeSeenOfThePixelsAndNothingElse) {
    // The widths stand for a row inside one byte, a row that fills its byte, and a row with a full
    // and a partly used byte.
    for (const int width : {3, 8, 11}) {
        TPXBitmap bits(width, 2, px1g, 0);
        const size_t before = HashOfPixels(bits);
        bits.SetPixels_px1g(width - 1, 1, true);
        EXPECT_NE(HashOfPixels(bits), before) << "the last of " << width;
        bits.SetPixels_px1g(width - 1, 1, false);
        // The lowest bit of the last byte lies behind the last pixel for widths of 3 and 11. It
        // can hold leftovers and must not influence the hash. A width of 8 has no such bit.
        if (width % 8 != 0)
            bits.Scanline(1)[width / 8] |= 1;
        EXPECT_EQ(HashOfPixels(bits), before) << "behind the last of " << width;
    }

    TPXBitmap indexes(5, 5, px8p, 0), others(indexes);
    EXPECT_EQ(HashOfPixels(others), HashOfPixels(indexes));
    // The indexes stay alike, but each of them points to entry 0, so the visible colour changes
    // and the hash with it.
    others.SetPalette(0, {1, 2, 3});
    EXPECT_NE(HashOfPixels(others), HashOfPixels(indexes));

    TPXBitmap soft(indexes);
    soft.SetAlpha(4, 4, 7);
    // HashOfPixels leaves out the alpha channel, while HashOfPicture includes it. Choose by
    // whether images that differ only in transparency may count as the same.
    EXPECT_EQ(HashOfPixels(soft), HashOfPixels(indexes));
    EXPECT_NE(HashOfPicture(soft), HashOfPicture(indexes));
}

namespace {

// Draws in 24 bits and converts afterwards, so that each format starts from the same picture. The
// largest values, 99, 198 and 180, fit a byte.
std::unique_ptr<TPXBitmap> Picture(TPXPixelFormat format) {
    auto picture = std::make_unique<TPXBitmap>(10, 10, px24RGB);
    for (int i = 0; i < 100; ++i)
        picture->SetPixels_px24RGB(i % 10, i / 10, {uint8_t(i), uint8_t(i * 2), uint8_t(i % 10 * 20)});
    picture->SetPixelFormat(format);
    return picture;
}

}

TEST(RawImage, HasTheSizeOfItsParts) {
    auto picture = Picture(px24RGB);
    EXPECT_EQ(picture->CalcRawSize(), 392);
    picture->SetAlpha(1, 1, 0);
    // The alpha channel adds 121 bytes, a little more than one for each of the 100 pixels.
    EXPECT_EQ(picture->CalcRawSize(), 513);
    TMemoryStream stream;
    // The four bytes written first show that the result counts only what the call itself wrote,
    // not the position in the stream.
    stream.WriteValue(int32_t(5));
    EXPECT_EQ(picture->SaveRawToStream(stream), 513);
}

TEST(RawImage, ComesBackWithItsSettings) {
    for (int format = px1g; format <= px32RGB; ++format) {
        auto picture = Picture(TPXPixelFormat(format));
        // Alternates between rows without extra bytes and rows padded to 64 bits, as the alignment
        // has to survive as well.
        picture->SetBitAlignment(format % 2 == 0 ? 8 : 64);
        picture->SetBlackValue(3);
        picture->SetWhiteValue(200.5);
        picture->SetContrast(-20);
        picture->SetChannelOffset(pxcGreen, 30);
        if (format % 3 == 0)
            picture->SetAlpha(4, 5, 6);
        // The target starts with another size, format and content, so anything the loading failed
        // to replace would show up.
        TPXBitmap copy(3, 3, px8g, 9);
        if (format == px24RGB)
            copy.Canvas(); // a bitmap with a canvas keeps its pixels where they are
        ASSERT_TRUE(copy.LoadRawFromBuffer(picture->SaveRawToBuffer())) << format;
        EXPECT_TRUE(copy.Equals(*picture)) << format;
        EXPECT_EQ(copy.WhiteValue(), 200.5);
        EXPECT_EQ(copy.Contrast(), -20);
        EXPECT_EQ(copy.GetChannelOffset(pxcGreen), 30);
        EXPECT_FALSE(copy.Modified());
        // The 24-bit case must stay in the bitmap that belongs to its canvas, and the others must
        // not end up in one.
        EXPECT_EQ(copy.Location() == pxTBitmap, format == px24RGB);
    }
}

TEST(RawImage, KeepsAlphaOfTheFourthByte) {
    auto picture = Picture(px24RGB);
    picture->SetAlpha(4, 5, 6);
    // The alpha values move into the pixels. The stream has to record this, since the new bitmap
    // is not told where to look for them.
    picture->SetAlphaLocation(iaRGBA);
    QByteArray raw = picture->SaveRawToBuffer();
    EXPECT_EQ(raw.size(), picture->CalcRawSize());
    TPXBitmap copy;
    ASSERT_TRUE(copy.LoadRawFromBuffer(raw));
    EXPECT_EQ(copy.Alpha(4, 5), 6);
}

TEST(RawImage, ReadsOlderStreams) {
    QByteArray raw = Picture(px24RGB)->SaveRawToBuffer();
    // The version is stored with its low byte first. 13609 is 0x3529, so replacing the low byte is
    // enough as long as the byte above it is 0x35.
    raw[12] = 0x29; // version 13609 had four more bytes behind the offsets
    raw.insert(62, 4, '\0');
    TPXBitmap copy;
    ASSERT_TRUE(copy.LoadRawFromBuffer(raw));
    EXPECT_TRUE(copy.Equals(*Picture(px24RGB)));
}

TEST(RawImage, RefusesDamage) {
    // This format has a palette and the picture has alpha, so the stream contains each kind of
    // part that can be cut or damaged.
    auto picture = Picture(px8p);
    picture->SetAlpha(4, 5, 6);
    const QByteArray raw = picture->SaveRawToBuffer();
    TPXBitmap image(2, 2, px24RGB, 0x112233);
    // The first lengths end one byte before a part is complete: 11 in the title, 15 in the
    // version, 19 in the number of colours and 787 in the palette. The last one lacks a single
    // byte of the whole stream.
    for (qsizetype size : {0, 11, 15, 19, 100, 787, 815, 840, 900, int(raw.size()) - 1})
        EXPECT_FALSE(image.LoadRawFromBuffer(raw.left(size))) << size;

    // The title takes 12 bytes, the version and the number of colours 4 each, and the palette has
    // 256 entries of 3 bytes. The fields of the image start behind that, at 788.
    constexpr int AfterPalette = 20 + 768;
    // Each case overwrites four bytes at one offset. The huge values would overflow when row or
    // image sizes are calculated. INT32_MAX - 7 is a multiple of 8, so a test for whole bytes
    // alone would let it pass.
    static constexpr struct {
        const char* What;
        int Offset;
        int32_t Value;
    } Cases[] = {{"title", 0, 0},
                 {"version", 12, -1},
                 {"colours", 16, 257},
                 {"colours", 16, -1},
                 {"width", AfterPalette, -10},
                 {"width", AfterPalette, INT32_MAX},
                 {"height", AfterPalette + 4, INT32_MAX},
                 {"format", AfterPalette + 8, 11},
                 {"alignment", AfterPalette + 47, 0},
                 {"alignment", AfterPalette + 47, 12},
                 {"alignment", AfterPalette + 47, INT32_MIN},
                 {"alignment", AfterPalette + 47, INT32_MAX - 7}};
    for (const auto& c : Cases) {
        QByteArray damaged = raw;
        // Some of the offsets, such as 788 + 47 = 835, are not aligned for an int32_t, so the
        // value is copied bytewise.
        memcpy(damaged.data() + c.Offset, &c.Value, 4);
        EXPECT_FALSE(image.LoadRawFromBuffer(damaged)) << c.What << ' ' << c.Value;
    }
    // After all the refused streams the target still has its old size and colour, so loading must
    // check before it changes anything.
    EXPECT_TRUE(image.IsSize(2, 2, px24RGB));
    EXPECT_EQ(image.Pixels(1, 1), (TRGB{0x11, 0x22, 0x33}));
}

TEST(BitmapServices, WithoutTheVisionLibraryItsImagesAreRefused) {
    TPXBitmap bitmap(4, 4, clRed);
    // Replaces the loader for the whole process, so the built-in ones are registered again at the
    // end for the tests that follow.
    SetPlugInLoader(pxpiPXVision, {});
    try {
        bitmap.GetPXVisionImage(true);
        ADD_FAILURE();
    } catch (const EPXException& error) {
        // The message has to name the version of the library that the user needs.
        EXPECT_TRUE(error.Text().contains("8.1.6.0"));
    }
    RegisterBuiltinPlugIns();
}

TEST(BitmapServices, ImagesComeBackFromTheVisionLibraryAsTheyWent) {
    for (TPXPixelFormat format : {px1g, px8g, px16g, px24RGB, px32f, px48RGB, px32RGB})
        for (bool clone : {true, false}) {
            TPXBitmap bitmap(11, 3, clBlack);
            // The one light pixel sits in the last column, where an error in row length or bit
            // order would lose or move it.
            bitmap.SetPixels(10, 0, {200, 250, 255});
            bitmap.SetPixelFormat(format);
            const TPXBitmap original(bitmap);
            const auto image = bitmap.GetPXVisionImage(clone);
            // Without cloning, the image uses the rows of the bitmap itself, so the bitmap must
            // stay alive and unchanged in size meanwhile. A clone has memory of its own.
            EXPECT_EQ(image->Row(2) == bitmap.Scanline(2), !clone);
            // In the shared case the bitmap receives its own pixels back and must not release them
            // before they are taken over.
            bitmap.AssignPXVisionImage(*image);
            EXPECT_TRUE(bitmap.Equals(original)) << int(format) << " " << clone;
        }

    TPXBitmap source(3, 3, clRed, 70), target(9, 9, px8g);
    const auto image = source.GetPXVisionImage(true);
    // Alpha travels as a second image attached to the first. It is not cloned here, so it refers
    // to the channel of source. The target differs in size and format and has to adopt both.
    image->AlphaChannel = source.AlphaChannel()->GetPXVisionImage(false);
    target.AssignPXVisionImage(*image);
    EXPECT_TRUE(target.Equals(source));
}
