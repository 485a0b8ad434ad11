// A bitmap with a canvas: rows from the top, pixels as the platform stores them.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include <QImage>

#include "platform/geometry.h"
#include "platform/graphics/colors.h"

namespace pixolan {

class TCanvas;

// Pixels are stored with 1, 8, 24 or 32 bits. 4 bits become 8; the others become 24.
enum TPixelFormat : uint8_t {
    pfDevice,
    pf1bit,
    pf4bit,
    pf8bit,
    pf15bit,
    pf16bit,
    pf24bit,
    pf32bit,
    pfCustom
};

// The palette from black to white.
const std::vector<TColor>& GreyRamp();

// 1 bit: highest bit left, 1 = white. 8 bits: index into the palette. 24 bits: blue, green, red. 32 bits:
// blue, green, red, alpha (straight).
class TBitmap {
public:
    TBitmap();
    TBitmap(int width, int height, TPixelFormat format);
    TBitmap(const TBitmap& other); // copies the pixels, also wrapped ones
    TBitmap& operator=(const TBitmap& other);
    ~TBitmap();

    int Width() const { return fWidth; }
    int Height() const { return fHeight; }
    bool Empty() const { return fWidth == 0 || fHeight == 0; }
    TPixelFormat PixelFormat() const { return fFormat; }
    int BitCount() const;

    // These methods keep the existing pixels; new ones are white. They raise std::bad_alloc and leave the
    // bitmap as it was.
    void SetSize(int width, int height);
    void SetWidth(int width) { SetSize(width, fHeight); }
    void SetHeight(int height) { SetSize(fWidth, height); }
    void SetPixelFormat(TPixelFormat format);

    // Lays the bitmap over memory of the caller, which must outlive it: rows from the top, `rowLen` bytes
    // apart.
    void Wrap(void* pixels, int width, int height, TPixelFormat format, int64_t rowLen);
    bool IsWrapped() const { return fOwned == nullptr && fPixels != nullptr; }
    // Takes size, format and memory of `source`, which is empty afterwards. Both bitmaps must own their
    // pixels.
    void TakePixels(TBitmap& source);

    // Bytes from one row to the next; a multiple of 4 in own memory.
    int64_t RowLen() const { return fRowLen; }
    uint8_t* ScanLine(int y) { return fPixels + y * fRowLen; }
    const uint8_t* ScanLine(int y) const { return fPixels + y * fRowLen; }

    // 256 colours, used by 8-bit bitmaps only. A grey ramp until it is set; missing entries are black.
    const std::vector<TColor>& Palette() const { return fPalette; }
    void SetPalette(std::vector<TColor> palette);
    bool HasGreyPalette() const { return fGreyPalette; }

    // Gets a new value whenever size, format, palette or the address of the pixels changes. No two bitmaps
    // have the same, and none has 0.
    uint64_t Revision() const { return fRevision; }

    // The canvas is made on first use and lives as long as the bitmap.
    TCanvas& Canvas();

    // Returns an image that is laid over the pixels, for reading only. It is valid while the bitmap lives and
    // keeps its size.
    QImage AsImage() const;
    // Takes size and pixels of `image`; the format becomes the one that holds them without loss.
    void AssignImage(const QImage& image);

private:
    class TPixelSurface;
    struct TFree {
        void operator()(uint8_t* pixels) const;
    };

    void Allocate(int width, int height, TPixelFormat format);
    static uint64_t NextRevision();

    int fWidth = 0;
    int fHeight = 0;
    TPixelFormat fFormat = pf24bit;
    int64_t fRowLen = 0;
    uint8_t* fPixels = nullptr;
    std::unique_ptr<uint8_t, TFree> fOwned;
    std::vector<TColor> fPalette;
    bool fGreyPalette = true;
    uint64_t fRevision = NextRevision();
    std::unique_ptr<TPixelSurface> fSurface;
    std::unique_ptr<TCanvas> fCanvas;
};

}
