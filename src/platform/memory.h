// How much memory the machine has for this program, and where that of pictures comes from.
#pragma once

#include <cstdint>
#include <memory>

namespace pixolan {

// Bytes. Both count the limit of the program's control group, which is below the machine's inside a
// container.
int64_t TotalMemory();
int64_t AvailableMemory();

// False for an allocation that the machine can't back: Linux grants it all the same and kills the program
// when the pages are touched. Small sizes are granted without asking.
bool IsMemoryAvailable(int64_t bytes);

// Blocks begin at a multiple of 64 bytes, and are null when the machine can't back them now. What they hold
// is left to chance unless `zeroed`.
//
// A large one that is given back stays with the program for half a minute, for the next picture: fresh pages
// of the system take longer than the decoding, above all after a rest on a virtual machine.
uint8_t* TakeMemory(int64_t bytes, bool zeroed);
void GiveMemoryBack(void* block);
struct TMemoryDeleter {
    void operator()(void* block) const { GiveMemoryBack(block); }
};
using TMemory = std::unique_ptr<uint8_t, TMemoryDeleter>;

// After many small things have gone at once: the heap keeps what they took.
void GiveFreeMemoryBackSoon();

// For the first line of a program, before Qt starts threads. Each would get a heap of its own, and each heap
// keeps up to 64 MB of what is free.
void ShareOneHeap();

// For a large block of somebody else's that nobody has touched yet: the system may back it with pages of
// 2 MiB, which makes the first writing several times faster.
void PreferLargePages(void* block, int64_t bytes);

}
