#include "bitmap/metafile/metafile_record.h"

namespace pixolan {

QImage TMetafileRecord::Picture(QByteArrayView header, QByteArrayView pixels) {
    if (header.size() < 12 || pixels.isEmpty())
        return {};
    // What a bitmap file has in front of the same header.
    constexpr uint32_t fileHeaderSize = 14;
    const uint32_t offset = fileHeaderSize + uint32_t(header.size()), size = offset + uint32_t(pixels.size());
    QByteArray file("BM");
    file.append(reinterpret_cast<const char*>(&size), 4);
    file.append(4, 0);
    file.append(reinterpret_cast<const char*>(&offset), 4);
    file.append(header).append(pixels);
    return QImage::fromData(file, "BMP");
}

QImage TMetafileRecord::PackedPicture(QByteArrayView dib) {
    const TMetafileRecord record(dib);
    const uint32_t headerSize = record.Get<uint32_t>(0);
    int64_t length = headerSize;
    if (headerSize == 12) {
        const int bits = record.Get<uint16_t>(10);
        length += bits <= 8 ? 3LL << bits : 0;
    } else {
        const int bits = record.Get<uint16_t>(14);
        const uint32_t compression = record.Get<uint32_t>(16), colors = record.Get<uint32_t>(32);
        if (bits <= 8)
            length += 4 * int64_t(colors ? colors : 1u << bits);
        else if (compression == 3 && headerSize == 40)
            length += 12;
    }
    const QByteArrayView header = record.Part(0, length);
    return Picture(header, dib.sliced(length));
}

}
