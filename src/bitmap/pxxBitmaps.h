// Images in memory: the raster interface and TPXBitmap.
//
// The methods of TPXBitmap by subject, with their files in pixels/; files with a star are in
// processing/bitmap_methods/:
//   storage, rows, moving state       bitmap_storage.cpp
//   pixels of a TBitmap, canvases     bitmap_surface.cpp
//   alpha channel                     bitmap_alpha.cpp, *bitmap_transparency.cpp
//   assigning, rectangles             bitmap_copy.cpp, *bitmap_rect.cpp
//   copying through a mask            bitmap/mask/mask_copy.cpp
//   exchange with other rasters       bitmap_exchange.cpp, *bitmap_vision.cpp, *bitmap_dib.cpp
//   pixel formats                     bitmap_convert.cpp, *bitmap_bilevel.cpp
//   single pixels, palette            bitmap_pixels.cpp
//   fills and gradients               bitmap_fill.cpp
//   painting                          *bitmap_render.cpp, row by row: bitmap_rows.cpp
//   drawing onto canvases             *bitmap_canvas.cpp
//   tone, pixel operations            bitmap_tone.cpp, *bitmap_tone.cpp
//   laying one image over another     *bitmap_merge.cpp
//   crop, rotation, size              *bitmap_geometry.cpp
//   joining two images                processing/geometry/joining.cpp
//   regions, shapes                   *bitmap_regions.cpp
//   tests, digest                     bitmap_services.cpp
//   raw stream                        bitmap_raw_stream.cpp
//   a rectangle of a view             viewer/services/bitmap_from_view.cpp
//   own parameters                    params/bitmap_params.cpp
//   loading, saving, clipboard        io/component/bitmap_files.cpp, io/component/bitmap_clipboard.cpp
#pragma once

#include <array>
#include <atomic>
#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include <QByteArray>
#include <QCryptographicHash>
#include <QString>

#include "bitmap/pixels/pixel_store.h"
#include "bitmap/pixels/turns.h"
#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "platform/graphics/colors.h"

class QImage;

namespace pixolan {

class TBitmap;
class TCanvas;
class TIOParams;
class TPXBitmap;
class TPXCanvas;
class TPXDibbitmap;
class TPXICC;
class TPXImageEffectsList;
class TPXVisionImage;
class TPXMask;
class TPXMetafile;
class TPXView;
class TPXVirtualBitmapProvider;
class TStream;

enum TPXLocation : uint8_t { pxMemory, pxFile, pxTBitmap };
// Which row of the image lies first in its storage.
enum TPXBitmapOrigin : uint8_t { pxboTOPLEFT, pxboBOTTOMLEFT };
enum TPXAlphaLocation : uint8_t { iaAlphaChannel, iaRGBA };
enum TPXDitherMethod : uint8_t { pxThreshold, pxOrdered, pxDithering };
enum TPXMergeMethod : uint8_t { pxmmMax, pxmmMin, pxmmAdd, pxmmSubtract, pxmmReplaceWithSrc };
enum TPXHAlign : uint8_t { pxhLeft, pxhCenter, pxhRight };
enum TPXVAlign : uint8_t { pxvTop, pxvCenter, pxvBottom };

// A fill value that fills nothing.
constexpr double pxNoFill = -1;

int PixelFormatBitCount(TPXPixelFormat format);
int PixelFormatChannelCount(TPXPixelFormat format);
// Copies the first `width` pixels of a row. The unused bits of the last byte become 0.
void CopyPixels(const uint8_t* source, uint8_t* target, int width, int bitCount);
// Returns the factor for distances from the middle level: 1 for a contrast of 0, 0 for -100, 11 for 100.
double ContrastFactor(double contrast);

// The interface of all rasters. Row 0 is the top row. Addresses must not be computed across rows.
class TPXBaseBitmap {
public:
    TPXBaseBitmap() = default;
    virtual ~TPXBaseBitmap() = default;
    TPXBaseBitmap(const TPXBaseBitmap&) = delete;
    TPXBaseBitmap& operator=(const TPXBaseBitmap&) = delete;

    virtual uint8_t* GetScanline(int row) = 0;
    virtual int GetBitCount() const = 0;
    virtual int GetHeight() const = 0;
    virtual int GetWidth() const = 0;
    virtual void SetWidth(int value) = 0;
    virtual void SetHeight(int value) = 0;
    virtual TPXPixelFormat GetPixelFormat() const = 0;
    virtual int64_t GetRowLen() const = 0;
    virtual TRGB* GetPaletteBuffer() = 0;
    virtual TRGB GetPalette(int index) const = 0;
    virtual void SetPalette(int index, TRGB value) = 0;
    virtual int GetPaletteLen() const = 0;
    virtual int GetPaletteUsed() const = 0;
    virtual void SetPaletteUsed(int value) = 0;
    // Returns false when there is no room; the raster is then empty.
    virtual bool Allocate(int width, int height, TPXPixelFormat format, double fillValue = pxNoFill,
                          int alpha = 255) = 0;
    virtual void AssignImage(TPXBaseBitmap& source) = 0;
    virtual void CopyPaletteTo(TPXBaseBitmap& dest) const = 0;

