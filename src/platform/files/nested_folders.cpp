/*
 * Walks down the names one folder at a time, with a single open handle as the base for the next
 * `openat` and `mkdirat`, and stops at the first name that can't be entered.
 */
#include "platform/files/nested_folders.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/native_names.h"

namespace pixolan {

qsizetype MakeNestedFolders(const QString& folder, const QStringList& names) {
    constexpr int Flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    qsizetype count = 0;
    int handle = open(NativeName(folder).constData(), Flags);
    while (handle >= 0 && count < names.size()) {
        const QByteArray name = NativeName(names[count]);
        int inner = openat(handle, name.constData(), Flags | O_NOFOLLOW);
        // A link or a file with this name makes `mkdirat` fail too, so `inner` stays negative and
        // the loop ends.
        if (inner < 0 && mkdirat(handle, name.constData(), 0777) == 0)
            inner = openat(handle, name.constData(), Flags | O_NOFOLLOW);
        close(handle);
        handle = inner;
        count += inner >= 0;
    }
    if (handle >= 0)
        close(handle);
    return count;
}

}
