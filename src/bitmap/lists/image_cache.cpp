/*
 * Keeps the pixels of many images in one file buffer and lends them out as bitmaps. Adding an
 * image reserves a range of the store and writes the rows there; reading maps them piece by piece
 * into a bitmap. A lent image has a loan, whose bitmap stands for the image until it is released,
 * and a change reaches the store when it is released as changed. Direct addresses come from views,
 * which are dropped oldest first. Freed ranges are merged and used again. The public methods call
 * each other under fLock, so the lock has to be recursive.
 */
#include "bitmap/lists/image_cache.h"

#include <algorithm>
#include <array>
#include <new>

#include "bitmap/color_profile/icc.h"
#include "foundation/containers/dictionary.h"
#include "foundation/storage/bits.h"
#include "foundation/storage/no_room.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/tasks/progress.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

constexpr int64_t SmallestStore = 0x40000;
// Part of the layout of the store and of streams, as are the offsets in TImage. Another value
// would make saved px8p images unreadable.
constexpr int64_t PaletteSize = 256 * sizeof(TRGB);
// Streams hold the hashes and not the texts, so with another seed saved images could no longer be
// found by their identifier.
constexpr uint32_t HashSeed = 0x9747B28C;
constexpr char Title[] = "VIRTUALIMAGELIST";
// Without the zero at the end, which leaves 16 characters.
constexpr int TitleSize = sizeof Title - 1;
constexpr uint8_t StreamVersion = 1;

// The record of an image in a stream.
struct TStoredRecord {
    int64_t Position;
    int64_t Size;
    uint32_t Address; // used by older versions; 0
    uint8_t IsLent;   // 0
    uint8_t HasAlpha;
    uint8_t Access;
    uint8_t Reserved1;
    int32_t Width;
    int32_t Height;
    int32_t BitCount;
    uint8_t PixelFormat;
    uint8_t Reserved2[3];
    uint32_t Identifier;
    uint32_t Reserved3;
};
// Records are written and read as raw bytes, so the order, the sizes and the reserved fields are
// the stream format itself.
static_assert(sizeof(TStoredRecord) == 48);

}

// The data of an image in the store: its rows, the last one first and padded to 32 bits; the palette of a
// px8p image; for an image with alpha, a byte that is not 0 when all of the alpha is 255, and the rows of the
// alpha in the same order.
struct TPXVirtualImageList::TImage {
    // Add and LoadFromStream fill the fields from here to Position by their order, so new ones
    // belong further down.
    int Width;
    int Height;
    TPXPixelFormat Format;
    bool HasAlpha;
    uint32_t Identifier = 0;
    // Stays -1 until Reserve has found room, which CopyFromPXBitmap uses to tell whether it has.
    int64_t Position = -1;
    // Set exactly while the image is in fViewed. View and DropView change both together.
    const uint8_t* View = nullptr;
    // The properties of a bitmap that aren't in the store.
    TPXTurns Turns = {};
    double Black = 0, White = 0;
    int Contrast = 0;
    std::array<int, 3> Offsets = {}; // red, green, blue
    TPXArrayOfTRGB ColorMap = {};
    std::shared_ptr<const TPXICC> Profile = {};

    void Describe(const TPXBaseBitmap& source) {
        // Other kinds of bitmap don't have these properties, and the defaults stay.
        const auto* bitmap = dynamic_cast<const TPXBitmap*>(&source);
        if (!bitmap)
            return;
        Turns = bitmap->Turns();
        Black = bitmap->BlackValue();
        White = bitmap->WhiteValue();
        Contrast = bitmap->Contrast();
        for (const TPXChannel channel : {pxcRed, pxcGreen, pxcBlue})
            Offsets[channel] = bitmap->GetChannelOffset(channel);
        ColorMap = bitmap->ColorMap();
        const TPXICC* profile = bitmap->ColorProfileOpt();
        if (!profile || !profile->IsValid())
            return;
        // A copy of its own, so later changes to the profile of the bitmap don't reach the stored
        // image. Copies of the TImage share it, which works because it is constant.
        const auto copy = std::make_shared<TPXICC>();
        copy->Assign(*profile);
        Profile = copy;
    }

