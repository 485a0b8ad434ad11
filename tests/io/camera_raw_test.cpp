/*
 * Checks which picture a camera raw file gives for a set of options, which metadata it fills in,
 * and when an embedded preview takes the place of the sensor data. All tests but the last load one
 * sample file, whole or cut short, through TPixolanIO and compare sizes and parameters. The last
 * one builds its files in memory with Heap and calls the CRW readers directly. The engine is a
 * global setting, so the fixture resets it after each test.
 */
#include "codecs/camera_raw/camera_raw.h"

#include <QBuffer>
#include <QImage>
#include <QLoggingCategory>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
#include "params/exif/maker_note.h"
#include "platform/files/streams.h"
#include "support/printing.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

QByteArray CameraFile() {
    return TFileStream(TestData("camera_raw/camera.dng"), fmOpenRead).ReadBytes(INT64_MAX);
}

// Loads the file by its content, from a stream with other data before it.
bool Load(TPixolanIO& io, const QByteArray& file) {
    TMemoryStream stream("ahead" + file);
    // Skips the 5 bytes of "ahead". A reader that takes offsets in the file for positions in the
    // stream would be wrong by 5.
    stream.SetPosition(5);
    return io.LoadFromStream(stream, 0);
}

QString SizeOf(TPixolanIO& io) {
    return QString("%1 x %2 x %3")
        .arg(io.PXBitmap()->Width())
        .arg(io.PXBitmap()->Height())
        .arg(io.PXBitmap()->BitCount());
}

// Returns the values, followed by the directory and its position.
QByteArray Heap(const std::vector<std::pair<uint16_t, QByteArray>>& entries) {
    TMemoryStream heap, directory;
    directory.WriteValue(uint16_t(entries.size()));
    for (const auto& [tag, value] : entries) {
        directory.WriteValue(tag);
        // Tags with this bit keep the value inside the entry, padded to 8 bytes, so it must not be
        // longer than that. Other entries hold size and offset, and either way an entry takes 10
        // bytes.
        if (tag & 0x4000) {
            directory.WriteBytes(value.leftJustified(8, '\0'));
        } else {
            // The offset has to be taken before the value is written, when the size of the heap is
            // still the value's start.
            directory.WriteValue(std::array{uint32_t(value.size()), uint32_t(heap.Size())});
            heap.WriteBytes(value);
        }
    }
    // The directory follows the values directly, so it starts where they end. Values of 10 and 6
    // bytes put it at 16.
    directory.WriteValue(uint32_t(heap.Size()));
    return heap.Bytes() + directory.Bytes();
}

QByteArray Jpeg(int width) {
    QImage image(width, width, QImage::Format_RGB32);
    image.fill(Qt::red);
    QBuffer file;
    image.save(&file, "JPEG");
    return file.data();
}

// The length is given because the text contains zero bytes. The number after "II" is 14, the size
// of this header and so the start of the heap.
const QByteArray CrwHeader("II\x0E\0\0\0HEAPCCDR", 14);

class CameraRaw : public testing::Test {
protected:
    void SetUp() override { QLoggingCategory::setFilterRules("pixolan.codecs=false"); }
    void TearDown() override {
        // Logging rules apply to the whole process, so they are cleared for the tests that follow.
        QLoggingCategory::setFilterRules({});
        PXGlobalSettings().SetCameraRawEngine(pxenAuto);
    }
};

}

TEST_F(CameraRaw, GivesThePictureThatIsAskedFor) {
    struct TCase {
        TPXImagingEngine Engine;
        std::function<void(TIOParams&)> Ask;
        const char* Size;
    };
    // Asks for a preview with both sides at least this long. The small preview is 32 x 48, so 32
    // still gives it and 33 gives 48 x 72.
    const auto preview = [](int least) {
        return [=](TIOParams& params) {
            params.RAW_GetEmbeddedJpeg = true;
            params.RAW_EmbeddedJpegMinWidth = params.RAW_EmbeddedJpegMinHeight = least;
        };
    };
    const TCase cases[] = {
        {pxenDLL, [](TIOParams&) {}, "48 x 72 x 24"},
        {pxenDLL, [](TIOParams& params) { params.RAW_HalfSize = params.NativePixelFormat = true; },
         "24 x 36 x 48"},
        {pxenDLL, preview(32), "32 x 48 x 24"},
        {pxenDLL, preview(33), "48 x 72 x 24"},
        {pxenDLL, [](TIOParams& params) { params.SetGetThumbnail(true); }, "8 x 12 x 24"},
        {pxenLegacy, [](TIOParams& params) { params.SetGetThumbnail(true); }, "12 x 8 x 24"},
        {pxenLegacy, [](TIOParams& params) { params.RAW_ExtraParams = "-h  ; -t 0 -Z -6"; }, "36 x 24 x 48"},
        {pxenDLL, [](TIOParams& params) { params.SetImageIndex(1); }, "failed"},
        {pxenNone, [](TIOParams&) {}, "failed"},
    };
    for (const TCase& test : cases) {
        PXGlobalSettings().SetCameraRawEngine(test.Engine);
        TPixolanIO io;
        io.Params().SetEnableAdjustOrientation(true);
        // Both are turned off first, so that each case gets only what it asks for.
        io.Params().RAW_HalfSize = io.Params().RAW_GetEmbeddedJpeg = false;
        test.Ask(io.Params());
        TMemoryStream stream(CameraFile());
        EXPECT_EQ(io.LoadFromStreamRAW(stream) ? SizeOf(io) : "failed", test.Size) << &test - cases;
        // The orientation tag must say whether the picture still lies on its side.
        if (const TPXBitmap& picture = *io.PXBitmap(); !io.Aborting()) {
            // A picture that is wider than high, such as 12 x 8, must keep orientation 6. One that
            // was turned upright, such as 48 x 72, must say 1, or a viewer would turn it again.
            EXPECT_EQ(io.Params().EXIF_Orientation(), picture.Width() > picture.Height() ? 6 : 1)
                << &test - cases;
        }
    }
}

