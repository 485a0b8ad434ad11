// How much memory the machine has for this program.
#pragma once

#include <cstdint>

namespace pixolan {

// Bytes. Both count the limit of the program's control group, which is below the machine's inside a
// container.
int64_t TotalMemory();
int64_t AvailableMemory();

// False for an allocation that the machine can't back: Linux grants it all the same and kills the program
// when the pages are touched. Small sizes are granted without asking.
bool IsMemoryAvailable(int64_t bytes);

// For a large block that nobody has touched yet: the system may back it with pages of 2 MiB, which makes the
// first writing to a photograph several times faster.
void PreferLargePages(void* block, int64_t bytes);

}
