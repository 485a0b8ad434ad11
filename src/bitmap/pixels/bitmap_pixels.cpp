/*
 * Reads and writes single pixels in whatever format the image has, and looks after its palette,
 * its source of computed pixels and its channel offsets. Pixels() and SetPixels() choose by format
 * and translate between stored values and 8-bit RGB. The setters index straight into the row, so x
 * and y must lie inside the image. They can clear fFull but not set it, and they leave the call of
 * Changed() to their caller, while SetAlpha() makes it itself.
 */
#include <algorithm>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pixels/grey_levels.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/pxsettings.h"

namespace pixolan {

TRGB TPXBitmap::Pixels(int x, int y) const {
    auto grey = [](int value) { return TRGB{uint8_t(value), uint8_t(value), uint8_t(value)}; };
    switch (PixelFormat()) {
    case px1g:
        return grey(Pixels_px1g(x, y) ? 255 : 0);
    case px8p:
        return GetPalette(Pixels_px8(x, y));
    case px8g:
        return grey(Pixels_px8(x, y));
    case px16g:
        // The high byte is the inverse of the factor 257 in SetPixels(): 128 is stored as 32896,
        // and 32896 >> 8 is 128 again.
        return grey(Pixels_px16g(x, y) >> 8);
    case px24RGB:
        return Pixels_px24RGB(x, y);
    case px32f:
        return grey(FloatToGrey8(Pixels_px32f(x, y)));
    case pxCMYK:
        return ConvertCMYKToRGB(Pixels_pxCMYK(x, y));
    case px48RGB: {
        TRGB48 pixel = Pixels_px48RGB(x, y);
        return {uint8_t(pixel.b >> 8), uint8_t(pixel.g >> 8), uint8_t(pixel.r >> 8)};
    }
    case pxCIELab:
        return CIELabToTRGB(Pixels_pxCIELab(x, y));
    case px32RGB: {
        TRGBA pixel = Pixels_px32RGB(x, y);
        return {pixel.b, pixel.g, pixel.r};
    }
    case pxNull:
        break;
    }
    return {};
}

void TPXBitmap::SetPixels(int x, int y, TRGB value) {
    switch (PixelFormat()) {
    case px1g:
        // Any colour but pure black sets the bit.
        SetPixels_px1g(x, y, value != TRGB{});
        break;
    case px8g:
        SetPixels_px8(x, y, uint8_t(PXGlobalSettings().RGBToGray(value)));
        break;
    case px16g:
        // The factor 257 spreads 0 to 255 over the full range, as 255 * 257 = 65535.
        SetPixels_px16g(x, y, uint16_t(PXGlobalSettings().RGBToGray(value) * 257));
        break;
    case px24RGB:
        SetPixels_px24RGB(x, y, value);
        break;
    case px32f:
        SetPixels_px32f(x, y, float(PXGlobalSettings().RGBToGray(value)) / 255);
        break;
    case pxCMYK:
        SetPixels_pxCMYK(x, y, ConvertRGBToCMYK(value));
        break;
    case px48RGB:
        SetPixels_px48RGB(x, y, TRGBToTRGB48(value));
        break;
    case pxCIELab:
        SetPixels_pxCIELab(x, y, TRGBToCIELab(value));
        break;
    case px32RGB:
        // A TRGB carries no alpha, so the pixel becomes opaque and loses the alpha it had.
        SetPixels_px32RGB(x, y, {value.b, value.g, value.r, 255});
        break;
    // A palette image would need an index rather than a colour, so nothing is written.
    case px8p:
    case pxNull:
        break;
    }
}

uint8_t TPXBitmap::Alpha(int x, int y) {
    if (fIsAlpha)
        return Pixels_px8(x, y);
    return AlphaLocation() == iaRGBA ? Pixels_px32RGB(x, y).a : AlphaChannel()->Pixels_px8(x, y);
}

// Writes to the place Alpha() reads from: this image if it is a channel, the fourth byte, or the
// separate channel.
void TPXBitmap::SetAlpha(int x, int y, uint8_t value) {
    if (fIsAlpha)
        SetPixels_px8(x, y, value);
    else if (AlphaLocation() == iaRGBA)
        Row<TRGBA>(y)[x].a = value;
    else
        AlphaChannel()->SetPixels_px8(x, y, value);
    if (value != 255)
        fFull = false;
    Changed();
}

void TPXBitmap::SetPixels_px1g(int x, int y, bool value) {
    // The leftmost pixel is the highest bit of its byte: x = 10 lies in byte 1 with mask 0x80 >> 2
    // = 0x20.
    uint8_t& byte = Scanline(y)[x >> 3];
    uint8_t bit = uint8_t(0x80 >> (x & 7));
    byte = uint8_t(value ? byte | bit : byte & ~bit);
    fFull = fFull && value;
}

void TPXBitmap::SetPixels_px8(int x, int y, uint8_t value) {
    Scanline(y)[x] = value;
    fFull = fFull && value == 255;
}

void TPXBitmap::SetPixels_px16g(int x, int y, uint16_t value) {
    Row<uint16_t>(y)[x] = value;
    fFull = fFull && value == 65535;
}

void TPXBitmap::SetPixels_px24RGB(int x, int y, TRGB value) {
    Row<TRGB>(y)[x] = value;
    fFull = fFull && value == TRGB{255, 255, 255};
}

void TPXBitmap::SetPixels_px32RGB(int x, int y, TRGBA value) {
    Row<TRGBA>(y)[x] = value;
    fFull = fFull && value.b == 255 && value.g == 255 && value.r == 255;
}

void TPXBitmap::SetPixels_px32f(int x, int y, float value) {
    Row<float>(y)[x] = value;
    // Values above 1 count as white too.
    fFull = fFull && value >= 1;
}

void TPXBitmap::SetPixels_px48RGB(int x, int y, TRGB48 value) {
    Row<TRGB48>(y)[x] = value;
    fFull = fFull && value == TRGB48{65535, 65535, 65535};
}

// ---- Palette ----

TRGB* TPXBitmap::GetPaletteBuffer() {
    // Writing through this pointer skips LoadPaletteIntoBitmap() and Changed(), which SetPalette()
    // calls.
    return fRGBPalette.data();
}

TRGB TPXBitmap::GetPalette(int index) const {
    // An index outside the palette reads as black, so a px8p pixel may hold one.
    return index >= 0 && size_t(index) < fRGBPalette.size() ? fRGBPalette[index] : TRGB{};
}

int TPXBitmap::GetPaletteLen() const {
    return int(fRGBPalette.size());
}

void TPXBitmap::SetPalette(int index, TRGB value) {
    if (index >= 0 && size_t(index) < fRGBPalette.size()) {
        fRGBPalette[index] = value;
        LoadPaletteIntoBitmap();
        Changed();
    }
}

void TPXBitmap::SetPaletteEntries(std::span<const TRGB> entries) {
    // The palette keeps its length: surplus entries are ignored, and missing ones leave the old
    // colours.
    std::copy_n(entries.begin(), std::min(entries.size(), fRGBPalette.size()), fRGBPalette.begin());
    LoadPaletteIntoBitmap();
    Changed();
}

void TPXBitmap::CopyPaletteTo(TPXBaseBitmap& dest) const {
    auto* bitmap = dynamic_cast<TPXBitmap*>(&dest);
    // Assigning a vector from its own elements is not allowed, so copying to itself ends here.
    if (!bitmap || bitmap == this)
        return;
    int length = GetPaletteLen();
    bitmap->fRGBPalette.assign(PaletteBuffer(), PaletteBuffer() + length);
    bitmap->fPaletteUsed = length > 0 ? GetPaletteUsed() : 256;
    bitmap->LoadPaletteIntoBitmap();
}

// ---- Computed images and rendering settings ----

void TPXBitmap::SetOnRenderVirtualPixel(TPXRenderVirtualPixel value) {
    fOnRenderVirtualPixel = std::move(value);
    // Either source is enough to make the image virtual. MakeVirtual() is needed while the bit
    // count is still 0. Once both sources are gone and nothing is stored, row length and bit count
    // return to 0, so that a later source passes through MakeVirtual() again.
    fIsVirtual = fOnRenderVirtualPixel || fVirtualBitmapProvider;
    // Without an event or a provider there are no pixels, only a size.
    if (fIsVirtual && fBitCount == 0)
        MakeVirtual(fWidth, fHeight, fPixelFormat, fBitAlignment);
    else if (!fIsVirtual && fStore.IsEmpty())
        fRowLen = fBitCount = 0;
}

void TPXBitmap::SetVirtualBitmapProvider(std::unique_ptr<TPXVirtualBitmapProvider> value) {
    fVirtualBitmapProvider = std::move(value);
    // The event moves into the by-value parameter and from there back into the member, so it is
    // kept.
    SetOnRenderVirtualPixel(std::move(fOnRenderVirtualPixel)); // updates fIsVirtual
}

void TPXBitmap::SetChannelOffset(TPXChannel channel, int value) {
    fChannelOffset[channel] = value;
    // The offsets are enabled as soon as one of the three is not 0.
    fEnableChannelOffset = fChannelOffset != std::array<int, 3>{};
    Changed();
}

}