    int Width() const { return GetWidth(); }
    int Height() const { return GetHeight(); }
    int BitCount() const { return GetBitCount(); }
    TPXPixelFormat PixelFormat() const { return GetPixelFormat(); }
    int64_t RowLen() const { return GetRowLen(); }
    uint8_t* Scanline(int row) { return GetScanline(row); }
    const uint8_t* Scanline(int row) const { return const_cast<TPXBaseBitmap*>(this)->GetScanline(row); }
};

// Writes pixel (x, y) of a computed image, in the image's format, to `pixel`.
using TPXRenderVirtualPixel = std::function<void(TPXBitmap& sender, int x, int y, void* pixel)>;

// The object that shows a bitmap and is told of its changes, such as a view.
class IPXBitmapOwner {
public:
    virtual ~IPXBitmapOwner() = default;
    virtual void BitmapUpdated(TPXUpdateReason reason) = 0;
    // Whether images that come with alpha in the fourth byte keep it there.
    virtual bool NativePixelFormat() const = 0;
    // The resolution of a bitmap without parameters of its own; 0 when it is unknown.
    virtual int ImageDpi() const { return 0; }
};

// The effects that a bitmap shows over its original pixels. The interface of TPXImageEffectsList for lower
// folders.
class IPXEffectsChain {
public:
    virtual ~IPXEffectsChain() = default;
    virtual bool Enabled() const = 0;
    // Applies the effects again when the list has changed.
    virtual void Update() = 0;
    // Called when something else has changed the pixels or, with `newPicture`, replaced them. The effects and
    // their original are forgotten, and the chain goes on from what the bitmap holds.
    virtual void Reset(bool newPicture) = 0;
};

// How a bitmap is painted onto another. The defaults paint it as it is, with its alpha.
struct TPXRenderOptions {
    bool EnableAlpha = true;         // uses the source's own alpha
    bool SolidBackground = false;    // the target's rows are all alike where the image is painted
    int Transparency = 255;          // 0 invisible .. 255; caps the alpha of each pixel
    TResampleFilter Filter = rfNone; // rfNone: nearest pixel
    TPXRenderOperation RenderOperation = pxlNormal;
    double Opacity = 1;             // 0..1, multiplies the capped alpha
    const TRect* UpdRect = nullptr; // only this part of the target is written, right and bottom included
    // The source column of each target column and the source row of each target row, counted from the left
    // and top of the target rectangle. When empty, they are computed from the rectangles. Borrowed.
    std::span<const int> XLUT;
    std::span<const int> YLUT;
};

// One painting: target pixel (x, y) of the span X1..X2, Y1..Y2 (all included) comes from source pixel
// (Columns[x - X1], Rows[y - Y1]).
struct TPXRenderSpan {
    TPXBitmap& Dest; // px24RGB
    int X1, Y1, X2, Y2;
    const int* Columns;
    const int* Rows;
    bool SolidBackground;
    TPXRenderOperation RenderOperation;
    int Transparency;
    bool UseAlpha; // uses the source's own alpha
    double Opacity;
};

// What makes up the image itself: SwitchTo and Swap move it as a whole. Shared pointers are used for types
// that are complete only in other headers, since they can delete incomplete types.
struct TPXBitmapImage {
    int fWidth = 0;
    int fHeight = 0;
    TPXPixelFormat fPixelFormat = pxNull;
    int fBitCount = 0; // 0 without pixels
    int fBitAlignment = 32;
    int64_t fRowLen = 0;
    TPixelStore fStore;
    TPXLocation fLocation = pxFile;
    TPXBitmapOrigin fOrigin = pxboBOTTOMLEFT;
    bool fEncapsulatedFromTBitmap = false;
    bool fEncapsulatedFromMemory = false;
    std::shared_ptr<TPXCanvas> fPXCanvas;

    TPXArrayOfTRGB fRGBPalette;
    int fPaletteUsed = 256;
    std::shared_ptr<TPXICC> fColorProfile;
    TPXDitherMethod fDefaultDitherMethod = pxThreshold;
    TPXTurns fTurns;

    std::unique_ptr<TPXBitmap> fAlphaChannel;
    TPXAlphaLocation fAlphaLocation = iaAlphaChannel;
    bool fIsAlpha = false;
    bool fFull = false;

    TPXRenderVirtualPixel fOnRenderVirtualPixel;
    std::shared_ptr<TPXVirtualBitmapProvider> fVirtualBitmapProvider;
    bool fIsVirtual = false;
};

// Settings that change how the image is painted, but never its pixels.
struct TPXBitmapSettings {
    double fBlackValue = 0;
    double fWhiteValue = 0;
    std::array<int, 3> fChannelOffset{};
    bool fEnableChannelOffset = false;
    int fContrast = 0;
    TPXArrayOfTRGB fColorMap;
    std::shared_ptr<TPXMask> fAdjustmentsMask;
};

class TPXBitmap : public TPXBaseBitmap, private TPXBitmapImage, private TPXBitmapSettings {
public:
    // ---- Creation -----------------------------------------------------------------------------------------

    TPXBitmap();
    TPXBitmap(int width, int height, TPXPixelFormat format, double fillValue = pxNoFill, int alpha = 255);
    // Makes a px24RGB image. Accepts only a TColor, because a pixel format would otherwise be taken for one.
    template <std::same_as<TColor> Color>
    TPXBitmap(int width, int height, Color fillColor, int alpha = 255)
        : TPXBitmap(width, height, px24RGB, fillColor, alpha) {}
    explicit TPXBitmap(const TPXBitmap& image);
    TPXBitmap(const TPXBitmap& image, const TRect& rect); // right and bottom included
    explicit TPXBitmap(TBitmap& image);
    TPXBitmap(TBitmap& image, const TRect& rect); // right and bottom included
    explicit TPXBitmap(const QString& fileName, TIOParams* params = nullptr);
    TPXBitmap(const void* buffer, int64_t bufferSize, TIOFileType format);
    ~TPXBitmap() override;

    // ---- Storage ------------------------------------------------------------------------------------------
    //
    // An image of at most MinFileSize bytes is stored in memory, a larger one in a temporary file that is
    // mapped. So rows are plain addresses everywhere, and all of them are valid until the storage changes.

    // Keeps the pixels when size and format stay the same and nothing is filled. clNone as fill value gives
    // white, fully transparent pixels. An alpha below 255 creates the alpha channel. Returns false when there
    // is no room; the bitmap is then 0 x 0.
    bool Allocate(int width, int height, TPXPixelFormat format, double fillValue = pxNoFill,
                  int alpha = 255) override;
    template <std::same_as<TColor> Color>
    bool Allocate(int width, int height, Color fillColor, int alpha = 255) {
        return Allocate(width, height, px24RGB, fillColor, alpha);
    }
    void FreeImage(bool freeAlpha = true);
    void Clear();
    bool IsEmpty() const;

