// Many images in one store, on disk or in memory, of which a few at a time are in use.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "bitmap/pxxBitmaps.h"
#include "foundation/storage/file_buffer.h"

namespace pixolan {

// An image is identified by a handle, which stays valid until the image is deleted. Operations may come from
// several threads, except where noted.
class TPXVirtualImageList {
public:
    struct TImage;
    using THandle = TImage*;

    // `descriptor` is the beginning of the temporary file's name.
    TPXVirtualImageList(const QString& descriptor, bool useDisk);
    ~TPXVirtualImageList();
    TPXVirtualImageList(const TPXVirtualImageList&) = delete;
    TPXVirtualImageList& operator=(const TPXVirtualImageList&) = delete;

    // ---- Adding: null when there is no room ----

    THandle AddBlankImage(int width, int height, TPXPixelFormat format, bool hasAlpha); // all zeros
    THandle AddPXBitmap(TPXBaseBitmap& bitmap);
    THandle AddBitmap(TBitmap& bitmap);
    THandle AddBitmapRect(TBitmap& bitmap, int x, int y, int width, int height); // without alpha
    // Enlarges the store once for many images.
    void PrepareSpaceFor(int width, int height, int bitCount, int imageCount);

    // ---- Reading and changing ----

    // Lends an image. The bitmap belongs to the list, and must be returned as often as it was lent. Returns
    // null when the image can't be read.
    TPXBitmap* GetBitmap(THandle image);
    // A changed bitmap is stored, even when its size or format is now different. Raises std::bad_alloc when
    // there is no room for it, and EStreamError when the disk fails; the image then stays as it was stored.
    void ReleaseBitmap(TPXBitmap* bitmap, bool changed);
    void ReleaseBitmapByImage(THandle image, bool changed);
    THandle FindLentImage(const TPXBitmap* bitmap) const; // null when the bitmap isn't lent
    bool IsLent(THandle image) const;
    void CopyToPXBitmap(THandle image, TPXBitmap& bitmap);
    void CopyFromPXBitmap(THandle image, TPXBitmap& bitmap); // raises as ReleaseBitmap does

    int GetImageWidth(THandle image);
    int GetImageHeight(THandle image);
    int GetImageBitCount(THandle image);
    TPXPixelFormat GetImagePixelFormat(THandle image);
    // Returns the rows for reading, valid until the next operation on the list, or null when they can't be
    // read. Rows are padded to 32 bits.
    const uint8_t* GetImageBits(THandle image, TPXBitmapOrigin& origin);
    const TRGB* GetImagePalette(THandle image); // null also without a palette
    // Also returns null when the alpha is 255 everywhere.
    const uint8_t* GetAlphaBits(THandle image, TPXBitmapOrigin& origin);
    int64_t GetImageFilePos(THandle image) const;

    // ---- The list ----

    int ImageCount();
    THandle GetImageFromIndex(int index); // null outside the list
    int FindImageIndex(THandle image);    // -1 when it is not there
    // Only a hash of the text is kept, so another text may find the image too.
    void SetImageIdentifier(THandle image, const QString& value);
    THandle GetImageByIdentifier(const QString& value);
    void Delete(THandle image);

    // How many images GetImageBits and similar functions keep in memory.
    int MaxImagesInMemory() const { return fMaxImagesInMemory; }
    void SetMaxImagesInMemory(int value) { fMaxImagesInMemory = value; }

    // Must not run together with other operations. Doesn't include changes of bitmaps that are still lent.
    void SaveToStream(TStream& stream, const TPXProgressEvent& onProgress = {}, void* sender = nullptr);
    // Returns false, with the list unchanged, for a stream that holds no list. Handles of earlier images are
    // invalid afterwards.
    bool LoadFromStream(TStream& stream, const TPXProgressEvent& onProgress = {}, void* sender = nullptr);

private:
    struct TLoan;

    bool SetStoreSize(int64_t size);
    int64_t Reserve(int64_t size); // the position, -1 without room
    void GiveBack(int64_t position, int64_t size);
    THandle Add(const TImage& image);
    void Write(const TImage& image, TPXBaseBitmap& bitmap);
    void Read(const TImage& image, TPXBitmap& bitmap);
    const uint8_t* View(TImage& image);
    void DropView(TImage& image);
    TLoan* FindLoan(const TImage* image) const;
    void EndLoan(const TLoan* loan);

    mutable std::recursive_mutex fLock;
    QString fDescriptor;
    bool fUseDisk;
    std::unique_ptr<TPXFileBuffer> fStore;
    int64_t fAllocationBlock; // the step by which the store grows
    int64_t fLastImageSize = 0;
    int64_t fUsed = 0;                      // the store is free from here on
    std::map<int64_t, int64_t> fFreeBlocks; // position and size; before `fUsed`, never side by side
    int fMaxImagesInMemory = 10;
    std::vector<std::unique_ptr<TImage>> fImages;
    std::vector<TImage*> fViewed; // the last used at the end
    std::vector<std::unique_ptr<TLoan>> fLoans;
};

}
