// Compares PNG pixels that are coded without the PNG library with what Qt reads by using it.
#include <QImage>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "codecs/png/png.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "platform/files/streams.h"

using namespace pixolan;

// Each file is read by Qt and by our own reader, so a mistake that our writer and reader share
// cannot cancel itself out.
TEST(PngRows, EveryFilterHoldsAcrossBands) {
    constexpr int Width = 1001, Height = 1100; // more than a band of grey pixels has
    for (int samples : {1, 3, 4}) {
        TPXBitmap bitmap(Width, Height, samples == 1 ? px8g : px24RGB);
        uint32_t noise = 1;
        // A slope with noise of 0 to 3 suits prediction from neighbours, while every 50th row has
        // noise over the full 8 bits. Alpha is not in the scanline, hence at most 3 samples.
        for (int y = 0; y < Height; ++y)
            for (int i = 0; i < Width * std::min(samples, 3); ++i)
                bitmap.Scanline(y)[i] =
                    uint8_t(i / 8 + y + ((noise = noise * 1664525 + 1013904223) >> (y % 50 ? 30 : 24)));
        if (samples == 4)
            bitmap.AlphaFillRect(10, 10, 700, 900, 77);
        for (int filter = ioPNG_FILTER_NONE; filter <= ioPNG_FILTER_ALL; ++filter) {
            SCOPED_TRACE(testing::Message() << samples << " samples, filter " << filter);
            TIOParams params;
            params.SamplesPerPixel = samples;
            params.PNG_Filter = TIOPNGFilter(filter);
            params.PNG_Compression = 1;
            TMemoryStream file;
            TProgressRec progress;
            PngWriteStream(file, bitmap, params, progress);
            const QImage seen = QImage::fromData(file.Bytes()).convertToFormat(QImage::Format_ARGB32);
            // Stops here if Qt could not read the file, before pixels are asked for that do not
            // exist.
            ASSERT_EQ(seen.size(), QSize(Width, Height));
            file.SetPosition(0);
            TPXBitmap loaded;
            PngReadStream(file, &loaded, params, progress);
            // The reader must also consume what follows the pixels, up to the end of the file.
            EXPECT_EQ(file.Position(), file.Size());
            // Counting gives one message per file instead of one for each wrong pixel.
            int wrong = 0;
            for (int y = 0; y < Height; y += 3)
                for (int x = 0; x < Width; ++x) {
                    const TRGB color = bitmap.Pixels(x, y);
                    const int alpha = samples == 4 ? bitmap.Alpha(x, y) : 255;
                    wrong += seen.pixel(x, y) != qRgba(color.r, color.g, color.b, alpha) ||
                             loaded.Pixels(x, y) != color || (samples == 4 && loaded.Alpha(x, y) != alpha);
                }
            EXPECT_EQ(wrong, 0);
        }
    }
}

// Cuts a PNG in half and expects a picture of full size whose missing rows have alpha 0.
TEST(PngRows, ThatAreMissingAreTransparentWhereOthersMayBe) {
    for (const TPXPixelFormat format : {px24RGB, px8p}) {
        SCOPED_TRACE(format);
        TPXBitmap bitmap(300, 200, px8g);
        for (int y = 0; y < 200; ++y)
            for (int x = 0; x < 300; ++x)
                bitmap.Scanline(y)[x] = uint8_t(x * x + 7 * y * y);
        bitmap.SetPixelFormat(format);
        // The written alpha is 77, so a 0 found later cannot come from the file.
        bitmap.AlphaFillRect(0, 0, 299, 199, 77);
        TIOParams params;
        params.SamplesPerPixel = format == px8p ? 1 : 4;
        params.NativePixelFormat = true;
        TSilentProgress progress;
        TMemoryStream file;
        PngWriteStream(file, bitmap, params, progress);
        TMemoryStream half(file.Bytes().first(file.Size() / 2));
        TPXBitmap loaded;
        PngReadStream(half, &loaded, params, progress);
        // The failure is reported although a bitmap is delivered.
        EXPECT_TRUE(progress.HasFailed);
        ASSERT_TRUE(loaded.IsSize(300, 200, format));
        // The first row lies in the half that was kept, the last row in the half that was lost.
        EXPECT_EQ(loaded.Alpha(9, 0), 77);
        EXPECT_EQ(loaded.Alpha(9, 199), 0);
    }
}