    int Width() const { return fLocation == pxTBitmap ? GetWidth() : fWidth; }
    int Height() const { return fLocation == pxTBitmap ? GetHeight() : fHeight; }
    TPXPixelFormat PixelFormat() const { return fLocation == pxTBitmap ? GetPixelFormat() : fPixelFormat; }
    int BitCount() const { return fLocation == pxTBitmap ? GetBitCount() : fBitCount; }
    int64_t RowLen() const { return fLocation == pxTBitmap ? GetRowLen() : fRowLen; }
    int ChannelCount() const;
    // These keep the pixels at the top left; new ones are 0. They raise std::bad_alloc, with the image
    // unchanged, when there is no room.
    void SetWidth(int value) override { SetSize(value, Height()); }
    void SetHeight(int value) override { SetSize(Width(), value); }
    void SetSize(int width, int height);

    TPXLocation Location() const { return fLocation; }
    void SetLocation(TPXLocation value);
    int64_t MinFileSize() const { return fMinFileSize; }
    void SetMinFileSize(int64_t value) { fMinFileSize = value; }
    int BitAlignment() const { return fBitAlignment; }
    void SetBitAlignment(int value); // bits, a multiple of 8
    TPXBitmapOrigin Origin() const { return fLocation == pxTBitmap ? pxboTOPLEFT : fOrigin; }
    void SetOrigin(TPXBitmapOrigin value); // the picture stays the same
    int FragmentsCount() const { return fStore.FragmentsCount(); }
    // Returns the lowest address of the pixels, or null when they lie in fragments.
    uint8_t* Memory();

    // ---- Rows ---------------------------------------------------------------------------------------------

    uint8_t* Scanline(int row) {
        return fStore.FirstRow() ? fStore.FirstRow() + row * fStore.RowStep() : GetScanline(row);
    }
    const uint8_t* Scanline(int row) const { return const_cast<TPXBitmap*>(this)->Scanline(row); }
    // Typed rows: `TRGB* pixel = image.Row<TRGB>(y);`
    template <typename T>
    T* Row(int row) {
        return reinterpret_cast<T*>(Scanline(row));
    }
    template <typename T>
    const T* Row(int row) const {
        return reinterpret_cast<const T*>(Scanline(row));
    }

    uint8_t* GetScanline(int row) override;
    // Returns `width` pixels from column `col` on; for px1g, the start of the row. A computed image makes
    // only these, and the address is then valid until the next call.
    virtual uint8_t* GetSegment(int row, int col, int width);
    const uint8_t* GetSegment(int row, int col, int width) const {
        return const_cast<TPXBitmap*>(this)->GetSegment(row, col, width);
    }

    // ---- Moving the state ---------------------------------------------------------------------------------

    // Moves the image into `target`, where it replaces the old one. This bitmap is empty afterwards.
    void SwitchTo(TPXBitmap& target);
    // Moves size, format, rows and palette of `source` here, into the surface when there is one. Alpha
    // channel, profile and settings stay. Doesn't call OnChanged.
    void TakePixels(TPXBitmap& source);
    void Swap(TPXBitmap& target);
    // Exchanges the rendering settings: contrast, offsets, window, colour map and mask. SwitchTo, TakePixels
    // and Swap leave these in place, so call this as well when another picture comes in.
    void SwapSettings(TPXBitmap& other);
    void ResetSettings() { static_cast<TPXBitmapSettings&>(*this) = {}; }
    // Exchanges the images of both bitmaps, with everything that Assign copies except the parameters, and
    // needs no memory for it. Returns false when one of them is computed, is a surface or has pixels of a
    // caller. Doesn't call OnChanged.
    bool ExchangeImage(TPXBitmap& other);
    // SaveState puts a copy on a stack, and RestoreState brings the last copy back.
    void SaveState();
    void RestoreState();

    // ---- Foreign pixels and canvases ----------------------------------------------------------------------
    //
    // Reading VclBitmap, Canvas or PXCanvas moves the pixels into a TBitmap. Formats that a TBitmap does not
    // have (16-bit samples, float, CMYK, Lab) become px24RGB, px16g becomes px8g.

    TBitmap& VclBitmap();
    TCanvas& Canvas();
    TPXCanvas& PXCanvas();
    // Takes over size and format of a TBitmap that was changed directly.
    void UpdateFromTBitmap();
    // In all of these the pixels belong to the caller, who keeps them alive.
    void EncapsulateTBitmap(TBitmap* bitmap, bool freeImage = true);
    void EncapsulateMemory(void* memory, int width, int height, TPXPixelFormat format, bool freeImage = true,
                           TPXBitmapOrigin origin = pxboBOTTOMLEFT);
    void EncapsulateFragmentedMemory(int rowsPerFragment, std::span<uint8_t* const> fragments, int width,
                                     int height, TPXPixelFormat format, bool freeImage = true);
    bool EncapsulatedFromTBitmap() const { return fEncapsulatedFromTBitmap; }
    bool EncapsulatedFromMemory() const { return fEncapsulatedFromMemory; }

    // ---- Alpha channel ------------------------------------------------------------------------------------
    //
    // The alpha channel is a px8g bitmap of the image's size, in which 255 is opaque. Called for an alpha
    // channel itself, none of these does anything.

