// Two small rasters: one that canvases draw on, and scratch space of typed pixels.
#pragma once

#include <cstdint>

#include "bitmap/pxxBitmaps.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

// Pixels of 1 or 24 bits (also 8 and 32) with a canvas. It has no palette: 1-bit images are black and white.
class TPXDibbitmap : public TPXBaseBitmap {
public:
    // Returns false for an empty size, which keeps the image, and when there is no room.
    bool AllocateBits(int width, int height, int bitCount);
    // Accepts only px1g and px24RGB; the fill is ignored.
    bool Allocate(int width, int height, TPXPixelFormat format, double fillValue = pxNoFill,
                  int alpha = 255) override;
    void FreeBits();

    TBitmap& Bitmap() { return fBitmap; }
    TCanvas& Canvas() { return fBitmap.Canvas(); }

    // Accepts only another dib bitmap; every other source is ignored.
    void AssignImage(TPXBaseBitmap& source) override;
    void Assign(const TPXDibbitmap& source);
    void CopyToTBitmap(TBitmap& dest) const;

    uint8_t* GetScanline(int row) override { return fBitmap.ScanLine(row); }
    int GetBitCount() const override { return fWidth == 0 ? 0 : fBitmap.BitCount(); }
    int GetHeight() const override { return fHeight; }
    int GetWidth() const override { return fWidth; }
    // These raise EPXException: only AllocateBits sets the size.
    void SetWidth(int value) override;
    void SetHeight(int value) override;
    TPXPixelFormat GetPixelFormat() const override;
    int64_t GetRowLen() const override { return fWidth == 0 ? 0 : fBitmap.RowLen(); }
    TRGB* GetPaletteBuffer() override { return nullptr; }
    TRGB GetPalette(int) const override { return {}; }
    void SetPalette(int, TRGB) override {}
    int GetPaletteLen() const override { return 0; }
    int GetPaletteUsed() const override { return 0; }
    void SetPaletteUsed(int) override {}
    void CopyPaletteTo(TPXBaseBitmap&) const override {}

private:
    int fWidth = 0;
    int fHeight = 0;
    TBitmap fBitmap;
};

// Scratch space for algorithms: rows of any element type, which begin as zeros. When there is no room for a
// single block, it consists of several; the rows hide that.
class TPXWorkBitmap {
public:
    TPXWorkBitmap() = default;
    // Raises std::bad_alloc, as AllocateBits does.
    TPXWorkBitmap(int width, int height, int bitCount) { AllocateBits(width, height, bitCount); }

    // Keeps the contents when all three values are unchanged.
    void AllocateBits(int width, int height, int bitCount);
    void FreeBits();

    int Width() const { return fWidth; }
    int Height() const { return fHeight; }
    int BitCount() const { return fBitCount; }
    int64_t RowLen() const { return fRowLen; }
    // Returns the block of all rows, the last one first, or null when there are several blocks.
    uint8_t* Bits() const { return fStore.FirstRow() ? fStore.Row(fHeight - 1) : nullptr; }

    uint8_t* GetScanline(int row) { return fStore.Row(row); }
    template <typename T>
    T* Row(int row) {
        return reinterpret_cast<T*>(GetScanline(row));
    }
    uint8_t* GetPByte(int row, int col) { return Row<uint8_t>(row) + col; }
    uint16_t* GetPWord(int row, int col) { return Row<uint16_t>(row) + col; }
    TRGB* GetPRGB(int row, int col) { return Row<TRGB>(row) + col; }
    float* GetPSingle(int row, int col) { return Row<float>(row) + col; }
    int32_t* GetPInteger(int row, int col) { return Row<int32_t>(row) + col; }
    double* GetPDouble(int row, int col) { return Row<double>(row) + col; }
    void SetBit(int row, int col, int value);

private:
    int fWidth = 0;
    int fHeight = 0;
    int fBitCount = 0;
    int64_t fRowLen = 0;
    TPixelStore fStore;
};

}
