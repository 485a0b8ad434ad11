// TPXMask: which pixels of an image are selected, and how much.
//
//   pixels, box, storage .................. mask.cpp
//   rectangles, ellipses, polygons ........ mask_draw.cpp
//   shapes ................................ mask_shape.cpp
//   copying selected pixels ............... mask_copy.cpp
//   showing the selection ................. mask_outline.cpp
//   moving ................................ processing/bitmap_methods/mask_move.cpp
//   smooth edges .......................... processing/bitmap_methods/mask_smoothing.cpp
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

// Has 1 bit for each pixel (selected or not) or 8 (0 not selected .. 255 fully selected).
class TPXMask : public IPXMask {
public:
    static constexpr int EmptyStart = 2147483647;

    TPXMask() = default;
    ~TPXMask() override = default;
    TPXMask(const TPXMask&) = delete;
    TPXMask& operator=(const TPXMask&) = delete;

    // ---- Storage ------------------------------------------------------------------------------------------

    // The pixels are allocated on first use and cleared, unless `fillValue` is 0 or more.
    void AllocateBits(int width, int height, int bitsPerPixel, int fillValue = -1, bool resetSelRect = true);
    void FreeBits();
    void Resize(int newWidth, int newHeight); // anchored at the top left
    int Width() const { return fWidth; }
    int Height() const { return fHeight; }
    int BitsPerPixel() const { return fBitsPerPixel; }
    void SetBitsPerPixel(int value);
    int64_t RowLen() const { return fRowLen; }
    // Returns all rows, the last one first, each a multiple of 4 bytes long. Selections are stored in files
    // in this form.
    uint8_t* Bits();
    bool HasBits() const { return !fBits.empty(); }
    uint8_t* GetScanline(int row) { return Bits() + (fHeight - 1 - row) * fRowLen; }
    void Assign(const TPXMask* source); // null changes nothing
    // `adaptSource` brings the image to the mask's size and depth; otherwise the mask takes the image's size.
    void Assign(const TPXBitmap* source, bool adaptSource);
    std::unique_ptr<TPXMask> CreateResampledMask(int newWidth, int newHeight);

    // ---- The box of the selected pixels: all four included ------------------------------------------------

    int X1 = EmptyStart;
    int Y1 = EmptyStart;
    int X2 = 0;
    int Y2 = 0;
    TRect Box() const { return {X1, Y1, X2, Y2}; }
    void SetBox(const TRect& box);
    bool IsEmpty() const { return X1 == EmptyStart; }
    void SyncRect(); // from the pixels
    // Whether every pixel is fully selected. SyncFull determines it.
    bool Full() const { return fFull; }
    void SetFull(bool value) { fFull = value; }
    bool SyncFull();

    // ---- Pixels -------------------------------------------------------------------------------------------

    void SetPixel(int x, int y, int alpha) override; // does nothing outside the mask
    // Returns 0 outside the mask. A selected pixel of a 1-bit mask is not always 1, so test for non-zero.
    int GetPixel(int x, int y) const override;
    bool IsPointInside(int x, int y) const { return GetPixel(x, y) != 0; }
    void Fill(int alpha); // fills bytes: 255 selects everything in both depths; the box stays
    void Empty();

    // ---- Drawing: in 1-bit masks an alpha of 1 selects and any other value clears ------------------------

    void SetRectangle(const TRect& rect, int alpha); // right and bottom included
    void SetRectangle(int x1, int y1, int x2, int y2, int alpha);
    void SetEllipse(int centerX, int centerY, int width, int height, int alpha);
    void SetShape(int x1, int y1, int x2, int y2, TPXShape shape, bool adjustAspectRatio, int angle,
                  int shapeModifier, bool antiAlias);
    // Several polygons are separated by path markers. `alphas`, when given, holds a value for each.
    void DrawPolygon(int alpha, std::span<const TPoint> points, std::span<const int> alphas = {});
    void Negative(int maxValue);
    void Intersect(int x1, int y1, int x2, int y2);
    void CombineWithAlpha(const TPXBitmap& sourceAlpha, int x, int y, bool synchronizeBoundingRect);
    // Moves the selection and returns the move that was made. `cutSel` cuts off what leaves the mask;
    // otherwise the move is shortened.
    TPoint TranslateBitmap(int dx, int dy, bool cutSel);
    void ApplyFeathering(double radius); // 8-bit masks only
    void ApplyAntiAliasing(TResampleFilter filter);

    // ---- Copying selected pixels --------------------------------------------------------------------------
    //
    // `dstOnlyMask` and `srcOnlyMask` say that the image covers only the mask's box.

    void CopyBitmap(TBitmap& dest, const TBitmap& source, bool dstOnlyMask, bool srcOnlyMask) const;
    void CopyPXBitmap(TPXBitmap& dest, const TPXBitmap& source, bool dstOnlyMask, bool srcOnlyMask,
                      bool useAlphaChannel) const;
    void CopyPXBitmapAlpha(TPXBitmap& dest, const TPXBitmap& source, bool dstOnlyMask,
                           bool srcOnlyMask) const;

    // ---- Showing the selection ----------------------------------------------------------------------------
    //
    // `maskRect` of the mask is stretched onto `destRect`.

    // Draws marching ants; `aniCounter` moves them on. `actualRect` receives the area that was drawn.
    void DrawOutline(TCanvas& dest, const TPXRectangle& destRect, const TPXRectangle& maskRect,
                     int aniCounter, TColor color1, TColor color2, TRect* actualRect = nullptr);
    // Marks what is not selected: with a dot pattern when `alphaBlend` is -1, else with a wash of colour.
    void DrawOuter(TBitmap& dest, const TPXRectangle& destRect, const TPXRectangle& maskRect, int alphaBlend,
                   TColor color);
    // 1-bit masks only.
    void InvertCanvas(TCanvas& dest, const TPXRectangle& destRect, const TPXRectangle& maskRect);

private:
    const uint8_t* Row(int y) const { return fBits.data() + (fHeight - 1 - y) * fRowLen; }
    // Returns the number of pixels written.
    int FillSpan(int alpha, int xFrom, int y, int xTo);
    void FillPolygon(int alpha, std::span<const TPoint> points);
    void GrowBox(int x1, int y1, int x2, int y2);
    // Returns how much of each pixel of a row is selected, in 1/256.
    void GetWeights(int y, int x1, int x2, std::vector<uint16_t>& weights) const;
    // Fills fTmpBmp. `visible` counts from the left and top of `destRect`; right and bottom are excluded.
    bool StretchMaskRect(const TPXRectangle& destRect, const TPXRectangle& maskRect, const TRect& visible);

    int fWidth = 0;
    int fHeight = 0;
    int fBitsPerPixel = 0;
    int64_t fRowLen = 0;
    std::vector<uint8_t> fBits;
    bool fFull = false;
    // The visible part of the mask as it was last shown: one byte for each pixel, 255 where it is selected,
    // rows from the top. Kept for the next frame.
    std::vector<uint8_t> fTmpBmp;
};

}