    static std::unique_ptr<TPXBitmap> CreateAsAlphaChannel(int width, int height,
                                                           TPXLocation location = pxMemory);
    // Returns the channel, created fully opaque when there is none. Null only for an alpha channel itself.
    // Call its SyncFull after writing to its rows; until then, a new channel counts as opaque everywhere.
    TPXBitmap* AlphaChannel() { return GetAlphaChannel(); }
    // Returns the channel or null.
    TPXBitmap* AlphaChannelOpt() { return GetAlphaChannelOpt(); }
    const TPXBitmap* AlphaChannelOpt() const { return const_cast<TPXBitmap*>(this)->GetAlphaChannelOpt(); }
    // Returns the channel for reading, as px8g in the image's size. It is a copy when the channel has another
    // format or size, and null when there is no channel.
    std::shared_ptr<const TPXBitmap> FittedAlphaChannel() const;
    // `validate` removes a channel that is 255 everywhere, and then returns false.
    bool HasAlphaChannel(bool validate);
    bool HasAlphaChannel() const { return AlphaChannelOpt() != nullptr; }
    void ReplaceAlphaChannel(std::unique_ptr<TPXBitmap> value);
    std::unique_ptr<TPXBitmap> DetachAlphaChannel(bool createIfNotExists = false);
    void RemoveAlphaChannel(bool merge = false, TColor backgroundColor = clWhite);
    void SetTransparentColors(TRGB minColor, TRGB maxColor, int alpha);
    void SetTransparentColors(TColor minColor, TColor maxColor, int alpha);
    void SetTransparentColorsAround(TRGB color, int tolerance, int alpha);
    void SetColorFromAlpha(int minAlpha, int maxAlpha, TRGB color);
    void SetColorFromAlpha(int minAlpha, int maxAlpha, TColor color);
    void FeatherAlphaEdges(int featherDepth, bool quick = false);
    void SyncAlphaChannel(bool antiAlias = true, bool clearHiddenContent = false);
    bool IsAlpha() const { return fIsAlpha; }
    void SetIsAlpha(bool value) { fIsAlpha = value; }
    TPXAlphaLocation AlphaLocation() const {
        return fPixelFormat == px32RGB ? fAlphaLocation : iaAlphaChannel;
    }
    void SetAlphaLocation(TPXAlphaLocation value);
    // Whether every sample has its largest value. Kept for alpha channels; SyncFull determines it.
    bool Full() const { return fFull; }
    void SetFull(bool value) { fFull = value; }
    bool SyncFull();
    // Copies alpha from the fourth bytes into the channel or back.
    void SynchronizeRGBA(bool rgbaToAlpha, bool updatePixelFormat);

    // ---- Assigning and copying ----------------------------------------------------------------------------

    // These raise std::bad_alloc when there is no room for the copy. An image that isn't a surface is then
    // unchanged.

    // Copies pixels, alpha and rendering settings; `assignParams` also copies the source's own parameters.
    void Assign(const TPXBitmap& source) { AssignEx(source, true); }
    void Assign(TBitmap& source) { AssignEx(source); }
    void Assign(const QImage& source) { AssignEx(source); }
    void AssignEx(const TPXBitmap& source, bool assignParams = true);
    void AssignEx(TBitmap& source);
    void AssignEx(const QImage& source);
    // Copies pixels, palette and profile; the alpha channel stays.
    void AssignImage(TPXBaseBitmap& source) override;
    void AssignImage(const TPXBitmap& source);
    void AssignRect(const TPXBitmap& source, const TRect& sourceRect,
                    bool assignParams = true); // right and bottom included
    void AssignRect(TBitmap& source, const TRect& sourceRect);
    // Copies from the image that the view shows now.
    void AssignRect(TPXView& source, const TRect& sourceRect, bool assignParams = true);
    // Two negative values give the exact size. Two positive ones are limits for the image, which is never
    // enlarged. 0 stands for the image's own size.
    void AssignTo(TBitmap& dest, int maxWidth = 0, int maxHeight = 0, TResampleFilter filter = rfNone) const;
    void AssignTo(TPXBitmap& dest, int maxWidth = 0, int maxHeight = 0,
                  TResampleFilter filter = rfNone) const;
    void AssignToScaled(TBitmap& dest, double scale, TResampleFilter filter = rfNone) const;
    void AssignToScaled(TPXBitmap& dest, double scale, TResampleFilter filter = rfNone) const;
    void CopyFromMemory(const void* buffer, int width, int height, TPXPixelFormat format,
                        TPXBitmapOrigin origin, int64_t rowLen);
    void CopyPaletteTo(TPXBaseBitmap& dest) const override;

    // Rectangles are clipped to both images. Nothing is copied between different formats, except from px1g to
    // px24RGB.
    void CopyRectTo(TPXBitmap& dest, int srcX, int srcY, int dstX, int dstY, int width, int height,
                    bool copyAlpha = false) const;
    void CopyToEx(TPXBitmap& dest, int srcX, int srcY, int dstX, int dstY, int width, int height,
                  bool copyAlpha, TPXMergeMethod alphaMerge = pxmmReplaceWithSrc,
                  bool ellipticalCopy = false) const;
    // Both images are px8g. `mergePercent` is a factor: 1.0 takes the source as it is.
    void MergeRectTo(TPXBitmap& dest, int srcX, int srcY, int dstX, int dstY, int width, int height,
                     TPXMergeMethod method, double mergePercent = 1, bool ellipticalMerge = false) const;
    void MergeAlphaRectTo(TPXBitmap& dest, int srcX, int srcY, int dstX, int dstY, int width, int height,
                          TPXMergeMethod method, double mergePercent = 1);
    // Cuts out what the mask selects, in the size of the mask's box. With clNone as `background` the rest is
    // transparent.
    void CopyWithMask1(TPXBitmap& dest, TPXMask& sourceMask, std::optional<TColor> background = {}) const;
    // Copies this image, which has the size of the mask's box, into `dest` where the mask selects.
    void CopyWithMask2(TPXBitmap& dest, TPXMask& destMask) const;

    // ---- Exchange with other rasters ----------------------------------------------------------------------

    void CopyToTBitmap(TBitmap& dest, bool alphaToRGBA = false) const;
    void CopyFromTBitmap(TBitmap& source, bool syncRGBA = true);
    // Without `alpha32Bit` each alpha becomes 0 or 255, and an image without alpha raises EPXException.
    void AddToImageList(std::vector<QImage>& dest, bool alpha32Bit = true) const;
    void CopyFromTPXMask(TPXMask* source); // null: everything selected
    void CopyToTPXMask(TPXMask& dest) const;
    void CopyFromTDibBitmap(TPXDibbitmap* source);
    void MergeFromTDibBitmap(TPXDibbitmap& source, int x, int y);
    void CopyToTDibBitmap(TPXDibbitmap& dest, int sourceX, int sourceY, int sourceWidth,
                          int sourceHeight) const;
    // Reads a packed DIB: the bitmap header, the colour table, the rows. Returns false for other data.
    bool CopyFromDIB(const QByteArray& dib);
    bool CopyFromDIB(const QByteArray& bitmapInfo, const QByteArray& pixels);
    QByteArray CreateDIB() const;
    QByteArray CreateDIB(int x1, int y1, int x2, int y2) const;
    bool CopyToClipboard(bool includePixolanFormat = true, bool includePNGFormat = true, int dpiX = 0,
                         int dpiY = 0);
    bool PasteFromClipboard();

