// Fewer colours: palettes, error diffusion, and the 1-bit copies that writers need.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "foundation/pxxDefs.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;
class TBitmap;

enum TPXPaletteType : uint8_t {
    pxptMedianCut,
    pxptFixedBW,
    pxptFixedHalftone8,
    pxptFixedHalftone27,
    pxptFixedHalftone64,
    pxptFixedHalftone125,
    pxptFixedWebPalette,
    pxptFixedHalftone252,
    pxptFixedHalftone256,
    pxptFixedGray4,
    pxptFixedGray16,
    pxptFixedGray256
};

enum TPXDitherType : uint8_t {
    pxdtSolid,
    pxdtOrdered4x4,
    pxdtOrdered8x8,
    pxdtOrdered16x16,
    pxdtSpiral4x4,
    pxdtSpiral8x8,
    pxdtDualSpiral4x4,
    pxdtDualSpiral8x8,
    pxdtErrorDiffusion
};

// Replaces every pixel of a px24RGB bitmap with the nearest of `colorCount` colours. `palette` receives them
// unless it is empty. Other formats stay unchanged.
void QuantizeInPlace(TPXBitmap& bitmap, int colorCount, std::span<TRGB> palette = {},
                     const TPercentEvent& onPercent = {});

// Converts px24RGB to px8p with at most 256 colours, by error diffusion.
void DitherToPalette(const TPXBitmap& source, TPXBitmap& target, int colorCount);

// Returns the colours of a fixed palette. This is empty for pxptMedianCut, which depends on the image.
std::vector<TRGB> FixedPalette(TPXPaletteType type);

// Converts to any pixel format but px32f and pxCIELab, for which it returns false. The palette and the kind
// of dithering are used for px8p and px1g. If the palette is empty, one is chosen for the image.
bool ConvertWithPalette(const TPXBitmap& source, TPXBitmap& target, TPXPixelFormat format,
                        std::span<const TRGB> palette, TPXDitherType dither,
                        const TPercentEvent& onPercent = {});

struct TBilevelCopy {
    std::unique_ptr<TPXBitmap> Bitmap;
    std::array<TRGB, 2> Colors; // of the clear and of the set bits
};

// Returns the px1g copy of an image that has exactly two colours, with the darker one in the clear bits. For
// other images, there is no bitmap.
TBilevelCopy ConvertTwoColorTo1Bit(const TPXBitmap& bitmap);

enum class TBilevelFallback : uint8_t { MeanThreshold, BitmapDitherMethod };

// Returns a px1g copy of any image. `fallback` tells how images with more than two colours are reduced.
TBilevelCopy CreateBilevelCopy(const TPXBitmap& bitmap, TBilevelFallback fallback);

// Whether there is an alpha value other than 0 and 255.
bool HasPartialAlpha(const TPXBitmap& bitmap);
// Whether more than the smooth edges of figures is translucent, as in shadows, glows and faded pictures.
bool HasTranslucentParts(const TPXBitmap& bitmap);

void SetTBitmapGrayPalette(TBitmap& bitmap);
bool IsGrayPaletteTBitmap(const TBitmap& bitmap);

// Returns the entries of a px8p image that are in use.
std::span<const TRGB> UsedEntries(const TPXBitmap& image);

// Converts a piece that is going to be copied into an image to that image's pixel format, so that the rest of
// the image keeps its colours. If a palette has no room for the colours of the piece, they take the nearest
// entries, or, with `mayWidenImage`, both become px24RGB.
void MatchPixelFormat(TPXBitmap& piece, TPXBitmap& image, bool mayWidenImage);

// While an object with `areKept` exists, no image on its thread becomes px24RGB because its palette is full.
class TKeptPalettes {
public:
    explicit TKeptPalettes(bool areKept);
    ~TKeptPalettes();
    TKeptPalettes(const TKeptPalettes&) = delete;
    TKeptPalettes& operator=(const TKeptPalettes&) = delete;

private:
    bool fWereKept;
};

}
