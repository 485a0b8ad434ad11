/*
 * Presents a bitmap as a palette and rows of indexes into it. The constructor settles the way
 * once: KeepIndexes takes over the samples of images with 1 or 8 bits if their used colours fit,
 * otherwise Quantize has a palette made. GetRow follows that choice, going by whether there is a
 * quantizer. It reads the caller's bitmap or the 24-bit copy that Quantize made, so a bitmap that
 * wasn't copied must outlive this object.
 */
#include "codecs/indexed_picture.h"

#include <algorithm>
#include <bit>

#include "bitmap/neurquant.h"
#include "bitmap/pxxBitmaps.h"
#include "processing/rows/row_conversion.h"

namespace pixolan {

TIndexedPicture::TIndexedPicture(TPXBitmap& bitmap, int colors)
    : fImage(&bitmap), fAlpha(bitmap.FittedAlphaChannel()) {
    if (!KeepIndexes(colors))
        Quantize(colors);
}

TIndexedPicture::~TIndexedPicture() = default;

// Returns the colours that the samples of an 8-bit image stand for.
static std::vector<TRGB> OwnPalette(TPXBitmap& image) {
    if (image.PixelFormat() == px8p)
        return {image.PaletteBuffer(), image.PaletteBuffer() + image.PaletteLength()};
    std::vector<TRGB> grays(256);
    for (size_t i = 0; i < grays.size(); ++i)
        grays[i] = {uint8_t(i), uint8_t(i), uint8_t(i)};
    return grays;
}

// Keeps the samples of images with 1 or 8 bits as indexes, which saves the search for colours. Returns false
// for other images, and when the image uses too many of its colours.
bool TIndexedPicture::KeepIndexes(int colors) {
    if (fImage->PixelFormat() == px1g) {
        fPalette = {{0, 0, 0}, {255, 255, 255}};
        return true;
    }
    if (fImage->PixelFormat() != px8p && fImage->PixelFormat() != px8g)
        return false;
    // An entry that only fully transparent pixels use needs no place in the palette, so it isn't
    // marked.
    std::array<bool, 256> isUsed = {};
    for (int y = 0; y < fImage->Height(); ++y) {
        const uint8_t *indexes = fImage->Scanline(y), *alpha = fAlpha ? fAlpha->Scanline(y) : nullptr;
        for (int x = 0; x < fImage->Width(); ++x)
            isUsed[indexes[x]] |= !alpha || alpha[x] != 0;
    }

    const std::vector<TRGB> own = OwnPalette(*fImage);
    // One past the highest used entry: 6 if entries 0 and 5 are used, 0 if none is.
    const auto lastUsed = std::find(isUsed.rbegin(), isUsed.rend(), true).base() - isUsed.begin();
    if (lastUsed <= colors) {
        fPalette.assign(own.begin(), own.begin() + colors);
        for (size_t i = 0; i < fPalette.size(); ++i)
            fIndexes[i] = uint8_t(i);
        return true;
    }
    if (std::count(isUsed.begin(), isUsed.end(), true) > colors)
        return false;
    // Moves the used entries together in their order. With 16 colours, entries 3 and 200 become 0
    // and 1.
    for (size_t i = 0; i < own.size(); ++i)
        if (isUsed[i]) {
            fIndexes[i] = uint8_t(fPalette.size());
            fPalette.push_back(own[i]);
        }
    fPalette.resize(size_t(colors));
    return true;
}

void TIndexedPicture::Quantize(int colors) {
    if (fImage->PixelFormat() != px24RGB || fAlpha) {
        // With alpha, even a 24-bit image is copied, as DropTransparentColors overwrites pixels
        // and the caller's bitmap must keep its own.
        fCopy = CopyTo24Bit(*fImage);
        fImage = fCopy.get();
    }
    if (fAlpha)
        DropTransparentColors();
    fPalette.resize(size_t(colors));
    // If an entry is reserved for transparency, the steps of a grey ramp would miss most greys by one.
    const bool hasRamp = std::has_single_bit(fPalette.size());
    fQuantizer = std::make_unique<TPXQuantizer>(*fImage, fPalette, !hasRamp);
}

// Gives all fully transparent pixels the colour of the first visible one.
void TIndexedPicture::DropTransparentColors() {
    std::optional<TRGB> seen;
    for (int y = 0; y < fImage->Height() && !seen; ++y) {
        const uint8_t *alpha = fAlpha->Scanline(y), *end = alpha + fImage->Width();
        const uint8_t* visible = std::find_if(alpha, end, [](uint8_t value) { return value != 0; });
        if (visible != end)
            seen = fImage->Row<TRGB>(y)[visible - alpha];
    }
    // Colours that nobody sees would otherwise have a say in the palette. If no pixel is visible,
    // all get the default colour.
    for (int y = 0; y < fImage->Height(); ++y)
        for (int x = 0; x < fImage->Width(); ++x)
            if (fAlpha->Scanline(y)[x] == 0)
                fImage->Row<TRGB>(y)[x] = seen.value_or(TRGB{});
}

bool TIndexedPicture::IsGrayScale() const {
    // Only an even ramp from black to white counts, not any set of greys. With 16 entries the step
    // is 17, so entry 3 must be 51.
    for (size_t i = 0; i < fPalette.size(); ++i)
        if (const auto gray = uint8_t(i * 255 / (fPalette.size() - 1)); fPalette[i] != TRGB{gray, gray, gray})
            return false;
    return true;
}

void TIndexedPicture::GetRow(int y, uint8_t* indexes) {
    const int width = fImage->Width();
    const uint8_t* samples = fImage->Scanline(y);
    if (fQuantizer) {
        const TRGB* colors = fImage->Row<TRGB>(y);
        // A negative index becomes entry 0. Cast to a byte as it is, -1 would turn into 255.
        std::transform(colors, colors + width, indexes, [this](const TRGB& color) {
            return uint8_t(std::max(fQuantizer->GetRGBIndex(color), 0));
        });
    } else if (fImage->PixelFormat() == px1g) {
        // The highest bit is the leftmost pixel: pixel 10 is in byte 1, shifted right by 5.
        for (int x = 0; x < width; ++x)
            indexes[x] = samples[x / 8] >> (7 - x % 8) & 1;
    } else {
        std::transform(samples, samples + width, indexes, [this](uint8_t index) { return fIndexes[index]; });
    }
}

// Indexes must be below 16, or they would spill into their neighbour. The first of a pair takes
// the high half, and an odd last one is paired with 0: 3, 10, 5 give 0x3A, 0x50.
void PackNibbles(std::span<const uint8_t> indexes, uint8_t* packed) {
    for (size_t x = 0; x < indexes.size(); x += 2)
        *packed++ = uint8_t(indexes[x] << 4 | (x + 1 < indexes.size() ? indexes[x + 1] : 0));
}

}
