/*
 * Copies the user attributes and the access list of a file to an open descriptor, one by one,
 * without reporting failures.
 */
#include "platform/files/attributes.h"

#include <cstring>
#include <vector>

#include <sys/xattr.h>

namespace pixolan {

void CopyAttributes(const QByteArray& from, int to) {
    std::vector<char> names(64 * 1024);
    ssize_t length = listxattr(from.constData(), names.data(), names.size());
    // Names are separated by zero bytes; a failed listing returns -1, so the loop doesn't start.
    for (ssize_t at = 0; at < length; at += ssize_t(strlen(&names[at])) + 1) {
        const char* name = &names[at];
        if (strncmp(name, "user.", 5) != 0 && strcmp(name, "system.posix_acl_access") != 0)
            continue;
        std::vector<char> value(64 * 1024);
        ssize_t size = getxattr(from.constData(), name, value.data(), value.size());
        if (size >= 0)
            fsetxattr(to, name, value.data(), size_t(size), 0);
    }
}

}