    // ---- Pixel formats ------------------------------------------------------------------------------------

    // Converts the pixels. Raises std::bad_alloc, with the image unchanged, when there is no room.
    void SetPixelFormat(TPXPixelFormat value);
    // This bitmap must already have the source's size and the wanted format.
    void CopyAndConvertFormat(const TPXBitmap& source);
    // Returns whether the format is among the allowed ones. `autoConvert` converts to the nearest allowed
    // one.
    bool CheckFormat(TPXPixelFormats allowedFormats, bool autoConvert);
    TPXDitherMethod DefaultDitherMethod() const { return fDefaultDitherMethod; }
    void SetDefaultDitherMethod(TPXDitherMethod value) { fDefaultDitherMethod = value; }

    // ---- Single pixels ------------------------------------------------------------------------------------
    //
    // The functions that are named after a format check neither the format nor the coordinates.

    TRGB Pixels(int x, int y) const;
    void SetPixels(int x, int y, TRGB value);
    uint8_t Alpha(int x, int y);
    void SetAlpha(int x, int y, uint8_t value);

    bool Pixels_px1g(int x, int y) const { return (Scanline(y)[x >> 3] >> (7 - (x & 7))) & 1; }
    uint8_t Pixels_px8(int x, int y) const { return *GetSegment(y, x, 1); }
    uint16_t Pixels_px16g(int x, int y) const { return Pixel<uint16_t>(x, y); }
    TRGB Pixels_px24RGB(int x, int y) const { return Pixel<TRGB>(x, y); }
    TRGBA Pixels_px32RGB(int x, int y) const { return Pixel<TRGBA>(x, y); }
    float Pixels_px32f(int x, int y) const { return Pixel<float>(x, y); }
    TCMYK Pixels_pxCMYK(int x, int y) const { return Pixel<TCMYK>(x, y); }
    TCIELab Pixels_pxCIELab(int x, int y) const { return Pixel<TCIELab>(x, y); }
    TRGB48 Pixels_px48RGB(int x, int y) const { return Pixel<TRGB48>(x, y); }
    void SetPixels_px1g(int x, int y, bool value);
    void SetPixels_px8(int x, int y, uint8_t value);
    void SetPixels_px16g(int x, int y, uint16_t value);
    void SetPixels_px24RGB(int x, int y, TRGB value);
    void SetPixels_px32RGB(int x, int y, TRGBA value);
    void SetPixels_px32f(int x, int y, float value);
    void SetPixels_pxCMYK(int x, int y, TCMYK value) { Row<TCMYK>(y)[x] = value; }
    void SetPixels_pxCIELab(int x, int y, TCIELab value) { Row<TCIELab>(y)[x] = value; }
    void SetPixels_px48RGB(int x, int y, TRGB48 value);
    TRGB* PPixels_px24RGB(int x, int y) { return Row<TRGB>(y) + x; }
    TRGBA* PPixels_px32RGB(int x, int y) { return Row<TRGBA>(y) + x; }
    TRGB48* PPixels_px48RGB(int x, int y) { return Row<TRGB48>(y) + x; }

    // ---- Palette and colour map ---------------------------------------------------------------------------

    TRGB Palette(int index) const { return GetPalette(index); }
    TRGB* PaletteBuffer() { return GetPaletteBuffer(); }
    const TRGB* PaletteBuffer() const { return const_cast<TPXBitmap*>(this)->GetPaletteBuffer(); }
    int PaletteLength() const { return GetPaletteLen(); } // 256 for px8p, else 0
    // How many entries are in use, and how many colours a conversion to px8p makes.
    int PaletteUsed() const { return GetPaletteUsed(); }
    void SetPaletteUsed(int value) override { fPaletteUsed = value; }
    void SetPalette(int index, TRGB value) override;
    void SetPaletteEntries(std::span<const TRGB> entries); // from entry 0 on
    // Replaces every painted pixel with the map's entry for its grey value. An empty map ends this.
    void AssignColorMap(const TPXArrayOfTRGB& map) { fColorMap = map; }
    const TPXArrayOfTRGB& ColorMap() const { return fColorMap; }

    // ---- Fills --------------------------------------------------------------------------------------------
    //
    // `value` is a TColor for colour formats and the sample itself for grey ones. Rectangles include right
    // and bottom and are clipped.

    void Fill(double value);
    void Fill(TRGBA value);
    void FillRect(int x1, int y1, int x2, int y2, double value);
    void GradientFill(double startValue, double endValue, TPXGradientDir direction);
    void GradientFillRect(int x1, int y1, int x2, int y2, double startValue, double endValue,
                          TPXGradientDir direction);
    // These work on the alpha channel. `scaled` multiplies the present alpha by value / 255.
    void AlphaFill(uint8_t value, bool scaled = false);
    void AlphaFill(uint8_t startValue, uint8_t endValue, TPXGradientDir direction);
    void AlphaFillRect(int x1, int y1, int x2, int y2, uint8_t value, bool scaled = false);
    void AlphaFillRect(int x1, int y1, int x2, int y2, uint8_t startValue, uint8_t endValue,
                       TPXGradientDir direction);

    // ---- Painting -----------------------------------------------------------------------------------------

