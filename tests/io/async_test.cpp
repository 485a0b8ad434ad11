// Tests work on the component's own thread. Run these tests with the thread sanitizer as well.
#include <condition_variable>
#include <mutex>
#include <thread>

#include <QApplication>
#include <QEventLoop>
#include <QInputDialog>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <QThread>
#include <QTimer>

#include <gtest/gtest.h>

#include "bitmap/lists/multi_bitmap.h"
#include "fake_view.h"
#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
#include "io/pxxSevenZip.h"
#include "support/printing.h"
#include "support/test_data.h"
#include "tiny_format.h"

using namespace pixolan;

namespace {

// Holds a thread until it is opened.
class TGate {
public:
    // Counts the caller first and only then blocks, so WaitForSomebody can tell that a thread is
    // really held here. Once the gate is open, the predicate is true at the start and Pass returns
    // without blocking, which lets a row handler call it for each further row.
    void Pass() {
        std::unique_lock lock(fMutex);
        ++fArrived;
        fChanged.notify_all();
        fChanged.wait(lock, [this] { return fOpen; });
    }
    // There is no way to close the gate again. Holding another load needs a new TGate, which
    // HoldAfter makes.
    void Open() {
        std::lock_guard lock(fMutex);
        fOpen = true;
        fChanged.notify_all();
    }
    // Also returns if the thread arrived before this call, because fArrived is never counted down.
    void WaitForSomebody() {
        std::unique_lock lock(fMutex);
        fChanged.wait(lock, [this] { return fArrived > 0; });
    }

private:
    std::mutex fMutex;
    std::condition_variable fChanged;
    int fArrived = 0;
    bool fOpen = false;
};

// Both files have 20 rows, but red is 3 pixels wide and blue 4. The width of the bitmap therefore
// tells which load was the last to deliver its picture.
class Async : public testing::Test {
protected:
    Async() {
        WriteFile(fRed, TinyFile(3, 20, {0, 0, 255}));
        WriteFile(fBlue, TinyFile(4, 20, {255, 0, 0}));
    }

    // Must stay ahead of fRed and fBlue, whose initializers already ask the folder for their
    // paths.
    QTemporaryDir fFolder;
    const QString fRed = fFolder.filePath("red.tny");
    const QString fBlue = fFolder.filePath("blue.dat");
    TTinyFormat fTiny;
    TFakeView fView;
};

// The component works for the view.
class AsyncForView : public Async {
protected:
    AsyncForView() {
        io.SetAttachedPixolan(&fView);
        io.AsyncMode = true;
        fTiny.OnRow = [this](int) { ++rows; };
    }
    // Lets `free` rows pass, and holds the load until the gate opens. The first file has 20 rows.
    void HoldAfter(int free) {
        // Replaces the gate of an earlier call, so no thread may still be held in that one. Tests
        // that call this in a loop wait for the work first.
        gate.emplace();
        rows = 0;
        // The handler outlives this call, so `free` is copied, while gate and rows are reached
        // through the fixture.
        fTiny.OnRow = [=, this](int) {
            // With free = 20 the whole first file passes, and row 21, the first row of the next
            // work, is held. With free = 0 the very first row is held.
            if (++rows > free)
                gate->Pass();
        };
    }

    std::optional<TGate> gate;
    // Atomic because the working thread counts while the test's thread reads and resets.
    std::atomic<int> rows = 0;
    // Declared last and so destroyed first: work that still runs at that point calls the row
    // handler, which needs gate and rows.
    TPixolanIO io;
};

}

TEST_F(AsyncForView, DoesWorkInOrder) {
    // Stops the first load in its first row, so that both loads are certain to be pending when
    // they are counted.
    HoldAfter(0);
    EXPECT_TRUE(io.LoadFromFile(fRed, true));
    EXPECT_TRUE(io.LoadFromFile(fBlue, true)) << "by its content, which the thread finds out";
    EXPECT_EQ(io.ThreadsCount(), 2);
    gate->Open();
    io.WaitThreads(false);
    EXPECT_EQ(io.ThreadsCount(), 0);
    EXPECT_FALSE(io.Aborting());
    EXPECT_EQ(rows, 40) << "the second must not stop the first";
    EXPECT_EQ(fView.Bitmap.Width(), 4);
    // WaitThreads waits for the work but doesn't deliver its notices. They stay queued until the
    // event loop runs.
    EXPECT_EQ(fView.Told, QStringList()) << "only by messages";
    QCoreApplication::processEvents();
    const QStringList each = {"work 0", "update", "loaded", "work 1"};
    EXPECT_EQ(fView.Told, each + each);
    EXPECT_FALSE(fView.Modified);
}

