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

}
