/*
 * Changes a JPEG's EXIF marker in place, so that the offsets in its entries and maker notes still
 * hold. RenewExifMarker takes off the six header bytes, sets sizes and orientation in the existing
 * entries, and then lets ReplaceThumbnail overwrite the old thumbnail or append the new one. An
 * EImageDataError on the way ends the work, and the caller gets an empty marker.
 */
#include "codecs/exif/exif_renewal.h"

#include <array>

#include "codecs/exif/tag_block.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_markers.h"

namespace pixolan {

namespace {

constexpr qsizetype HeaderSize = 6; // "Exif" and two zeros

enum : uint16_t {
    ImageWidth = 256,
    ImageHeight = 257,
    Compression = 259,
    Orientation = 274,
    XResolution = 282,
    YResolution = 283,
    ResolutionUnit = 296,
    ThumbnailStart = 513,
    ThumbnailLength = 514,
    ExifDirectory = 34665,
    ExifImageWidth = 40962,
    ExifImageHeight = 40963,
};

// With the tags that EXIF demands of it, and as yet no picture. Returns its place.
int64_t AppendThumbnailDirectory(TTagBlock& block) {
    enum : uint32_t { Short = 3, Long = 4, Rational = 5, JPEG = 6, Inch = 2 };
    // TIFF wants values and directories at even offsets. The eight bytes of the resolution, which
    // both entries share, keep the directory behind them even too.
    block.Bytes.append(block.Bytes.size() % 2, 0);
    const auto resolution = uint32_t(block.Bytes.size());
    block.Append(4, 72);
    block.Append(4, 1);
    const std::array<uint32_t, 3> entries[] = {
        {Compression, Short, JPEG},          {XResolution, Rational, resolution},
        {YResolution, Rational, resolution}, {ResolutionUnit, Short, Inch},
        {ThumbnailStart, Long, 0},           {ThumbnailLength, Long, 0}};
    const int64_t directory = block.Bytes.size();
    block.Append(2, std::size(entries));
    for (const auto& [tag, type, value] : entries) {
        const int64_t entry = block.Bytes.size();
        block.Append(2, tag);
        block.Append(2, type);
        block.Append(4, 1);
        block.Append(4, 0);
        block.SetValue(entry, value);
    }
    block.Append(4, 0);
    return directory;
}

// The old one is wiped: after a crop it shows what was cut away.
void ReplaceThumbnail(TTagBlock& block, int64_t link, const QByteArray& thumbnail) {
    QByteArray& bytes = block.Bytes;
    const qsizetype oldSize = bytes.size();
    const bool hasDirectory = block.Get(link, 4) != 0;
    const int64_t directory = hasDirectory ? block.Get(link, 4) : AppendThumbnailDirectory(block);
    const int64_t startEntry = block.Find(directory, ThumbnailStart);
    const int64_t lengthEntry = block.Find(directory, ThumbnailLength);
    if (!startEntry || !lengthEntry)
        throw EImageDataError("EXIF", "the thumbnail is no JPEG");
    // In a directory just appended, start and length are 0. The block's first bytes are no JPEG,
    // so nothing is wiped.
    int64_t start = block.Value(startEntry), room = block.Value(lengthEntry);
    if (start + room > bytes.size() || bytes.mid(start, 2) != "\xFF\xD8")
        start = room = 0;
    // Zeros of the same length leave all later offsets valid. A thumbnail at the very end is cut
    // off instead, so that the new one can start there whatever its size.
    bytes.replace(start, room, QByteArray(room, 0));
    if (start + room == bytes.size())
        bytes.truncate(start);
    // If the old thumbnail had 5000 bytes in the middle of the block, a new one of 4000 goes into
    // its place and leaves 1000 zeros, while one of 6000 is appended.
    if (start == bytes.size() || room < thumbnail.size()) {
        start = bytes.size();
        if (HeaderSize + start + thumbnail.size() > LongestMarkerData) {
            // Without the link no reader finds the thumbnail. The truncation also removes a
            // directory that was appended above.
            block.Put(link, 4, 0);
            bytes.truncate(oldSize);
            return;
        }
        bytes.append(thumbnail.size(), 0);
    }
    bytes.replace(start, thumbnail.size(), thumbnail);
    block.SetValue(startEntry, uint32_t(start));
    block.SetValue(lengthEntry, uint32_t(thumbnail.size()));
    block.Put(link, 4, uint32_t(directory));
}

}

QByteArray RenewExifMarker(const QByteArray& marker, TSize picture, bool isUpright,
                           const QByteArray& thumbnail) {
    try {
        TTagBlock block(marker.mid(HeaderSize));
        const int64_t first = block.FirstDirectory(), link = block.LinkOf(first);
        auto set = [&](int64_t directory, uint16_t tag, int value) {
            if (directory)
                block.SetValue(block.Find(directory, tag), uint32_t(value));
        };
        const int64_t exif = block.Value(block.Find(first, ExifDirectory));
        set(first, ImageWidth, picture.Width);
        set(first, ImageHeight, picture.Height);
        set(exif, ExifImageWidth, picture.Width);
        set(exif, ExifImageHeight, picture.Height);
        // The thumbnail's directory can have its own orientation, which would turn the new
        // thumbnail once more.
        if (isUpright) {
            set(first, Orientation, 1);
            set(block.Get(link, 4), Orientation, 1);
        }
        ReplaceThumbnail(block, link, thumbnail);
        return marker.left(HeaderSize) + block.Bytes;
    } catch (const EImageDataError&) {
        return {};
    }
}

}
