/*
 * Tests the memory blocks, the file buffer, temporary files and the division of work into bands.
 * Freed blocks are kept for reuse, so the memory tests look at stale content, at locks across a
 * fork and at giving kept blocks up when addresses run short. The buffer tests run twice, on disk
 * and in memory, and reach the bytes through mapped views that are written back when closed. The
 * thread tests rest on one rule: the caller works too, so bands finish even if no other thread is
 * free or can be created.
 */
#include <atomic>
#include <cstring>
#include <latch>
#include <thread>

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QThread>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "foundation/definitions/errors.h"
#include "foundation/pxsettings.h"
#include "foundation/storage/file_buffer.h"
#include "foundation/storage/memory_blocks.h"
#include "foundation/tasks/thread_pool.h"
#include "platform/memory.h"

namespace pixolan {

TEST(MemoryBlocks, AreAlignedAndWhole) {
    // The last block gets the memory of the one before.
    for (int64_t size : {0, 1, 5000, 3 << 20, 20 << 20, 18 << 20}) {
        // Size 0 must also give a block, so that null always means failure.
        auto* block = AllocMemBlockOf<uint8_t>(size, true);
        ASSERT_NE(block, nullptr);
        EXPECT_EQ(uintptr_t(block) % MemBlockAlignment, 0u);
        for (int64_t i = 0; i < size; i += 997)
            EXPECT_EQ(block[i], 0);
        // Leaves the block dirty, so that a reused one that isn't cleared fails the zero check in
        // a later round.
        memset(block, 255, size_t(size));
        FreeMemBlockAndNil(block);
        EXPECT_EQ(block, nullptr);
    }
}

TEST(MemoryBlocks, RefuseWhatCannotBeBacked) {
    EXPECT_EQ(AllocMemBlock(TotalMemory()), nullptr);
    EXPECT_EQ(AllocMemBlock(-1), nullptr);
    EXPECT_EQ(AllocMemBlock(INT64_MAX), nullptr);
    // The count fits, but 8 bytes for each element exceed 64 signed bits. This must be refused,
    // not wrapped round to a small size.
    EXPECT_EQ(AllocMemBlockOf<uint64_t>(INT64_MAX / 4), nullptr);
}

// The sanitizers have rules of their own for addresses and for forked processes.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
// The forked process has no other threads, so the locks that they held are never released.
TEST(MemoryBlocks, ServeAForkedProcess) {
    GiveMemoryBack(TakeMemory(8 << 20, false)); // the first block begins the bookkeeping
    std::atomic<bool> isDone = false;
    // Takes and returns blocks without pause, so that many of the forks happen while it holds a
    // lock.
    std::thread other([&] {
        while (!isDone)
            GiveMemoryBack(TakeMemory(8 << 20, false));
    });
    int failed = 0;
    for (int i = 0; i < 50 && !failed; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            // A child that waits for a lock nobody holds is killed after 20 seconds, and waitpid
            // then reports a status other than 0.
            alarm(20);
            // Leaves without the exit handlers and static objects inherited from the test program.
            _exit(TakeMemory(8 << 20, false) ? 0 : 1);
        }
        waitpid(child, &failed, 0);
    }
    // Has to be reached after a failure too, since the thread would otherwise never end. That is
    // why the loop stops by itself and the check comes last.
    isDone = true;
    other.join();
    EXPECT_EQ(failed, 0);
}

TEST(MemoryBlocks, ThatAreKeptGiveWay) {
    GiveMemoryBack(TakeMemory(50 << 20, false));
    QFile pages("/proc/self/statm");
    ASSERT_TRUE(pages.open(QIODevice::ReadOnly));
    rlimit addresses;
    ASSERT_EQ(getrlimit(RLIMIT_AS, &addresses), 0);
    // The first number in statm is the address space in pages. 20 MiB above it is too little for
    // the 60 MiB asked for below, unless the 50 MiB block that was kept is released first. The
    // hard limit stays, so that the old value can be restored.
    const rlimit few{pages.readAll().split(' ')[0].toULong() * 4096 + (20 << 20), addresses.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_AS, &few), 0);
    const TMemory larger(TakeMemory(60 << 20, false));
    // Comes before the check, because a failure message needs memory as well.
    setrlimit(RLIMIT_AS, &addresses);
    EXPECT_NE(larger, nullptr);
}

