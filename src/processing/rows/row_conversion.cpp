/*
 * Rewrites pixel rows in another depth or channel order. Single bits are expanded with tables from
 * compile time, which the row functions and the whole-image functions share. Whole-image functions
 * first create a bitmap of the right size and format, then fill it. The row functions allocate
 * nothing: the caller provides a target that is large enough. In packed rows, the leftmost pixel
 * has the highest bits of its byte.
 */
#include "processing/rows/row_conversion.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <utility>

#include "bitmap/neurquant.h"
#include "bitmap/pxxBitmaps.h"
#include "platform/graphics/bitmap.h"
#include "processing/rows/allocation.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// Eight pixels of one or three bytes for every value of a byte.
template <size_t PixelBytes>
constexpr auto PixelsOfBits = [] {
    // The highest bit is the first pixel. With three bytes per pixel, the entry of 0x40 has 255 in
    // bytes 3 to 5, which is the second pixel.
    std::array<std::array<uint8_t, 8 * PixelBytes>, 256> table{};
    for (size_t byte = 0; byte < 256; ++byte)
        for (size_t i = 0; i < 8 * PixelBytes; ++i)
            table[byte][i] = byte & (0x80u >> (i / PixelBytes)) ? 255 : 0;
    return table;
}();

template <size_t PixelBytes>
void ExpandBits(const uint8_t* source, uint8_t* target, int width) {
    // A width of 10 copies one whole entry and then two pixels of the next, so nothing is written
    // beyond the row. If the width is a multiple of 8, no further source byte is read.
    for (; width >= 8; width -= 8, target += 8 * PixelBytes)
        std::memcpy(target, PixelsOfBits<PixelBytes>[*source++].data(), 8 * PixelBytes);
    if (width > 0)
        std::memcpy(target, PixelsOfBits<PixelBytes>[*source].data(), size_t(width) * PixelBytes);
}

// Converts grey samples for the screen. They are spread between the bitmap's black and white values if these
// differ.
template <typename T>
void ExpandGray(const T* source, uint8_t* target, int width, double blackValue, double whiteValue) {
    // The limits lose their fractions before they are compared, so 0.2 and 0.9 count as equal and
    // nothing is spread.
    int black = int(blackValue);
    int white = int(whiteValue);
    for (int x = 0; x < width; ++x, target += 3) {
        int value = source[x];
        if (white != black) {
            // With black 50 and white 150, a sample of 100 has the share 0.5 and becomes 127.
            // Samples below 50 give 0, those above 150 give 255. The tiny addend keeps a product
            // just short of a whole number from being cut to the one below.
            double share = (std::min(std::max(value, black), white) - black) / double(white - black);
            value = int(share * 255 + 1e-9);
        } else if (sizeof(T) == 2) {
            value >>= 8;
        }
        std::memset(target, value, 3);
    }
}

// Even columns are in the high half: in a byte of 0xA3, pixel 0 is 10 and pixel 1 is 3.
int Pixel4(const uint8_t* row, int x) {
    return x & 1 ? row[x >> 1] & 15 : row[x >> 1] >> 4;
}

// Only adds bits, so the row must be zeroed first. Of the value, the low four bits count.
void SetPixel4(uint8_t* row, int x, int value) {
    row[x >> 1] |= uint8_t(x & 1 ? value & 15 : value << 4);
}

}

const uint8_t* ConvertScanlineTo24Bit(const TPXBitmap& bitmap, int row, uint8_t* buffer, bool copyRow) {
    const uint8_t* source = bitmap.Scanline(row);
    int width = bitmap.Width();
    switch (bitmap.PixelFormat()) {
    case px1g:
        Expand1BitRowTo24(source, buffer, width);
        return buffer;
    case px8p:
        for (int x = 0; x < width; ++x)
            std::memcpy(buffer + x * 3, bitmap.PaletteBuffer() + source[x], 3);
        return buffer;
    case px8g:
        ExpandGray(source, buffer, width, bitmap.BlackValue(), bitmap.WhiteValue());
        return buffer;
    case px16g:
        ExpandGray(bitmap.Row<uint16_t>(row), buffer, width, bitmap.BlackValue(), bitmap.WhiteValue());
        return buffer;
    case px24RGB:
        if (copyRow)
            std::memcpy(buffer, source, size_t(width) * 3);
        // Even after a copy, the result points into the bitmap. A caller that wants to change the
        // pixels must use its buffer instead.
        return source;
    default:
        return buffer;
    }
}

void CopyInFormat(const TPXBitmap& source, TPXBitmap& target, TPXPixelFormat format) {
    // This comes first because the conversion below is given only the source, and has to find the
    // wanted format in the target.
    AllocateBitmap(target, source.Width(), source.Height(), format);
    // CopyAndConvertFormat does nothing if the formats are equal.
    if (source.PixelFormat() == format)
        target.AssignImage(source);
    else
        target.CopyAndConvertFormat(source);
}

std::unique_ptr<TPXBitmap> CopyTo24Bit(const TPXBitmap& bitmap) {
    auto copy = std::make_unique<TPXBitmap>();
    CopyInFormat(bitmap, *copy, px24RGB);
    return copy;
}

