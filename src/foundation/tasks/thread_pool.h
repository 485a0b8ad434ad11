// Work on several threads at once.
#pragma once

#include <exception>
#include <functional>
#include <list>
#include <thread>

namespace pixolan {

// The physical cores, at least 1. Measured once; the settings' DefaultCoresCount overrides it.
int GetProcessorCoreCount();

// How many bands an operation on an image of this size is worth: 1 below the settings'
// ImageProcThreadsMinSize.
int GetImageProcThreadCount(int width, int height);

// Runs `work` for the rows 0 to `height` - 1, divided into as many bands as the size is worth. The first band
// runs on the calling thread, so report progress when `band` is 0 only. Returns when all are done, and then
// rethrows the first exception of any band.
using TPXBandWork = std::function<void(int band, int firstRow, int endRow)>;
void RunInBands(int width, int height, const TPXBandWork& work);

// The same for a number of bands that the caller has chosen; there are never more than rows.
void RunInBandCount(int bands, int rows, const TPXBandWork& work);

// Threads of one operation. Each may write only what no other reads or writes.
class TPXThreadPool {
public:
    TPXThreadPool() = default;
    ~TPXThreadPool();
    TPXThreadPool(const TPXThreadPool&) = delete;
    TPXThreadPool& operator=(const TPXThreadPool&) = delete;

    // Starts the work on a thread of its own; on the calling one when the system grants no more.
    void Add(std::function<void()> work);
    // Waits for all work, then rethrows the exception of the first that had one, in the order added.
    void Join();

private:
    struct TWorker {
        std::function<void()> Work;
        std::exception_ptr Error;
        std::thread Thread;
    };
    static void Run(TWorker& worker);
    void WaitForAll();

    std::list<TWorker> fWorkers;
};

}
