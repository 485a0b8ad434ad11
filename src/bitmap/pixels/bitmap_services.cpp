// Tests on the content of an image, and its digest.
#include <algorithm>
#include <cstdlib>

#include "bitmap/pxxBitmaps.h"
#include "foundation/storage/bits.h"

namespace pixolan {

// Returns the number of bytes in a row that hold pixels.
static int64_t PixelBytes(const TPXBitmap& image) {
    // The alignment of 8 bits leaves out the padding that longer alignments add, so hashes and
    // comparisons don't depend on it.
    return CalcRowLength(image.Width(), image.BitCount(), 8);
}

// Returns the pixels of a row without the unused bits of its last byte, which may have any value.
static QByteArrayView CleanRow(const TPXBitmap& image, int y, std::vector<uint8_t>& buffer) {
    if (image.PixelFormat() != px1g)
        return {image.Scanline(y), PixelBytes(image)};
    // For px1g the view points into the caller's buffer and lasts until the next call with the
    // same one.
    buffer.resize(size_t(PixelBytes(image)));
    CopyPixels(image.Scanline(y), buffer.data(), image.Width(), 1);
    return {buffer.data(), PixelBytes(image)};
}

bool TPXBitmap::IsSize(int width, int height, TPXPixelFormat format) const {
    // pxNull stands for any format here.
    return Width() == width && Height() == height && (format == pxNull || PixelFormat() == format);
}

bool TPXBitmap::IsAllBlack() const {
    std::vector<uint8_t> buffer;
    for (int y = 0; y < Height(); ++y) {
        QByteArrayView row = CleanRow(*this, y, buffer);
        // Tests stored bytes, not colours, so a px8p image is judged by its indices. An image
        // without rows gives true.
        if (std::any_of(row.begin(), row.end(), [](char byte) { return byte != 0; }))
            return false;
    }
    return true;
}

bool TPXBitmap::IsBlank() const {
    if (IsEmpty())
        return true;
    // A px1g pixel is smaller than a byte, so the comparison by whole pixels below can't be used.
    if (fPixelFormat == px1g) {
        for (int y = 0; y < fHeight; ++y)
            for (int x = 0; x < fWidth; ++x)
                if (Pixels_px1g(x, y) != Pixels_px1g(0, 0))
                    return false;
        return true;
    }
    // Three px24RGB pixels have 9 bytes, and bytes 0 to 5 are compared with bytes 3 to 8. With a
    // width of 1 nothing is left to compare, which counts as equal.
    size_t pixel = size_t(fBitCount / 8), bytes = size_t(PixelBytes(*this));
    const uint8_t* first = Scanline(0);
    // A row equals itself moved by a pixel exactly when all its pixels are alike.
    if (memcmp(first, first + pixel, bytes - pixel) != 0)
        return false;
    for (int y = 1; y < fHeight; ++y)
        if (memcmp(first, Scanline(y), bytes) != 0)
            return false;
    return true;
}

template <typename Pixel>
static bool IsGrey(const Pixel* pixels, int count, int tolerance) {
    return std::all_of(pixels, pixels + count, [tolerance](const Pixel& p) {
        // Both differences are measured from blue, so red and green may lie up to twice the
        // tolerance apart: 10, 20 and 15 for red, green and blue pass with 5.
        return std::abs(p.r - p.b) <= tolerance && std::abs(p.b - p.g) <= tolerance;
    });
}

bool TPXBitmap::IsGrayScale(int tolerance) const {
    // Palette entries count even when no pixel uses them. Grey formats match none of the tests in
    // the loop and give true.
    if (PixelFormat() == px8p)
        return IsGrey(PaletteBuffer(), PaletteLength(), tolerance);
    for (int y = 0; y < Height(); ++y)
        if ((fPixelFormat == px24RGB && !IsGrey(Row<TRGB>(y), fWidth, tolerance)) ||
            (fPixelFormat == px32RGB && !IsGrey(Row<TRGBA>(y), fWidth, tolerance)) ||
            (fPixelFormat == px48RGB && !IsGrey(Row<TRGB48>(y), fWidth, tolerance)))
            return false;
    return true;
}

bool TPXBitmap::IsBlackAndWhite() const {
    if (fPixelFormat != px8g && fPixelFormat != px24RGB)
        return fPixelFormat == px1g;
    // Samples of 0 and 255 alone would also admit pure colours such as 255, 0, 0, so IsGrayScale
    // has the last word.
    for (int y = 0; y < fHeight; ++y)
        if (const uint8_t* row = Scanline(y); std::any_of(
                row, row + PixelBytes(*this), [](uint8_t sample) { return sample != 0 && sample != 255; }))
            return false;
    return IsGrayScale();
}

bool TPXBitmap::IsPaletteNull() const {
    return std::all_of(fRGBPalette.begin(), fRGBPalette.end(), [](TRGB color) { return color == TRGB{}; });
}

static void AddPixels(const TPXBitmap& image, int samples, QCryptographicHash& hash) {
    if (image.IsEmpty())
        return;
    int width = image.Width(), height = image.Height();
    std::vector<uint8_t> buffer;
    // Without a sample count all rows go in, bottom row first. The order is part of the digest, so
    // changing it changes every result.
    if (samples <= 0)
        for (int y = height - 1; y >= 0; --y)
            hash.addData(CleanRow(image, y, buffer));
    for (int64_t i = 0; i < samples; ++i) {
        // Walks diagonally: 100 samples of a 1000 by 500 image step by 10 and 5. The x is used as
        // a byte position, and the check below is for px1g, whose rows have fewer bytes than
        // pixels.
        int64_t x = i * std::max(width / samples, 1) % width, y = i * std::max(height / samples, 1) % height;
        if (x < PixelBytes(image))
            hash.addData(CleanRow(image, int(y), buffer).sliced(x, 1));
    }
}

QByteArray TPXBitmap::GetHash(QCryptographicHash::Algorithm algorithm, int samples, bool includeAlpha) const {
    QCryptographicHash hash(algorithm);
    AddPixels(*this, samples, hash);
    // Pixels of px8p are only indices, so the palette must be part of the digest. Size and format
    // are not, which is why Equals compares them itself.
    if (PixelFormat() == px8p)
        hash.addData(QByteArrayView(&PaletteBuffer()->b, PaletteLength() * sizeof(TRGB)));
    if (includeAlpha && HasAlphaChannel())
        AddPixels(*AlphaChannelOpt(), samples, hash);
    return hash.result().toHex();
}

bool TPXBitmap::Equals(const TPXBitmap& bitmap) const {
    return &bitmap == this ||
           (bitmap.IsSize(Width(), Height()) && bitmap.PixelFormat() == PixelFormat() &&
            bitmap.HasAlphaChannel() == HasAlphaChannel() && bitmap.GetHash() == GetHash() &&
            (!HasAlphaChannel() || bitmap.AlphaChannelOpt()->GetHash() == AlphaChannelOpt()->GetHash()));
}

}
