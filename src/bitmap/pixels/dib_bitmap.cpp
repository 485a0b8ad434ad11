/*
 * Implements two rasters: one kept in a TBitmap, so that canvases can draw on it, and one kept in
 * a pixel store as scratch space. Both free the old pixels before they allocate new ones and
 * record the size only after success. A failed allocation therefore leaves an empty raster with a
 * width of 0.
 */
#include "bitmap/pixels/dib_bitmap.h"

#include <new>

#include "foundation/storage/bits.h"

namespace pixolan {

bool TPXDibbitmap::AllocateBits(int width, int height, int bitCount) {
    TPixelFormat format = bitCount == 1    ? pf1bit
                          : bitCount == 8  ? pf8bit
                          : bitCount == 24 ? pf24bit
                          : bitCount == 32 ? pf32bit
                                           : pfCustom;
    // Checked before anything is freed, so an unsupported bit count keeps the image too.
    if (width <= 0 || height <= 0 || format == pfCustom)
        return false;
    try {
        // Freeing first avoids holding the old and the new pixels at once, and the format is
        // changed while the bitmap is empty.
        FreeBits();
        fBitmap.SetPixelFormat(format);
        fBitmap.SetSize(width, height);
    } catch (const std::bad_alloc&) {
        return false;
    }
    fWidth = width;
    fHeight = height;
    return true;
}

bool TPXDibbitmap::Allocate(int width, int height, TPXPixelFormat format, double, int) {
    return (format == px1g || format == px24RGB) && AllocateBits(width, height, PixelFormatBitCount(format));
}

void TPXDibbitmap::FreeBits() {
    fBitmap.SetSize(0, 0);
    fWidth = fHeight = 0;
}

void TPXDibbitmap::SetWidth(int) {
    throw EPXException("Cannot resize TPXDibBitmap");
}

void TPXDibbitmap::SetHeight(int) {
    throw EPXException("Cannot resize TPXDibBitmap");
}

// Images of 8 or 32 bits report pxNull, as does an empty one, whose bit count is 0.
TPXPixelFormat TPXDibbitmap::GetPixelFormat() const {
    return GetBitCount() == 1 ? px1g : GetBitCount() == 24 ? px24RGB : pxNull;
}

void TPXDibbitmap::AssignImage(TPXBaseBitmap& source) {
    if (auto* bitmap = dynamic_cast<TPXDibbitmap*>(&source))
        Assign(*bitmap);
}

void TPXDibbitmap::Assign(const TPXDibbitmap& source) {
    // Assigning to itself must stop here, because AllocateBits would free the pixels about to be
    // copied.
    if (&source == this || !AllocateBits(source.Width(), source.Height(), source.BitCount()))
        return;
    for (int y = 0; y < fHeight; ++y)
        memcpy(Scanline(y), source.Scanline(y), size_t(RowLen()));
}

void TPXDibbitmap::CopyToTBitmap(TBitmap& dest) const {
    dest = fBitmap;
}

// ---- Work bitmap ----

void TPXWorkBitmap::AllocateBits(int width, int height, int bitCount) {
    // The shortcut keeps the old contents, so an algorithm that needs zeros must clear the rows
    // itself when it reuses the raster.
    if (width == fWidth && height == fHeight && bitCount == fBitCount)
        return;
    FreeBits();
    if (width <= 0 || height <= 0)
        return;
    int64_t rowLen = CalcRowLength(width, bitCount);
    // Bottom-up order puts the last row first in memory, as Bits expects.
    if (!fStore.AllocateMemory(rowLen, height, TRowOrder::BottomUp))
        throw std::bad_alloc();
    fWidth = width;
    fHeight = height;
    fBitCount = bitCount;
    fRowLen = rowLen;
}

void TPXWorkBitmap::FreeBits() {
    fStore.Free();
    fWidth = fHeight = fBitCount = 0;
    fRowLen = 0;
}

void TPXWorkBitmap::SetBit(int row, int col, int value) {
    uint8_t& byte = GetScanline(row)[col / 8];
    // The leftmost pixel is the highest bit of its byte: column 10 is bit 0x20 of byte 1.
    uint8_t bit = uint8_t(0x80 >> (col % 8));
    byte = uint8_t(value != 0 ? byte | bit : byte & ~bit);
}

}
