// Work on several threads at once.
#pragma once

#include <exception>
#include <functional>
#include <list>
#include <thread>

namespace pixolan {

// Returns the number of physical cores, at least 1. It is measured once; the settings' DefaultCoresCount
// overrides it.
int GetProcessorCoreCount();

// Returns into how many bands an operation on an image of this size should be divided: 1 below the settings'
// ImageProcThreadsMinSize.
int GetImageProcThreadCount(int width, int height);

// Runs `work` for the rows 0 to `height` - 1, divided into GetImageProcThreadCount bands. Band 0 runs on the
// calling thread, so report progress only there. Returns when all bands are done, and then rethrows the first
// exception of any band.
using TPXBandWork = std::function<void(int band, int firstRow, int endRow)>;
void RunInBands(int width, int height, const TPXBandWork& work);

// Does the same with a number of bands that the caller has chosen. There are never more bands than rows.
void RunInBandCount(int bands, int rows, const TPXBandWork& work);

// The threads of one operation. Each may write only what no other thread reads or writes.
class TPXThreadPool {
public:
    TPXThreadPool() = default;
    ~TPXThreadPool();
    TPXThreadPool(const TPXThreadPool&) = delete;
    TPXThreadPool& operator=(const TPXThreadPool&) = delete;

    // Starts the work on a new thread, or runs it on the calling one when the system grants no more threads.
    void Add(std::function<void()> work);
    // Waits for all work, then rethrows the first exception, in the order in which the work was added.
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
