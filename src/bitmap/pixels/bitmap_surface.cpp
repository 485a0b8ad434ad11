/*
 * Connects a bitmap's pixel store with storage that others use too: a TBitmap that canvases draw
 * on, or memory handed in by the caller. The canvas accessors first move the image into a TBitmap.
 * FollowTBitmap later compares revision numbers and, if they differ, has UpdateFromTBitmap bring
 * size, format, rows and palette back in line. The Encapsulate methods free the old image on
 * request, then swap in the new store together with the properties that describe it.
 */
#include <mutex>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/storage/bits.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

static std::vector<TColor> ToColors(const TPXArrayOfTRGB& palette) {
    std::vector<TColor> colors;
    for (TRGB color : palette)
        colors.push_back(color.ToColor());
    return colors;
}

// A grey bitmap that already has a grey palette keeps it, whereas the colours of a px8p image are
// written on each call.
void TPXBitmap::LoadPaletteIntoBitmap() {
    TBitmap* bitmap = fStore.Bitmap().get();
    if (bitmap && fPixelFormat == px8p)
        bitmap->SetPalette(ToColors(fRGBPalette));
    else if (bitmap && fPixelFormat == px8g && !bitmap->HasGreyPalette())
        bitmap->SetPalette(GreyRamp());
}

TBitmap& TPXBitmap::VclBitmap() {
    // The format is settled before SetLocation, so that the move already works with px24RGB.
    if (fPixelFormat == pxNull)
        fPixelFormat = px24RGB;
    SetLocation(pxTBitmap);
    if (!fStore.Bitmap())
        fStore.UseBitmap(std::make_shared<TBitmap>());
    fFull = false; // the caller is about to draw
    return *fStore.Bitmap();
}

TCanvas& TPXBitmap::Canvas() {
    TCanvas& canvas = VclBitmap().Canvas();
    canvas.SetFourthByteUnused(AlphaLocation() == iaAlphaChannel);
    return canvas;
}

TPXCanvas& TPXBitmap::PXCanvas() {
    // Called even if the wrapper exists, because it also moves the image into a TBitmap and clears
    // fFull before drawing.
    TCanvas& canvas = Canvas();
    if (!fPXCanvas) {
        fPXCanvas = std::make_shared<TPXCanvas>(canvas);
        fPXCanvas->SetOwner(this);
    }
    return *fPXCanvas;
}

// Several threads may be reading: the first one updates the properties, and the others wait for it.
void TPXBitmap::FollowTBitmap() const {
    // Null for an image stored elsewhere, which has no TBitmap to follow.
    const TBitmap* bitmap = fLocation == pxTBitmap ? fStore.Bitmap().get() : nullptr;
    if (!bitmap || bitmap->Revision() == fFollowedRevision)
        return;
    static std::recursive_mutex following; // the alpha channel may follow a bitmap too
    std::lock_guard lock(following);
    // A thread that had to wait finds the revision already taken over here and skips the update.
    if (bitmap->Revision() != fFollowedRevision) {
        const_cast<TPXBitmap*>(this)->UpdateFromTBitmap();
        // Stored last, so that the revisions don't match until the properties have been updated.
        fFollowedRevision = bitmap->Revision();
    }
}

