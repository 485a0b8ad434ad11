/*
 * Counts the objects of each thread, and lets `Finish` flush the whole file system that holds a
 * folder; the destructor only lowers the count, so nothing is synced here unless `Finish` is
 * called.
 */
#include "platform/files/sync_together.h"

#include <cerrno>

#include <fcntl.h>
#include <unistd.h>

#include "platform/errors.h"
#include "platform/files/native_names.h"
#include "platform/files/streams.h"

namespace pixolan {

// A count instead of a flag, so that objects can be nested.
static thread_local int gWaiting = 0;

TSyncTogether::TSyncTogether() {
    ++gWaiting;
}

TSyncTogether::~TSyncTogether() {
    --gWaiting;
}

bool TSyncTogether::IsWaitedFor() {
    return gWaiting > 0;
}

void TSyncTogether::Finish(const QString& folder) {
    const int handle = open(NativeName(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    // Kept before `close`, which may change `errno`.
    const int reason = handle >= 0 && syncfs(handle) == 0 ? 0 : errno;
    if (handle >= 0)
        close(handle);
    if (reason != 0)
        throw EFileError("Cannot write", folder, reason);
}

}