TEST_F(CameraRaw, TakesOnTheColorsOfTheCamerasOwnPicture) {
    TPixolanIO io;
    // Makes the load develop the sensor data, as the colors of a preview wouldn't be adjusted.
    io.Params().RAW_GetEmbeddedJpeg = false;
    for (bool adjusts : {false, true}) {
        io.Params().RAW_AutoAdjustColors = adjusts;
        ASSERT_TRUE(Load(io, CameraFile()));
        // The thumbnail only has red and blue.
        int green = 0;
        for (int x = 0; x < io.PXBitmap()->Width(); ++x)
            green += io.PXBitmap()->Pixels(x, 10).g;
        // Green must vanish from the row if the colors are adjusted and be present if they are
        // not.
        EXPECT_EQ(green == 0, adjusts) << green;
    }
}

TEST_F(CameraRaw, TellsOfTheShot) {
    TPixolanIO io;
    ASSERT_TRUE(Load(io, CameraFile()));
    const TIOParams& params = io.Params();
    EXPECT_EQ(params.FileType, ioRAW);
    EXPECT_EQ(params.RAW_Camera, "Maker One");
    EXPECT_EQ(params.DpiX(), 254);
    EXPECT_EQ(params.EXIF_ISOSpeedRatings[0], 200);
    // Both values are exponents: 2 to the power of -3 is 1/8 second, and the square root of 2 to
    // the power of 4 is f/4.
    EXPECT_EQ(params.EXIF_ShutterSpeedValue(), 3); // 1/8 second
    EXPECT_EQ(params.EXIF_ApertureValue(), 4);     // f/4
}

TEST_F(CameraRaw, FallsBackToAPreviewThatIsLargeEnough) {
    // Keeps the metadata and a 48 x 32 preview.
    const QByteArray withoutSensorData = CameraFile().left(5000);
    TPixolanIO io;
    io.Params().RAW_GetEmbeddedJpeg = false;
    EXPECT_FALSE(Load(io, withoutSensorData));
    io.Params().RAW_EmbeddedJpegMinWidth = io.Params().RAW_EmbeddedJpegMinHeight = 30;
    EXPECT_TRUE(Load(io, withoutSensorData));
    EXPECT_EQ(SizeOf(io), "48 x 32 x 24");
    // The fallback must not change the option of the caller.
    EXPECT_FALSE(io.Params().RAW_GetEmbeddedJpeg);
    // It is enough if one side of the preview is long enough.
    io.Params().RAW_EmbeddedJpegMinWidth = io.Params().RAW_EmbeddedJpegMinHeight = 40;
    EXPECT_TRUE(Load(io, withoutSensorData));
    io.Params().RAW_EmbeddedJpegMinWidth = io.Params().RAW_EmbeddedJpegMinHeight = 50;
    // Both 48 and 32 are below 50, so there is no preview to fall back to.
    EXPECT_FALSE(Load(io, withoutSensorData));
}

TEST_F(CameraRaw, HeapsGiveMetadataAndPreviews) {
    // This heap is nested in the outer one as entry 0x300A. The bytes 90 01 are 400 with the low
    // byte first, and the model is the second of the two zero-terminated names.
    const QByteArray inner =
        Heap({{0x080A, QByteArray("Maker\0Two\0", 10)}, {0x501C, "\x90\x01"}, {0x102A, "aabbcc"}});
    TMemoryStream file(CrwHeader + Heap({{0x2007, Jpeg(24)}, {0x300A, inner}, {0x2008, Jpeg(8)}}));
    TIOParams params;
    CrwReadMetadata(file, params);
    EXPECT_EQ(params.EXIF_Model, "Two");
    EXPECT_EQ(params.EXIF_ISOSpeedRatings[0], 400);
    // The six bytes of entry 0x102A come back behind a directory of 14 bytes, as three 16-bit
    // values at offset 14 (0e).
    EXPECT_EQ(params.EXIF_MakerNote().Data().Bytes().toHex(), "010004000300030000000e000000616162626363");
    ASSERT_TRUE(params.EXIF_Bitmap());
    // The smaller JPEG becomes the thumbnail, while CrwReadEmbeddedJpeg below picks the one of
    // width 24.
    EXPECT_EQ(params.EXIF_Bitmap()->Width(), 8);

    TPXBitmap largest;
    TProgressRec progress;
    file.SetPosition(0);
    CrwReadEmbeddedJpeg(file, largest, progress);
    EXPECT_EQ(largest.Width(), 24);

    // Every entry of the heap is the heap itself.
    TMemoryStream endless(
        CrwHeader +
        QByteArray::fromHex("0300" + QByteArray("0030 24000000 00000000").repeated(3) + "00000000"));
    // The heap has 2 + 3 * 10 + 4 = 36 bytes, and each entry names offset 0 and size 0x24 = 36.
    // Without a limit, reading would go three ways at every level and not end.
    CrwReadMetadata(endless, params);
    // The thumbnail of the file read before must be gone as well, since params is used again.
    EXPECT_FALSE(params.EXIF_Bitmap());
}
