// Work on several threads at once.
#pragma once

#include <functional>
#include <memory>
#include <vector>

namespace pixolan {

// Returns the number of physical cores, at least 1. It is measured once; the settings' DefaultCoresCount
// overrides it.
int GetProcessorCoreCount();

// Returns into how many bands an operation on an image of this size should be divided: 1 below the settings'
// ImageProcThreadsMinSize. `isQuick` means that a pixel takes about a nanosecond, so that threads only help
// with larger images.
int GetImageProcThreadCount(int width, int height, bool isQuick = false);

// Runs `work` for the rows 0 to `height` - 1, divided into GetImageProcThreadCount bands. Band 0 runs on the
// calling thread, so report progress only there. Returns when all bands are done, and then rethrows the first
// exception of any band.
using TPXBandWork = std::function<void(int band, int firstRow, int endRow)>;
void RunInBands(int width, int height, const TPXBandWork& work);

// Does the same with a number of bands that the caller has chosen. There are never more bands than rows.
void RunInBandCount(int bands, int rows, const TPXBandWork& work);

// The work of one operation, in pieces. Each may write only what no other piece reads or writes.
class TPXThreadPool {
public:
    TPXThreadPool() = default;
    ~TPXThreadPool();
    TPXThreadPool(const TPXThreadPool&) = delete;
    TPXThreadPool& operator=(const TPXThreadPool&) = delete;

    // Hands the piece to the next free thread.
    void Add(std::function<void()> work);
    // Does the pieces that no thread has begun, waits for the others, and then rethrows the first exception,
    // in the order in which the pieces were added.
    void Join();

private:
    struct TPiece;
    void WaitForAll();

    std::vector<std::shared_ptr<TPiece>> fPieces;
};

}
