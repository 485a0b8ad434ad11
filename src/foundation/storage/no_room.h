// The errors for a lack of room for pictures, in memory or in the temporary folder.
#pragma once

#include <cerrno>
#include <new>

#include "foundation/storage/file_buffer.h"

namespace pixolan {

// For callers, this is the same as too little memory.
class ENoRoomOnDisk : public std::bad_alloc {
public:
    const char* what() const noexcept override { return fError.what(); }

private:
    const EFileError fError{"Cannot write", TemporaryFolder(), ENOSPC};
};

[[noreturn]] inline void RaiseNoRoom(bool isOnDisk) {
    if (isOnDisk)
        throw ENoRoomOnDisk();
    throw std::bad_alloc();
}

}
