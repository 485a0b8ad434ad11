/*
 * Defines pread for the whole program, so that reads of one byte of one file fail. The constructor
 * puts the object into gDisk, where ReadWithFailures finds it until the destructor clears it, so
 * one object can be in effect at a time.
 */
#include "support/failing_disk.h"

#include <atomic>
#include <cerrno>

#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <QFile>

static std::atomic<TFailingDisk*> gDisk = nullptr;

TFailingDisk::TFailingDisk(const QString& fileName, int64_t place, int times) : fPlace(place), fTimes(times) {
    struct stat status = {};
    stat(QFile::encodeName(fileName).constData(), &status);
    fDevice = status.st_dev;
    fFile = status.st_ino;
    gDisk = this;
}

TFailingDisk::~TFailingDisk() {
    gDisk = nullptr;
}

ssize_t ReadWithFailures(int handle, void* buffer, size_t count, off_t position) {
    TFailingDisk* disk = gDisk;
    struct stat status;
    // With fPlace at 100, four bytes from position 96 can be read, but five fail.
    if (disk && disk->fPlace >= position && disk->fPlace < position + off_t(count) &&
        disk->fFailures < disk->fTimes && fstat(handle, &status) == 0 && status.st_dev == disk->fDevice &&
        status.st_ino == disk->fFile) {
        ++disk->fFailures;
        errno = EIO;
        return -1;
    }
    // Calling pread here would lead back into this function.
    return syscall(SYS_pread64, handle, buffer, count, position);
}

// Functions of the program are found before those of the C library.
extern "C" [[gnu::visibility("default")]] ssize_t pread(int handle, void* buffer, size_t count,
                                                        off_t position) {
    return ReadWithFailures(handle, buffer, count, position);
}