    // Paints `src` of this image stretched onto `dst` of a px24RGB bitmap, clipped to both.
    void RenderToTPXBitmap(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                           const TPXRenderOptions& options = {}) const;
    void RenderToTPXBitmapEx(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                             bool enableAlpha, int transparency = 255, TResampleFilter filter = rfNone,
                             TPXRenderOperation operation = pxlNormal, double opacity = 1) const;
    void DrawToTPXBitmap(TPXBitmap& dest, int x, int y) const;
    void DrawToTPXBitmap(TPXBitmap& dest, int x, int y, const TPXRectangle& src) const;
    void DrawToTPXBitmap(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                         TResampleFilter filter) const;
    void DrawToTPXBitmap(TPXBitmap& dest, int x, int y, int transparency, TPXRenderOperation operation) const;
    // Replaces colour and alpha of `dst`.
    void StretchRectTo(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                       TResampleFilter filter = rfNone, int transparency = 255, double opacity = 1) const;

    void RenderToTBitmap(TBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                         const TPXRenderOptions& options = {}) const; // `dest` is pf24bit
    void RenderToTBitmapEx(TBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                           int transparency = 255, TResampleFilter filter = rfNone,
                           TPXRenderOperation operation = pxlNormal, double opacity = 1) const;

    // For printing and for canvases without a back buffer. Paints the whole image, with `backgroundColor`
    // under transparent pixels. A gamma of 0 or 1 changes nothing.
    void RenderToCanvas(TCanvas& dest, int x, int y, int width, int height, TResampleFilter filter = rfNone,
                        double gamma = 0, TColor backgroundColor = clWhite,
                        bool maintainAspectRatio = false) const;
    void RenderToCanvas(TCanvas& dest, const TRect& rect, TResampleFilter filter = rfNone, double gamma = 0,
                        TColor backgroundColor = clWhite, bool maintainAspectRatio = false) const;
    void DrawToCanvas(TCanvas& dest, int x, int y) const;
    void RenderToCanvasWithAlpha(TCanvas& dest, const TPXRectangle& dst, const TPXRectangle& src,
                                 int transparency = 255, TResampleFilter filter = rfNone,
                                 TPXRenderOperation operation = pxlNormal, double opacity = 1) const;
    void DrawToCanvasWithAlpha(TCanvas& dest, int x, int y, int transparency = 255, double opacity = 1) const;

    // Settings that change what is painted, never the pixels.
    int GetChannelOffset(TPXChannel channel) const { return fChannelOffset[channel]; }
    void SetChannelOffset(TPXChannel channel, int value);
    int Contrast() const { return fContrast; } // 0 none, -100..100
    void SetContrast(int value) { fContrast = value; }
    // The black and white values are in units of a sample. When they differ, samples up to the black value
    // become 0, and samples from the white value on become the maximum.
    double BlackValue() const { return fBlackValue; }
    void SetBlackValue(double value) { fBlackValue = value; }
    double WhiteValue() const { return fWhiteValue; }
    void SetWhiteValue(double value) { fWhiteValue = value; }
    // Offsets, contrast, window and render operation apply only inside this mask. It is created empty, which
    // means everywhere.
    TPXMask& AdjustmentsMask();
    const TPXMask* AdjustmentsMaskOpt() const { return fAdjustmentsMask.get(); }

    // ---- Tone and pixel operations ------------------------------------------------------------------------

    void AutoCalcBWValues();
    void StretchValues();
    void Normalize();
    void FixContrast();
    void FixChannelOffset();
    void Negative();
    void Negative(TPXChannels channels);
    void ConvertToGray();
    // Paints `bitmap` (px24RGB or px32RGB) over this image and merges both alphas. A size of -1 means the
    // bitmap's own.
    void MergeWithAlpha(const TPXBitmap& bitmap, int dstX, int dstY, int dstWidth = -1, int dstHeight = -1,
                        int transparency = 255, TResampleFilter filter = rfNone,
                        TPXRenderOperation operation = pxlNormal, bool resample = true, int srcX = 0,
                        int srcY = 0, double opacity = 1);

    // ---- Size, crop, rotation -----------------------------------------------------------------------------

    // Returns this bitmap when it has that size and format (pxNull: any), else a copy that this bitmap keeps
    // for the next call. `recreate` makes the copy again.
    TPXBitmap& GetAtSize(int width, int height, TPXPixelFormat format = pxNull, bool recreate = true,
                         bool applyFilter = true);
    // Returns a copy that this bitmap keeps until this is called with another `id`.
    TBitmap& GetAsTempBitmap(int id, int maxWidth, int maxHeight, double scale = 1);
    // Changes the size of the canvas; the content is not scaled.
    void Resize(int newWidth, int newHeight, double backgroundValue = 0, int fillAlpha = 255,
                TPXHAlign horizAlign = pxhLeft, TPXVAlign vertAlign = pxvTop);
    void ResizeBorders(int addLeft, int addTop, int addRight, int addBottom, double backgroundValue = 0,
                       int fillAlpha = 255);
    // Right and bottom included; what lies beyond the image gets `fillColor`.
    void Crop(int x1, int y1, int x2, int y2, TColor fillColor = clNone);
    void Crop(const TRect& rect, TColor fillColor = clNone);
    void Crop(const TRect& rect, double rotation, TPXAntialiasMode antialiasMode);
    void Crop(std::span<const TDPoint> quadrilateral); // four corners, straightened
    bool CropAlpha(int maxAlpha, TRect* cropRect = nullptr);
    TRect AutoCrop(int tolerance, TColor background, double cropThreshold);
    void MoveRegion(int x1, int y1, int x2, int y2, int dstX, int dstY, double backgroundValue,
                    bool fillSource);
    void Flip(TFlipDir direction);
    void Rotate(double angle, TPXAntialiasMode antialiasMode = pxrFast, TColor backgroundColor = clWhite);
    void RotateEx(double angle, TPXAntialiasMode antialiasMode, TColor backgroundColor,
                  const TPXProgressEvent& onProgress);
    // How the picture has been turned, mirrored and resized since it was loaded, whatever else was done to
    // it.
    const TPXTurns& Turns() const { return fTurns; }
    void SetTurns(const TPXTurns& value) { fTurns = value; }
    // A side of -1 follows from the aspect ratio.
    void Resample(int newWidth, int newHeight, TResampleFilter filter, bool maintainAspectRatio = false,
                  bool shrinkOnly = false);
    void Resample(double scaleBy, TResampleFilter filter);
    // What is drawn on the region is copied back into this bitmap when the region is freed. A region that
    // outlives this bitmap is freed without effect.
    std::unique_ptr<TPXBitmap> CreateROIBitmap(TRect rect, TPXPixelFormat format = pxNull,
                                               bool performAlphaCompositing = false);
    std::unique_ptr<TPXCanvas> CreateROICanvas(const TRect& rect, bool antiAlias = true,
                                               bool useGDIPlus = true, bool performAlphaCompositing = false);
    std::unique_ptr<TPXCanvas> CreateROICanvas(bool antiAlias = true, bool useGDIPlus = true,
                                               bool performAlphaCompositing = false);
    // The alpha value with which the canvas of an alpha channel draws; -1 for off.
    int CanvasCurrentAlpha() const { return fCanvasCurrentAlpha; }
    void SetCanvasCurrentAlpha(int value);
    void FillWithShape(TPXShape shape, int width, int height, TColor borderColor, int borderWidth,
                       TColor fillColor, bool alphaFill, bool usePreferedAR = true, int margins = 0,
                       double opacity = 1);
    int JoinBitmaps(const TPXBitmap* source1, const TPXBitmap* source2, bool joinVertically,
                    TColor bgColor = clWhite, bool stripOverlap = false, double minEquality = 0.9,
                    bool exhaustive = false, double coverage = 0.5);