TEST_F(AsyncForView, AbortsWhatRunsAndWhatWaits) {
    // Row 1 passes and row 2 is held, so the first load is under way while the second still waits.
    HoldAfter(1);
    io.LoadFromFile(fRed, true);
    io.LoadFromFile(fRed, true);
    gate->WaitForSomebody();
    // The first load may go on once the request to stop has reached it.
    std::thread opener([&] {
        while (!io.Aborting())
            QThread::msleep(1);
        gate->Open();
    });
    // Blocks this thread until the work has ended, so the gate has to be opened by another one.
    io.WaitThreads(true);
    opener.join();
    EXPECT_TRUE(io.Aborting());
    EXPECT_EQ(io.ThreadsCount(), 0);
    // How far the first load gets after the gate opens isn't fixed, but it can't exceed the 20
    // rows of its file.
    EXPECT_LE(rows, 20) << "the second one never begins";

    // The handler may be changed here because no work is left that could call it.
    fTiny.OnRow = nullptr;
    io.LoadFromFile(fRed, true);
    io.WaitThreads(false);
    EXPECT_FALSE(io.Aborting()) << "the next one is a new one";
}

TEST_F(AsyncForView, WhatIsCalledOffBeforeItBeginsNeverBegins) {
    // Keeps the load from starting, so the request to stop meets it while it still waits.
    io.SuspendThreads();
    io.LoadFromFile(fRed, true);
    io.SetAborting(true);
    // ResumeThreads is not called in this test. The wait has to end in spite of the suspension,
    // and the next load has to run as well.
    io.WaitThreads(false);
    EXPECT_TRUE(io.Aborting());
    EXPECT_EQ(rows, 0);
    io.LoadFromFile(fRed, true);
    io.WaitThreads(false);
    EXPECT_EQ(rows, 20) << "the next one is a new one";
}

TEST_F(AsyncForView, WhatIsCalledOffTooLateIsDoneAndTheNextWorkGoesOn) {
    // Asks to stop at 100 percent, when there is nothing left of that load to stop. Lower values
    // pass false and take the request back.
    io.OnProgress = [&](void*, int percent) { io.SetAborting(percent == 100); };
    HoldAfter(20);
    io.LoadFromFile(fRed, true);
    io.LoadFromFile(fBlue, true);
    gate->WaitForSomebody();
    QCoreApplication::processEvents(); // the end of the first load is reported while the second one runs
    gate->Open();
    io.WaitThreads(false);
    // The request that came too late for the first load must not have reached the second.
    EXPECT_EQ(fView.Bitmap.Width(), 4);
    // Both loads are over, but the end of the second is still to be reported. That report has to
    // clear the request.
    io.SetAborting(true); // as by a button
    QCoreApplication::processEvents();
    EXPECT_FALSE(io.Aborting());
}

TEST_F(AsyncForView, ADialogOfAFinishHandlerCanCallOffTheNextWork) {
    HoldAfter(20);
    bool isTold = false;
    io.OnFinishWork = [&](void*) {
        // The handler is called for the second load too. Only the first call gets past this line,
        // as exchange returns the old value.
        if (std::exchange(isTold, true))
            return;
        io.SetAborting(true); // too late for the first load
        // From here on the second load has begun and is held in its first row, so the next request
        // can only mean that one.
        gate->WaitForSomebody();
        QEventLoop dialog;
        // Runs as soon as the nested event loop starts, like a click in a dialog that is open.
        QTimer::singleShot(0, &dialog, [&] {
            io.SetAborting(true);
            dialog.quit();
        });
        dialog.exec();
        // Opened after the request was made, so the second load finds it when it goes on.
        gate->Open();
    };
    io.LoadFromFile(fRed, true);
    io.LoadFromFile(fBlue, true);
    while (!isTold)
        QCoreApplication::processEvents();
    io.WaitThreads(false);
    EXPECT_TRUE(io.Aborting());
    // The red picture of the first load stays.
    EXPECT_EQ(fView.Bitmap.Width(), 3);
}

