// A memory that is used up at some moment, for the tests of what ends early. The sanitizers have their own.
#pragma once

#include <cstddef>

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define PIXOLAN_MISSING_BLOCK

// While it lives, this program gets `before` blocks of at least `size` bytes, and then not the next ones.
class TMissingBlock {
public:
    TMissingBlock(int before, size_t size, int missing = 1);
    ~TMissingBlock();
};

#endif
