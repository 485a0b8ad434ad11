/*
 * Covers how the library starts and stops, how the event loop ends with the last window, and how
 * progress, the debug log and the soft shadow behave. Start steps are registered once, run in the
 * order of their places and are undone in reverse. A count of starts decides which call really
 * does the work. Progress goes through a record that joins a handler with a flag for aborting, and
 * the log is one file shared by all threads. The start test leaves the library running, as the
 * tests after it expect.
 */
#include <stdexcept>
#include <thread>

#include <QCoreApplication>
#include <QFile>
#include <QMenu>
#include <QTemporaryDir>
#include <QTimer>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/definitions/soft_shadow.h"
#include "foundation/pxsettings.h"
#include "foundation/startup.h"
#include "foundation/tasks/progress.h"
#include "platform/files/streams.h"

namespace pixolan {
namespace {

// Start and stop

std::string gSteps;
// Makes the Viewer step throw, so that one registered step can serve both the good and the failing
// start.
bool gFail = false;

TEST(StartUp, StopsInTheOppositeOrderAndOnlyAtTheLastCall) {
    LibraryStaticFinalize(); // undoes the start by the test program
    // The steps are registered as C, A, B but run as A, B, C, because the place counts and not the
    // order of registration.
    AddStartStep(
        TPXStartPlace::Others, [] { gSteps += 'C'; }, [] { gSteps += 'c'; });
    AddStartStep(
        TPXStartPlace::Canvas, [] { gSteps += 'A'; }, [] { gSteps += 'a'; });
    auto failing = [] {
        if (gFail)
            throw std::runtime_error("step");
        gSteps += 'B';
    };
    AddStartStep(TPXStartPlace::Viewer, failing, [] { gSteps += 'b'; });

    LibraryStaticInitialize();
    // The second start only raises the count, so the first stop below undoes nothing and the steps
    // still read "ABC".
    LibraryStaticInitialize();
    LibraryStaticFinalize();
    EXPECT_EQ(gSteps, "ABC");
    LibraryStaticFinalize();
    // One stop too many has no effect and must not push the count below zero.
    LibraryStaticFinalize();
    EXPECT_EQ(gSteps, "ABCcba");

    gSteps.clear();
    gFail = true;
    EXPECT_THROW(LibraryStaticInitialize(), std::runtime_error);
    // A ran, B threw and C was never reached, so only A is undone. The failed start doesn't count
    // either, or the loop below would never reach a real stop.
    EXPECT_EQ(gSteps, "Aa");
    gFail = false;
    for (int i = 0; i < 50; ++i) {
        LibraryStaticInitialize();
        // Each stop must drop this value. After the last round 49 would remain, but the start that
        // follows shows 300.
        PXGlobalSettings().SetDefaultDpiX(i);
        LibraryStaticFinalize();
    }
    LibraryStaticInitialize();
    EXPECT_EQ(PXGlobalSettings().DefaultDpiX(), 300);
}

// A queued click opens a menu of a window that is already closed.
TEST(StartUp, AProgramEndsWithItsLastWindowAndGoesOnWithTheNext) {
    for (const bool goesOn : {false, true}) {
        QWidget window, next, unseen; // `unseen` is like a text that is only laid out
        unseen.setAttribute(Qt::WA_DontShowOnScreen);
        // Keeps this window from counting as open, so that it can't hold the program back.
        unseen.setAttribute(Qt::WA_QuitOnClose, false);
        unseen.show();
        QMenu menu(&window);
        menu.addAction("Menu");
        window.show();
        // The order matters: the last window closes first, then the menu opens without it, and
        // only then may another window appear.
        QTimer::singleShot(0, &window, [&] {
            window.close();
            menu.popup({});
            next.setVisible(goesOn);
        });
        // If the program goes on, this ends the loop after 100 ms with 1. If it should end by
        // itself, exec gives 0 long before, and the 60 seconds merely turn a hang into a failure.
        // With `window` as context, the timer goes away with it.
        QTimer::singleShot(goesOn ? 100 : 60'000, &window, [] { QCoreApplication::exit(1); });
        EXPECT_EQ(QCoreApplication::exec(), goesOn);
    }
}

// Progress

TEST(Progress, ReportsChangesAndStopsWhenAsked) {
    std::atomic<bool> aborting = false;
    std::vector<int> reported;
    TProgressRec progress = InitProgressRec(nullptr, aborting, [&](void*, int percent) {
        reported.push_back(percent);
        // The handler itself asks for the stop, and the same notification already returns false.
        aborting = percent == 20;
    });
    int last = 0;
    // 0 equals `last`, so nothing is reported. Neither is the second 10, which leaves 10 and 20.
    EXPECT_TRUE(NotifyProgressIfChanged(progress, 0, last));
    EXPECT_TRUE(NotifyProgressIfChanged(progress, 10, last));
    EXPECT_TRUE(NotifyProgressIfChanged(progress, 10, last));
    EXPECT_FALSE(NotifyProgressIfChanged(progress, 20, last));
    EXPECT_THAT(reported, testing::ElementsAre(10, 20));

    // `aborting` is still true from the handler above. With false the work stops at once, with
    // true it goes on in spite of it, and without a flag nothing can stop it.
    progress = InitProgressRecNoEvent(aborting, false);
    EXPECT_FALSE(NotifyProgress(progress, 1));
    progress = InitProgressRecNoEvent(aborting, true);
    EXPECT_TRUE(NotifyProgress(progress, 1));
    progress = InitProgressRecNoEventPtr(nullptr, true);
    EXPECT_TRUE(NotifyProgress(progress, 1));
}

TEST(Progress, AFailingHandlerNeverStopsTheWork) {
    TProgressRec progress =
        InitProgressRecPtr(nullptr, nullptr, [](void*, int) { throw std::runtime_error("handler"); });
    EXPECT_TRUE(NotifyProgress(progress, 50));
}

// Debug log

TEST(DebugLog, LinesOfManyThreadsStayWhole) {
    QTemporaryDir folder;
    const QString name = folder.filePath(QStringLiteral("log.txt"));
    SetDebugLogFile(name);
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([] {
            for (int i = 0; i < 50; ++i)
                WriteDebugLog(QStringLiteral("Größe"));
        });
    for (std::thread& thread : threads)
        thread.join();
    // Turns the log off before the file is read. The line written next must not arrive there.
    SetDebugLogFile({});
    WriteDebugLog(QStringLiteral("nobody listens"));

    QFile file(name);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QList<QByteArray> lines = file.readAll().split('\n');
    // 4 threads write 50 lines each, and the line end of the last one leaves an empty piece behind
    // it: 201.
    ASSERT_EQ(lines.size(), 201);
    for (int i = 0; i < 200; ++i)
        EXPECT_TRUE(lines[i].endsWith(" : Größe")) << lines[i].constData();
    EXPECT_THROW(SetDebugLogFile(folder.filePath(QStringLiteral("no/such/folder"))), EFileError);

    // This Linux device can be opened, but each write fails for lack of space.
    SetDebugLogFile("/dev/full");
    EXPECT_NO_THROW(WriteDebugLog("no room")) << "the work goes on";
    SetDebugLogFile({});
}

// Soft shadow

TPXVSoftShadow Shadow(double x, double y) {
    TPXVSoftShadow shadow;
    shadow.SetOffsetX(x);
    shadow.SetOffsetY(y);
    return shadow;
}

TEST(SoftShadow, AnglesAndDistancesOfOffsets) {
    // Downward offsets give negative angles. With a sideways part, upward ones continue past -180,
    // so (3, -3) gives -315 and not 45, while (0, -2) gives 90. No offset at all gives angle 0.
    const struct {
        double X, Y, Angle, Distance;
    } cases[] = {
        {3, 3, -45, 4.242640687119285},
        {-3, 0, -180, 3},
        {3, -3, -315, 4.242640687119285},
        {3, 0, 0, 3},
        {0, 2, -90, 2},
        {0, -2, 90, 2},
        {0, 0, 0, 0},
    };
    for (const auto& c : cases) {
        const auto polar = Shadow(c.X, c.Y).GetAngleAndDist();
        EXPECT_NEAR(polar.Angle, c.Angle, 1e-9) << c.X << ' ' << c.Y;
        EXPECT_NEAR(polar.Distance, c.Distance, 1e-9) << c.X << ' ' << c.Y;
        TPXVSoftShadow back;
        back.SetByAngleAndDist(polar.Angle, polar.Distance);
        EXPECT_NEAR(back.ExactOffsetX(), c.X, 1e-9);
        EXPECT_NEAR(back.ExactOffsetY(), c.Y, 1e-9);
    }
}

TEST(SoftShadow, StoredFormAndShortStreams) {
    TPXVSoftShadow shadow = Shadow(2.6, -1.4);
    shadow.Enabled = true;
    shadow.Intensity = 40;
    shadow.ShadowColor = {1, 2, 3};
    TMemoryStream stream;
    shadow.WriteToStream(stream, false, true);
    // The offsets are stored as whole numbers: 2.6 becomes 3 (03000000) and -1.4 becomes -1
    // (ffffffff), followed by the intensity 40 (28000000) and the three colour bytes.
    EXPECT_EQ(stream.Bytes().toHex(), "01000000000000084003000000ffffffff28000000010203");

    stream.SetPosition(0);
    TPXVSoftShadow read;
    read.ReadFromStream(stream, false, true);
    EXPECT_EQ(read, [&] {
        TPXVSoftShadow rounded = shadow;
        rounded.SetOffsetX(3);
        rounded.SetOffsetY(-1);
        return rounded;
    }());

    // 20 of the 24 bytes end before the colour. The object must keep all its former values, not
    // just those that were missing.
    TMemoryStream cut(stream.Bytes().left(20));
    TPXVSoftShadow untouched;
    EXPECT_THROW(untouched.ReadFromStream(cut, false, true), EPXException);
    EXPECT_EQ(untouched, TPXVSoftShadow());
}

}

}
