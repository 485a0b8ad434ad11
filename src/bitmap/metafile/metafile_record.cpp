/*
 * Builds images from the device-independent bitmaps inside metafile records. ReadPackedDib works
 * out where the header and its palette end, then hands both parts to ReadDib, which puts a file
 * header before them and leaves the decoding to Qt. ReadDibWithAlpha copies 32-bit pixels itself
 * and passes other depths to ReadDib.
 */
#include "bitmap/metafile/metafile_record.h"

#include <algorithm>

namespace pixolan {

namespace {

struct TCoreHeader {
    uint32_t Size;
    uint16_t Width, Height, Planes, BitCount;
};

struct TInfoHeader {
    uint32_t Size;
    int32_t Width, Height; // a negative height: the top row comes first
    uint16_t Planes, BitCount;
    uint32_t Compression, ImageSize, PixelsPerMeterX, PixelsPerMeterY, ColorsUsed, ColorsImportant;
};
// The structs are copied straight from the bytes, so they must have no padding.
static_assert(sizeof(TCoreHeader) == 12 && sizeof(TInfoHeader) == 40);

constexpr uint32_t BitFields = 3;

}

QImage ReadDib(QByteArrayView header, QByteArrayView pixels) {
    if (header.size() < qsizetype(sizeof(TCoreHeader)) || pixels.isEmpty())
        return {};
    // A bitmap file has this before the same header.
    constexpr uint32_t fileHeaderSize = 14;
    const uint32_t offset = fileHeaderSize + uint32_t(header.size()), size = offset + uint32_t(pixels.size());
    QByteArray file("BM");
    file.append(reinterpret_cast<const char*>(&size), 4);
    file.append(4, 0);
    file.append(reinterpret_cast<const char*>(&offset), 4);
    file.append(header).append(pixels);
    return QImage::fromData(file, "BMP");
}

QImage ReadPackedDib(QByteArrayView dib) {
    const TMetafileRecord record(dib);
    const auto core = record.At<TCoreHeader>(0);
    // Both kinds of header begin with their own size, which tells them apart.
    int64_t length = core.Size;
    if (core.Size == sizeof core) {
        // Three bytes per colour: 8 bits give 3 << 8 = 768 bytes.
        length += core.BitCount <= 8 ? 3LL << core.BitCount : 0;
    } else {
        const auto info = record.At<TInfoHeader>(0);
        // Zero colours used means a full palette: 8 bits give 4 * 256 = 1024 bytes.
        if (info.BitCount <= 8)
            length += 4 * int64_t(info.ColorsUsed ? info.ColorsUsed : 1u << info.BitCount);
        else if (info.Compression == BitFields && info.Size == sizeof info)
            length += 12;
    }
    // Raises if the computed length exceeds the data, so the slice below stays within it.
    const QByteArrayView header = record.Part(0, length);
    return ReadDib(header, dib.sliced(length));
}

QImage ReadDibWithAlpha(QByteArrayView header, QByteArrayView pixels) {
    const auto info = TMetafileRecord(header).At<TInfoHeader>(0);
    if (info.BitCount != 32)
        return ReadDib(header, pixels);
    // In 64 bits, because the lowest 32-bit height has no positive counterpart.
    const int64_t width = info.Width, height = std::abs(int64_t(info.Height));
    if (width < 1 || height < 1 || width * height > pixels.size() / 4)
        return {};
    QImage image(int(width), int(height), QImage::Format_ARGB32_Premultiplied);
    for (int y = 0; y < image.height(); ++y) {
        // With a positive height the bottom row is stored first.
        uint8_t* row = image.scanLine(info.Height < 0 ? y : image.height() - 1 - y);
        std::memcpy(row, pixels.data() + 4 * width * y, size_t(4 * width));
        // A colour above its alpha would overflow in the blending.
        for (uint8_t* pixel = row; pixel < row + 4 * width; pixel += 4)
            for (int i = 0; i < 3; ++i)
                pixel[i] = std::min(pixel[i], pixel[3]);
    }
    return image;
}

}
