// Tests a view that paints while its component works in the background. Run these tests with the thread
// sanitizer as well.
#include <chrono>
#include <semaphore>

#include <pthread.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QFile>
#include <QTemporaryDir>

#include "io/editing/fineness.h"
#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;
using ::testing::ElementsAre;

namespace {

// Gives each test a view, a large JPEG and a small half-transparent PNG in a temporary folder. The
// finish handler adds an entry to fFailed, so a test can compare the order and the outcome of its
// works.
class QueuedWork : public testing::Test {
protected:
    QueuedWork() {
        TPXBitmap(1500, 1000, clRed).Write(fLarge, ioJPEG);
        TPXBitmap(30, 20, clBlue, 128).Write(fSmall, ioPNG);
        fView.resize(300, 200);
        fView.show();
        fView.SetOnFinishWork([this](void*) { fFailed.push_back(fView.IO().Aborting()); });
    }

    // Paints without a pause, so that painting and background work overlap. The thread count is
    // read before the paint and the events are handled after it, so the last round still paints
    // once and delivers events after the count was zero.
    void PaintUntilDone() {
        for (bool done = false; !done; QCoreApplication::processEvents()) {
            done = fView.IO().ThreadsCount() == 0;
            fView.Invalidate();
            fView.Repaint();
            if (!fView.AsyncLoading())
                fView.Update();
        }
    }

    // Stands before the two paths, because members are initialised in order of declaration and
    // both paths ask it for a name. It is also destroyed after the view.
    QTemporaryDir fFolder;
    const QString fLarge = fFolder.filePath("large.jpg");
    const QString fSmall = fFolder.filePath("small.png");
    TPixolanView fView;
    std::vector<bool> fFailed;
};

}

TEST_F(QueuedWork, LoadsAndSavesWhileTheViewPaints) {
    TPixolanIO& io = fView.IO();
    io.AsyncMode = true;
    for (int round = 0; round < 4; ++round) {
        io.LoadFromFile(fLarge, true);
        io.SaveToFile(fFolder.filePath("of large.bmp"), 0);
        io.LoadFromFile(fSmall, true);
    }
    PaintUntilDone();
    EXPECT_EQ(fFailed, std::vector<bool>(12, false));
    EXPECT_EQ(fView.PXBitmap()->Width(), 30);
    EXPECT_EQ(fView.PXBitmap()->Alpha(0, 0), 128);
    EXPECT_FALSE(fView.Modified());
    // The small picture was requested right behind each save, so a width of 30 here would mean
    // that the save took the wrong picture.
    EXPECT_EQ(TPXBitmap(fFolder.filePath("of large.bmp")).Width(), 1500);

    // The file must contain the picture as it was when the save was requested.
    io.SaveToFile(fFolder.filePath("of small.bmp"), 0);
    fView.PXBitmap()->Allocate(7, 7, px24RGB, 0);
    PaintUntilDone();
    EXPECT_EQ(TPXBitmap(fFolder.filePath("of small.bmp")).Width(), 30);
}

// A container may limit the number of threads.
TEST_F(QueuedWork, IsDoneAtOnceWhereTheSystemGrantsNoThread) {
    pthread_attr_t usual, impossible;
    // The default attributes hold for the whole process, so the usual ones are kept and put back
    // before the checks; otherwise later tests would get no threads either.
    pthread_getattr_default_np(&usual);
    pthread_getattr_default_np(&impossible);
    // A stack of 2^50 bytes can't be mapped, so creating a thread with the default attributes
    // fails.
    pthread_attr_setstacksize(&impossible, size_t(1) << 50);
    pthread_setattr_default_np(&impossible);
    fView.IO().AsyncMode = true;
    EXPECT_TRUE(fView.IO().LoadFromFile(fSmall, true));
    fView.IO().SaveToFile(fFolder.filePath("copy.png"), 0);
    pthread_setattr_default_np(&usual);
    EXPECT_EQ(fView.PXBitmap()->Width(), 30);
    EXPECT_EQ(TPXBitmap(fFolder.filePath("copy.png")).Width(), 30);
    EXPECT_EQ(fFailed, std::vector<bool>(2, false));
}

TEST_F(QueuedWork, APictureIsShownWhileTheNextWorkGoesOn) {
    struct THeldStream : TMemoryStream {
        using TMemoryStream::TMemoryStream;
        // Blocks the second load until the finish handler of the first has released the semaphore,
        // or for five seconds at most. If the first work were reported only after the second load,
        // the wait would run out and WasHeldForLong would stay set.
        int64_t Read(void* buffer, int64_t count) override {
            WasHeldForLong |= !IsFirstShown.try_acquire_for(std::chrono::seconds(5));
            // Gives the permit back, so that later reads pass without waiting.
            IsFirstShown.release();
            return TMemoryStream::Read(buffer, count);
        }
        std::counting_semaphore<> IsFirstShown{0};
        bool WasHeldForLong = false;
    } next(TFileStream(fLarge, fmOpenRead).ReadBytes(1'000'000));
    fView.Proc().SetAutoUndo(true);
    fView.SetOnFinishWork([&](void*) { next.IsFirstShown.release(); });
    fView.IO().AsyncMode = true;
    fView.IO().LoadFromFile(fSmall, true);
    fView.IO().LoadFromStream(next, ioJPEG);
    PaintUntilDone();
    EXPECT_FALSE(next.WasHeldForLong);
    EXPECT_EQ(fView.PXBitmap()->Width(), 1500);
}