// As in a container with a limit of processes. The program must also end then.
TEST(Threads, AreNotNeeded) {
    const auto work = [] {
        QFile pages("/proc/self/statm");
        if (!pages.open(QIODevice::ReadOnly))
            std::exit(2);
        // 4 MiB more than is in use now is meant to be too little for the stack of a new thread.
        const rlim_t noStack = pages.readAll().split(' ')[0].toULong() * 4096 + (4 << 20);
        const rlimit few{noStack, noStack};
        setrlimit(RLIMIT_AS, &few);
        alarm(20);
        int done = 0; // all bands run on this thread
        RunInBandCount(4, 4, [&](int, int, int) { ++done; });
        // The exit code tells the outcomes apart: 0 if all bands ran, 1 if some are missing, 2 if
        // the size couldn't be read.
        std::exit(done == 4 ? 0 : 1);
    };
    // This style starts the test program afresh for the child, so no pool threads exist yet when
    // the limit is set.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(work(), testing::ExitedWithCode(0), "Thread creation error");
}
#endif

// Runs each test with the buffer on disk (true) and in memory (false). The temporary path points
// to a folder of its own, so Files() shows whatever a store leaves there.
class TStore : public testing::TestWithParam<bool> {
protected:
    void SetUp() override { PXGlobalSettings().SetTempPath(fFolder.path()); }
    void TearDown() override { PXGlobalSettings().SetTempPath({}); }
    QStringList Files() const {
        return QDir(fFolder.path()).entryList(QDir::Files | QDir::Hidden | QDir::System);
    }
    void Put(TPXFileBuffer& store, int64_t position, const QByteArray& bytes) {
        uint8_t* view = store.Map(position, bytes.size(), {pxdWrite});
        memcpy(view, bytes.constData(), size_t(bytes.size()));
        store.UnMap(view);
    }
    QByteArray Get(TPXFileBuffer& store, int64_t position, int64_t size) {
        uint8_t* view = store.Map(position, size, {pxdRead});
        // The bytes are copied out, because the view is invalid after UnMap.
        QByteArray bytes(reinterpret_cast<char*>(view), size);
        store.UnMap(view);
        return bytes;
    }

    QTemporaryDir fFolder;
};
INSTANTIATE_TEST_SUITE_P(DiskAndMemory, TStore, testing::Bool());

TEST_P(TStore, ViewsAreWrittenBackWhenClosed) {
    TPXFileBuffer store;
    ASSERT_TRUE(store.AllocateFile(100, "IMG", GetParam()));
    // Even on disk, the folder shows no file while the store is open.
    EXPECT_EQ(Files(), QStringList());
    Put(store, 10, "hello");
    EXPECT_EQ(Get(store, 8, 9), QByteArray("\0\0hello\0\0", 9));

    uint8_t* readOnly = store.Map(10, 5, {pxdRead});
    // A view for reading is a copy, so this change is dropped when it closes.
    readOnly[0] = 'J';
    store.UnMap(readOnly);
    EXPECT_EQ(Get(store, 10, 5), "hello");

    // Views are closed from the last to the first, so the one opened first is written last.
    store.Map(10, 1, {pxdWrite})[0] = 'B';
    store.Map(10, 1, {pxdWrite})[0] = 'C';
    store.UnMapAll();
    EXPECT_EQ(Get(store, 10, 5), "Bello");

    // Beyond the end, a view has zeros and never the former content of the heap.
    EXPECT_EQ(Get(store, 98, 2000), QByteArray(2000, '\0'));
    // An address that belongs to no view is refused.
    EXPECT_THROW(store.UnMap(this), EPXException);

    // Shrinking to 12 cuts off the two "l" at 12 and 13. After growing again they must be zeros,
    // not the old bytes.
    store.ReAllocateFile(12);
    store.ReAllocateFile(14);
    TMemoryStream copy;
    // -1 copies up to the end, here 14 - 10 = 4 bytes.
    store.CopyTo(copy, 10, -1);
    EXPECT_EQ(copy.Bytes(), QByteArray("Be\0\0", 4));

    TPXFileBuffer other;
    // The other store is of the opposite kind, so the two runs copy from disk to memory and back.
    // The byte keeps its position 10.
    ASSERT_TRUE(other.AllocateFile(14, "", !GetParam()));
    store.CopyTo(other, 10, 1);
    EXPECT_EQ(Get(other, 9, 3), QByteArray("\0B\0", 3));
    store.DeAllocate();
    EXPECT_FALSE(store.IsAllocated());
}