    // For a px24RGB image of 5 x 2 with alpha, a row takes 15 bytes, padded to 16. The alpha
    // starts at 32 with its one byte, its two rows take 8 bytes each, and the size is 49.
    int64_t RowLen() const { return CalcRowLength(Width, PixelFormatBitCount(Format)); }
    int64_t AlphaRowLen() const { return CalcRowLength(Width, 8); }
    int64_t PaletteOffset() const { return RowLen() * Height; }
    int64_t AlphaOffset() const { return PaletteOffset() + (Format == px8p ? PaletteSize : 0); }
    int64_t Size() const { return AlphaOffset() + (HasAlpha ? AlphaRowLen() * Height + 1 : 0); }

    // Whether the size can be calculated without an overflow.
    bool IsValid() const {
        int64_t size;
        // The sides are checked before the row lengths are calculated from them. The product is at
        // least the size without the palette, and the limit of a quarter leaves ample room for the
        // palette and for adding a position. The test of the format matters for streams, where it
        // comes from a plain byte.
        return Width >= 0 && Height >= 0 && Format <= px32RGB &&
               !__builtin_mul_overflow(RowLen() + AlphaRowLen() + 1, int64_t(Height) + 1, &size) &&
               size < INT64_MAX / 4;
    }
};

// There is one loan for an image however often it is lent, and Count tells how many releases are
// still to come.
struct TPXVirtualImageList::TLoan {
    TImage* Image;
    std::shared_ptr<TPXBitmap> Bitmap = std::make_shared<TPXBitmap>(); // work on it may outlive the image
    int Count = 1;
};

TPXVirtualImageList::TPXVirtualImageList(const QString& descriptor, bool useDisk)
    : fDescriptor(descriptor), fUseDisk(useDisk), fStore(std::make_unique<TPXFileBuffer>()),
      fAllocationBlock(SmallestStore) {
    SetStoreSize(fAllocationBlock);
}

TPXVirtualImageList::~TPXVirtualImageList() {
    // Changes in bitmaps that are still lent are not written to the store.
    while (!fLoans.empty())
        EndLoan(fLoans.back().get());
}

// ---- The store ----

bool TPXVirtualImageList::SetStoreSize(int64_t size) {
    if (!fStore->IsAllocated())
        return fStore->AllocateFile(size, fDescriptor, fUseDisk);
    try {
        fStore->ReAllocateFile(size);
        return true;
    } catch (const EStreamError&) {
        return false;
    }
}

int64_t TPXVirtualImageList::Reserve(int64_t size) {
    // Takes the free block with the lowest position that is large enough. From a block of 50 bytes
    // at 100, a request for 30 gets position 100 and leaves 20 bytes at 130.
    auto block = std::find_if(fFreeBlocks.begin(), fFreeBlocks.end(),
                              [size](const auto& candidate) { return candidate.second >= size; });
    if (block != fFreeBlocks.end()) {
        // These are copies, because erasing the block would end references into it.
        auto [position, room] = *block;
        fFreeBlocks.erase(block);
        if (room > size)
            fFreeBlocks[position + size] = room - size;
        return position;
    }
    // From here on the step is at least as large as the image, so growing the store once is
    // enough. With a store of 262144 bytes, a first image of 1000000 sets the step to 1000000 and
    // the store grows to 1262144.
    if (size > fAllocationBlock)
        fAllocationBlock = size + fLastImageSize;
    fLastImageSize = size;
    // fUsed changes only after this has succeeded, so a failure takes no space.
    if (fUsed + size > fStore->Size() && !SetStoreSize(std::max(fStore->Size(), fUsed) + fAllocationBlock))
        return -1;
    fUsed += size;
    return fUsed - size;
}

// Keeps two rules: free blocks don't touch each other, and none of them ends at fUsed. So one look
// at each neighbor is enough to merge.
void TPXVirtualImageList::GiveBack(int64_t position, int64_t size) {
    if (size == 0)
        return;
    auto next = fFreeBlocks.lower_bound(position);
    if (next != fFreeBlocks.end() && next->first == position + size) {
        size += next->second;
        // The iterator must stay valid, since the block before is found from it.
        next = fFreeBlocks.erase(next);
    }
    if (next != fFreeBlocks.begin()) {
        auto previous = std::prev(next);
        if (previous->first + previous->second == position) {
            position = previous->first;
            size += previous->second;
            fFreeBlocks.erase(previous);
        }
    }
    // Space at the end isn't listed as free but lowers fUsed. With fUsed at 300 and a free block
    // from 100 to 150, giving back 150 to 300 merges both and sets fUsed to 100.
    if (position + size == fUsed)
        fUsed = position;
    else
        fFreeBlocks[position] = size;
}