TEST_F(QueuedWork, APictureWithoutAFileNameLeavesTheStepsBeforeIt) {
    fView.IO().LoadFromFile(fSmall, true);
    fView.Proc().SetAutoUndo(true);
    fView.IO().AsyncMode = true;
    for (const bool hasName : {false, true}) {
        fView.Proc().Negative();
        // Must live until PaintUntilDone returns, since the load may read from it in the
        // background.
        TFileStream file(fSmall, fmOpenRead);
        hasName ? fView.IO().LoadFromFile(fSmall, true) : fView.IO().LoadFromStream(file, ioPNG);
        fView.IO().SaveToFile(fFolder.filePath("saved.png"), ioPNG);
        PaintUntilDone();
        // Negative adds one step per round. The load from a stream keeps it, which gives 1; the
        // load from a file clears that step and the second one, which gives 0.
        EXPECT_EQ(fView.Proc().UndoCount(), hasName ? 0 : 1);
    }
}

TEST_F(QueuedWork, ALoadInTheBackgroundTakesThePlaceOfTheOneBefore) {
    fView.SetLegacyBitmap(false);
    fView.SetAsyncLoading(true);
    for (const QString& last : {fLarge, fSmall}) {
        fView.IO().LoadFromFile(fLarge, true);
        fView.IO().LoadFromFile(last, true);
        PaintUntilDone();
        EXPECT_EQ(fView.PXBitmap()->Width(), last == fLarge ? 1500 : 30);
    }
}

TEST_F(QueuedWork, ASaveBehindALoadThatFailedWritesNothing) {
    fView.SetLegacyBitmap(false);
    fView.SetAsyncLoading(true);
    const QString copy = fFolder.filePath("copy.png");
    fView.IO().LoadFromFile(fSmall, true);
    fView.IO().LoadFromFile(fFolder.filePath("missing.png"), true);
    // Requested before events are handled, so the save meets the failure and must not put the old
    // picture into the copy.
    fView.IO().SaveToFile(copy, 0);
    EXPECT_TRUE(fView.IO().Aborting());
    EXPECT_TRUE(fView.IO().FailureText().contains("couldn't be loaded"));
    EXPECT_FALSE(QFile::exists(copy));
    PaintUntilDone();
    QCoreApplication::processEvents();
    fView.IO().SaveToFile(copy, 0);
    EXPECT_TRUE(QFile::exists(copy)) << "once the failure was heard of, the old picture may be saved";
}

TEST_F(QueuedWork, EachWorkEndsWithItsOwnOutcome) {
    TPixolanIO& io = fView.IO();
    io.AsyncMode = true;
    // These bytes are no picture. The first load is refused at once and adds no entry to fFailed;
    // the later one as ioJPEG stands in line and fails there.
    TMemoryStream unknown(QByteArray(100, 'x'));
    EXPECT_FALSE(io.LoadFromStream(unknown, 0)) << "at once, with nothing in line";
    io.LoadFromFile(fSmall, true);
    io.SaveToFile(fFolder.filePath("missing/a.png"), 0);
    io.SaveToFile(fFolder.filePath("a.png"), 0);
    io.LoadFromFilePNG(fFolder.filePath("missing.png"));
    io.LoadFromFileGIF(fFolder.filePath("missing.gif"));
    io.LoadFromStream(unknown, ioJPEG);
    io.LoadFromFile(fLarge, true);
    io.WaitThreads(false);
    QCoreApplication::processEvents();
    // One entry for each queued request, in order: a failed save doesn't spoil the save behind it,
    // and three failed loads don't spoil the last one.
    EXPECT_THAT(fFailed, ElementsAre(false, true, false, true, true, true, false));
    EXPECT_FALSE(io.Aborting());
}

TEST_F(QueuedWork, TwoSavesIntoAFileLeaveTheProgramsOwnQuality) {
    TPixolanIO& io = fView.IO();
    io.Params().JPEG_Quality = 95;
    io.LoadFromFile(fLarge, true);
    io.SaveToFile(fLarge, 0);
    io.AsyncMode = true;
    // With two saves the second is requested while the first may still be running. If it took the
    // file's 95 for the program's own setting, 60 wouldn't come back.
    for (const int saves : {1, 2}) {
        io.Params().JPEG_Quality = 60;
        for (int i = 0; i < saves; ++i)
            EXPECT_TRUE(SavePictureBack(fView, TWayBack::WholeFile));
        PaintUntilDone();
        QCoreApplication::processEvents();
        EXPECT_EQ(io.Params().JPEG_Quality, 60) << saves;
        TIOParams kept;
        KeepQualityOfFile(fLarge, kept);
        EXPECT_EQ(kept.JPEG_Quality, 95);
    }
}
