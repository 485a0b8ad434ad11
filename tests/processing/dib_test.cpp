/*
 * Checks the conversion between device-independent bitmaps and TPXBitmap, and the decoding of raw
 * video frames. The tests hand stored or hand-built bytes to a converter and compare the outcome
 * with a reference picture, with the exported region or with known pixels. Blocks that are cut
 * short, damaged or claim more data than they hold must give 0 or false, and a refused DIB must
 * leave the size of the target bitmap as it was.
 */
#include "processing/convert/dib.h"

#include <cstring>

#include <QFile>

#include "pictures.h"

namespace pixolan {

static std::vector<uint8_t> ReadBytes(const QString& name, int skipped = 0) {
    QFile file(TestData("processing/" + name));
    // ASSERT_TRUE can't stand in a function that returns a value, so after a failure the test goes
    // on with an empty block.
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << name.toStdString();
    QByteArray bytes = file.readAll().mid(skipped);
    return {bytes.begin(), bytes.end()};
}

static std::span<const uint8_t> Span(const QByteArray& bytes) {
    return {reinterpret_cast<const uint8_t*>(bytes.data()), size_t(bytes.size())};
}

// A .bmp file puts 14 bytes before the info header, while CopyDIBToBitmap wants the info header at
// offset 0.
constexpr int FileHeader = 14;

TEST(DIB, ReadsWhatAnotherProgramWrote) {
    // The tolerance of 7 for bits16 comes from the largest 5-bit value: 31 becomes 248 by
    // shifting, but 255 when its high bits are repeated below.
    for (const char* name : {"bits1", "bits4", "bits8", "runs8", "bits16", "bits32"}) {
        TPXBitmap reference, bitmap;
        LoadPicture("dib/" + QString(name) + ".png", reference);
        ASSERT_GT(CopyDIBToBitmap(ReadBytes("dib/" + QString(name) + ".bmp", FileHeader), bitmap), 0) << name;
        // There are several ways to extend a channel of 5 bits to 8.
        EXPECT_LE(LargestDifference(bitmap, reference), name == std::string("bits16") ? 7 : 0) << name;
    }
}

TEST(DIB, RefusesBlocksThatLie) {
    struct TField {
        size_t Offset;
        uint32_t Value;
    };
    for (const char* name : {"bits1.bmp", "bits4.bmp", "runs8.bmp", "bits32.bmp"}) {
        std::vector<uint8_t> block = ReadBytes("dib/" + QString(name), FileHeader);
        // Takes each length up to 130, where the header and what follows it are cut at every byte,
        // then 260, 520 and so on.
        for (size_t length = 0; length < block.size(); length = length < 130 ? length + 1 : length * 2) {
            TPXBitmap bitmap;
            std::vector<uint8_t> cut(block.begin(), block.begin() + ptrdiff_t(length));
            int bits = CopyDIBToBitmap(cut, bitmap);
            if (name != std::string("runs8.bmp")) { // run-length data may end early
                EXPECT_EQ(bits, 0) << name << ' ' << length;
            }
        }
        // The offsets are those of BITMAPINFOHEADER: its size at 0, width at 4, height at 8, bit
        // count at 14, compression at 16. The height 0x80000000 is the negative number that has no
        // positive counterpart in 32 bits.
        for (TField field : {TField{0, 12}, TField{0, 0xFFFFFFFF}, TField{4, 0x7FFFFFFF}, TField{4, 0},
                             TField{8, 0x80000000}, TField{8, 0x40000000}, TField{14, 7}, TField{16, 4}}) {
            std::vector<uint8_t> damaged = block;
            // The bit count has two bytes. Copying four would also change the compression field
            // behind it.
            std::memcpy(damaged.data() + field.Offset, &field.Value, field.Offset == 14 ? 2 : 4);
            TPXBitmap bitmap(3, 3, px24RGB);
            EXPECT_EQ(CopyDIBToBitmap(damaged, bitmap), 0) << name << ' ' << field.Offset;
            EXPECT_TRUE(bitmap.IsSize(3, 3, px24RGB));
        }
    }
}

TEST(DIB, ExportsARegionAndReadsItAgain) {
    for (TPXPixelFormat format : {px1g, px8g, px24RGB, px32RGB}) {
        TPXBitmap source(61, 20, format, 0), part, back;
        FillRandomly(source, 9);
        // Right and bottom are exclusive here but inclusive for AssignRect below, so both regions
        // have 41 x 14 pixels. As 9 is no multiple of 8, a px1g row doesn't start on a byte
        // boundary.
        QByteArray dib = CopyBitmapToDIB(source, {9, 3, 50, 17}, {300, 300});
        ASSERT_GT(CopyDIBToBitmap(Span(dib), back), 0);
        part.AssignRect(source, {9, 3, 49, 16});
        EXPECT_EQ(LargestDifference(part, back), 0) << "format " << format;
        int perMetre;
        // Offset 24 holds the horizontal resolution in pixels per metre: 300 / 0.0254 = 11811.02.
        std::memcpy(&perMetre, dib.data() + 24, 4);
        EXPECT_EQ(perMetre, 11811);
    }
}

TEST(DIB, DecodesVideoFrames) {
    struct TLayout {
        const char* Name;
        bool (*Decode)(TFrameData, TPXBaseBitmap&, TFrameRows);
    };
    // A lambda without captures converts to the plain function pointer that TLayout holds.
    auto nv12 = [](TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
        return DecodeNV12ToBitmap(data, bitmap, rows);
    };
    for (TLayout layout : {TLayout{"I420", DecodeI420ToBitmap}, TLayout{"YV12", DecodeYV12ToBitmap},
                           TLayout{"NV12", nv12}, TLayout{"YUY2", DecodeYUY2ToBitmap},
                           TLayout{"UYVY", DecodeUYVYToBitmap}, TLayout{"YVYU", DecodeYVYUToBitmap}}) {
        TPXBitmap reference;
        LoadPicture("yuv/" + QString(layout.Name) + ".png", reference);
        std::vector<uint8_t> data = ReadBytes("yuv/" + QString(layout.Name) + ".yuv");
        TPXBitmap frame(16, 8, px24RGB), upsideDown(16, 8, px24RGB);
        ASSERT_TRUE(layout.Decode(data, frame, TFrameRows::TopDown)) << layout.Name;
        EXPECT_LE(LargestDifference(frame, reference), 3) << layout.Name;
        ASSERT_TRUE(layout.Decode(data, upsideDown, TFrameRows::BottomUp));
        EXPECT_EQ(upsideDown.Pixels(3, 0), frame.Pixels(3, 7));
        // One missing byte must be enough for a refusal: I420 needs 16 * 8 * 3 / 2 = 192 bytes, so
        // 191 won't do.
        data.pop_back();
        EXPECT_FALSE(layout.Decode(data, frame, TFrameRows::TopDown)) << layout.Name;
    }
}

TEST(DIB, LastColumnsOfOddWidthsAreDecoded) {
    // YUY2 alternates luma and chroma bytes. Luma 235 with chroma 128 is white in video range.
    std::vector<uint8_t> white(64, 128);
    for (size_t i = 0; i < white.size(); i += 2)
        white[i] = 235;
    // Pixel 4 is the first half of a pair whose second half lies outside the frame. On the black
    // ground a skipped column would show.
    TPXBitmap frame(5, 2, px24RGB, clBlack);
    ASSERT_TRUE(DecodeYUY2ToBitmap(white, frame, TFrameRows::TopDown));
    EXPECT_EQ(frame.Pixels(4, 1), (TRGB{255, 255, 255}));
}

TEST(DIB, ClaimsBeyondTheBlockLeaveTheImageAlone) {
    struct TClaim {
        int32_t Width, Height;
        uint16_t Bits;
        const char* Compression;
    };
    // The block has 64 bytes of pixels, but the first two claims need 8 * 8 * 2 = 128 and 8 * 8 *
    // 12 / 8 = 96. The size of the third exceeds even a signed 64-bit number.
    for (TClaim claim :
         {TClaim{8, 8, 16, "YUY2"}, TClaim{8, 8, 12, "I420"}, TClaim{INT32_MAX, INT32_MAX, 32, "\0\0\0"}}) {
        std::vector<uint8_t> block(40 + 64);
        block[0] = 40;
        std::memcpy(&block[4], &claim.Width, 4);
        std::memcpy(&block[8], &claim.Height, 4);
        std::memcpy(&block[14], &claim.Bits, 2);
        std::memcpy(&block[16], claim.Compression, 4);
        TPXBitmap bitmap(3, 3, px24RGB);
        EXPECT_EQ(CopyDIBToBitmap(block, bitmap), 0) << claim.Bits;
        EXPECT_TRUE(bitmap.IsSize(3, 3)) << claim.Bits;
    }
}

}