void Expand1BitRowTo8(const uint8_t* source, uint8_t* target, int width) {
    ExpandBits<1>(source, target, width);
}

void Expand1BitRowTo24(const uint8_t* source, uint8_t* target, int width) {
    ExpandBits<3>(source, target, width);
}

void Expand1BitTo24(const TPXBitmap& source, TPXBitmap& target, const TPercentEvent& onPercent) {
    AllocateBitmap(target, source.Width(), source.Height(), px24RGB);
    TPercentReporter report(onPercent);
    for (int y = 0; y < source.Height(); ++y) {
        Expand1BitRowTo24(source.Scanline(y), target.Scanline(y), source.Width());
        // The extra half row keeps the last report below 100: a height of 10 ends at 1000 / 10.5,
        // about 95.
        report((y + 1) * 100 / (source.Height() + 0.5));
    }
}

void Expand1BitTBitmapTo24(const TBitmap& source, TBitmap& target, const TPercentEvent& onPercent) {
    // The target is assigned only after the last row was read, so it may be the same object as the
    // source.
    TBitmap expanded(source.Width(), source.Height(), pf24bit);
    TPercentReporter report(onPercent);
    for (int y = 0; y < source.Height(); ++y) {
        Expand1BitRowTo24(source.ScanLine(y), expanded.ScanLine(y), source.Width());
        report((y + 1) * 100 / (source.Height() + 0.5));
    }
    target = expanded;
}

int PackRowToPaletteIndexes(const uint8_t* source, int sourceBits, uint8_t* target, int targetBits, int width,
                            std::span<const TRGB> palette, TPXQuantizer* quantizer) {
    // Partly used bytes count as whole ones: five pixels take 1 byte at 1 bit, 3 at 4 bits and 15
    // at 24 bits. A target of 32 bits gives 0.
    int bytes = targetBits == 1    ? (width + 7) / 8
                : targetBits == 4  ? (width + 1) / 2
                : targetBits == 8  ? width
                : targetBits == 24 ? width * 3
                                   : 0;
    if (bytes == 0)
        return 0;
    auto index = [&](int x) {
        return sourceBits == 1 ? GetBufferBit(source, x) : sourceBits == 4 ? Pixel4(source, x) : source[x];
    };
    if (sourceBits == targetBits) {
        std::memcpy(target, source, size_t(bytes));
    } else if (sourceBits == 32 && targetBits == 24) {
        for (int x = 0; x < width; ++x)
            std::memcpy(target + x * 3, source + x * 4, 3);
    } else if (sourceBits == 24 && (targetBits == 4 || targetBits == 8) && quantizer) {
        // Without a quantizer, no other branch accepts this pair of depths, so the target stays as
        // it was although its size is returned. A negative index from the quantizer becomes entry
        // 0.
        std::memset(target, 0, size_t(bytes));
        for (int x = 0; x < width; ++x) {
            int entry =
                std::max(0, quantizer->GetRGBIndex({source[x * 3], source[x * 3 + 1], source[x * 3 + 2]}));
            if (targetBits == 4)
                SetPixel4(target, x, entry);
            else
                target[x] = uint8_t(entry);
        }
    } else if (sourceBits <= 8 && targetBits == 24) {
        for (int x = 0; x < width; ++x) {
            size_t entry = size_t(index(x));
            // An index beyond a short palette gets the default colour instead of reading past the
            // end.
            TRGB color = entry < palette.size() ? palette[entry] : TRGB{};
            std::memcpy(target + x * 3, &color, 3);
        }
    } else if (sourceBits < targetBits && targetBits <= 8) {
        // Indexes keep their values, so a set bit becomes 1 and not 255, and the same palette
        // still fits.
        std::memset(target, 0, size_t(bytes));
        for (int x = 0; x < width; ++x) {
            if (targetBits == 4)
                SetPixel4(target, x, index(x));
            else
                target[x] = uint8_t(index(x));
        }
    } else if (sourceBits == 8 && targetBits == 1) {
        // Every index except 0 sets its bit, so 1 and 200 look the same afterwards.
        std::memset(target, 0, size_t(bytes));
        for (int x = 0; x < width; ++x)
            if (source[x])
                SetBufferBit(target, x, true);
    }
    return bytes;
}

void SwapRedBlue24(uint8_t* pixels, int count) {
    for (; count > 0; --count, pixels += 3)
        std::swap(pixels[0], pixels[2]);
}

// Source and target must be different rows: the first channel is overwritten before it is read for
// the third. SwapRedBlue24 works in place.
void CopySwapRedBlue24(const uint8_t* source, uint8_t* target, int count) {
    for (; count > 0; --count, source += 3, target += 3) {
        target[0] = source[2];
        target[1] = source[1];
        target[2] = source[0];
    }
}

// `count` is in pixels, each of three 16-bit values, not in values or bytes.
void SwapRedBlue48(uint16_t* pixels, int count) {
    for (; count > 0; --count, pixels += 3)
        std::swap(pixels[0], pixels[2]);
}

}