// The load has ended, but the screen still says "loading".
TEST_F(AsyncForView, WhoCallsOffALoadThatHasEndedDoesNotStopTheSaveBehindIt) {
    const QString saved = fFolder.filePath("saved.tny");
    std::vector<bool> failed;
    io.OnFinishWork = [&](void*) { failed.push_back(io.Aborting()); };
    // If the end of the load hasn't been delivered yet, the request is taken to mean the load and
    // the save completes: the file exists and failed is {false, false}. If it has been delivered,
    // the request means the save: no file, and failed is {false, true}.
    for (const bool isHeardOf : {false, true}) {
        HoldAfter(20);
        io.LoadFromFile(fRed, true);
        io.SaveToFile(saved, 0);
        // The save reports its rows to the same handler, so row 21 is its first one.
        gate->WaitForSomebody();
        if (isHeardOf)
            QCoreApplication::processEvents();
        io.SetAborting(true);
        gate->Open();
        io.WaitThreads(false);
        QCoreApplication::processEvents();
        EXPECT_EQ(QFile::exists(saved), !isHeardOf);
        EXPECT_EQ(failed, (std::vector{false, isHeardOf}));
        failed.clear();
        // A file left from the first round would look like a save in the second.
        QFile::remove(saved);
    }
}

TEST_F(Async, WhatIsDoneCannotBeCalledOff) {
    const QString pages = fFolder.filePath("pages.tif");
    TPixolanIO io;
    const auto isDone = [&](const std::function<void()>& work) {
        return io.RunOperation([&] {
            // Asks to stop from another thread after the work is done. The join makes sure the
            // request arrives before the operation ends.
            work();
            std::thread([&] { io.SetAborting(true); }).join();
        });
    };
    EXPECT_TRUE(isDone([&] { io.LoadFromFile(fRed, true); }));
    // Writes the file that the next line inserts a page into, so the order matters.
    EXPECT_TRUE(isDone([&] { io.SaveToFile(pages, 0); }));
    EXPECT_TRUE(isDone([&] { io.InsertToFileTIFF(pages); }));
    // Without any finished work the same request counts, which shows that it is heard at all.
    EXPECT_FALSE(isDone([] {}));
    // The next work in the same operation can still be cancelled.
    EXPECT_FALSE(io.RunOperation([&] {
        io.SaveToFile(pages, 0);
        // Set after the first save, so only the second one is interrupted by its own progress.
        io.OnProgress = [&](void*, int) { std::thread([&] { io.SetAborting(true); }).join(); };
        io.SaveToFile(fFolder.filePath("next.tif"), 0);
    }));
    EXPECT_FALSE(QFile::exists(fFolder.filePath("next.tif")));
}

TEST_F(Async, ASaveBehindALoadThatFailedFailsToo) {
    const QString bad = fFolder.filePath("bad.tny"), first = fFolder.filePath("first.tny"),
                  second = fFolder.filePath("second.tny"), third = fFolder.filePath("third.tny");
    WriteFile(bad, "no picture");
    // Outlives the component of each round that is attached to it.
    TPXBitmap own(2, 2, px24RGB);
    for (const bool forView : {true, false}) {
        TPixolanIO io;
        forView ? io.SetAttachedPixolan(&fView) : io.SetAttachedPXBitmap(&own);
        io.AsyncMode = true;
        io.LoadFromFile(fRed, true);
        io.SaveToFile(first, 0);
        io.LoadFromFile(bad, true);
        QThread::msleep(50); // the load may fail before the save is requested
        io.SaveToFile(second, 0);
        io.WaitThreads(false);
        EXPECT_TRUE(io.Aborting());
        EXPECT_TRUE(io.FailureText().contains("couldn't be loaded"));
        EXPECT_EQ(ReadFile(first), ReadFile(fRed));
        EXPECT_FALSE(QFile::exists(second));
        // The wait above has ended the chain of the failed load. The bitmap still holds the red
        // picture of the first load, and this save writes it.
        io.SaveToFile(third, 0);
        io.WaitThreads(false);
        EXPECT_EQ(ReadFile(third), ReadFile(fRed)) << "who has waited may save what is there";
        // Otherwise the next round could compare the file of this one.
        QFile::remove(third);
    }
}

TEST_F(Async, FinishesBeforeTheComponentGoes) {
    auto io = std::make_unique<TPixolanIO>();
    io->SetAttachedPixolan(&fView);
    io->AsyncMode = true;
    io->LoadFromFile(fRed, true);
    io->LoadFromFile(fBlue, true);
    // Nobody has waited for the loads. The destructor has to, so the blue picture is there right
    // after it.
    io.reset();
    EXPECT_EQ(fView.Bitmap.Width(), 4);
}

TEST_F(Async, FinishesItsSavesWhenTheViewGoes) {
    const QString saved = fFolder.filePath("saved.tny");
    TPixolanIO io;
    {
        TFakeView view;
        io.SetAttachedPixolan(&view);
        io.AsyncMode = true;
        // A long queue makes it likely that the save hasn't begun when the view is destroyed at
        // the end of the block.
        for (int i = 0; i < 20; ++i)
            io.LoadFromFile(fRed, true);
        io.SaveToFile(saved, 0);
    }
    EXPECT_EQ(ReadFile(saved), ReadFile(fRed));
    EXPECT_EQ(io.ThreadsCount(), 0);
    EXPECT_EQ(io.AttachedPixolan(), nullptr);
    // Notices that are still queued are delivered now, when their view no longer exists.
    QCoreApplication::processEvents();
}

