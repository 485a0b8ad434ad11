// Many images in one store, on disk or in memory, of which a few at a time are at hand.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Images are known by a handle, which stays valid until the image is deleted. Operations may come from
// several threads, except those that say otherwise.
class TPXVirtualImageList {
public:
    struct TImage;
    using THandle = TImage*;

    // `descriptor` begins the name of the temporary file.
    TPXVirtualImageList(const QString& descriptor, bool useDisk);
    ~TPXVirtualImageList();
    TPXVirtualImageList(const TPXVirtualImageList&) = delete;
    TPXVirtualImageList& operator=(const TPXVirtualImageList&) = delete;

    // ---- Adding: null when there is no room ----

    THandle AddBlankImage(int width, int height, int bitCount, TPXPixelFormat format, bool hasAlpha,
                          bool mapNow);
    THandle AddPXBitmap(TPXBaseBitmap& bitmap);
    // The same without keeping the image at hand.
    THandle AddPXBitmapNoMap(TPXBaseBitmap& bitmap);
    THandle AddBitmap(TBitmap& bitmap);
    THandle AddBitmapRect(TBitmap& bitmap, int x, int y, int width, int height);
    void PrepareSpaceFor(int width, int height, int bitCount, int imageCount);

    // ---- Reading and changing ----

    // Lends an image: the bitmap belongs to the list and is given back as often as it was lent. Null when the
    // image cannot be read.
    TPXBitmap* GetBitmap(THandle image);
    void ReleaseBitmap(TPXBitmap* bitmap, bool changed);
    void ReleaseBitmapByImage(THandle image, bool changed);
    void CopyToPXBitmap(THandle image, TPXBitmap& bitmap);
    void CopyFromPXBitmap(THandle image, TPXBitmap& bitmap);

    int GetImageWidth(THandle image);
    int GetImageHeight(THandle image);
    int GetImageBitCount(THandle image);
    TPXPixelFormat GetImagePixelFormat(THandle image);
    // Addresses inside the store, valid until the next operation on the list; null when they cannot be had.
    uint8_t* GetImageBits(THandle image, TPXBitmapOrigin& origin);
    TRGB* GetImagePalette(THandle image);
    uint8_t* GetAlphaBits(THandle image,
                          TPXBitmapOrigin& origin); // null also when the alpha is 255 everywhere
    int64_t GetImageFilePos(THandle image) const;

    // ---- The list ----

    int ImageCount();
    THandle GetImageFromIndex(int index); // null for -1
    int FindImageIndex(THandle image);    // -1 when it is not there
    void SetImageIdentifier(THandle image, const QString& value);
    THandle GetImageByIdentifier(const QString& value);
    void Delete(THandle image);

    int MaxImagesInMemory() const { return fMaxImagesInMemory; }
    void SetMaxImagesInMemory(int value) { fMaxImagesInMemory = value; }

    // Not together with other operations.
    void SaveToStream(TStream& stream, const TPXProgressEvent& onProgress = {}, void* sender = nullptr);
    // False, and an unchanged list, for a stream that holds none.
    bool LoadFromStream(TStream& stream, const TPXProgressEvent& onProgress = {}, void* sender = nullptr);

private:
    struct TFreeBlock {
        int64_t Position;
        int64_t Size;
    };
    struct TLoan;

    std::recursive_mutex fLock;
    std::unique_ptr<TPXFileBuffer> fMemMap;
    QString fDescriptor;
    bool fUseDisk;
    int64_t fSize = 0;
    int64_t fInsPos = 0;
    int64_t fAllocationBlock = 0x40000;
    int64_t fLastVImageSize = 0;
    int fMaxImagesInMemory = 10;
    std::vector<std::unique_ptr<TImage>> fImageInfo;
    std::list<TImage*> fToDiscardList; // images at hand, least recently used first
    std::vector<TFreeBlock> fFreeBlocks;
    std::vector<std::unique_ptr<TLoan>> fBmpToRelease;
};

}