void TPXVirtualImageList::PrepareSpaceFor(int width, int height, int bitCount, int imageCount) {
    std::lock_guard lock(fLock);
    int64_t size;
    // Only the rows of the pixels are counted. Palettes and alpha come on top, and Reserve
    // enlarges the store for them when needed.
    if (width > 0 && height > 0 && imageCount > 0 &&
        !__builtin_mul_overflow(CalcRowLength(width, bitCount) * height, int64_t(imageCount), &size))
        SetStoreSize(fStore->Size() + size); // without room the images are added as far as they fit
}

// ---- Images in the store ----

static bool HasAlpha(const TPXBaseBitmap& bitmap) {
    auto* image = dynamic_cast<const TPXBitmap*>(&bitmap);
    // Alpha in the fourth byte counts too, since Write stores it as separate rows like a channel.
    return image && (image->HasAlphaChannel() || image->AlphaLocation() == iaRGBA);
}

// Returns how many rows are copied at a time, since there may be no room for a second copy of a large
// picture.
static int RowsAtOnce(int64_t rowLen, int height) {
    constexpr int64_t BytesAtOnce = 1 << 18;
    // Rows of 100000 bytes go two at a time. A row of 300000 gives 0, which is raised to 1 so that
    // the loops advance. The row length must not be 0 and the height must be at least 1.
    return int(std::clamp<int64_t>(BytesAtOnce / rowLen, 1, height));
}

void TPXVirtualImageList::Write(const TImage& image, TPXBaseBitmap& bitmap) {
    int64_t position = image.Position;
    std::vector<uint8_t> rows;
    auto writeRows = [&](const TPXBaseBitmap& source, int64_t rowLen) {
        if (rowLen == 0 || source.Height() == 0)
            return; // cutting a picture may leave an empty one
        const int most = RowsAtOnce(rowLen, source.Height());
        // The zeros fill the padding at the end of each row, which is not among the pixels copied.
        rows.assign(size_t(rowLen * most), 0);
        for (int y = source.Height(); y > 0;) {
            uint8_t* row = rows.data();
            // Rows go from the last to the first. With 5 rows and 2 at a time, the groups are 4
            // and 3, then 2 and 1, then 0 alone, and only the filled part of the buffer is
            // written.
            for (const int end = std::max(y - most, 0); y > end; row += rowLen)
                CopyPixels(source.Scanline(--y), row, source.Width(), source.BitCount());
            fStore->CopyFrom(position, rows.data(), row - rows.data());
            position += row - rows.data();
        }
    };
    writeRows(bitmap, image.RowLen());
    if (image.Format == px8p) {
        fStore->CopyFrom(position, bitmap.GetPaletteBuffer(), PaletteSize);
        position += PaletteSize;
    }
    if (!image.HasAlpha)
        return;
    // The cast holds because HasAlpha is true only for a TPXBitmap, and callers fill the field of
    // the image from it.
    auto& source = static_cast<TPXBitmap&>(bitmap);
    TPXBitmap copy; // for images with alpha in the fourth byte
    // The alpha is moved to a channel in a copy, so the bitmap of the caller keeps its own
    // arrangement.
    if (source.AlphaLocation() == iaRGBA) {
        copy.Assign(source);
        copy.SetAlphaLocation(iaAlphaChannel);
    }
    auto channel = (copy.HasAlphaChannel() ? copy : source).FittedAlphaChannel();
    uint8_t isFull = channel->Full();
    fStore->CopyFrom(position++, &isFull, 1);
    writeRows(*channel, image.AlphaRowLen());
}

