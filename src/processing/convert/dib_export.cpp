/*
 * Packs a region of a bitmap into one block of memory: a 40-byte header, a colour table unless the
 * pixels have 24 bits, then the rows from bottom to top. The region is clipped and the size
 * checked before anything is built. Pixel formats that don't fit this layout are converted to
 * px24RGB in a copy, which goes through the same function once more.
 */
#include "processing/convert/dib.h"

#include <cstring>

#include "foundation/storage/bits.h"
#include "foundation/tasks/progress.h"
#include "platform/memory.h"
#include "processing/rows/bands.h"
#include "processing/rows/bits.h"

namespace pixolan {

namespace {

void AppendValue(QByteArray& bytes, int64_t value, int size) {
    for (int i = 0; i < size; ++i, value >>= 8)
        bytes.append(char(value & 255));
}

QByteArray Header(TSize size, int bitCount, int colors, TDpi dpi) {
    // Cuts off the fraction: 96 dots per inch are 3779.53 per metre and are stored as 3779.
    auto perMetre = [](int perInch) { return int64_t(perInch * 39.3700787); };
    QByteArray header;
    AppendValue(header, 40, 4);
    AppendValue(header, size.Width, 4);
    AppendValue(header, size.Height, 4); // positive: the last row comes first
    AppendValue(header, 1, 2);
    AppendValue(header, bitCount, 2);
    AppendValue(header, 0, 8); // compression, image size
    AppendValue(header, perMetre(dpi.X), 4);
    AppendValue(header, perMetre(dpi.Y), 4);
    AppendValue(header, 0, 8); // colours used, colours important: all
    header.reserve(40 + colors * 4);
    return header;
}

void AppendColors(QByteArray& dib, const TPXBitmap& bitmap) {
    // The header names 0 colours, which means a full table, so px1g needs exactly 2 entries and
    // the 8-bit formats 256.
    for (int i = 0; i < (bitmap.PixelFormat() == px1g ? 2 : 256); ++i) {
        auto gray = uint8_t(bitmap.PixelFormat() == px1g ? i * 255 : i);
        TRGB color = bitmap.PixelFormat() == px8p ? bitmap.PaletteBuffer()[i] : TRGB{gray, gray, gray};
        dib.append(reinterpret_cast<const char*>(&color), 3);
        dib.append('\0');
    }
}

}

QByteArray CopyBitmapToDIB(const TPXBitmap& bitmap, const TRect& region, TDpi dpi) {
    WriteDebugLog(QStringLiteral("_CopyBitmaptoDIBEx: begin"));
    TRect part = ClipToBitmap({region.Left, region.Top, region.Right == 0 ? bitmap.Width() : region.Right,
                               region.Bottom == 0 ? bitmap.Height() : region.Bottom},
                              bitmap);
    if (part.IsEmpty())
        return {};
    TPXPixelFormat format = bitmap.PixelFormat();
    if (format != px1g && format != px8p && format != px8g && format != px24RGB) {
        TPXBitmap copy;
        if (!copy.Allocate(bitmap.Width(), bitmap.Height(), px24RGB))
            return {};
        // The copy has the size of the whole bitmap, so `part` needs no shift.
        copy.CopyAndConvertFormat(bitmap);
        return CopyBitmapToDIB(copy, part, dpi);
    }
    int bits = bitmap.BitCount();
    int64_t rowLength = CalcRowLength(part.Width(), bits);
    // 1024 bytes are the largest table, 256 entries of 4 bytes, so this is an upper limit.
    int64_t size = 40 + 1024 + rowLength * part.Height();
    if (size > INT32_MAX || !IsMemoryAvailable(size))
        return {};
    QByteArray dib = Header({part.Width(), part.Height()}, bits, 256, dpi);
    if (format != px24RGB)
        AppendColors(dib, bitmap);
    // Kept as an offset, because the next append may move the array's memory.
    qsizetype position = dib.size();
    dib.append(qsizetype(rowLength * part.Height()), '\0');
    auto* out = reinterpret_cast<uint8_t*>(dib.data()) + position;
    for (int y = part.Bottom - 1; y >= part.Top; --y, out += rowLength) {
        // Only with 1 bit per pixel can a region begin inside a byte. With 24 bits, column 10
        // begins at byte 30.
        if (bits == 1)
            MoveBits({{bitmap.Scanline(y), size_t(bitmap.RowLen())}, part.Left}, {out, 0}, part.Width());
        else
            std::memcpy(out, bitmap.Scanline(y) + int64_t(part.Left) * bits / 8,
                        size_t(part.Width()) * size_t(bits) / 8);
    }
    return dib;
}

}
