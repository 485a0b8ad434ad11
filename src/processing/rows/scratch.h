// Memory for intermediate results that are as large as images.
#pragma once

#include <new>
#include <type_traits>

#include "foundation/storage/memory_blocks.h"

namespace pixolan {

// The values aren't initialised. Raises std::bad_alloc if there is no memory.
template <typename T>
class TScratch {
    static_assert(std::is_trivially_destructible_v<T>);

public:
    explicit TScratch(int64_t count) : fBlock(reinterpret_cast<uint8_t*>(AllocMemBlockOf<T>(count))) {
        if (!fBlock)
            throw std::bad_alloc();
    }
    T* Data() { return reinterpret_cast<T*>(fBlock.get()); }
    const T* Data() const { return reinterpret_cast<const T*>(fBlock.get()); }

private:
    TPXMemBlock fBlock;
};

}
