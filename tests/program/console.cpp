// Tests a program without windows, such as a converter on a server: its application object is a
// QCoreApplication.
#include <cstdlib>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QTemporaryDir>
#include <QThread>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "foundation/startup.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "platform/controls/timer.h"
#include "platform/errors.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/test_data.h"

using namespace pixolan;

TEST(ProgramWithoutWindows, ConvertsPicturesAndSaysWhatItLacksForText) {
    const QTemporaryDir folder;
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(TestData("png/gray1.png"), true));
    // Drawing text takes fonts, which need a QGuiApplication. The lack has to arrive as an
    // exception that a server can catch.
    EXPECT_THROW(TPixolanProc(*io.PXBitmap()).TextOut(0, 0, "Words", "Arial", 12, clRed, {}), EPlatformError);
    io.SaveToFile(folder.filePath("copy.jpg"), 0);
    EXPECT_FALSE(io.Aborting());
    // Formats that can't be written are reported through FailureText, without an exception.
    for (const char* unwritable : {"film.mp4", "camera.nef"}) {
        io.SaveToFile(folder.filePath(unwritable), 0);
        EXPECT_FALSE(io.FailureText().isEmpty()) << unwritable;
    }
    // The drawing is rendered by another process, which has fonts.
    const QString drawing = folder.filePath("text.svg");
    // The stream is a temporary, so it is gone at the semicolon and the file is complete before it
    // is loaded.
    TFileStream(drawing, fmCreate)
        .WriteBytes(
            "<svg xmlns='http://www.w3.org/2000/svg' width='90' height='20'><text y='15'>Words</text></svg>");
    EXPECT_TRUE(io.LoadFromFile(drawing, true));

    // The load may return false or throw. Either way FailureText has to name the missing class.
    bool isLoaded = false;
    try {
        isLoaded = io.LoadFromFile(TestData("pdf/form.pdf"), true);
    } catch (const EPlatformError&) {
    }
    EXPECT_FALSE(isLoaded);
    EXPECT_TRUE(io.FailureText().contains("QGuiApplication")) << io.FailureText().toStdString();
}

TEST(ProgramWithoutWindows, HasNobodyToAskForAPassword) {
    TPixolanIO io;
    EXPECT_FALSE(io.LoadFromFile(TestData("pdf/protected.pdf"), true));
    EXPECT_FALSE(io.FailureText().isEmpty());
    // A service may only check whether the work is done, without handling events.
    TPXBitmap picture;
    io.SetAttachedPXBitmap(&picture);
    io.AsyncMode = true;
    // In this mode true doesn't mean that the picture is there: the failure shows in Aborting once
    // AsyncRunning is down to 0. The loop below handles no events, so the work must come to its
    // end without them.
    EXPECT_TRUE(io.LoadFromFile(TestData("pdf/protected.pdf"), true));
    QElapsedTimer time;
    for (time.start(); io.AsyncRunning() > 0 && time.elapsed() < 60'000;)
        QThread::msleep(1);
    EXPECT_EQ(io.AsyncRunning(), 0);
    EXPECT_TRUE(io.Aborting());
}

TEST(ProgramWithoutWindows, HasNobodyToAskForACompressor) {
    const QTemporaryDir folder;
    const QString film = folder.filePath("film.avi");
    TPixolanMIO pictures;
    pictures.LoadFromFiles(TestData("png/gray1.png"));
    pictures.SaveToFile(film);
    EXPECT_EQ(TPixolanIO().OpenAVIFile(film), 1);
}

TEST(ProgramWithoutWindows, GoesOnAfterAnExceptionInAHandler) {
    int calls = 0;
    TTimer timer;
    timer.SetInterval(1);
    timer.OnTimer = [&] {
        ++calls;
        throw EPXException("The file has gone");
    };
    timer.SetEnabled(true);
    // The loop ends only if the timer still fires after it has thrown twice, so the exception may
    // neither leave processEvents nor stop the timer.
    while (calls < 3)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

// The component may belong to a window that is never deleted.
TEST(ProgramWithoutWindowsDeathTest, EndsWhenItsLastSaveHasReachedItsFile) {
    const QTemporaryDir folder;
    // As a static the name needs no capture in check, which std::atexit takes as a plain function
    // pointer.
    static const QString name = folder.filePath("last.png");
    // _exit ends the process at once with this answer. Neither the 1 given to std::exit nor the
    // deletion of the folder can interfere.
    const auto check = [] { _exit(QFile::exists(name) ? 0 : 1); };
    const auto saveAndEnd = [&](bool inHandler) {
        // With 16 million pixels the save is likely to be still running when the program ends.
        auto* io = new TPixolanIO(*new TPXBitmap(4000, 4000, px24RGB, clRed));
        io->AsyncMode = true;
        io->SaveToFile(name, 0);
        if (inHandler) {
            std::atexit(check);
            std::exit(1);
        }
        // This has to wait for the save, as check looks for the file straight afterwards.
        LibraryStaticFinalize();
        check();
    };
    // This style starts the program anew for the checked statement. A mere fork would not take
    // running threads along.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (const bool inHandler : {false, true})
        EXPECT_EXIT(saveAndEnd(inHandler), testing::ExitedWithCode(0), "") << inHandler;
}

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    QCoreApplication application(argc, argv);
    // Declared after the application, so it is destroyed while the application still exists.
    const TPXLibrary library;
    return RUN_ALL_TESTS();
}
