/*
 * Reads and replaces the metadata chunks of a WebP file, without decoding the picture. Both
 * directions walk the same layout: a file header, then chunks with a name, a size and data padded
 * to an even length. Replacing collects the chunks to keep, then builds a new file around them
 * with a fresh VP8X chunk.
 */
#include "codecs/bridges/webp_container.h"

#include <algorithm>

#include "codecs/guard.h"
#include "params/tiff/tiff_bytes.h"

namespace pixolan {

static constexpr int FileHeaderSize = 12, ChunkHeaderSize = 8;

TMetadataBlocks ReadWebPMetadata(TStream& stream) {
    return PeekStream(stream, TMetadataBlocks(), [&] {
        TMetadataBlocks found;
        const QByteArray head = stream.ReadBytes(FileHeaderSize);
        if (!head.startsWith("RIFF") || head.mid(8) != "WEBP")
            return found;
        // The length includes the four bytes of "WEBP", which are already read. For a length of
        // 100, 96 bytes of chunks remain.
        const int64_t end = stream.Position() + TiffNumber<uint32_t>(head.constData() + 4, true) - 4;
        while (stream.Position() + ChunkHeaderSize <= std::min(end, stream.Size())) {
            const QByteArray chunk = stream.ReadBytes(ChunkHeaderSize), name = chunk.left(4);
            const int64_t size = TiffNumber<uint32_t>(chunk.constData() + 4, true),
                          next = stream.Position() + size + size % 2;
            QByteArray* piece = name == "ICCP"   ? &found.Profile
                                : name == "EXIF" ? &found.Exif
                                : name == "XMP " ? &found.Xmp
                                                 : nullptr;
            // The first chunk of a kind wins. One that is too large or cut off is skipped, and the
            // walk goes on behind it.
            if (piece && piece->isEmpty() &&
                size <= std::min<int64_t>(BytesLeft(stream), MaxInflatedMetadata))
                *piece = stream.ReadBytes(size);
            stream.SetPosition(next);
        }
        return found;
    });
}

static QByteArray Chunk(const QByteArray& name, const QByteArray& data) {
    if (data.isEmpty())
        return {};
    // The size field leaves out the padding byte: 5 bytes of data are stored as 6 with the size 5.
    return name + TiffBytes(uint32_t(data.size()), true) + data + QByteArray(data.size() % 2, '\0');
}

QByteArray WithWebPMetadata(const QByteArray& file, TSize picture, bool hasAlpha,
                            const TMetadataBlocks& metadata) {
    // The first chunk tells the length of the file, after which other data may follow. Some programs count
    // the last byte, which makes a length even, but don't write it.
    const int64_t length = TiffNumber<uint32_t>(file.constData() + 4, true),
                  end = std::min<int64_t>(ChunkHeaderSize + length + length % 2, file.size());
    QByteArray others;
    for (int64_t at = FileHeaderSize; at + ChunkHeaderSize <= end;) {
        const QByteArray name = file.mid(at, 4);
        const int64_t size = TiffNumber<uint32_t>(file.constData() + at + 4, true),
                      data = at + ChunkHeaderSize;
        // The skipped kinds are written anew below. A chunk cut off by the end gets the size of
        // what is left.
        if (!QByteArrayList{"VP8X", "ICCP", "EXIF", "XMP "}.contains(name))
            others += Chunk(name, file.mid(data, std::min(size, end - data)));
        at = data + size + size % 2;
    }
    const int flags = (metadata.Profile.isEmpty() ? 0 : 0x20) | (hasAlpha ? 0x10 : 0) |
                      (metadata.Exif.isEmpty() ? 0 : 0x08) | (metadata.Xmp.isEmpty() ? 0 : 0x04);
    // Both sides are stored less one in three bytes, low byte first: a width of 640 becomes 639,
    // or 7F 02 00.
    const QByteArray header = TiffBytes(uint32_t(flags), true) +
                              TiffBytes(uint32_t(picture.Width - 1), true).left(3) +
                              TiffBytes(uint32_t(picture.Height - 1), true).left(3);
    // The format wants VP8X first and the profile before the picture data.
    const QByteArray content = "WEBP" + Chunk("VP8X", header) + Chunk("ICCP", metadata.Profile) + others +
                               Chunk("EXIF", metadata.Exif) + Chunk("XMP ", metadata.Xmp);
    return "RIFF" + TiffBytes(uint32_t(content.size()), true) + content + file.mid(end);
}

}
