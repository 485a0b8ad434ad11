// Simulates memory that is used up at a certain moment, for the tests of what ends early. Not available with
// the sanitizers, which have allocators of their own.
#pragma once

#include <cstddef>

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define PIXOLAN_MISSING_BLOCK

// While the object lives, this program gets `before` blocks of at least `size` bytes, but not the next
// `missing` ones.
class TMissingBlock {
public:
    TMissingBlock(int before, size_t size, int missing = 1);
    ~TMissingBlock();
};

#endif
