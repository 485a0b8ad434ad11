/*
 * Writes pictures to JPEG 2000 streams and reads them back whole, reduced, cut off or called off.
 * The round trips fill a picture and its alpha channel with noise, in which a lost bit shows, and
 * compare the bytes of both. The slice threshold is a global setting, so the test that changes it
 * puts the old value back at its end. Failures show in the progress record, and what was decoded
 * until then in the bitmap.
 */
#include "codecs/jpeg2000/jpeg2000.h"

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "platform/files/streams.h"
#include "support/test_data.h"

using namespace pixolan;

// Leaves out the padding behind each row, which is no part of the picture. The alpha channel is a
// bitmap of its own, so the function calls itself for it.
static QByteArray BytesOf(const TPXBitmap& bitmap) {
    QByteArray bytes;
    for (int y = 0; y < bitmap.Height(); ++y)
        bytes.append(bitmap.Row<char>(y), bitmap.Width() * bitmap.BitCount() / 8);
    return bitmap.HasAlphaChannel() ? bytes + BytesOf(*bitmap.AlphaChannelOpt()) : bytes;
}

static void FillWithNoise(TPXBitmap& bitmap) {
    unsigned random = 1;
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int i = 0; i < bitmap.RowLen(); ++i)
            bitmap.Scanline(y)[i] = uint8_t((random = random * 1103515245 + 12345) >> 16);
    bitmap.SetFull(false);
}

TEST(Jpeg2000, LosesNothingAtRateOneInTilesAndSlices) {
    const int usual = PXGlobalSettings().JPEG2000SliceMemoryThreshold();
    for (TPXPixelFormat format : {px1g, px8g, px16g, px24RGB, px48RGB})
        for (int threshold : {0, 5000, 20000}) {
            SCOPED_TRACE(std::to_string(format) + " " + std::to_string(threshold));
            PXGlobalSettings().SetJPEG2000SliceMemoryThreshold(threshold);
            TPXBitmap picture(211, 65, format), loaded;
            FillWithNoise(picture);
            FillWithNoise(*picture.AlphaChannel());
            TIOParams params;
            if (format != px1g) // black-and-white pictures are always lossless
                params.J2000_Rate = 1;
            params.J2000_ColorSpace = picture.ChannelCount() == 1 ? ioJ2000_GRAYLEV : ioJ2000_RGB;
            TSilentProgress progress;
            TMemoryStream stream;
            // The picture starts at byte 5, so neither writing nor reading may count from the
            // start of the stream.
            stream.WriteBytes("ahead");
            J2kWriteStream(stream, picture, params, progress, threshold == 5000 ? jkCodestream : jkFile);
            stream.SetPosition(5);
            J2kReadStream(stream, &loaded, params, progress);
            EXPECT_FALSE(progress.HasFailed);
            EXPECT_TRUE(BytesOf(loaded) == BytesOf(picture));
        }
    PXGlobalSettings().SetJPEG2000SliceMemoryThreshold(usual);
}

TEST(Jpeg2000, IsReducedAsFarAsTheFileAllows) {
    const QByteArray file = TFileStream(TestData("jpeg2000/alpha.jp2"), fmOpenRead).ReadBytes(INT64_MAX);
    // The file allows two halvings, 45 to 22 to 11, so 5 gives no less than 11. With -1 the box
    // decides: for 16 that is 22, as 11 would be too small.
    for (const auto& [reduce, box, width] : {std::tuple(1, 0, 22), {5, 0, 11}, {-1, 16, 22}, {-1, 0, 45}}) {
        TMemoryStream stream(file);
        TIOParams params;
        params.J2000_Reduce = reduce;
        params.LoadToWidth = params.LoadToHeight = box;
        TProgressRec progress;
        TPXBitmap bitmap;
        J2kReadStream(stream, &bitmap, params, progress);
        EXPECT_EQ(std::tuple(bitmap.Width(), params.Width, params.OriginalWidth),
                  std::tuple(width, width, 45));
    }
}

TEST(Jpeg2000, AFileThatIsCutOffFailsAndShowsWhatItHas) {
    TMemoryStream stream(TFileStream(TestData("jpeg2000/alpha.jp2"), fmOpenRead).ReadBytes(1500));
    TIOParams params;
    TSilentProgress progress;
    TPXBitmap bitmap;
    J2kReadStream(stream, &bitmap, params, progress);
    EXPECT_TRUE(progress.HasFailed);
    EXPECT_EQ(bitmap.Width(), 45);
}

// The library decodes the whole picture in one call, which can't be interrupted.
TEST(Jpeg2000, APictureThatIsCalledOffIsNotWaitedFor) {
    TPXBitmap picture(1500, 1000, px24RGB), loaded;
    FillWithNoise(picture);
    TIOParams params;
    TProgressRec unwatched;
    TMemoryStream stream;
    J2kWriteStream(stream, picture, params, unwatched, jkFile);
    std::atomic<bool> isAborting = false;
    // The first report of progress calls the reading off, so this happens while the reader is at
    // work.
    TProgressRec progress = InitProgressRec(nullptr, isAborting, [&](void*, int) { isAborting = true; });
    stream.SetPosition(0);
    J2kReadStream(stream, &loaded, params, progress);
    EXPECT_TRUE(loaded.IsEmpty()) << "it was decoded to its end";
}