TEST_F(Async, SavesWhatTheLoadBeforeBrings) {
    const QString saved = fFolder.filePath("saved.tny");
    TPXBitmap empty;
    TPixolanIO io(empty);
    io.AsyncMode = true;
    TGate gate;
    // Holds the load in its first row, so the bitmap is still empty when the save is requested.
    // Whether there is anything to save can only be decided when the save's turn comes.
    fTiny.OnRow = [&](int) { gate.Pass(); };
    io.LoadFromFile(fRed, true);
    EXPECT_NO_THROW(io.SaveToFile(saved, 0));
    gate.Open();
    io.WaitThreads(false);
    EXPECT_EQ(ReadFile(saved), ReadFile(fRed));
}

TEST_F(AsyncForView, LoadsFromMemoryAtOnce) {
    io.LoadFromFile(fRed, true);
    {
        QByteArray memory = TinyFile(4, 1, {255, 0, 0});
        EXPECT_TRUE(io.LoadFromBuffer(memory.constData(), memory.size(), 0));
        // Overwrites the buffer, so a load that still read from it after returning would be
        // noticed.
        memory.fill('x');
    }
    // No wait is needed. The red load requested earlier must not replace this picture either.
    EXPECT_EQ(fView.Bitmap.Width(), 4);
    EXPECT_TRUE(io.AsyncMode);
}

TEST_F(AsyncForView, CanBeSuspended) {
    io.LoadFromFile(fRed, true);
    io.SuspendThreads();
    io.LoadFromFile(fRed, true);
    // SuspendThreads must not return while a row can still be counted, or the number would change
    // during the pause. It may be anything up to 20, depending on how far the first load got.
    const int before = rows;
    QThread::msleep(50);
    EXPECT_EQ(rows, before);
    io.ResumeThreads();
    io.WaitThreads(false);
    EXPECT_EQ(rows, 40);
}

// The work waits for the user, while no thread waits for the work.
TEST_F(Async, AsksForThePasswordOfAnArchive) {
    const QScopeGuard forget([] { SetLastArchivePassword({}); });
    for (const bool answers : {false, true}) {
        TPixolanIO io;
        io.SetAttachedPixolan(&fView);
        io.AsyncMode = true;
        QTimer user;
        int asked = 0;
        // Fires in the event loop of the modal dialog too, so it can answer the question while the
        // dialog is open.
        QObject::connect(&user, &QTimer::timeout, [&] {
            auto* dialog = qobject_cast<QInputDialog*>(QApplication::activeModalWidget());
            if (!dialog)
                return;
            ++asked;
            io.SuspendThreads(); // returns although the question is still open
            io.ResumeThreads();
            dialog->setTextValue("open");
            answers ? dialog->accept() : dialog->reject();
        });
        user.start(1);
        io.LoadFromFile(TestData("archives/locked.zip"), true);
        // The timer wakes the loop every millisecond, so the count is looked at again even if no
        // other event comes.
        while (io.ThreadsCount() > 0)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        EXPECT_EQ(asked, 1);
        EXPECT_EQ(io.Aborting(), !answers);
        // A remembered password would keep the second round from asking.
        SetLastArchivePassword({});
    }
}

