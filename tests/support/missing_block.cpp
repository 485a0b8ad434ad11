#include "support/missing_block.h"

#ifdef PIXOLAN_MISSING_BLOCK

#include <atomic>
#include <cerrno>
#include <cstdint>

static std::atomic<size_t> gSize = SIZE_MAX; // smaller blocks are always available
static std::atomic<int> gBefore = 0, gMissing = 0;

TMissingBlock::TMissingBlock(int before, size_t size, int missing) {
    gBefore = before;
    gMissing = missing;
    gSize = size;
}

TMissingBlock::~TMissingBlock() {
    gSize = SIZE_MAX;
}

static bool IsMissing(size_t size) {
    if (size < gSize || gBefore-- > 0 || gMissing-- <= 0)
        return false;
    errno = ENOMEM;
    return true;
}

// Functions of the program are found before those of the C library, which are also available under these
// names.
extern "C" {
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* block, size_t size);

[[gnu::visibility("default")]] void* malloc(size_t size) {
    return IsMissing(size) ? nullptr : __libc_malloc(size);
}

[[gnu::visibility("default")]] void* calloc(size_t count, size_t size) {
    return size != 0 && IsMissing(count * size) ? nullptr : __libc_calloc(count, size);
}

[[gnu::visibility("default")]] void* realloc(void* block, size_t size) {
    return IsMissing(size) ? nullptr : __libc_realloc(block, size);
}
}

#endif