    // ---- Loading and saving -------------------------------------------------------------------------------
    //
    // These return false when they fail. A failed save leaves the old file.

    bool LoadFromFile(const QString& fileName, bool checkUnknown = true);
    bool LoadFromStream(TStream& stream, TIOFileType format = TIOFileType(-1));
    bool LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format = TIOFileType(-1));
    bool Read(const QString& fileName, TIOParams* params = nullptr, bool checkUnknown = true);
    bool Read(TStream& stream, TIOFileType fileType, TIOParams* params = nullptr);
    bool Read(const void* buffer, int64_t bufferSize, TIOFileType fileType, TIOParams* params = nullptr);
    bool SaveToFile(const QString& fileName, TIOFileType format = TIOFileType(-1));
    bool SaveToStream(TStream& stream, TIOFileType format);
    bool Write(const QString& fileName, TIOFileType fileType, TIOParams* params = nullptr);
    bool Write(const QString& fileName, TIOParams* params = nullptr);
    bool Write(TStream& stream, TIOFileType fileType, TIOParams* params = nullptr);
    bool LoadFromResource(const QString& resName, TIOFileType format = TIOFileType(-1));
    // A numbered resource of a program or library made for Windows.
    bool LoadFromResource(const QString& modulePath, const QString& resType, int resID,
                          TIOFileType format = TIOFileType(-1));
    // The image as a file in text form: "image/png;base64,...". SetAsBase64 raises EPXException for
    // unreadable text.
    QByteArray AsBase64();
    void SetAsBase64(const QByteArray& value);
    const QString& Filename() const { return fFilename; }
    void SetFilename(const QString& value) { fFilename = value; }
    TIOFileType FileType() const { return fFileType; }
    void SetFileType(TIOFileType value) { fFileType = value; }
    bool WicFastLoading() const { return fWicFastLoading; }
    void SetWicFastLoading(bool value) { fWicFastLoading = value; }

    // ---- Tests, digest, raw stream ------------------------------------------------------------------------

    bool IsAllBlack() const;
    bool IsBlank() const; // all pixels are alike
    bool IsGrayScale(int tolerance = 0) const;
    bool IsBlackAndWhite() const; // without greys, as scanned letters often are
    bool IsPaletteNull() const;
    bool IsSize(int width, int height, TPXPixelFormat format = pxNull) const;
    // Returns lower-case hexadecimal digits. With `samples` above 0, only that many bytes are read.
    QByteArray GetHash(QCryptographicHash::Algorithm algorithm = QCryptographicHash::Md5, int samples = 0,
                       bool includeAlpha = false) const;
    bool Equals(const TPXBitmap& bitmap) const;
    int64_t CalcRawSize() const;
    // Saves the image with its rendering settings. Returns the number of bytes written.
    int64_t SaveRawToStream(TStream& stream) const;
    QByteArray SaveRawToBuffer() const;
    // Returns false, with the bitmap unchanged, for data that hold no complete image.
    bool LoadRawFromStream(TStream& stream);
    bool LoadRawFromBuffer(const QByteArray& buffer);

    // ---- Computed images ----------------------------------------------------------------------------------

    bool IsVirtual() const { return fIsVirtual; }
    const TPXRenderVirtualPixel& OnRenderVirtualPixel() const { return fOnRenderVirtualPixel; }
    void SetOnRenderVirtualPixel(TPXRenderVirtualPixel value);
    TPXVirtualBitmapProvider* VirtualBitmapProvider() const { return fVirtualBitmapProvider.get(); }
    void SetVirtualBitmapProvider(std::unique_ptr<TPXVirtualBitmapProvider> value);

    // ---- Owner, events, parameters ------------------------------------------------------------------------

    // Called after the bitmap was changed. Sets Modified and calls OnChanged.
    void Changed();
    bool Modified() const { return fModified; }
    void SetModified(bool value);
    // Set with Modified, cleared by the layer that keeps a rendering of this bitmap.
    bool Modified_UpdateLayer() const { return fModified_UpdateLayer; }
    void SetModified_UpdateLayer(bool value) { fModified_UpdateLayer = value; }
    IPXBitmapOwner* Owner() const { return fOwner; }
    void SetOwner(IPXBitmapOwner* value) { fOwner = value; } // borrowed
    void UpdateOwner(TPXUpdateReason reason);
    TPXICC& ColorProfile(); // of the pixels; created empty
    TPXICC* ColorProfileOpt() const { return fColorProfile.get(); }
    TPXICC& RenderColorProfile();
    // The bitmap's own parameters; Params() creates them.
    bool ParamsEnabled() const { return fIOParams != nullptr; }
    void SetParamsEnabled(bool value);
    TIOParams& Params();
    // The pixels as an image of the vision library, and back. Returns null for an empty bitmap, and raises
    // EPXException when that library is missing. Without `clone` the image shares this bitmap's rows, and
    // must be freed before they are.
    std::shared_ptr<TPXVisionImage> GetPXVisionImage(bool clone);
    void AssignPXVisionImage(const TPXVisionImage& source);