void TPXBitmap::UpdateFromTBitmap() {
    TBitmap* bitmap = fStore.Bitmap().get();
    if (!bitmap || fIsVirtual)
        return;
    // Stays in force for bitmaps that don't have 1, 8 or 32 bits.
    TPXPixelFormat format = px24RGB;
    if (bitmap->PixelFormat() == pf1bit)
        format = px1g;
    else if (bitmap->PixelFormat() == pf8bit)
        format = fIsAlpha || bitmap->HasGreyPalette() ? px8g : px8p;
    else if (bitmap->PixelFormat() == pf32bit)
        format = px32RGB;

    // A changed address reveals rows that were allocated anew with the same size and format. An
    // empty bitmap has no row to ask for.
    uint8_t* firstRow = bitmap->Empty() ? nullptr : bitmap->ScanLine(0);
    if (fWidth != bitmap->Width() || fHeight != bitmap->Height() || fPixelFormat != format ||
        fStore.FirstRow() != firstRow) {
        fStore.FollowBitmap();
        fWidth = bitmap->Width();
        fHeight = bitmap->Height();
        fPixelFormat = format;
        fBitCount = PixelFormatBitCount(format);
        fRowLen = fStore.RowStep();
        // An alpha channel of the right size is kept with its contents. Any other is allocated
        // anew, fully opaque.
        fAlphaLocation = iaAlphaChannel;
        if (fAlphaChannel && !fAlphaChannel->IsSize(fWidth, fHeight))
            fAlphaChannel->Allocate(fWidth, fHeight, px8g, 255);
        if (format != px8p)
            fRGBPalette.clear();
    }
    if (format == px8p) {
        // Has 256 entries, so that each 8-bit pixel value finds one even if the bitmap's palette
        // is shorter. TColor keeps red in its lowest byte: 0x0080FF10 gives blue 0x80, green 0xFF
        // and red 0x10.
        TPXArrayOfTRGB palette(256);
        const std::vector<TColor>& colors = bitmap->Palette();
        for (size_t i = 0; i < colors.size() && i < 256; ++i)
            palette[i] = {uint8_t(colors[i] >> 16), uint8_t(colors[i] >> 8), uint8_t(colors[i])};
        // An unchanged palette is left alone, because its address may be in use.
        if (palette != fRGBPalette)
            fRGBPalette = std::move(palette);
    }
}

void TPXBitmap::EncapsulateTBitmap(TBitmap* bitmap, bool freeImage) {
    if (freeImage)
        FreeImage();
    if (!bitmap)
        return;
    // The wrapper was built on the canvas of the previous bitmap.
    fPXCanvas.reset();
    // The deleter does nothing: the caller still owns the bitmap and must keep it alive while this
    // image uses it.
    fStore.UseBitmap(std::shared_ptr<TBitmap>(bitmap, [](TBitmap*) {}));
    fLocation = pxTBitmap;
    fEncapsulatedFromTBitmap = true;
    fEncapsulatedFromMemory = false;
    UpdateFromTBitmap();
}

// With `freeImage` set, the old image is gone even if `memory` is null and nothing takes its
// place.
void TPXBitmap::EncapsulateMemory(void* memory, int width, int height, TPXPixelFormat format, bool freeImage,
                                  TPXBitmapOrigin origin) {
    if (freeImage)
        FreeImage();
    if (!memory)
        return;
    TPixelStore store;
    store.UseMemory(static_cast<uint8_t*>(memory),
                    CalcRowLength(width, PixelFormatBitCount(format), fBitAlignment), height,
                    origin == pxboTOPLEFT ? TRowOrder::TopDown : TRowOrder::BottomUp);
    // Plain memory brings no palette, so a px8p image starts with 256 default entries. Other
    // formats drop the old palette.
    fRGBPalette.assign(format == px8p ? 256 : 0, TRGB{});
    TakeStore(std::move(store), {width, height, fBitAlignment, pxMemory, origin}, format);
    fEncapsulatedFromMemory = true;
}

// Works like EncapsulateMemory for rows spread over several blocks, with the origin fixed at the
// bottom left. Unusable arguments are noticed after the old image has been freed.
void TPXBitmap::EncapsulateFragmentedMemory(int rowsPerFragment, std::span<uint8_t* const> fragments,
                                            int width, int height, TPXPixelFormat format, bool freeImage) {
    if (freeImage)
        FreeImage();
    if (fragments.empty() || rowsPerFragment <= 0)
        return;
    TPixelStore store;
    store.UseFragments(fragments, rowsPerFragment,
                       CalcRowLength(width, PixelFormatBitCount(format), fBitAlignment));
    fRGBPalette.assign(format == px8p ? 256 : 0, TRGB{});
    TakeStore(std::move(store), {width, height, fBitAlignment, pxMemory, pxboBOTTOMLEFT}, format);
    fEncapsulatedFromMemory = true;
}

}