void TPXVirtualImageList::Read(const TImage& image, TPXBitmap& bitmap) {
    const auto read = [&](int64_t offset, int64_t size, const auto& take) {
        // Without a view only the piece in question is mapped, so a large image can be read where
        // mapping it as a whole would fail.
        const uint8_t* data =
            image.View ? image.View + offset : fStore->Map(image.Position + offset, size, {pxdRead});
        if (!data)
            throw std::bad_alloc();
        take(data);
        if (!image.View)
            fStore->UnMap(data);
    };
    const auto readRows = [&](int64_t offset, int64_t rowLen, TPXBitmap& target) {
        for (int y = target.Height(); y > 0;) {
            // The end and the size are fixed before reading, because the inner loop counts y down.
            const int end = y - std::min(RowsAtOnce(rowLen, target.Height()), y);
            const int64_t size = (y - end) * rowLen;
            read(offset, size, [&](const uint8_t* rows) {
                for (; y > end; rows += rowLen)
                    CopyPixels(rows, target.Scanline(--y), target.Width(), target.BitCount());
            });
            offset += size;
        }
    };
    // The bitmap may have been used before, and its old alpha must not survive for an image that
    // has none.
    bitmap.SetAlphaLocation(iaAlphaChannel);
    bitmap.RemoveAlphaChannel();
    bool isAllocated = bitmap.Allocate(image.Width, image.Height, image.Format);
    if (isAllocated) {
        readRows(0, image.RowLen(), bitmap);
        if (image.Format == px8p)
            read(image.PaletteOffset(), PaletteSize, [&](const uint8_t* colors) {
                bitmap.SetPaletteEntries({reinterpret_cast<const TRGB*>(colors), 256});
            });
        if (image.HasAlpha && !bitmap.IsAlpha()) {
            // The 1 skips the byte that tells whether all of the alpha is 255.
            readRows(image.AlphaOffset() + 1, image.AlphaRowLen(), *bitmap.AlphaChannel());
            read(image.AlphaOffset(), 1,
                 [&](const uint8_t* isFull) { bitmap.AlphaChannel()->SetFull(*isFull != 0); });
        }
    }
    bitmap.SetTurns(image.Turns);
    bitmap.SetBlackValue(image.Black);
    bitmap.SetWhiteValue(image.White);
    bitmap.SetContrast(image.Contrast);
    for (const TPXChannel channel : {pxcRed, pxcGreen, pxcBlue})
        bitmap.SetChannelOffset(channel, image.Offsets[channel]);
    bitmap.AssignColorMap(image.ColorMap);
    if (image.Profile)
        bitmap.ColorProfile().Assign(*image.Profile);
    else if (bitmap.ColorProfileOpt())
        bitmap.ColorProfile().Clear();
    // PaletteOffset is the length of all rows. When it is 0 there are no pixels to miss, and the
    // bitmap just gets the properties.
    if (!isAllocated && image.PaletteOffset() > 0)
        throw std::bad_alloc();
}

const uint8_t* TPXVirtualImageList::View(TImage& image) {
    if (image.View) {
        // Taken out here and added at the end again, which makes it the most recently used.
        std::erase(fViewed, &image);
    } else {
        while (!fViewed.empty() && int(fViewed.size()) > fMaxImagesInMemory)
            DropView(*fViewed.front());
        // When mapping fails, other views are given up one by one, oldest first, and it is tried
        // again. Null means that it failed with no other view left. Each dropped view ends the
        // addresses handed out for that image.
        while (!(image.View = fStore->Map(image.Position, image.Size(), {pxdRead}))) {
            if (fViewed.empty())
                return nullptr;
            DropView(*fViewed.front());
        }
    }
    fViewed.push_back(&image);
    return image.View;
}

void TPXVirtualImageList::DropView(TImage& image) {
    if (!image.View)
        return;
    fStore->UnMap(image.View);
    image.View = nullptr;
    std::erase(fViewed, &image);
}

// ---- Adding ----

TPXVirtualImageList::THandle TPXVirtualImageList::Add(const TImage& image) {
    // Sizes are calculated without checks after this point, so nothing invalid may enter the list.
    // The pixels are left to the caller.
    if (!image.IsValid())
        return nullptr;
    int64_t position = Reserve(image.Size());
    if (position < 0)
        return nullptr;
    fImages.push_back(std::make_unique<TImage>(image));
    fImages.back()->Position = position;
    return fImages.back().get();
}

