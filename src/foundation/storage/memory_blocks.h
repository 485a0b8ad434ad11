// Large raw buffers for pixels.
#pragma once

#include <cstdint>
#include <memory>

namespace pixolan {

// Blocks begin at a multiple of 64 bytes and may be read up to 64 bytes behind their end.
inline constexpr int MemBlockAlignment = 64;

// Returns a block of exactly `size` bytes, or null when the machine can't back it now. Blocks of 1 MiB or
// more are always zeroed, smaller ones only with `zeroed`. The caller frees the block with FreeMemBlock.
void* AllocMemBlock(int64_t size, bool zeroed = false);
void FreeMemBlock(void* block);

// Frees the block and clears the pointer to it.
template <typename T>
void FreeMemBlockAndNil(T*& block) {
    FreeMemBlock(block);
    block = nullptr;
}

struct TPXMemBlockDeleter {
    void operator()(void* block) const { FreeMemBlock(block); }
};

// A block that frees itself: `TPXMemBlock rows(AllocMemBlockOf<uint8_t>(size));`
using TPXMemBlock = std::unique_ptr<uint8_t[], TPXMemBlockDeleter>;

template <typename T>
T* AllocMemBlockOf(int64_t count, bool zeroed = false) {
    int64_t size;
    return __builtin_mul_overflow(count, int64_t(sizeof(T)), &size)
               ? nullptr
               : static_cast<T*>(AllocMemBlock(size, zeroed));
}

}
