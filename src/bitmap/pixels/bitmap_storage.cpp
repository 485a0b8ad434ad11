/*
 * Creates, resizes, moves and releases the pixels of a bitmap, which lie in memory, in a file or
 * in a TBitmap. Changes of size or layout mostly follow one path: a TLayout describes the wanted
 * result, MakeStore finds room for it, the rows are copied, and TakeStore installs the store
 * together with the fields that describe it. FreeImage drops the pixels but leaves format,
 * alignment, origin and location, which later allocations build on. CheckFree comes before storage
 * is replaced, and the canvas is dropped with the old pixels because it draws on them. The last
 * part moves whole images between bitmaps, keeps saved states and reports changes.
 */
#include <algorithm>
#include <new>

#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "foundation/pxsettings.h"
#include "foundation/storage/bits.h"
#include "foundation/tasks/occupancy.h"
#include "platform/events.h"
#include "platform/memory.h"

namespace pixolan {

// The table is indexed by the value of the format, so its order must follow the enum, as in
// PixelFormatChannelCount. A value beyond it gives 0 bits, which IsEmpty takes for no image.
int PixelFormatBitCount(TPXPixelFormat format) {
    static constexpr uint8_t Bits[] = {0, 1, 8, 8, 16, 24, 32, 32, 48, 24, 32};
    return format < std::size(Bits) ? Bits[format] : 0;
}

int PixelFormatChannelCount(TPXPixelFormat format) {
    static constexpr uint8_t Channels[] = {0, 1, 1, 1, 1, 3, 1, 4, 3, 3, 4};
    return format < std::size(Channels) ? Channels[format] : 0;
}

static int64_t DefaultMinFileSize() {
    int64_t size = PXGlobalSettings().DefMinFileSize();
    if (size >= 0)
        return size;
    // A negative setting means a limit derived from the machine: total memory divided by 1.1,
    // about 91 percent, found once per run. If the total is unknown, 32 MB is used.
    static const int64_t MostOfTheMemory = int64_t(double(TotalMemory()) / 1.1);
    return MostOfTheMemory > 0 ? MostOfTheMemory : 32 << 20;
}

TPXBitmap::TPXBitmap() : fMinFileSize(DefaultMinFileSize()) {}

TPXBitmap::TPXBitmap(int width, int height, TPXPixelFormat format, double fillValue, int alpha)
    : TPXBitmap() {
    Allocate(width, height, format, fillValue, alpha);
    // Allocate ends in Changed, so the flag is cleared afterwards; a new bitmap counts as
    // unmodified. The other constructors do the same after assigning.
    fModified = false;
}

TPXBitmap::TPXBitmap(const TPXBitmap& image) : TPXBitmap() {
    Assign(image);
    fModified = false;
}

TPXBitmap::TPXBitmap(const TPXBitmap& image, const TRect& rect) : TPXBitmap() {
    AssignRect(image, rect, false);
    fModified = false;
}

TPXBitmap::TPXBitmap(TBitmap& image) : TPXBitmap() {
    Assign(image);
    fModified = false;
}

TPXBitmap::TPXBitmap(TBitmap& image, const TRect& rect) : TPXBitmap() {
    AssignRect(image, rect);
    fModified = false;
}

TPXBitmap::~TPXBitmap() {
    if (!fWriteBack)
        return;
    try {
        fWriteBack(*this);
    } catch (const std::exception&) {
        // A destructor can't report errors. The bitmap keeps what it showed before.
    }
}

// ---- Allocating ----

// Chooses memory or a file by the size. Foreign pixels and pixels with a canvas stay where they are.
TPXLocation TPXBitmap::LocationFor(int64_t size) const {
    // A size equal to the limit still stays in memory.
    return size <= fMinFileSize ? pxMemory : pxFile;
}

// pfCustom means that a TBitmap can't hold the format. Callers test for it before they keep or
// choose a surface.
static TPixelFormat SurfaceFormat(TPXPixelFormat format) {
    switch (format) {
    case px1g:
        return pf1bit;
    case px8p:
    case px8g:
        return pf8bit;
    case px24RGB:
        return pf24bit;
    case px32RGB:
        return pf32bit;
    default:
        return pfCustom;
    }
}

// Sets `layout.Location` to the place that was found.
bool TPXBitmap::MakeStore(TPixelStore& store, TLayout& layout, TPXPixelFormat format) const {
    if (layout.Width <= 0 || layout.Height <= 0 || format == pxNull)
        return false;
    if (layout.Location == pxTBitmap && SurfaceFormat(format) != pfCustom) {
        try {
            // Uses the present TBitmap again where there is one, so that others who hold it go on
            // seeing this image.
            std::shared_ptr<TBitmap> bitmap = fStore.Bitmap() ? fStore.Bitmap() : std::make_shared<TBitmap>();
            // Shrinking first means that the change of format has one pixel to deal with instead
            // of the whole old image.
            if (bitmap->PixelFormat() != SurfaceFormat(format))
                bitmap->SetSize(1, 1);
            bitmap->SetPixelFormat(SurfaceFormat(format));
            bitmap->SetSize(layout.Width, layout.Height);
            store.UseBitmap(std::move(bitmap));
            return true;
        } catch (const std::bad_alloc&) {
            return false;
        }
    }

    int64_t rowLen = CalcRowLength(layout.Width, PixelFormatBitCount(format), layout.BitAlignment);
    int64_t size;
    // Refuses sizes beyond 64 bits, since a wrapped product would slip under the limit for memory.
    if (__builtin_mul_overflow(rowLen, int64_t(layout.Height), &size))
        return false;
    TRowOrder order = layout.Origin == pxboTOPLEFT ? TRowOrder::TopDown : TRowOrder::BottomUp;
    // A large image goes to a file, but if that fails memory is still tried.
    if (LocationFor(size) == pxFile && store.AllocateFile(rowLen, layout.Height, order)) {
        layout.Location = pxFile;
        return true;
    }
    if (store.AllocateMemory(rowLen, layout.Height, order)) {
        layout.Location = pxMemory;
        return true;
    }
    // Last resort when memory is short, and only if the settings allow it. The location is set
    // even if this fails, so the layout is of use only after true.
    layout.Location = pxFile;
    return PXGlobalSettings().AutoLocateOnDisk() && store.AllocateFile(rowLen, layout.Height, order);
}

// Installs a finished store and sets all fields that depend on it. It allocates no pixels, so
// callers do whatever can fail for lack of room before this call.
void TPXBitmap::TakeStore(TPixelStore store, const TLayout& layout, TPXPixelFormat format) {
    fPXCanvas.reset();
    fStore = std::move(store);
    fWidth = layout.Width;
    fHeight = layout.Height;
    fBitAlignment = layout.BitAlignment;
    fLocation = layout.Location;
    fOrigin = layout.Origin;
    fPixelFormat = format;
    fBitCount = PixelFormatBitCount(format);
    // A TBitmap lays out its rows itself, so its own step is taken; other stores follow the
    // alignment.
    fRowLen = fLocation == pxTBitmap ? fStore.RowStep() : CalcRowLength(fWidth, fBitCount, fBitAlignment);
    fFull = false;
    // Only px32RGB has room for alpha inside the pixels.
    if (format != px32RGB)
        fAlphaLocation = iaAlphaChannel;
    fEncapsulatedFromMemory = false;
    if (fLocation != pxTBitmap)
        fEncapsulatedFromTBitmap = false;
    // Comes last because it needs the new store and format in place.
    LoadPaletteIntoBitmap();
}

// Frees the image, alpha included, and makes room for another one. A surface stays when its bitmap can have
// the new format, because others may draw on it. A caller's bitmap accepts no other format.
bool TPXBitmap::AllocatePixels(int width, int height, TPXPixelFormat format) {
    CheckFree(this);
    bool keepsSurface = fLocation == pxTBitmap && SurfaceFormat(format) != pfCustom;
    // Remembered here because FreeImage clears the flag.
    bool isEncapsulated = fEncapsulatedFromTBitmap;
    TPixelStore surface;
    // Moved aside so that FreeImage doesn't release the surface; it returns to fStore below, where
    // MakeStore looks for it.
    if (keepsSurface)
        surface = std::move(fStore);
    FreeImage();
    fPixelFormat = format;
    fRGBPalette.assign(format == px8p ? 256 : 0, TRGB{});
    if (fIsVirtual) {
        MakeVirtual(width, height, format, fBitAlignment);
        return true;
    }

    TLayout layout = Layout();
    layout.Width = width;
    layout.Height = height;
    layout.Location = keepsSurface ? pxTBitmap : pxMemory;
    fStore = std::move(surface);
    // A TBitmap keeps its pixels when its size changes, so they are dropped first.
    if (TBitmap* old = fStore.Bitmap().get(); old && (old->Width() != width || old->Height() != height))
        old->SetSize(0, 0);
    TPixelStore store;
    // On failure the old image is already gone and the bitmap stays empty. MoveRows and the second
    // half of MakeRoomForCopy get their room first instead.
    if ((isEncapsulated && !keepsSurface) || !MakeStore(store, layout, format)) {
        fStore.Free();
        return false;
    }
    // A surface that is used again may still hold old pixels, so they are cleared, without the
    // padding.
    if (keepsSurface)
        for (int y = 0; y < height; ++y)
            memset(store.Row(y), 0, size_t(CalcRowLength(width, PixelFormatBitCount(format), 8)));
    fEncapsulatedFromTBitmap = isEncapsulated;
    TakeStore(std::move(store), layout, format);
    return true;
}

// Frees the image as AllocatePixels does, but only when there is room for the new one. Raises std::bad_alloc.
void TPXBitmap::MakeRoomForCopy(TLayout layout, TPXPixelFormat format, bool keepsAlpha) {
    CheckFree(this);
    const bool hasPixels = layout.Width > 0 && layout.Height > 0 && format != pxNull;
    // These cases go through AllocatePixels, which knows surfaces and computed images. It gets its
    // layout from the bitmap's own fields, so alignment and origin are set first.
    if (!hasPixels || fIsVirtual || fLocation == pxTBitmap) {
        fBitAlignment = layout.BitAlignment;
        fOrigin = layout.Origin;
        // Moved aside because AllocatePixels frees the alpha channel too; it is put back even when
        // there was no room.
        std::unique_ptr<TPXBitmap> alpha = keepsAlpha ? std::move(fAlphaChannel) : nullptr;
        const bool isAllocated = AllocatePixels(layout.Width, layout.Height, format);
        fAlphaChannel = std::move(alpha);
        if (hasPixels && !isAllocated)
            throw std::bad_alloc();
        return;
    }
    layout.Location = pxMemory;
    TPixelStore store;
    // The old image is freed only after this succeeds, so for a moment both need room.
    if (!MakeStore(store, layout, format))
        throw std::bad_alloc();
    FreeImage(!keepsAlpha);
    fRGBPalette.assign(format == px8p ? 256 : 0, TRGB{});
    TakeStore(std::move(store), layout, format);
}

// Takes the pixels and palette of the source, but not its alpha. Depending on the place, the
// memory changes hands, the rows are copied, or the whole store moves over. The source keeps its
// size and format fields without matching contents, so it shouldn't be used as an image
// afterwards.
void TPXBitmap::TakePixels(TPXBitmap& source) {
    CheckFree(this);
    TPXPixelFormat format = source.fPixelFormat;
    TLayout layout = Layout();
    layout.Width = source.fWidth;
    layout.Height = source.fHeight;
    TPixelStore store;
    bool keepsSurface = fLocation == pxTBitmap && SurfaceFormat(format) != pfCustom;
    if (fEncapsulatedFromTBitmap && !keepsSurface)
        throw EPXException(FormatPXError(pxerUnsupportedPixelFormat));
    // Judged by this bitmap's own limit, which may be lower than the source's: pixels that were
    // fine in memory there may have to go to a file here.
    bool goesToFile = source.fLocation == pxMemory && LocationFor(source.fRowLen * source.fHeight) == pxFile;
    TBitmap* takenSurface = source.fStore.Bitmap().get();
    // With a wrapped TBitmap on either side the memory doesn't change hands; a surface that stays
    // gets a copy of the rows instead.
    if (takenSurface && (takenSurface->IsWrapped() || (fStore.Bitmap() && fStore.Bitmap()->IsWrapped())))
        takenSurface = nullptr;
    if (keepsSurface && takenSurface) {
        // Others may draw on this bitmap, so it stays and takes over the memory.
        auto surface = fStore.Bitmap() ? fStore.Bitmap() : std::make_shared<TBitmap>();
        surface->TakePixels(*takenSurface);
        store.UseBitmap(std::move(surface));
        source.fStore.Free();
    } else if (keepsSurface || goesToFile) {
        if (!MakeStore(store, layout, format))
            throw std::bad_alloc();
        for (int y = 0; y < source.fHeight; ++y)
            CopyPixels(source.Scanline(y), store.Row(y), source.fWidth, source.fBitCount);
    } else {
        layout = source.Layout();
        store = std::move(source.fStore);
    }
    fRGBPalette = std::move(source.fRGBPalette);
    TakeStore(std::move(store), layout, format);
}

bool TPXBitmap::Allocate(int width, int height, TPXPixelFormat format, double fillValue, int alpha) {
    // Asking for the same size and format without a fill keeps the pixels as they are, but Changed
    // is still called.
    bool isUnchanged = width == Width() && height == Height() && format == fPixelFormat &&
                       !fStore.IsEmpty() && fillValue == pxNoFill && alpha == 255;
    bool isAllocated = isUnchanged || AllocatePixels(width, height, format);
    if (isAllocated && !isUnchanged) {
        // clNone gives white pixels that are fully transparent: alpha becomes 0, so the channel is
        // made and filled with 0 below. A bitmap that is itself an alpha channel gets none.
        if (fillValue == clNone) {
            Fill(clWhite);
            alpha = 0;
        } else if (fillValue != pxNoFill) {
            Fill(fillValue);
        }
        if (alpha < 255 && !fIsAlpha)
            AlphaChannel()->Fill(alpha);
    }
    Changed();
    return isAllocated;
}

void TPXBitmap::FreeImage(bool freeAlpha) {
    CheckFree(this);
    if (freeAlpha)
        fAlphaChannel.reset();
    fRGBPalette.clear();
    fPXCanvas.reset();
    fStore.Free();
    fWidth = fHeight = fBitCount = 0;
    fRowLen = 0;
    fFull = false;
    fEncapsulatedFromTBitmap = fEncapsulatedFromMemory = false;
    fVirtualBitmapRowBuffer = {};
    fColorProfile.reset();
}

void TPXBitmap::Clear() {
    SetSize(0, 0);
}

// A bitmap may have a size but no pixels yet; SetSize marks that state with a row length and bit
// count of 0.
bool TPXBitmap::IsEmpty() const {
    return Width() == 0 || Height() == 0 || RowLen() == 0 || BitCount() == 0;
}

// ---- Changing size and place ----

void CopyPixels(const uint8_t* source, uint8_t* target, int width, int bitCount) {
    int64_t bits = int64_t(width) * bitCount;
    memcpy(target, source, size_t(bits / 8));
    // Ten pixels of 1 bit end with 2 bits in the second byte: 0xFF00 >> 2 has the low byte 0xC0,
    // which keeps just these two. The other bits become 0.
    if (bits % 8)
        target[bits / 8] = uint8_t(source[bits / 8] & (0xFF00 >> (bits % 8)));
}

// A channel without pixels becomes opaque.
static void SizeAlphaChannel(TPXBitmap* channel, int width, int height) {
    if (!channel)
        return;
    if (!channel->IsEmpty() || width == 0 || height == 0)
        channel->SetSize(width, height);
    else if (!channel->Allocate(width, height, px8g, 255))
        throw std::bad_alloc();
}

// Moves the image to new storage. Raises std::bad_alloc, with the image unchanged, when there is no room.
void TPXBitmap::MoveRows(TLayout layout) {
    CheckFree(this);
    TPixelStore store;
    if (!MakeStore(store, layout, fPixelFormat))
        throw std::bad_alloc();
    // The channel gets the new size before the rows are moved, so image and alpha still match
    // afterwards.
    SizeAlphaChannel(fAlphaChannel.get(), layout.Width, layout.Height);
    // Filled up to 256 entries so that any index byte finds a colour.
    if (fPixelFormat == px8p)
        fRGBPalette.resize(256);
    // A TBitmap that stays has kept its pixels by itself.
    if (!fStore.IsEmpty() && (store.Bitmap() != fStore.Bitmap() || !store.Bitmap()))
        for (int y = 0, rows = std::min(fHeight, layout.Height); y < rows; ++y)
            CopyPixels(fStore.Row(y), store.Row(y), std::min(fWidth, layout.Width), fBitCount);
    TakeStore(std::move(store), layout, fPixelFormat);
}

void TPXBitmap::SetSize(int width, int height) {
    // Negative sizes count as 0.
    width = std::max(width, 0);
    height = std::max(height, 0);
    if (width == Width() && height == Height())
        return;
    CheckFree(this);
    if (!fIsVirtual && width > 0 && height > 0 && fPixelFormat != pxNull) {
        TLayout layout = Layout();
        layout.Width = width;
        layout.Height = height;
        MoveRows(layout);
    } else {
        // Without a format or an area there is nothing to store, so only the size is kept.
        // SetFormatWithoutPixels makes the pixels later.
        SizeAlphaChannel(fAlphaChannel.get(), width, height);
        if (fIsVirtual) {
            MakeVirtual(width, height, fPixelFormat, fBitAlignment);
        } else {
            fPXCanvas.reset(); // the canvas draws on these pixels
            fStore.Free();
            fWidth = width;
            fHeight = height;
            fBitCount = 0;
            fRowLen = 0;
            fEncapsulatedFromTBitmap = fEncapsulatedFromMemory = false;
        }
    }
    Changed();
}

// Gives pixels to a bitmap that has only had a size so far.
void TPXBitmap::SetFormatWithoutPixels(TPXPixelFormat format) {
    // A TBitmap that can hold the format stays; any other is let go, together with the canvas and
    // the mark that it came from a caller.
    if (fStore.Bitmap() && SurfaceFormat(format) != pfCustom) {
        fStore.Bitmap()->SetPixelFormat(SurfaceFormat(format));
    } else if (fStore.Bitmap()) {
        fPXCanvas.reset();
        fStore.Free();
        fEncapsulatedFromTBitmap = false;
    }
    fPixelFormat = format;
    fRGBPalette.assign(format == px8p ? 256 : 0, TRGB{});
    LoadPaletteIntoBitmap();
    // The store has no pixels to copy, so MoveRows only allocates here.
    if (fWidth > 0 && fHeight > 0)
        MoveRows(Layout());
}

// Only describes the image and allocates nothing. The row length is computed as if rows were
// stored, so IsEmpty doesn't take the image for an empty one.
void TPXBitmap::MakeVirtual(int width, int height, TPXPixelFormat format, int bitAlignment) {
    fIsVirtual = true;
    fWidth = width;
    fHeight = height;
    fPixelFormat = format;
    fBitAlignment = bitAlignment;
    fBitCount = PixelFormatBitCount(format);
    fRowLen = CalcRowLength(width, fBitCount, bitAlignment);
}

void TPXBitmap::SetBitAlignment(int value) {
    if (value < 8 || value % 8 != 0)
        throw EPXException("Invalid bit alignment");
    if (value == fBitAlignment)
        return;
    // With no rows, or rows laid out by a TBitmap, the value is only remembered. Otherwise the row
    // length may change and the rows must move.
    if (fStore.IsEmpty() || fLocation == pxTBitmap) {
        fBitAlignment = value;
    } else {
        TLayout layout = Layout();
        layout.BitAlignment = value;
        MoveRows(layout);
    }
    Changed();
}

void TPXBitmap::SetLocation(TPXLocation value) {
    if (value == fLocation || fIsVirtual)
        return;
    if (fStore.IsEmpty()) {
        fLocation = value;
        return;
    }
    if (value != pxTBitmap && fLocation != pxTBitmap)
        return; // the size has decided between memory and file
    // Converts to a format that a TBitmap can hold, px8g for px16g and px24RGB for the others.
    // This must come before Layout and MoveRows, which would otherwise fall back to memory or a
    // file.
    if (value == pxTBitmap && SurfaceFormat(fPixelFormat) == pfCustom)
        SetPixelFormat(fPixelFormat == px16g ? px8g : px24RGB);
    TLayout layout = Layout();
    layout.Location = value;
    bool staysFull = fFull && value != pxTBitmap; // what a canvas draws isn't noticed
    MoveRows(layout);
    fFull = staysFull;
}

void TPXBitmap::SetOrigin(TPXBitmapOrigin value) {
    if (value == fOrigin)
        return;
    if (fStore.IsEmpty() || fLocation == pxTBitmap) {
        fOrigin = value;
    } else {
        TLayout layout = Layout();
        layout.Origin = value;
        // TakeStore clears fFull, but another order of rows doesn't change any pixel, so the old
        // value is restored.
        bool wasFull = fFull;
        MoveRows(layout);
        fFull = wasFull;
    }
    if (fAlphaChannel)
        fAlphaChannel->SetOrigin(value);
    Changed();
}

// ---- Rows ----

uint8_t* TPXBitmap::GetScanline(int row) {
    if (fIsVirtual)
        return GetSegment(row, 0, fWidth);
    return fStore.IsEmpty() ? nullptr : fStore.Row(row);
}

uint8_t* TPXBitmap::GetSegment(int row, int col, int width) {
    if (!fIsVirtual)
        return Scanline(row) + int64_t(fBitCount / 8) * col;
    if (fVirtualBitmapProvider)
        return fVirtualBitmapProvider->GetSegment(*this, row, col, width);
    int pixelSize = fBitCount / 8;
    // The buffer only grows and is used again by the next call, so the returned pointer is
    // short-lived and two threads can't read such an image together.
    fVirtualBitmapRowBuffer.resize(std::max(fVirtualBitmapRowBuffer.size(), size_t(width) * pixelSize + 8));
    uint8_t* pixel = fVirtualBitmapRowBuffer.data();
    for (int x = col; x < col + width; ++x, pixel += pixelSize)
        fOnRenderVirtualPixel(*this, x, row, pixel);
    return fVirtualBitmapRowBuffer.data();
}

uint8_t* TPXBitmap::Memory() {
    if (fStore.IsEmpty() || fStore.FragmentsCount() > 0)
        return nullptr;
    // In a bottom-up image the last row has the lowest address, hence the smaller of the two. A
    // store in fragments has no single start and gives null.
    return std::min(fStore.Row(0), fStore.Row(fHeight - 1));
}

// ---- Moving the state ----

void TPXBitmap::SwitchTo(TPXBitmap& target) {
    if (&target == this)
        return;
    CheckFree(this);
    bool targetIsAlpha = target.fIsAlpha;
    target.FreeImage();
    fPXCanvas.reset(); // the canvas refers to this bitmap
    TPXBitmapImage& image = *this;
    TPXBitmapImage rest;
    rest.fLocation = fLocation;
    rest.fIsAlpha = fIsAlpha;
    rest.fBitAlignment = fBitAlignment;
    rest.fDefaultDitherMethod = fDefaultDitherMethod;
    rest.fOnRenderVirtualPixel = fOnRenderVirtualPixel;
    // Stays virtual only through a pixel event; a provider leaves with the image.
    rest.fIsVirtual = bool(fOnRenderVirtualPixel);
    static_cast<TPXBitmapImage&>(target) = std::move(image);
    image = std::move(rest);

    // These don't belong to the image, so they aren't simply moved.
    target.fIsAlpha = target.fIsAlpha || targetIsAlpha;
    // Handlers are passed on only if set, so the target doesn't lose its own to an empty one.
    if (OnChanged)
        target.OnChanged = OnChanged;
    if (OnProgress)
        target.OnProgress = OnProgress;
    target.fModified = fModified;
}

void TPXBitmap::Swap(TPXBitmap& target) {
    CheckFree(this);
    CheckFree(&target);
    // Each canvas refers to its own bitmap, so neither may travel with the pixels.
    fPXCanvas.reset();
    target.fPXCanvas.reset();
    std::swap(static_cast<TPXBitmapImage&>(*this), static_cast<TPXBitmapImage&>(target));
    std::swap(OnChanged, target.OnChanged);
    std::swap(OnProgress, target.OnProgress);
    std::swap(fModified, target.fModified);
}

void TPXBitmap::SwapSettings(TPXBitmap& other) {
    std::swap(static_cast<TPXBitmapSettings&>(*this), static_cast<TPXBitmapSettings&>(other));
}

bool TPXBitmap::ExchangeImage(TPXBitmap& other) {
    // Both bitmaps are checked before anything is touched, so false means that neither has
    // changed. Handlers and the modified flag aren't exchanged, unlike in Swap.
    for (TPXBitmap* bitmap : {this, &other}) {
        CheckFree(bitmap);
        if (bitmap->fLocation == pxTBitmap || bitmap->fIsVirtual || bitmap->fEncapsulatedFromMemory)
            return false;
    }
    fPXCanvas.reset();
    other.fPXCanvas.reset();
    std::swap(static_cast<TPXBitmapImage&>(*this), static_cast<TPXBitmapImage&>(other));
    SwapSettings(other);
    return true;
}

void TPXBitmap::SaveState() {
    auto saved = std::make_unique<TPXBitmap>();
    // Set before Assign so that the copy follows the same limit between memory and file.
    saved->fMinFileSize = fMinFileSize;
    saved->Assign(*this);
    saved->fModified = fModified;
    fSavedBitmaps.push_back(std::move(saved));
}

void TPXBitmap::RestoreState() {
    if (fSavedBitmaps.empty())
        return;
    // The last state saved is the first restored. Exchanging avoids a copy, and the replaced image
    // is then freed with `saved`; where exchanging isn't possible, the pixels are copied back.
    const std::unique_ptr<TPXBitmap> saved = std::move(fSavedBitmaps.back());
    fSavedBitmaps.pop_back();
    if (!ExchangeImage(*saved))
        Assign(*saved);
    fModified = saved->fModified;
}

// ---- Notification ----

void TPXBitmap::Changed() {
    // Both flags are set before the handler runs, so it sees them. SetModified(false) clears only
    // the first.
    fModified = true;
    fModified_UpdateLayer = true;
    CallHandler(OnChanged, *this);
}

void TPXBitmap::SetModified(bool value) {
    if (value)
        Changed();
    else
        fModified = false;
}

void TPXBitmap::UpdateOwner(TPXUpdateReason reason) {
    if (!fOwner)
        return;
    try {
        fOwner->BitmapUpdated(reason);
    } catch (const std::exception&) {
        // The image itself is finished. A view that can't show it now paints it later.
    }
}

// ---- Properties of the image ----

int TPXBitmap::GetWidth() const {
    FollowTBitmap();
    return fWidth;
}

int TPXBitmap::GetHeight() const {
    FollowTBitmap();
    return fHeight;
}

TPXPixelFormat TPXBitmap::GetPixelFormat() const {
    FollowTBitmap();
    return fPixelFormat;
}

int TPXBitmap::GetBitCount() const {
    FollowTBitmap();
    return fBitCount;
}

int64_t TPXBitmap::GetRowLen() const {
    FollowTBitmap();
    return fRowLen;
}

int TPXBitmap::ChannelCount() const {
    // BitCount comes first, so a bitmap with a format but no pixels has 0 channels.
    return BitCount() == 0 ? 0 : PixelFormatChannelCount(fPixelFormat);
}

}
