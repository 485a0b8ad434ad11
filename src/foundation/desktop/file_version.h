// Tells whether two open files are the same one, with the same bytes.
#pragma once

#include <array>
#include <optional>

#include <sys/stat.h>

#include "platform/files/streams.h"

namespace pixolan {

// Changes when somebody writes to the file, and when another file takes its name.
using TFileVersion = std::array<int64_t, 7>;

inline std::optional<TFileVersion> VersionOf(const TFileStream& file) {
    struct stat facts;
    if (fstat(file.Handle(), &facts) != 0)
        return std::nullopt;
    return TFileVersion{int64_t(facts.st_dev), int64_t(facts.st_ino), facts.st_size,
                        facts.st_mtim.tv_sec,  facts.st_mtim.tv_nsec, facts.st_ctim.tv_sec,
                        facts.st_ctim.tv_nsec};
}

}
