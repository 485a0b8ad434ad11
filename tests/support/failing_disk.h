// A disk with a bad place, for the tests of loading and editing.
#pragma once

#include <cstdint>

#include <sys/types.h>

class QString;

// While it lives, this program can't read one byte of a file: every read that asks for it fails with EIO.
class TFailingDisk {
public:
    // With `times`, the place recovers after so many failures.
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
