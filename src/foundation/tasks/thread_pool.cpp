#include "foundation/tasks/thread_pool.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <latch>
#include <utility>

#include <QThreadPool>

#include "foundation/pxsettings.h"

namespace pixolan {

int GetProcessorCoreCount() {
    return PXGlobalSettings().CoreCount();
}

int GetImageProcThreadCount(int width, int height, bool isQuick) {
    constexpr int64_t quickPixels = 1 << 20; // fewer are done before other threads have started
    const TPXGlobalSettings& settings = PXGlobalSettings();
    const int64_t pixels = int64_t(width) * height;
    if (pixels < settings.ImageProcThreadsMinSize() || (isQuick && pixels < quickPixels))
        return 1;
    return std::min(settings.ImageProcMaxThreads(), GetProcessorCoreCount());
}

void RunInBands(int width, int height, const TPXBandWork& work) {
    RunInBandCount(GetImageProcThreadCount(width, height), height, work);
}

void RunInBandCount(int bands, int rows, const TPXBandWork& work) {
    if (rows <= 0)
        return;
    bands = std::clamp(bands, 1, rows);
    auto firstRow = [=](int band) { return int(int64_t(rows) * band / bands); };
    TPXThreadPool pool;
    for (int band = 1; band < bands; ++band)
        pool.Add([=, &work] { work(band, firstRow(band), firstRow(band + 1)); });
    // When this raises, the pool's destructor waits for the other bands.
    work(0, 0, firstRow(1));
    pool.Join();
}

struct TPXThreadPool::TPiece {
    explicit TPiece(std::function<void()> work) : Work(std::move(work)) {}

    // A thread that comes late finds the piece taken, so nobody waits for threads to start.
    void RunUnlessTaken() {
        if (IsTaken.test_and_set())
            return;
        try {
            std::exchange(Work, nullptr)(); // what it holds is released now, not when a thread comes late
        } catch (...) {
            Error = std::current_exception();
        }
        Done.count_down();
    }

    std::function<void()> Work;
    std::exception_ptr Error;
    std::atomic_flag IsTaken;
    std::latch Done{1};
};

// All operations share these threads, as starting one takes longer than the work on a small picture. They are
// never ended: Qt would wait forever for a thread that the system hasn't granted.
static QThreadPool& SharedThreads() {
    static QThreadPool& threads = *[] {
        auto* pool = new QThreadPool;
        pool->setExpiryTimeout(-1);
        return pool;
    }();
    return threads;
}

TPXThreadPool::~TPXThreadPool() {
    WaitForAll();
}

void TPXThreadPool::Add(std::function<void()> work) {
    const auto piece = fPieces.emplace_back(std::make_shared<TPiece>(std::move(work)));
    SharedThreads().start([piece] { piece->RunUnlessTaken(); });
}

void TPXThreadPool::WaitForAll() {
    for (const auto& piece : fPieces)
        piece->RunUnlessTaken();
    for (const auto& piece : fPieces)
        piece->Done.wait();
}

void TPXThreadPool::Join() {
    WaitForAll();
    for (const auto& piece : std::exchange(fPieces, {}))
        if (piece->Error)
            std::rethrow_exception(piece->Error);
}

}
