/*
 * Reads and writes files and block devices through POSIX handles. A stream keeps its own position
 * in fPosition and passes it to pread and pwrite, so the kernel's offset plays no part. Both
 * directions share one loop, which ends when the bytes are moved, the file ends or the device
 * fails. Read then throws, whereas Write returns a smaller count, which callers must compare with
 * what they asked for.
 */
#include "platform/files/streams.h"

#include <algorithm>
#include <cerrno>

#include "platform/files/native_names.h"
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace pixolan {

static int OpenFlags(TFileMode mode) {
    switch (mode) {
    case fmOpenRead:
        return O_RDONLY;
    case fmOpenReadWrite:
        return O_RDWR;
    case fmCreate:
        return O_RDWR | O_CREAT;
    case fmCreateNew:
        return O_RDWR | O_CREAT | O_EXCL;
    }
    return O_RDONLY;
}

TFileStream::TFileStream(const QString& fileName, TFileMode mode) : fFileName(fileName) {
    // Relies on the order of TFileMode: the creating modes must come after those that open an
    // existing file.
    const char* action = mode >= fmCreate ? "Cannot create" : "Cannot open";
    // Without O_NONBLOCK, opening a pipe waits for its other end for ever.
    fHandle = open(NativeName(fileName).constData(), OpenFlags(mode) | O_CLOEXEC | O_NOCTTY | O_NONBLOCK,
                   mode == fmCreateNew ? 0600 : 0666);
    if (fHandle < 0)
        throw EFileError(action, fileName);
    // Asks the open handle, not the name, so the answer belongs to the very file that was opened.
    // Truncation waits for it.
    struct stat status;
    int reason = 0;
    if (fstat(fHandle, &status) != 0)
        reason = errno;
    else if (!S_ISREG(status.st_mode) && !S_ISBLK(status.st_mode))
        reason = S_ISDIR(status.st_mode) ? EISDIR : EINVAL;
    else if (mode == fmCreate && S_ISREG(status.st_mode) && ftruncate(fHandle, 0) != 0)
        reason = errno;
    if (reason != 0) {
        // The reason is saved before this, as close may change errno.
        close(fHandle);
        throw EFileError(action, fileName, reason);
    }
}

TFileStream::~TFileStream() {
    close(fHandle);
}

namespace {

struct TTransfer {
    int64_t Done = 0;
    int Reason = 0; // a value of errno when the device has failed
};

}

// pread and pwrite take at most 2 GiB at once and may be interrupted.
template <typename Byte, typename Call>
static TTransfer TransferAll(Call call, int handle, Byte* buffer, int64_t count, int64_t position) {
    TTransfer transfer;
    while (transfer.Done < count) {
        const ssize_t part =
            call(handle, buffer + transfer.Done, size_t(count - transfer.Done), position + transfer.Done);
        if (part < 0 && errno == EINTR)
            continue;
        if (part < 0)
            transfer.Reason = errno;
        // Zero means the end of the file, not a failure: asked for 100 bytes with 60 left, the
        // loop gets 60, then 0, and Done is 60.
        if (part <= 0)
            break;
        transfer.Done += part;
    }
    return transfer;
}

int64_t TFileStream::Read(void* buffer, int64_t count) {
    const TTransfer read = TransferAll(pread, fHandle, static_cast<uint8_t*>(buffer), count, fPosition);
    if (read.Reason != 0)
        throw EFileError("Cannot read", fFileName, read.Reason);
    fPosition += read.Done;
    return read.Done;
}

int64_t TFileStream::Write(const void* buffer, int64_t count) {
    const TTransfer written =
        TransferAll(pwrite, fHandle, static_cast<const uint8_t*>(buffer), count, fPosition);
    fPosition += written.Done;
    return written.Done;
}

void TFileStream::SetPosition(int64_t position) {
    if (position < 0)
        throw EStreamError("Stream position out of range");
    fPosition = position;
}

int64_t TFileStream::Size() const {
    // `lseek` also works for a disk, whose status has no size.
    return std::max<int64_t>(lseek(fHandle, 0, SEEK_END), 0);
}

void TFileStream::SetSize(int64_t size) {
    // Growing from 100 to 250 bytes reserves 150 at offset 100. posix_fallocate returns its error
    // instead of setting errno.
    int64_t before = Size();
    if (size <= before) {
        if (ftruncate(fHandle, size) != 0)
            throw EFileError("Cannot resize", fFileName);
    } else if (int reason = posix_fallocate(fHandle, before, size - before)) {
        // Gives back what was reserved before the disk was full.
        bool isCut = ftruncate(fHandle, before) == 0;
        throw EFileError("Cannot resize", fFileName, isCut ? reason : errno);
    }
    // A position of 80 becomes 50 when the new size is 50.
    fPosition = std::min(fPosition, size);
}

void TFileStream::Sync() {
    if (fsync(fHandle) != 0)
        throw EFileError("Cannot write", fFileName);
}

}