TPXVirtualImageList::THandle TPXVirtualImageList::AddBlankImage(int width, int height, TPXPixelFormat format,
                                                                bool hasAlpha) {
    std::lock_guard lock(fLock);
    THandle image = Add({width, height, format, hasAlpha});
    if (!image)
        return nullptr;
    // The space may hold remains of deleted images.
    const std::vector<uint8_t> zeros(size_t(std::min<int64_t>(image->Size(), 1 << 20)));
    // An image of 2.5 MB is cleared in steps of 1, 1 and 0.5 MB. For an empty image the buffer is
    // empty too, but then the loop doesn't run. Blank alpha is 0 throughout, with the first byte
    // saying that it isn't full.
    for (int64_t done = 0; done < image->Size(); done += int64_t(zeros.size()))
        fStore->CopyFrom(image->Position + done, zeros.data(),
                         std::min<int64_t>(int64_t(zeros.size()), image->Size() - done));
    return image;
}

TPXVirtualImageList::THandle TPXVirtualImageList::AddPXBitmap(TPXBaseBitmap& bitmap) {
    std::lock_guard lock(fLock);
    THandle image = Add({bitmap.Width(), bitmap.Height(), bitmap.PixelFormat(), HasAlpha(bitmap)});
    if (!image)
        return nullptr;
    try {
        Write(*image, bitmap);
        image->Describe(bitmap);
        return image;
    } catch (const std::exception&) {
        // The image is in the list before its pixels are written, so it has to be taken out again,
        // which also returns its space.
        Delete(image);
        return nullptr;
    }
}

TPXVirtualImageList::THandle TPXVirtualImageList::AddBitmap(TBitmap& bitmap) {
    TPXBitmap view;
    view.EncapsulateTBitmap(&bitmap);
    return AddPXBitmap(view);
}

TPXVirtualImageList::THandle TPXVirtualImageList::AddBitmapRect(TBitmap& bitmap, int x, int y, int width,
                                                                int height) {
    if (width < 1 || height < 1)
        return nullptr;
    // The corners are inclusive: an x of 10 and a width of 5 give the columns 10 to 14.
    TPXBitmap part(bitmap, {x, y, x + width - 1, y + height - 1});
    // The image is stored without alpha, so the fourth byte is dropped as well.
    if (part.PixelFormat() == px32RGB)
        part.SetPixelFormat(px24RGB);
    part.RemoveAlphaChannel();
    return AddPXBitmap(part);
}

// ---- Lending and copying ----

TPXVirtualImageList::TLoan* TPXVirtualImageList::FindLoan(const TImage* image) const {
    auto found =
        std::find_if(fLoans.begin(), fLoans.end(), [=](const auto& loan) { return loan->Image == image; });
    return found == fLoans.end() ? nullptr : found->get();
}

void TPXVirtualImageList::EndLoan(const TLoan* loan) {
    // Null is allowed, so callers can pass the result of FindLoan directly. Nothing is saved here;
    // that is up to ReleaseBitmap.
    if (loan)
        FreeAfterUse(loan->Bitmap);
    std::erase_if(fLoans, [=](const auto& candidate) { return candidate.get() == loan; });
}

