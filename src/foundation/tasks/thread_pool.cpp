#include "foundation/tasks/thread_pool.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <exception>
#include <memory>
#include <mutex>
#include <vector>

#include <QThreadPool>

#include "foundation/pxsettings.h"

namespace pixolan {

int GetProcessorCoreCount() {
    return PXGlobalSettings().CoreCount();
}

int GetImageProcThreadCount(int width, int height) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    if (int64_t(width) * height < settings.ImageProcThreadsMinSize())
        return 1;
    return std::min(settings.ImageProcMaxThreads(), GetProcessorCoreCount());
}

void RunInBands(int width, int height, const TPXBandWork& work) {
    RunInBandCount(GetImageProcThreadCount(width, height), height, work);
}

namespace {

// The bands of one operation. A thread that starts late finds none left, so nobody waits for it to start.
class TBands {
public:
    TBands(int count, int rows, const TPXBandWork& work)
        : fWork(work), fRows(rows), fErrors(size_t(count)), fLeft(count) {}

    void Run(int band) {
        const auto firstRow = [&](int of) { return int(int64_t(fRows) * of / std::ssize(fErrors)); };
        try {
            fWork(band, firstRow(band), firstRow(band + 1));
        } catch (...) {
            fErrors[size_t(band)] = std::current_exception();
        }
        const std::lock_guard lock(fMutex);
        if (--fLeft == 0)
            fIsDone.notify_one();
    }
    void RunThoseLeft() {
        for (int band = fNext++; band < std::ssize(fErrors); band = fNext++)
            Run(band);
    }
    void Join() {
        std::unique_lock lock(fMutex);
        fIsDone.wait(lock, [&] { return fLeft == 0; });
        for (const std::exception_ptr& error : fErrors)
            if (error)
                std::rethrow_exception(error);
    }

private:
    const TPXBandWork& fWork; // belongs to the caller, who waits for all bands
    const int fRows;
    std::vector<std::exception_ptr> fErrors; // of each band
    std::atomic<int> fNext = 1;              // band 0 is the caller's
    std::mutex fMutex;
    std::condition_variable fIsDone;
    int fLeft;
};

}

// Starting a thread takes longer than the work on a small picture, so all operations share these.
static QThreadPool& BandThreads() {
    static QThreadPool threads;
    return threads;
}

void EndBandThreads() {
    BandThreads().waitForDone();
}

void RunInBandCount(int bands, int rows, const TPXBandWork& work) {
    if (rows <= 0)
        return;
    bands = std::clamp(bands, 1, rows);
    if (bands == 1)
        return work(0, 0, rows);
    const auto all = std::make_shared<TBands>(bands, rows, work);
    try {
        for (int band = 1; band < bands; ++band)
            BandThreads().start([all] { all->RunThoseLeft(); });
    } catch (const std::bad_alloc&) {
        // The calling thread does their work, too.
    }
    all->Run(0);
    all->RunThoseLeft();
    all->Join();
}

}
