/*
 * Checks the reading of pixels and window geometry from an X display against what the separate
 * programs import and xwininfo report about the same display. The tests share one 640 by 480 test
 * screen, which is made before the first of them and ended after the last. Each test puts up the
 * windows it needs, reads them through a TScreenReader and compares. The helpers expect bitmap
 * rows of three bytes per pixel.
 */
#include "platform/desktop/screen_capture.h"

#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "support/test_screen.h"

using namespace pixolan;

namespace {

class ScreenCapture : public testing::Test {
protected:
    static void SetUpTestSuite() { Screen = std::make_unique<TTestScreen>(640, 480); }
    static void TearDownTestSuite() { Screen.reset(); }
    // A fatal assertion here keeps the test body from running, so no test works on a display that
    // isn't ready.
    void SetUp() override { ASSERT_TRUE(Screen->IsReady()) << "Xvfb or openbox does not start"; }

    static inline std::unique_ptr<TTestScreen> Screen;
};

QRgb PixelAt(const TBitmap& bitmap, int x, int y) {
    // Blue is stored first, so the red of pixel 10 is byte 32 of its row.
    const uint8_t* pixel = bitmap.ScanLine(y) + x * 3;
    return qRgb(pixel[2], pixel[1], pixel[0]);
}

bool IsOneColor(const TBitmap& bitmap, QRgb color) {
    for (int y = 0; y < bitmap.Height(); ++y)
        for (int x = 0; x < bitmap.Width(); ++x)
            if (PixelAt(bitmap, x, y) != color)
                return false;
    return true;
}

}

TEST_F(ScreenCapture, TakesTheScreenAsOtherProgramsDo) {
    Screen->ShowWindow({30, 40, 230, 190}, 0x3366CC);
    QTemporaryDir folder;
    const QString file = folder.filePath("root.ppm");
    ASSERT_EQ(QProcess::execute("import", {"-silent", "-window", "root", file}), 0);
    // BGR888 has the byte order of the bitmap's rows, so that they can be compared as plain
    // memory.
    const QImage expected = QImage(file).convertToFormat(QImage::Format_BGR888);
    ASSERT_EQ(expected.size(), QSize(640, 480));

    TScreenReader reader;
    TBitmap screen = reader.CopyScreen({0, 0, 640, 480});
    for (int y = 0; y < 480; ++y)
        ASSERT_EQ(std::memcmp(screen.ScanLine(y), expected.constScanLine(y), 640 * 3), 0) << "row " << y;

    // Pixels beyond the edge of the screen are black.
    TBitmap corner = reader.CopyScreen({630, 470, 650, 490});
    // The area starts at (630, 470), so its pixel (9, 9) is the screen's last one, (639, 479).
    EXPECT_EQ(PixelAt(corner, 9, 9), PixelAt(screen, 639, 479));
    EXPECT_EQ(PixelAt(corner, 10, 9), qRgb(0, 0, 0));
    EXPECT_EQ(PixelAt(corner, 9, 10), qRgb(0, 0, 0));
}

TEST_F(ScreenCapture, TakesAWindowUnderAnother) {
    const uint32_t below = Screen->ShowWindow({100, 100, 300, 250}, 0xCC2222);
    const uint32_t above = Screen->ShowWindow({200, 150, 400, 300}, 0x22CC22);
    TScreenReader reader;
    EXPECT_EQ(reader.ForegroundWindow(), above);

    const TWindowPlace place = reader.PlaceOf(below);
    EXPECT_EQ(place.Client.Width(), 200);
    EXPECT_EQ(place.Client.Height(), 150);
    EXPECT_TRUE(IsOneColor(reader.CopyWindow(below, place.Client), qRgb(0xCC, 0x22, 0x22)));
    // The same place on the screen shows part of the upper window. This proves that the two
    // overlap, without which the check before it would mean little.
    EXPECT_FALSE(IsOneColor(reader.CopyScreen(place.Client), qRgb(0xCC, 0x22, 0x22)));

    // The frame is the window into which the window manager has put this one.
    auto value = [](uint32_t window, const char* option, const char* name) {
        QProcess info;
        info.start("xwininfo", {option, "-id", QString::number(window)});
        info.waitForFinished(-1);
        // Base 0 lets toInt read hexadecimal window ids as well as decimal coordinates, which may
        // be negative.
        return QRegularExpression(QString(name) + ":\\s*([-\\w]+)")
            .match(info.readAllStandardOutput())
            .captured(1)
            .toInt(nullptr, 0);
    };
    const uint32_t frame = uint32_t(value(below, "-tree", "Parent window id"));
    // Bounds takes a width and a height, whereas the lists given to ShowWindow hold right and
    // bottom edges.
    EXPECT_EQ(place.Frame, Bounds(value(frame, "-stats", "Absolute upper-left X"),
                                  value(frame, "-stats", "Absolute upper-left Y"),
                                  value(frame, "-stats", "Width"), value(frame, "-stats", "Height")));
}

TEST_F(ScreenCapture, SaysWhyItCannot) {
    EXPECT_THROW(TScreenReader().PlaceOf(0x7FFFFFF), EScreenError);
    const QByteArray display = qgetenv("DISPLAY");
    qputenv("DISPLAY", ":9999");
    EXPECT_THROW(TScreenReader(), EScreenError);
    // EXPECT_THROW doesn't leave the test when it fails, so the process gets its old display back
    // in either case.
    qputenv("DISPLAY", display);
}
