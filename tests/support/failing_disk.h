// A disk with a damaged place, for the tests of loading and editing
#pragma once

#include <cstdint>

#include <sys/types.h>

class QString;

// While the object lives, this program can't read one byte of a file: every read that includes it fails with
// EIO.
class TFailingDisk {
public:
    // With `times`, the place can be read again after that many failures.
    TFailingDisk(const QString& fileName, int64_t place, int times = INT32_MAX);
    ~TFailingDisk();

    bool HasFailed() const { return fFailures > 0; }

private:
    friend ssize_t ReadWithFailures(int handle, void* buffer, size_t count, off_t position);

    dev_t fDevice;
    ino_t fFile;
    int64_t fPlace;
    int fTimes;
    int fFailures = 0;
};