TEST_P(TStore, MissingSpaceIsReportedAtOnce) {
    TPXFileBuffer store;
    ASSERT_TRUE(store.AllocateFile(10, "", GetParam()));
    EXPECT_FALSE(store.AllocateFile(int64_t(1) << 60, "", GetParam()));
    // A failed allocation also gives up the 10 bytes held before.
    EXPECT_FALSE(store.IsAllocated());
    if (GetParam()) {
        PXGlobalSettings().SetTempPath(fFolder.filePath("missing"));
        EXPECT_FALSE(store.AllocateFile(10, "", true));
    }
    EXPECT_EQ(Files(), QStringList());
}

TEST(TemporaryNames, StandInsideTheFolder) {
    QTemporaryDir folder;
    QString name = MakeTempFileName({}, folder.path(), {});
    EXPECT_TRUE(
        QRegularExpression("^" + folder.path() + "/~pxtemp-[0-9A-F]{8}\\.tmp$").match(name).hasMatch());
    {
        TPXTemporaryFileStream kept(name, false);
        // The name is taken, so a second stream can't be created. Its failure must not remove the
        // file either, although it was asked for as one to delete.
        EXPECT_THROW(TPXTemporaryFileStream(name, true), EFileError);
    }
    EXPECT_TRUE(QFile::exists(name));
}

TEST(Threads, BandsCoverAllRowsOnce) {
    // 3 bands don't divide 10 rows evenly, and 50 are more than there are rows.
    for (int bands : {1, 3, 4, 50}) {
        std::vector<int> rows(10);
        std::thread::id firstBand;
        RunInBandCount(bands, 10, [&](int band, int first, int end) {
            if (band == 0)
                firstBand = std::this_thread::get_id();
            for (int row = first; row < end; ++row)
                ++rows[size_t(row)];
        });
        EXPECT_EQ(rows, std::vector<int>(10, 1));
        EXPECT_EQ(firstBand, std::this_thread::get_id());
    }
    RunInBandCount(4, 0, [](int, int, int) { FAIL(); });
}

TEST(Threads, TheFirstErrorArrivesAfterAllBandsEnded) {
    // Two bands throw in each round, the other being band 3. The lower band's error must arrive,
    // whichever was thrown first.
    for (int failing : {0, 2}) {
        std::atomic<int> done = 0;
        try {
            RunInBandCount(4, 4, [&](int band, int, int) {
                if (band == failing || band == 3)
                    throw band;
                // Keeps the two good bands running after the errors. If the call didn't wait for
                // them, `done` would be below 2.
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
                ++done;
            });
            FAIL();
        } catch (int band) {
            EXPECT_EQ(band, failing);
        }
        EXPECT_EQ(done, 2);
    }
}

// The threads are shared, and a long operation may have all of them.
TEST(Threads, BandsDontWaitForOneThatIsFree) {
    const int all = QThread::idealThreadCount() + 1;
    // Opens when all bands of the other thread and this one have arrived. From then on every
    // shared thread is held until `mayEnd` opens.
    std::latch areBusy(all + 1), mayEnd(1);
    std::jthread other([&] {
        RunInBandCount(all, all, [&](int, int, int) {
            areBusy.count_down();
            mayEnd.wait();
        });
    });
    areBusy.arrive_and_wait();
    std::atomic<int> done = 0;
    // These four bands can run nowhere but on this thread, and must not wait for `mayEnd`.
    RunInBandCount(4, 4, [&](int, int, int) { ++done; });
    EXPECT_EQ(done, 4);
    const auto held = std::make_shared<int>();
    TPXThreadPool pool;
    pool.Add([held] {});
    pool.Join();
    // Join must also destroy the work, as it may hold resources the caller expects back.
    EXPECT_EQ(held.use_count(), 1) << "the work is done, but not released";
    // Must come before the end of the test, where the jthread joins and would otherwise wait
    // forever.
    mayEnd.count_down();
}

TEST(Threads, SmallImagesStayOnOne) {
    int before = PXGlobalSettings().DefaultCoresCount();
    PXGlobalSettings().SetDefaultCoresCount(6);
    // 255 * 256 = 65280 pixels are still too few, while 256 * 256 = 65536 are enough for 4
    // threads, in spite of the 6 cores set.
    EXPECT_EQ(GetImageProcThreadCount(255, 256), 1);
    EXPECT_EQ(GetImageProcThreadCount(256, 256), 4);
    // The product is 2^32, which would be 0 in 32 bits and wrongly count as a small image.
    EXPECT_EQ(GetImageProcThreadCount(65536, 65536), 4);
    PXGlobalSettings().SetDefaultCoresCount(before);
}

}