TPXBitmap* TPXVirtualImageList::GetBitmap(THandle image) {
    std::lock_guard lock(fLock);
    if (TLoan* loan = FindLoan(image)) {
        // Everyone who borrows the image gets the same bitmap and sees the changes of the others
        // at once.
        ++loan->Count;
        return loan->Bitmap.get();
    }
    std::unique_ptr<TLoan> loan(new TLoan{image});
    try {
        Read(*image, *loan->Bitmap);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
    // Filling the bitmap is no change by the borrower.
    loan->Bitmap->SetModified(false);
    fLoans.push_back(std::move(loan));
    return fLoans.back()->Bitmap.get();
}

void TPXVirtualImageList::ReleaseBitmap(TPXBitmap* bitmap, bool changed) {
    std::lock_guard lock(fLock);
    // For a bitmap that isn't lent, FindLentImage gives null, which belongs to no loan, and
    // nothing happens.
    TLoan* loan = FindLoan(FindLentImage(bitmap));
    if (!loan)
        return;
    bool isLast = --loan->Count == 0;
    try {
        // Every release with changes writes to the store, not just the last one.
        if (changed)
            CopyFromPXBitmap(loan->Image, *bitmap);
    } catch (...) {
        // The loan ends even when writing fails, because the borrower has given the bitmap back
        // and won't do so again.
        if (isLast)
            EndLoan(loan);
        throw;
    }
    if (isLast)
        EndLoan(loan);
}

void TPXVirtualImageList::ReleaseBitmapByImage(THandle image, bool changed) {
    std::lock_guard lock(fLock);
    if (TLoan* loan = FindLoan(image))
        ReleaseBitmap(loan->Bitmap.get(), changed);
}

TPXVirtualImageList::THandle TPXVirtualImageList::FindLentImage(const TPXBitmap* bitmap) const {
    std::lock_guard lock(fLock);
    auto found = std::find_if(fLoans.begin(), fLoans.end(),
                              [=](const auto& loan) { return loan->Bitmap.get() == bitmap; });
    return found == fLoans.end() ? nullptr : (*found)->Image;
}

bool TPXVirtualImageList::IsLent(THandle image) const {
    std::lock_guard lock(fLock);
    return FindLoan(image) != nullptr;
}

void TPXVirtualImageList::CopyToPXBitmap(THandle image, TPXBitmap& bitmap) {
    std::lock_guard lock(fLock);
    // A lent image is copied from its bitmap, so changes that haven't been released yet are
    // included.
    if (TLoan* loan = FindLoan(image))
        bitmap.AssignEx(*loan->Bitmap, false);
    else
        Read(*image, bitmap);
}

// The old pixels are freed last, because the disk may fail while the new ones are written. They are
// overwritten only when there is no room for both.
void TPXVirtualImageList::CopyFromPXBitmap(THandle image, TPXBitmap& bitmap) {
    std::lock_guard lock(fLock);
    // The identifier stays with the image, whatever its new size and format.
    TImage stored{bitmap.Width(), bitmap.Height(), bitmap.PixelFormat(), HasAlpha(bitmap), image->Identifier};
    stored.Describe(bitmap);
    if (stored.IsValid())
        stored.Position = Reserve(stored.Size());
    // Overwriting needs exactly the same size, so that the ranges of the neighbors stay untouched.
    const bool inPlace = stored.Position < 0 && stored.IsValid() && stored.Size() == image->Size();
    if (inPlace)
        stored.Position = image->Position;
    if (stored.Position < 0)
        RaiseNoRoom(fUseDisk);
    // The view belongs to the old position, and its address would be lost when the record is
    // replaced below.
    DropView(*image);
    const auto giveBack = [&](const TImage& spare) {
        // In place, the old and the new range are the same and still in use, so neither is given
        // back.
        if (!inPlace)
            GiveBack(spare.Position, spare.Size());
    };
    try {
        Write(stored, bitmap);
    } catch (...) {
        // The record of the image hasn't been touched yet, so it still describes the old range.
        giveBack(stored);
        throw;
    }
    // The old range is given back while the record still holds it; the next line replaces it. The
    // handle stays valid, as the object is the same.
    giveBack(*image);
    *image = stored;
}

// ---- Properties of an image ----

int TPXVirtualImageList::GetImageWidth(THandle image) {
    std::lock_guard lock(fLock);
    TLoan* loan = FindLoan(image);
    // The borrower may have resized the bitmap, so while it is lent its own size counts. The
    // height and the pixel format follow the same rule.
    return loan ? loan->Bitmap->Width() : image->Width;
}

int TPXVirtualImageList::GetImageHeight(THandle image) {
    std::lock_guard lock(fLock);
    TLoan* loan = FindLoan(image);
    return loan ? loan->Bitmap->Height() : image->Height;
}

int TPXVirtualImageList::GetImageBitCount(THandle image) {
    return PixelFormatBitCount(GetImagePixelFormat(image));
}

TPXPixelFormat TPXVirtualImageList::GetImagePixelFormat(THandle image) {
    std::lock_guard lock(fLock);
    TLoan* loan = FindLoan(image);
    return loan ? loan->Bitmap->PixelFormat() : image->Format;
}

const uint8_t* TPXVirtualImageList::GetImageBits(THandle image, TPXBitmapOrigin& origin) {
    std::lock_guard lock(fLock);
    // Write stores the last row first. A lent bitmap has its own order of rows, which replaces
    // this below.
    origin = pxboBOTTOMLEFT;
    TLoan* loan = FindLoan(image);
    if (!loan)
        return View(*image);
    origin = loan->Bitmap->Origin();
    return loan->Bitmap->Memory();
}

const TRGB* TPXVirtualImageList::GetImagePalette(THandle image) {
    std::lock_guard lock(fLock);
    if (GetImagePixelFormat(image) != px8p)
        return nullptr;
    if (TLoan* loan = FindLoan(image))
        return loan->Bitmap->PaletteBuffer();
    // This maps the whole image, so it can drop the views of others and end their addresses.
    const uint8_t* data = View(*image);
    return data ? reinterpret_cast<const TRGB*>(data + image->PaletteOffset()) : nullptr;
}

const uint8_t* TPXVirtualImageList::GetAlphaBits(THandle image, TPXBitmapOrigin& origin) {
    std::lock_guard lock(fLock);
    origin = pxboBOTTOMLEFT;
    if (TLoan* loan = FindLoan(image)) {
        TPXBitmap* channel = loan->Bitmap->AlphaChannelOpt();
        if (!channel || channel->Full())
            return nullptr;
        origin = channel->Origin();
        return channel->Memory();
    }
    const uint8_t* data = image->HasAlpha ? View(*image) : nullptr;
    // A first byte other than 0 means that all of the alpha is 255, which is reported as null,
    // just as for a full channel above.
    return data && data[image->AlphaOffset()] == 0 ? data + image->AlphaOffset() + 1 : nullptr;
}

int64_t TPXVirtualImageList::GetImageFilePos(THandle image) const {
    // Good only until the image is changed, since CopyFromPXBitmap usually writes to another
    // range.
    return image->Position;
}

// ---- The list ----

int TPXVirtualImageList::ImageCount() {
    std::lock_guard lock(fLock);
    return int(fImages.size());
}

TPXVirtualImageList::THandle TPXVirtualImageList::GetImageFromIndex(int index) {
    std::lock_guard lock(fLock);
    return index >= 0 && size_t(index) < fImages.size() ? fImages[size_t(index)].get() : nullptr;
}

int TPXVirtualImageList::FindImageIndex(THandle image) {
    std::lock_guard lock(fLock);
    auto found =
        std::find_if(fImages.begin(), fImages.end(), [=](const auto& other) { return other.get() == image; });
    return found == fImages.end() ? -1 : int(found - fImages.begin());
}

void TPXVirtualImageList::SetImageIdentifier(THandle image, const QString& value) {
    std::lock_guard lock(fLock);
    // 0 stands for no identifier. Only the hash is kept, so the text can't be had back.
    image->Identifier = value.isEmpty() ? 0 : MurmurHashString(value, HashSeed);
}

TPXVirtualImageList::THandle TPXVirtualImageList::GetImageByIdentifier(const QString& value) {
    if (value.isEmpty())
        return nullptr;
    std::lock_guard lock(fLock);
    uint32_t identifier = MurmurHashString(value, HashSeed);
    // Hashes are compared, so of several images with the same one, the first in the list is found.
    auto found = std::find_if(fImages.begin(), fImages.end(),
                              [=](const auto& image) { return image->Identifier == identifier; });
    return found == fImages.end() ? nullptr : found->get();
}

void TPXVirtualImageList::Delete(THandle image) {
    std::lock_guard lock(fLock);
    // The search compares addresses without reading the image, so a handle that isn't in the list
    // does no harm here.
    int index = FindImageIndex(image);
    if (index < 0)
        return;
    // The loan, the view and the space are all found through the image, so they go before it is
    // erased. Changes in a lent bitmap are lost.
    EndLoan(FindLoan(image));
    DropView(*image);
    GiveBack(image->Position, image->Size());
    fImages.erase(fImages.begin() + index);
    // With all space given back, the merging in GiveBack has brought fUsed to 0, so the store can
    // shrink to one step.
    if (fImages.empty())
        SetStoreSize(fAllocationBlock);
}

// ---- Streams ----

void TPXVirtualImageList::SaveToStream(TStream& stream, const TPXProgressEvent& onProgress, void* sender) {
    // Addresses from GetImageBits and its relatives end here.
    while (!fViewed.empty())
        DropView(*fViewed.front());
    int count = ImageCount();
    stream.WriteValue(int32_t(TitleSize));
    stream.WriteBuffer(Title, TitleSize);
    stream.WriteValue(StreamVersion);
    stream.WriteValue(int32_t(count));
    // All records come first, then the data in the same order and without gaps. Turns, contrast,
    // profiles and the like are not saved, nor are changes in bitmaps that are still lent.
    for (const auto& image : fImages) {
        TStoredRecord record{};
        record.Position = image->Position;
        record.Size = image->Size();
        record.HasAlpha = image->HasAlpha;
        record.Width = image->Width;
        record.Height = image->Height;
        record.BitCount = PixelFormatBitCount(image->Format);
        record.PixelFormat = image->Format;
        record.Identifier = image->Identifier;
        stream.WriteValue(record);
    }
    int last = -1;
    for (int i = 0; i < count; ++i) {
        // The wider type keeps the product from overflowing. The second of three images reports
        // 100 / 3, which is 33.
        CallProgressEventIfChanged(sender, int(int64_t(i) * 100 / count), last, onProgress);
        const TImage& image = *fImages[size_t(i)];
        if (image.Size() > 0)
            fStore->CopyTo(stream, image.Position, image.Size());
    }
}

bool TPXVirtualImageList::LoadFromStream(TStream& stream, const TPXProgressEvent& onProgress, void* sender) {
    int32_t titleSize, count;
    uint8_t version;
    if (!stream.TryReadValue(titleSize) || titleSize != TitleSize || stream.ReadBytes(TitleSize) != Title ||
        !stream.TryReadValue(version) || !stream.TryReadValue(count))
        return false;
    if (count <= 0)
        return true;

    // Images and store are built apart from the current ones, so each failure below leaves the
    // list unchanged.
    std::vector<std::unique_ptr<TImage>> images;
    int64_t total = 0;
    for (int i = 0; i < count; ++i) {
        TStoredRecord record;
        if (!stream.TryReadValue(record))
            return false;
        // The position is the sum of the sizes so far and not the one in the record, because the
        // data follow without gaps. Sizes of 100 and 50 give the positions 0 and 100.
        TImage image{record.Width,         record.Height,     TPXPixelFormat(record.PixelFormat),
                     record.HasAlpha != 0, record.Identifier, total};
        // The size must match the one calculated from the sides and the format, or the data of the
        // following images would be read from wrong places.
        if (!image.IsValid() || image.Size() != record.Size ||
            __builtin_add_overflow(total, record.Size, &total))
            return false;
        images.push_back(std::make_unique<TImage>(image));
    }
    // Checked before the store is allocated, so a damaged record can't ask for more than the
    // stream holds.
    if (total > stream.Size() - stream.Position())
        return false;

    auto store = std::make_unique<TPXFileBuffer>();
    if (!store->AllocateFile(std::max(total, SmallestStore), fDescriptor, fUseDisk))
        return false;
    int last = -1;
    for (int64_t done = 0; done < total;) {
        CallProgressEventIfChanged(sender, int(double(done) * 100 / double(total)), last, onProgress);
        QByteArray piece = stream.ReadBytes(std::min<int64_t>(total - done, 1 << 20));
        if (piece.isEmpty())
            return false;
        store->CopyFrom(done, piece.constData(), piece.size());
        // Counts what was really read, so a short piece is no error as long as it isn't empty.
        done += piece.size();
    }
    // Everything has been read, and the exchange begins. Bitmaps still lent are given up without
    // saving, and all earlier handles end with the old images.
    while (!fLoans.empty())
        EndLoan(fLoans.back().get());
    // These point to the old images, so they must be gone before the images are replaced.
    fViewed.clear();
    fFreeBlocks.clear();
    fImages = std::move(images);
    fStore = std::move(store);
    // The loaded data fill the store from 0 without gaps, so there are no free blocks and new
    // images follow at the end.
    fUsed = total;
    return true;
}

}