// If the GUI thread waits for the work, the handler is called by that thread.
TEST_F(Async, WhoWaitsForWorkThatNeedsAPasswordHasTheProgramAsked) {
    const QString saved = fFolder.filePath("saved.tny");
    const QScopeGuard forget([] {
        PXGlobalSettings().OnPassword = nullptr;
        SetLastArchivePassword({});
    });
    std::unique_ptr<TPixolanIO> io;
    std::unique_ptr<TFakeView> view;
    // Each entry blocks the GUI thread in another way while the load needs its password from that
    // same thread. The entries capture io and view by reference, since both are made anew for each
    // round.
    const std::pair<const char*, std::function<void()>> waits[] = {
        {"the program", [&] { io->WaitThreads(false); }},
        {"the end of the component", [&] { io.reset(); }},
        {"the end of a view whose picture is to be saved",
         [&] {
             io->SaveToFile(saved, 0);
             view.reset();
             EXPECT_GT(ReadFile(saved).size(), 0);
         }},
        {"the parameters", [&] { EXPECT_GT(io->Params().Width, 0); }},
        {"a save that is done at once",
         [&] {
             io->AsyncMode = false;
             io->SaveToFile(saved, 0);
             EXPECT_FALSE(io->Aborting());
         }},
        {"another picture", [&] { io->SetAttachedPixolan(nullptr); }},
        {"a list that needs a password itself",
         [&] {
             TPXMultiBitmap list;
             // Needs a password on this thread while the component's load needs one too.
             EXPECT_TRUE(list.LoadFromFile(TestData("archives/locked.zip")));
             io->WaitThreads(false);
         }},
    };
    for (const auto& [name, wait] : waits) {
        SCOPED_TRACE(name);
        SetLastArchivePassword({});
        int asked = 0;
        PXGlobalSettings().OnPassword = [&](void*, const QString&, TIOFileType, QString& password,
                                            bool& handled) {
            ++asked;
            EXPECT_EQ(QThread::currentThread(), qApp->thread());
            // Null while the component is being destroyed, because reset() clears the pointer
            // before it deletes the object.
            if (io)
                io->WaitThreads(false); // returns at once, as the work is waiting for this handler
            password = "open";
            handled = true;
        };
        view = std::make_unique<TFakeView>();
        io = std::make_unique<TPixolanIO>();
        io->SetAttachedPixolan(view.get());
        io->AsyncMode = true;
        io->LoadFromFile(TestData("archives/locked.zip"), true);
        wait();
        // Not exactly once, since in the last case two loads need the password.
        EXPECT_GE(asked, 1);
        QCoreApplication::processEvents();
        if (view) {
            EXPECT_FALSE(view->Bitmap.IsEmpty());
        }
        // Ends the component while its view, if there still is one, is alive. The next round
        // replaces the view first.
        io.reset();
    }
}

// The work then goes on without a password.
TEST_F(Async, AHandlerThatIsAskedForAPasswordMayEndWhatNeedsIt) {
    const QScopeGuard forget([] { PXGlobalSettings().OnPassword = nullptr; });
    for (const bool endsView : {false, true})
        for (const bool waits : {false, true}) {
            auto view = std::make_unique<TFakeView>();
            auto io = std::make_unique<TPixolanIO>();
            io->SetAttachedPixolan(view.get());
            io->AsyncMode = true;
            bool isAsked = false;
            PXGlobalSettings().OnPassword = [&](void*, const QString&, TIOFileType, QString& password,
                                                bool& handled) {
                isAsked = true;
                // Destroys the view or the component in the middle of its own question, then still
                // answers. The answer must not be used for what is gone.
                endsView ? view.reset() : io.reset();
                password = "open";
                handled = true;
            };
            // The second load waits behind the one that asks, so the end has to cope with queued
            // work as well.
            for (int i = 0; i < 2; ++i)
                io->LoadFromFile(TestData("archives/locked.zip"), true);
            if (waits && !endsView) {
                // The handler destroys the component inside this call. The exception tells the
                // caller that it must not touch the component any more.
                EXPECT_THROW(io->WaitThreads(false), EControlDestroyed);
            } else if (waits) {
                io->WaitThreads(false);
            }
            // If nobody waits, the question comes through the event loop.
            while (!isAsked)
                QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
            EXPECT_EQ(io == nullptr, !endsView);
            if (view) {
                EXPECT_TRUE(view->Bitmap.IsEmpty());
            }
        }
}

TEST_F(AsyncForView, EachWorkTellsItsOwnReason) {
    QStringList reasons;
    io.OnFinishWork = [&](void*) { reasons += io.FailureText(); };
    const QStringList missing = {fFolder.filePath("first.png"), fFolder.filePath("second.png")};
    for (const QString& name : missing)
        io.LoadFromFile(name, true);
    // Both loads have failed before the first notice is delivered, so each notice must bring its
    // own text rather than the latest one.
    io.WaitThreads(false);
    QCoreApplication::processEvents();
    ASSERT_EQ(reasons.size(), 2);
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(reasons[i].contains(missing[i])) << reasons[i].toStdString();
}

TEST_F(Async, FollowsAViewThatLoadsInTheBackground) {
    TPixolanIO io;
    io.SetAttachedPixolan(&fView);
    // The view asks for background loading by itself, although AsyncMode of the component is off.
    fView.LoadsAsync = true;
    EXPECT_TRUE(io.LoadFromFile(fRed, true));
    EXPECT_FALSE(io.AsyncMode) << "for this load only";
    io.WaitThreads(false);
    EXPECT_EQ(fView.Bitmap.Width(), 3);
}
