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

// Replaces every pixel of a px24RGB bitmap by the nearest of `colorCount` colours. `palette`, when it isn't
// empty, receives them. Other formats stay as they are.
void QuantizeInPlace(TPXBitmap& bitmap, int colorCount, std::span<TRGB> palette = {},
                     const TPercentEvent& onPercent = {});

// px24RGB to a px8p target of at most 256 colours, by error diffusion.
void DitherToPalette(const TPXBitmap& source, TPXBitmap& target, int colorCount);

// The colours of a fixed palette; empty for pxptMedianCut, which depends on the image.
std::vector<TRGB> FixedPalette(TPXPaletteType type);

// Converts to any pixel format but px32f and pxCIELab, for which it answers false. The palette and the way of
// dithering matter to px8p and px1g. An empty palette is chosen for the image.
bool ConvertWithPalette(const TPXBitmap& source, TPXBitmap& target, TPXPixelFormat format,
                        std::span<const TRGB> palette, TPXDitherType dither,
                        const TPercentEvent& onPercent = {});

struct TBilevelCopy {
    std::unique_ptr<TPXBitmap> Bitmap;
    std::array<TRGB, 2> Colors; // of the clear and of the set bits
};

// The px1g copy of an image that has exactly two colours, the darker one in the clear bits. No bitmap for
// others.
TBilevelCopy ConvertTwoColorTo1Bit(const TPXBitmap& bitmap);

enum class TBilevelFallback : uint8_t { MeanThreshold, BitmapDitherMethod };

// A px1g copy of any image; `fallback` says how one of more than two colours is reduced.
TBilevelCopy CreateBilevelCopy(const TPXBitmap& bitmap, TBilevelFallback fallback);

// True when there is an alpha value other than 0 and 255.
bool HasPartialAlpha(const TPXBitmap& bitmap);
// True when more than the smooth edges of figures is translucent, as in shadows, glows and faded pictures.
bool HasTranslucentParts(const TPXBitmap& bitmap);

void SetTBitmapGrayPalette(TBitmap& bitmap);
bool IsGrayPaletteTBitmap(const TBitmap& bitmap);

// The entries of a px8p image that mean something.
std::span<const TRGB> UsedEntries(const TPXBitmap& image);

// Brings a piece that is going to be copied into an image to that image's pixel format, so that the rest of
// the image keeps its colours. Where a palette has no room for the colours of the piece, these take the
// nearest entries, or, with `mayWidenImage`, both become px24RGB.
void MatchPixelFormat(TPXBitmap& piece, TPXBitmap& image, bool mayWidenImage);

// As long as one lives that was told to, no image on its thread is widened for want of room in its palette.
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
