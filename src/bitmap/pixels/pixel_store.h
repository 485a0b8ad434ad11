// The storage of an image's rows.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/graphics/bitmap.h"

namespace pixolan {

class TTemporaryFile;

enum class TRowOrder : uint8_t { TopDown, BottomUp };

// Rows of equal length: in memory, in a temporary file that is mapped, in a TBitmap, or in memory of the
// caller. The store frees what it owns. Its own rows begin as zeros.
class TPixelStore {
public:
    TPixelStore();
    TPixelStore(TPixelStore&& other) noexcept;
    TPixelStore& operator=(TPixelStore&& other) noexcept;
    ~TPixelStore();

    // These replace what was there. They return false when there is no room; the store is then empty.
    bool AllocateMemory(int64_t rowLen, int height, TRowOrder order);
    bool AllocateFile(int64_t rowLen, int height, TRowOrder order);
    // `bitmap` is null or has the wanted size and format.
    void UseBitmap(std::shared_ptr<TBitmap> bitmap);
    void UseMemory(uint8_t* memory, int64_t rowLen, int height, TRowOrder order);
    void UseFragments(std::span<uint8_t* const> fragments, int rowsPerFragment, int64_t rowLen);
    void Free();

    bool IsEmpty() const { return !fFirstRow && fFragments.empty(); }
    // Null when the rows lie in fragments.
    uint8_t* FirstRow() const { return fFirstRow; }
    int64_t RowStep() const { return fRowStep; }
    uint8_t* Row(int row) const {
        return fFirstRow ? fFirstRow + row * fRowStep
                         : fFragments[row / fRowsPerFragment] + row % fRowsPerFragment * fRowStep;
    }
    void WriteRow(int row, const uint8_t* data, int64_t length);
    const std::shared_ptr<TBitmap>& Bitmap() const { return fBitmap; }
    // Called after the bitmap was changed from outside.
    void FollowBitmap() { UseBitmap(fBitmap); }
    int FragmentsCount() const { return int(fFragments.size()); }

private:
    void LayRows(uint8_t* memory, int64_t rowLen, int height, TRowOrder order);
    bool AllocateFragments(int64_t rowLen, int height);

    uint8_t* fFirstRow = nullptr;
    int64_t fRowStep = 0;
    uint8_t* fMemory = nullptr; // owned
    std::unique_ptr<TTemporaryFile> fFile;
    void* fMapped = nullptr;
    int64_t fMappedSize = 0;
    std::vector<uint8_t*> fFragments;
    int fRowsPerFragment = 0;
    bool fOwnsFragments = false;
    std::shared_ptr<TBitmap> fBitmap;
};

}
