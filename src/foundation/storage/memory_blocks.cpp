#include "foundation/storage/memory_blocks.h"

#include <cstdlib>

#include "platform/memory.h"

namespace pixolan {

// The address that the heap gave stands just before the block.
static constexpr int64_t Overhead = int64_t(sizeof(void*)) + MemBlockAlignment - 1;
static constexpr int64_t ReadableBehindEnd = 64;
static constexpr int64_t AlwaysZeroedFrom = 1 << 20;

void* AllocMemBlock(int64_t size, bool zeroed) {
    int64_t total;
    if (size < 0 || __builtin_add_overflow(size, Overhead + ReadableBehindEnd, &total) ||
        !IsMemoryAvailable(total))
        return nullptr;
    bool zero = zeroed || size >= AlwaysZeroedFrom;
    void* start = zero ? calloc(size_t(total), 1) : malloc(size_t(total));
    if (!start)
        return nullptr;
    PreferLargePages(start, total);
    uintptr_t block = (uintptr_t(start) + Overhead) / MemBlockAlignment * MemBlockAlignment;
    reinterpret_cast<void**>(block)[-1] = start;
    return reinterpret_cast<void*>(block);
}

void FreeMemBlock(void* block) {
    if (block)
        free(static_cast<void**>(block)[-1]);
}

}
