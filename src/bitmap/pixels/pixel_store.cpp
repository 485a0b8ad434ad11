/*
 * Provides rows of pixels from one of several sources and reduces them to a first row with a
 * signed step, or to a list of fragments. Each function that sets up a source first frees the
 * previous one, except when the same bitmap is set again. Memory, mapping and fragments made here
 * are released by Free, while memory and fragments of a caller are only forgotten.
 */
#include "bitmap/pixels/pixel_store.h"

#include <cstdlib>
#include <utility>

#include <sys/mman.h>
#include <unistd.h>

#include "foundation/pxsettings.h"
#include "foundation/storage/file_buffer.h"
#include "foundation/storage/memory_blocks.h"
#include "platform/files/files.h"
#include "platform/memory.h"

namespace pixolan {

// Refuses empty sizes and products that overflow 64 bits, so `size` counts only when this returns
// true.
static bool CalcSize(int64_t rowLen, int64_t height, int64_t& size) {
    return rowLen > 0 && height > 0 && !__builtin_mul_overflow(rowLen, height, &size);
}

TPixelStore::TPixelStore() = default;

TPixelStore::TPixelStore(TPixelStore&& other) noexcept {
    *this = std::move(other);
}

TPixelStore::~TPixelStore() {
    Free();
}

TPixelStore& TPixelStore::operator=(TPixelStore&& other) noexcept {
    if (this == &other)
        return *this;
    // What this store holds is released before its fields are overwritten; `other` is left empty,
    // so that nothing is freed twice.
    Free();
    fFirstRow = std::exchange(other.fFirstRow, nullptr);
    fRowStep = std::exchange(other.fRowStep, 0);
    fMemory = std::exchange(other.fMemory, nullptr);
    fFile = std::move(other.fFile);
    fMapped = std::exchange(other.fMapped, nullptr);
    fMappedSize = std::exchange(other.fMappedSize, 0);
    fFragments = std::exchange(other.fFragments, {});
    fRowsPerFragment = std::exchange(other.fRowsPerFragment, 0);
    fOwnsFragments = std::exchange(other.fOwnsFragments, false);
    fBitmap = std::exchange(other.fBitmap, nullptr);
    return *this;
}

void TPixelStore::Free() {
    FreeMemBlockAndNil(fMemory);
    if (fOwnsFragments)
        for (uint8_t* fragment : fFragments)
            FreeMemBlock(fragment);
    // From here on the list may hold a caller's blocks, so the ownership flag has to be cleared
    // together with it.
    fFragments.clear();
    fOwnsFragments = false;
    if (fMapped)
        munmap(fMapped, size_t(fMappedSize));
    fMapped = nullptr;
    fFile.reset();
    fBitmap.reset();
    fFirstRow = nullptr;
    fRowStep = 0;
}

void TPixelStore::LayRows(uint8_t* memory, int64_t rowLen, int height, TRowOrder order) {
    // Bottom-up, 3 rows of 100 bytes begin at memory + 200 with a step of -100, so row 2 lies at
    // memory + 0.
    fFirstRow = order == TRowOrder::TopDown ? memory : memory + (height - 1) * rowLen;
    fRowStep = order == TRowOrder::TopDown ? rowLen : -rowLen;
}

bool TPixelStore::AllocateMemory(int64_t rowLen, int height, TRowOrder order) {
    Free();
    int64_t size;
    if (!CalcSize(rowLen, height, size))
        return false;
    fMemory = AllocMemBlockOf<uint8_t>(size, true);
    // Fragments are laid top-down whatever `order` says, and FirstRow is then null, so callers
    // have to use Row.
    if (!fMemory)
        return AllocateFragments(rowLen, height);
    LayRows(fMemory, rowLen, height, order);
    return true;
}

// Stores a large image in a few blocks, for address spaces without a gap that is large enough for one.
bool TPixelStore::AllocateFragments(int64_t rowLen, int height) {
    constexpr int64_t SmallestFragment = 10 << 20;
    if (!PXGlobalSettings().AutoFragmentBitmap() || !IsMemoryAvailable(rowLen * height))
        return false;
    // Doubles the number of blocks until all of them can be had: 1000 rows are tried as 4 blocks
    // of 250, then as 8 of 125. Beyond 4 blocks it gives up once a block would be under 10 MB.
    for (int64_t count = 4; count < height; count *= 2) {
        // Rounded up, so that the last rows have a place too: 10 rows in 4 blocks make 3 per
        // block, and row 9 is the first of the last block.
        fRowsPerFragment = int((height + count - 1) / count);
        int64_t size = fRowsPerFragment * rowLen;
        if (size < SmallestFragment && count > 4)
            break;
        // Set before the first block is allocated, so that Free releases an incomplete set before
        // the next try.
        fOwnsFragments = true;
        while (int64_t(fFragments.size()) < count) {
            uint8_t* fragment = AllocMemBlockOf<uint8_t>(size, true);
            if (!fragment)
                break;
            fFragments.push_back(fragment);
        }
        fRowStep = rowLen;
        if (int64_t(fFragments.size()) == count)
            return true;
        Free();
    }
    return false;
}

bool TPixelStore::AllocateFile(int64_t rowLen, int height, TRowOrder order) {
    Free();
    int64_t size;
    if (!CalcSize(rowLen, height, size))
        return false;
    try {
        fFile = std::make_unique<TTemporaryFile>(TemporaryFolder(), "IMG");
        // The open handle keeps the file usable without a name, and its space is given back when
        // the handle is closed.
        fFile->Unlink();
        // Reserves the space, because a disk that fills up later would end the program at a write to the
        // mapping.
        fFile->SetSize(size);
    } catch (const EPlatformError&) {
        fFile.reset();
        return false;
    }
    void* mapped = mmap(nullptr, size_t(size), PROT_READ | PROT_WRITE, MAP_SHARED, fFile->Handle(), 0);
    if (mapped == MAP_FAILED) {
        fFile.reset();
        return false;
    }
    fMapped = mapped;
    fMappedSize = size;
    LayRows(static_cast<uint8_t*>(mapped), rowLen, height, order);
    return true;
}

// Writing to the file shows in the mapped rows because the mapping is shared. The file offset is
// the distance from the start of the mapping, which holds for bottom-up rows too. A failed or
// partial write is made good by copying the whole row.
void TPixelStore::WriteRow(int row, const uint8_t* data, int64_t length) {
    uint8_t* target = Row(row);
    // The first write to a mapped page costs a page fault, which takes longer than the whole copying, so long
    // rows are written to the file. For short rows that doesn't pay, as each call takes as long as a fault.
    constexpr int64_t ShortRow = 512;
    bool isWritten =
        fFile && length > ShortRow &&
        pwrite(fFile->Handle(), data, size_t(length), target - static_cast<uint8_t*>(fMapped)) == length;
    if (!isWritten)
        memcpy(target, data, size_t(length));
}

void TPixelStore::UseBitmap(std::shared_ptr<TBitmap> bitmap) {
    // For the same bitmap only the row pointer and step are read again, which is what FollowBitmap
    // needs.
    if (fBitmap != bitmap) {
        Free();
        fBitmap = std::move(bitmap);
    }
    bool hasRows = fBitmap && !fBitmap->Empty();
    fFirstRow = hasRows ? fBitmap->ScanLine(0) : nullptr;
    fRowStep = hasRows ? fBitmap->RowLen() : 0;
}

void TPixelStore::UseMemory(uint8_t* memory, int64_t rowLen, int height, TRowOrder order) {
    Free();
    LayRows(memory, rowLen, height, order);
}

void TPixelStore::UseFragments(std::span<uint8_t* const> fragments, int rowsPerFragment, int64_t rowLen) {
    Free();
    // Only the pointers are copied; after Free the store doesn't own fragments, so the blocks stay
    // the caller's and must outlive their use here.
    fFragments.assign(fragments.begin(), fragments.end());
    fRowsPerFragment = rowsPerFragment;
    fRowStep = rowLen;
}

}
