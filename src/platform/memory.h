// How much memory this program may use, and the allocation of memory for pictures.
#pragma once

#include <cstdint>
#include <memory>

namespace pixolan {

// In bytes. Both functions respect the limit of the program's control group, which is below the machine's
// memory inside a container.
int64_t TotalMemory();
int64_t AvailableMemory();

// Whether the machine can back an allocation of this size. Linux grants it in any case, and kills the program
// when the pages are touched. Small sizes are granted without asking.
bool IsMemoryAvailable(int64_t bytes);

// Returns a block that begins at a multiple of 64 bytes, or null when the machine can't back it now. Its
// contents are undefined unless `zeroed`.
//
// A large block that is given back is kept for half a minute, for the next picture: fresh pages from the
// system take longer than the decoding, above all on a virtual machine that was idle.
uint8_t* TakeMemory(int64_t bytes, bool zeroed);
void GiveMemoryBack(void* block);
struct TMemoryDeleter {
    void operator()(void* block) const { GiveMemoryBack(block); }
};
using TMemory = std::unique_ptr<uint8_t, TMemoryDeleter>;

// Raises std::bad_alloc unless this much memory could be allocated now. For calls of other libraries that
// silently leave out what they have no memory for.
void RequireMemory(int64_t bytes);

// Returns free memory of the heap to the system after some seconds. For callers that have destroyed many
// small objects at once, as the heap keeps their memory.
void GiveFreeMemoryBackSoon();

// Makes all threads share one heap. Otherwise each gets its own, which keeps up to 64 MB of free memory. Must
// be the first line of a program, before Qt starts threads.
void ShareOneHeap();

// Allows the system to back a large block with pages of 2 MiB, which makes the first writing several times
// faster. For blocks of other libraries that haven't been touched yet.
void PreferLargePages(void* block, int64_t bytes);

}
