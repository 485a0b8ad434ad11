#include "foundation/tasks/thread_pool.h"

#include <algorithm>
#include <system_error>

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

TPXThreadPool::~TPXThreadPool() {
    WaitForAll();
}

void TPXThreadPool::Run(TWorker& worker) {
    try {
        worker.Work();
    } catch (...) {
        worker.Error = std::current_exception();
    }
}

void TPXThreadPool::Add(std::function<void()> work) {
    TWorker& worker = fWorkers.emplace_back(TWorker{std::move(work), nullptr, {}});
    try {
        worker.Thread = std::thread(Run, std::ref(worker));
    } catch (const std::system_error&) {
        Run(worker);
    }
}

void TPXThreadPool::WaitForAll() {
    for (TWorker& worker : fWorkers)
        if (worker.Thread.joinable())
            worker.Thread.join();
}

void TPXThreadPool::Join() {
    WaitForAll();
    std::list<TWorker> done;
    done.swap(fWorkers);
    for (TWorker& worker : done)
        if (worker.Error)
            std::rethrow_exception(worker.Error);
}

}
