// Images without pixels of their own: computed on demand, or a view of another image.
#pragma once

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Makes the pixels of a computed image. Owned by the TPXBitmap that it serves, which is passed as
// `container`.
class TPXVirtualBitmapProvider {
public:
    virtual ~TPXVirtualBitmapProvider() = default;
    // Paints the span of `span.Dest`.
    virtual void Render(const TPXBitmap& container, const TPXRenderSpan& span) = 0;
    // Returns `width` pixels of a row from column `col` on, valid until the next call.
    virtual uint8_t* GetSegment(TPXBitmap& container, int row, int col, int width) = 0;
    virtual void DrawTo(TPXBitmap& dest) = 0;
};

// Another bitmap turned counter-clockwise about its centre, with a background where it does not reach. It has
// the size of a bitmap that is turned smoothly, and the format px8g for an alpha channel, else px24RGB. Size
// and format of the source are read once, its pixels whenever they are needed.
class TPXVirtualRotatedBitmap : public TPXBitmap {
public:
    // `source` must outlive the view.
    TPXVirtualRotatedBitmap(TPXBitmap& source, double rotation, TColor background);
    TPXVirtualRotatedBitmap(std::unique_ptr<TPXBitmap> source, double rotation, TColor background);

private:
    void RenderVirtualPixel(int x, int y, void* pixel) const;

    std::unique_ptr<TPXBitmap> fOwnedSource;
    TPXBitmap& fSource;
    int fSourceWidth;
    int fSourceHeight;
    TPXPixelFormat fSourcePixelFormat;
    TRGB fBackgroundRGB;
    uint8_t fBackgroundGray;
    // Parts of the source point that come from the column and from the row of the view, in 1/65536 pixel.
    std::vector<int64_t> fArx1, fArx2, fAry1, fAry2;
};

// A rectangle of another bitmap, sharing its rows. With a px1g source the rectangle must begin at column 0.
class TPXVirtualClippedBitmap : public TPXBitmap {
public:
    // `rect` includes right and bottom and is limited to the source, which must outlive the view.
    TPXVirtualClippedBitmap(TPXBitmap& source, const TRect& rect);
    TPXVirtualClippedBitmap(std::unique_ptr<TPXBitmap> source, const TRect& rect);

    uint8_t* GetScanline(int row) override;
    uint8_t* GetSegment(int row, int col, int width) override;

protected:
    TRGB* GetPaletteBuffer() override { return fSource.PaletteBuffer(); }
    TRGB GetPalette(int index) const override { return fSource.Palette(index); }
    int GetPaletteLen() const override { return fSource.PaletteLength(); }
    int GetPaletteUsed() const override { return fSource.PaletteUsed(); }
    TPXBitmap* GetAlphaChannel() override;
    TPXBitmap* GetAlphaChannelOpt() override;

private:
    std::unique_ptr<TPXBitmap> fOwnedSource;
    TPXBitmap& fSource;
    TRect fRect;
    std::unique_ptr<TPXVirtualClippedBitmap> fAlphaView;
};

}