    // Made on first use; defined in effects/.
    TPXImageEffectsList& EffectsChain();
    IPXEffectsChain* EnabledEffectsChain() const {
        return EffectsChain_Enabled() ? fEffectsChain.get() : nullptr;
    }
    bool EffectsChain_Enabled() const { return fEffectsChain && fEffectsChain->Enabled(); }
    void SetEffectsChain_Enabled(bool value);

    std::function<void(TPXBitmap&)> OnChanged;
    TPXProgressEvent OnProgress;

protected:
    int GetBitCount() const override;
    int GetHeight() const override;
    int GetWidth() const override;
    TPXPixelFormat GetPixelFormat() const override;
    int64_t GetRowLen() const override;
    TRGB* GetPaletteBuffer() override;
    TRGB GetPalette(int index) const override;
    int GetPaletteLen() const override;
    int GetPaletteUsed() const override { return fPaletteUsed; }
    virtual TPXBitmap* GetAlphaChannel();
    virtual TPXBitmap* GetAlphaChannelOpt() { return fAlphaChannel.get(); }

    // Sets size and format without storage; the rows come from the overridden methods, the provider or the
    // event.
    void MakeVirtual(int width, int height, TPXPixelFormat format, int bitAlignment);

private:
    struct TLayout {
        int Width, Height, BitAlignment;
        TPXLocation Location;
        TPXBitmapOrigin Origin;
    };
    TLayout Layout() const { return LayoutAt(fWidth, fHeight); }
    TLayout LayoutAt(int width, int height) const {
        return {width, height, fBitAlignment, fLocation, fOrigin};
    }
    TPXLocation LocationFor(int64_t size) const;
    bool MakeStore(TPixelStore& store, TLayout& layout, TPXPixelFormat format) const;
    void MoveRows(TLayout layout);
    void TakeStore(TPixelStore store, const TLayout& layout, TPXPixelFormat format);
    void LoadPaletteIntoBitmap();
    void FollowTBitmap() const;
    void SetFormatWithoutPixels(TPXPixelFormat format);
    bool AllocatePixels(int width, int height, TPXPixelFormat format);
    void MakeRoomForCopy(TLayout layout, TPXPixelFormat format, bool keepsAlpha = false);
    void TakeSizeOf(const TPXBaseBitmap& source);
    void CopyAttributes(const TPXBitmap& source, const TPXRectangle& part, bool assignParams);
    void CopyParams(const TPXBitmap& source);
    bool LoadRaw(TStream& stream, int64_t largestSize);
    // Reads into a new bitmap. Raises EStreamError when the stream ends early.
    bool ReadRaw(TStream& stream, int64_t largestSize);
    // Whether images that come with alpha in the fourth byte keep it there.
    bool KeepsNativePixelFormat() const;
    TSize SizeFor(int maxWidth, int maxHeight) const;
    // Converts pixels of the same size and another format into those of this bitmap.
    void ConvertRows(const TPXBitmap& source);
    void ConvertToBilevel(const TPXBitmap& source);
    void ConvertToPalette(const TPXBitmap& source);
    template <typename Sample, typename Change>
    void ChangeSamples(int samples, int pixelSize, Change change);
    template <typename Sample>
    void FindRange(int samples, double& smallest, double& largest);
    void ComposeOnto(TColor backgroundColor);
    void RenderFiltered(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                        const TPXRenderOptions& options) const;
    void CopyAsShown(const TPXRectangle& src, TPXBitmap& colors) const;
    void CarrySettings(TPXBitmap& scaled, const TPXRectangle& src, bool withTones) const;
    void RenderSpan(const TPXRenderSpan& span, const TPXArrayOfTRGB& colorMap) const;

    template <typename T>
    T Pixel(int x, int y) const {
        return *reinterpret_cast<const T*>(GetSegment(y, x, 1));
    }

    int64_t fMinFileSize;
    // The revision of the TBitmap whose size and format were taken over last.
    mutable std::atomic<uint64_t> fFollowedRevision = 0;
    std::vector<uint8_t> fVirtualBitmapRowBuffer;
    std::shared_ptr<TPXICC> fRenderColorProfile;
    std::shared_ptr<TIOParams> fIOParams;
    std::unique_ptr<IPXEffectsChain> fEffectsChain;

    std::unique_ptr<TPXBitmap> fTempPXBitmap;
    std::shared_ptr<TBitmap> fTempBitmap;
    int fTempBitmapID = 0;
    std::vector<std::unique_ptr<TPXBitmap>> fSavedBitmaps;
    int fCanvasCurrentAlpha = -1;

    // Copies a region of interest back into its bitmap when the region is freed.
    std::function<void(TPXBitmap& region)> fWriteBack;
    // Made for regions, which learn from it whether this bitmap still exists.
    std::shared_ptr<TPXBitmap> fSelf;

    QString fFilename;
    TIOFileType fFileType = TIOFileType(0);
    bool fWicFastLoading = false;
    bool fModified = false;
    bool fModified_UpdateLayer = false;
    IPXBitmapOwner* fOwner = nullptr;
};

// Replaces `bitmap` with the graphic at that size; a side of 0 or less means the graphic's own. With
// `nativeFormat` the alpha stays in the fourth byte; else it becomes a channel, unless it is the same
// everywhere.
void DrawGraphicToBitmap(const QImage& graphic, TPXBitmap& bitmap, int width = -1, int height = -1,
                         bool nativeFormat = false);
void DrawGraphicToBitmap(const TPXMetafile& graphic, TPXBitmap& bitmap, int width = -1, int height = -1,
                         bool nativeFormat = false);

}
