/*
 * Takes blocks with 64 spare bytes from the platform's memory functions; a negative or overflowing
 * size gives null instead of a block.
 */
#include "foundation/storage/memory_blocks.h"

#include "platform/memory.h"

namespace pixolan {

void* AllocMemBlock(int64_t size, bool zeroed) {
    constexpr int64_t ReadableBehindEnd = 64, AlwaysZeroedFrom = 1 << 20;
    int64_t total;
    if (size < 0 || __builtin_add_overflow(size, ReadableBehindEnd, &total))
        return nullptr;
    return TakeMemory(total, zeroed || size >= AlwaysZeroedFrom);
}

void FreeMemBlock(void* block) {
    GiveMemoryBack(block);
}

}
