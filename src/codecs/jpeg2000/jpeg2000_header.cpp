/*
 * Reads the structure of JPEG 2000 files without decoding their samples, and moves metadata in and
 * out of their boxes. ReadJ2kHeader reads the boxes before the code stream, then the stream's main
 * header, and combines both into the colours and the alpha channel. It is strict and raises
 * EImageDataError for contradictions, whereas ReadJ2kMetadata simply stops at a box that doesn't
 * fit. AddJ2kMetadata works on a finished file in memory. CompleteCutJ2kFile needs the header that
 * was read from the same stream, because it starts at its FirstTile.
 */
#include "codecs/jpeg2000/jpeg2000_header.h"

#include <climits>
#include <optional>

#include <QtEndian>

#include "bitmap/metadata/meta_lists.h"
#include "codecs/exif/exif_block.h"
#include "codecs/guard.h"
#include "codecs/jpeg2000/jpeg2000.h"
#include "codecs/metadata_blocks.h"
#include "params/io_params.h"
#include "params/tiff/tiff_bytes.h"

namespace pixolan {

static bool BeginsWith(TStream& stream, QByteArrayView signature) {
    return PeekStream(stream, false, [&] { return stream.ReadBytes(signature.size()) == signature; });
}

bool J2kIsJp2Stream(TStream& stream) {
    // The length is given because the signature begins with zeros, at which a plain literal would
    // end.
    return BeginsWith(stream, {"\0\0\0\x0CjP  \r\n\x87\n", 12});
}

bool J2kIsCodestream(TStream& stream) {
    return BeginsWith(stream, "\xFF\x4F\xFF\x51");
}

namespace {

constexpr uint16_t SOT = 0xFF90; // begins a part of a tile

void Require(bool condition, const char* otherwise) {
    if (!condition)
        throw EImageDataError("JPEG 2000", otherwise);
}

template <typename T>
T Read(TStream& stream) {
    T value;
    ReadExactly(stream, &value, sizeof value, "JPEG 2000");
    return qFromBigEndian(value);
}

TJ2kSampleFormat ReadDepth(TStream& stream) {
    const auto depth = Read<uint8_t>(stream);
    // The low seven bits hold the precision less one, the top bit tells whether there is a sign:
    // 0x87 means 8 bits, signed.
    Require((depth & 0x7F) < 31, "samples have more than 31 bits");
    return {.Precision = (depth & 0x7F) + 1, .IsSigned = depth >= 0x80};
}

// What the boxes tell about colours. An empty optional means that the file says nothing, which
// ReadJ2kHeader treats differently from false.
struct TBoxes {
    std::optional<uint32_t> ColorSpace;
    std::optional<bool> HasOpacity;
    std::vector<TJ2kSampleFormat> PaletteColumns;
};

// Reads the boxes up to the code stream, where it leaves the stream. A box consists of its length, its name
// and its content.
TBoxes ReadBoxes(TStream& stream) {
    TBoxes boxes;
    for (;;) {
        const int64_t start = stream.Position();
        uint64_t length = Read<uint32_t>(stream);
        const QByteArray name = stream.ReadBytes(4);
        // A length of 1 announces a 64-bit length after the name. Lengths count from the start of
        // the box, including its head.
        if (length == 1)
            length = Read<quint64>(stream);
        // Has to precede the check of the length, because the last box may have the length 0,
        // which means up to the end of the file.
        if (name == "jp2c")
            return boxes;
        if (name == "jp2h") // contains boxes itself
            continue;
        // At least 8 also guarantees that the loop moves forward.
        Require(length >= 8 && length <= uint64_t(stream.Size() - start), "a box reaches beyond the file");

        // The first colour space given by number (method 1) counts. The condition may consume a
        // byte of another kind of "colr" box, which doesn't matter, since the position is set anew
        // after the box.
        if (name == "colr" && !boxes.ColorSpace && Read<uint8_t>(stream) == 1) {
            Read<uint16_t>(stream);
            boxes.ColorSpace = Read<uint32_t>(stream);
        } else if (name == "pclr") {
            Read<uint16_t>(stream);
            boxes.PaletteColumns.resize(Read<uint8_t>(stream));
            for (TJ2kSampleFormat& column : boxes.PaletteColumns)
                column = ReadDepth(stream);
        } else if (name == "cdef") {
            boxes.HasOpacity = false;
            // An entry has 6 bytes, so the length of the box limits a count that is too large.
            // With a length of 34, at most 26 / 6 = 4 entries are read. The meanings 1 and 2 are
            // opacity, plain and premultiplied.
            for (int left = std::min<int>(Read<uint16_t>(stream), (length - 8) / 6); left > 0; --left) {
                Read<uint16_t>(stream);
                const auto meaning = Read<uint16_t>(stream);
                Read<uint16_t>(stream);
                *boxes.HasOpacity |= meaning == 1 || meaning == 2;
            }
        }
        stream.SetPosition(start + int64_t(length));
    }
}

void ReadSizes(TStream& stream, TJ2kHeader& header) {
    Read<uint16_t>(stream);
    std::array<int64_t, 8> numbers;
    for (int64_t& number : numbers)
        number = Read<uint32_t>(stream);
    const auto [right, bottom, left, top, tileWidth, tileHeight, tileLeft, tileTop] = numbers;
    // The numbers are unsigned 32-bit values held in 64 bits, so the differences can't overflow.
    // With right and bottom up to INT_MAX, width and height fit into an int as well.
    Require(left < right && top < bottom && right <= INT_MAX && bottom <= INT_MAX && tileWidth > 0 &&
                tileHeight > 0 && tileLeft <= left && tileTop <= top,
            "the sizes in the header contradict each other");
    header.TileWidth = int(std::min(tileWidth, right - left));
    header.TileHeight = int(std::min(tileHeight, bottom - top));
    header.Left = left;
    header.Top = top;
    header.Width = right - left;
    header.Height = bottom - top;
    header.Components.resize(Read<uint16_t>(stream));
    for (TJ2kSampleFormat& component : header.Components) {
        component = ReadDepth(stream);
        component.StepX = Read<uint8_t>(stream);
        component.StepY = Read<uint8_t>(stream);
        Require(component.StepX > 0 && component.StepY > 0, "a component has no samples");
    }
    // The engine takes a kilobyte for each component of each tile before it looks at any data. In a file, a
    // tile has a header of 14 bytes and at least one byte for each component.
    const double tiles =
        double((right - tileLeft - 1) / tileWidth + 1) * ((bottom - tileTop - 1) / tileHeight + 1);
    // With right = 1000, bottom = 700 and tiles of 256 x 256 from 0, there are 4 x 3 = 12 tiles.
    // Three components then need 12 * 17 = 204 bytes. The product is a double because it could
    // exceed 64 bits.
    Require(!header.Components.empty() && tiles * (header.Components.size() + 14) <= stream.Size() + 50000,
            "the header has more tiles and components than the file can hold");
}

// Reads the segments before the first tile.
void ReadMainHeader(TStream& stream, TJ2kHeader& header) {
    constexpr uint16_t SIZ = 0xFF51, COD = 0xFF52, COC = 0xFF53;
    Require(J2kIsCodestream(stream), "the data doesn't begin with its signature");
    Read<uint16_t>(stream);
    // The upper limit from which the loop goes down to the smallest number of levels that a COD or
    // COC segment gives.
    header.Levels = 30;
    for (uint16_t marker; (marker = Read<uint16_t>(stream)) != SOT;) {
        const int64_t start = stream.Position(), length = Read<uint16_t>(stream);
        Require(marker >= 0xFF00 && length >= 2, "the header is damaged");
        if (marker == SIZ) {
            // The signature includes the SIZ marker, so the sizes are read first, and the
            // components are known when COC needs them. A second SIZ is refused here.
            Require(header.Components.empty(), "the header is damaged");
            ReadSizes(stream, header);
        } else if (marker == COD || marker == COC) {
            // Skips to the number of levels. In COC, the index of the component before it takes
            // one byte if there are fewer than 257 components, otherwise two.
            stream.Seek(marker == COD ? 5 : header.Components.size() < 257 ? 2 : 3, soCurrent);
            header.Levels = std::min<int>(header.Levels, Read<uint8_t>(stream));
        }
        // The length includes its own two bytes but not the marker, so this is the next marker.
        stream.SetPosition(start + length);
    }
    // The loop has already read the SOT marker, whose beginning is wanted.
    header.FirstTile = stream.Position() - 2;
}

}

// A box of the type "uuid" begins with one of these, which tells what it holds.
static constexpr QByteArrayView ExifId = "JpgTiffExif->JP2",
                                XmpId = "\xBE\x7A\xCF\xCB\x97\xA9\x42\xE8\x9C\x71\x99\x94\x91\xE3\xAF\xAC",
                                MapId = "\xB1\x4B\xF8\xBD\x08\x3D\x4B\x43\xA5\xAE\x8C\xD7\xD5\xA6\xCE\x03",
                                IptcId = "\x33\xC7\xA4\xD2\xB8\x1D\x47\x23\xA0\xBA\xF1\xA3\xE0\x97\xAD\x38";

void ReadJ2kMetadata(TStream& stream, TIOParams& params) {
    // A "colr" box with a profile begins with the method 2, a precedence and an approximation. The
    // method alone is compared, but all three bytes are removed.
    constexpr QByteArrayView ProfileMethod("\2\0\0", 3);
    TMetadataBlocks found;
    QByteArray mapPosition;
    params.J2000_XmlBoxes.clear();
    PeekStream(stream, false, [&] {
        if (!J2kIsJp2Stream(stream))
            return false;
        // Goes on behind the code stream, since that is where AddJ2kMetadata puts its boxes.
        for (;;) {
            const int64_t start = stream.Position();
            const QByteArray head = stream.ReadBytes(8), name = head.mid(4);
            uint64_t length = head.size() == 8 ? qFromBigEndian<uint32_t>(head.constData()) : 0;
            if (length == 1)
                length = Read<quint64>(stream);
            if (name == "jp2h")
                continue;
            const int64_t size = int64_t(length) - (stream.Position() - start);
            // Ends the search without an error. This also covers an incomplete head, for which
            // length is 0, and a last box that reaches up to the end of the file.
            if (length < 8 || size < 0 || size > BytesLeft(stream))
                return true;
            if ((name == "uuid" || name == "colr" || name == "xml ") && size <= MaxInflatedMetadata) {
                const QByteArray data = stream.ReadBytes(size);
                if (name == "xml " && params.GetMetaData)
                    params.J2000_XmlBoxes.append(data);
                else if (name == "colr" && data.startsWith(ProfileMethod.first(1)))
                    found.Profile = data.mid(ProfileMethod.size());
                else if (name == "uuid" && data.startsWith(ExifId))
                    found.Exif = data.mid(ExifId.size());
                else if (name == "uuid" && data.startsWith(XmpId))
                    found.Xmp = data.mid(XmpId.size());
                else if (name == "uuid" && data.startsWith(MapId))
                    mapPosition = data.mid(MapId.size());
                else if (name == "uuid" && data.startsWith(IptcId) && params.GetMetaData)
                    params.IPTC_Info().LoadFromStandardBuffer(data.mid(IptcId.size()));
            }
            stream.SetPosition(start + int64_t(length));
        }
    });
    if (!mapPosition.isEmpty())
        found.Exif = WithMapPosition(found.Exif, mapPosition);
    TakeMetadata(found, params);
}

// The name must have four characters. The length includes the head: 10 bytes of data give 18.
static QByteArray Box(const char* name, const QByteArray& data) {
    return TiffBytes(uint32_t(8 + data.size()), false) + name + data;
}

// Replaces the name of a usual colour space, which the library writes, by the profile.
static QByteArray PutProfile(QByteArray file, const QByteArray& profile) {
    // The length 15, the name and the method 1. The literal is split because the "c" would
    // otherwise be read as a further digit of \x0F.
    constexpr QByteArrayView UsualColors("\0\0\0\x0F"
                                         "colr\1",
                                         9);
    const qsizetype header = file.indexOf("jp2h") - 4, colors = file.indexOf(UsualColors, header);
    if (header < 0 || colors < 0)
        return file;
    const QByteArray box = Box("colr", QByteArray("\2\0\0", 3) + profile);
    constexpr qsizetype OldSize = 15;
    const uint32_t size = qFromBigEndian<uint32_t>(file.constData() + header);
    // The enclosing "jp2h" box grows with its content: from 45 bytes, a profile of 500 gives 45 +
    // 511 - 15 = 541. Replacing four bytes by four keeps the index `colors` valid for the next
    // step.
    file.replace(header, 4, TiffBytes(uint32_t(size + box.size() - OldSize), false));
    return file.replace(colors, OldSize, box);
}

QByteArray AddJ2kMetadata(const QByteArray& file, TIOParams& params, const char* colors) {
    TMetadataBlocks metadata = MetadataWithDpi(params, colors);
    const QByteArray mapPosition = TakeOutMapPosition(metadata.Exif);
    const QByteArray iptc =
        params.IPTC_Info().Count() > 0 ? params.IPTC_Info().SaveToStandardBuffer(false) : QByteArray();
    QByteArray result = metadata.Profile.isEmpty() ? file : PutProfile(file, metadata.Profile);
    // These boxes are appended behind the last box of the file, which must therefore state its
    // real length instead of 0.
    for (const auto& [id, data] : {std::pair(ExifId, metadata.Exif), std::pair(XmpId, metadata.Xmp),
                                   std::pair(IptcId, iptc), std::pair(MapId, mapPosition)})
        if (!data.isEmpty())
            result += Box("uuid", id.toByteArray() + data);
    for (const QByteArray& xml : std::as_const(params.J2000_XmlBoxes))
        result += Box("xml ", xml);
    return result;
}

TJ2kHeader ReadJ2kHeader(TStream& stream) {
    TJ2kHeader header;
    TBoxes boxes;
    if (J2kIsJp2Stream(stream)) {
        header.Container = jkFile;
        boxes = ReadBoxes(stream);
    }
    ReadMainHeader(stream, header);
    // With a palette, the code stream holds indexes, so the columns of the palette are the
    // components of the picture.
    if (!boxes.PaletteColumns.empty())
        header.Components = boxes.PaletteColumns;

    constexpr uint32_t CMYK = 12, sYCC = 18;
    const std::vector<TJ2kSampleFormat>& components = header.Components;
    const int count = int(components.size());
    if (count >= 4 && boxes.ColorSpace == CMYK)
        header.Colors = TJ2kHeader::CMYK;
    // Green and blue are never subsampled, so these are colour differences.
    else if (count >= 3 && (boxes.ColorSpace == sYCC || components[1].StepX * components[1].StepY >
                                                            components[0].StepX * components[0].StepY))
        header.Colors = TJ2kHeader::YCbCr;
    else if (count >= 3)
        header.Colors = TJ2kHeader::RGB;
    // Needs the colours determined above. Without a "cdef" box, exactly one component beyond the
    // colours is taken for alpha: a fourth one in RGB is, but a fourth and fifth aren't.
    header.HasAlpha =
        count > header.ColorCount() && boxes.HasOpacity.value_or(count == header.ColorCount() + 1);
    return header;
}

// Returns the data from start on, with zeros in place of the missing end, or nothing if the last
// part of a tile isn't cut or the parts can't be followed.
QByteArray CompleteCutJ2kFile(TStream& stream, int64_t start, const TJ2kHeader& header) {
    const int64_t size = stream.Size();
    int64_t end = header.FirstTile;
    while (end + 10 <= size) {
        stream.SetPosition(end);
        const bool isPart = Read<uint16_t>(stream) == SOT;
        Read<uint32_t>(stream);
        const auto length = Read<uint32_t>(stream);
        if (!isPart || length == 0) // 0: up to the end of the file
            return {};
        // The length of a part counts from its marker, so this is where the next one begins. If
        // that lies beyond the file, the part is cut.
        end += length;
    }
    if (end <= size)
        return {};
    // Limits the memory that a wrong length could claim. If a part begins at 900 with a length of
    // 400 in a file of 1000 bytes, 300 zeros are added, followed by the marker that ends the code
    // stream.
    Require(end - size <= 100 * size, "too little is left of the file");
    stream.SetPosition(start);
    return ReadExactly(stream, size - start, "JPEG 2000").append(end - size, '\0').append("\xFF\xD9");
}

}
