/*
 * Reads the info header of a bitmap, from its size field up to the end of the palette, into a
 * TBmpHeader. The fields go into a buffer padded with zeros, so that short and long headers are
 * read at the same offsets. The stream is read strictly forwards: masks that follow the header
 * have to be consumed before the palette, or its colours would start at the wrong byte. Each mask
 * becomes a TBmpChannel, with the numbers needed to bring its bits to the range up to 255.
 */
#include <bit>

#include <QtEndian>

#include "codecs/bmp/bmp_pixels.h"
#include "codecs/guard.h"
#include "platform/text/text.h"

namespace pixolan {

TBmpChannel::TBmpChannel(uint32_t mask) : Mask(mask) {
    if (mask == 0)
        return;
    Shift = std::countr_zero(mask);
    // Only the lowest unbroken run of ones counts. For 0x03E0 the shift is 5, the width 5 and
    // white 31; the scale is 255 / 31 with 16 binary places, 539086. A channel wider than 8 bits
    // drops its lowest ones, 2 of 10.
    const int width = std::countr_one(mask >> Shift);
    Drop = std::max(width - 8, 0);
    const uint32_t white = (1 << std::min(width, 8)) - 1;
    Scale = ((255 << 16) + white / 2) / white;
}

static constexpr int CoreHeaderSize = 12;
static constexpr int LongestHeader = 124;

static TIOBMPVersion VersionOf(uint32_t headerSize) {
    switch (headerSize) {
    case CoreHeaderSize:
        return ioBMP_BMOS2V1;
    case 40:
        return ioBMP_BM3;
    case 56:
        return ioBMP_V3;
    case 64:
        return ioBMP_BMOS2V2;
    case 108:
        return ioBMP_V4;
    case LongestHeader:
        return ioBMP_V5;
    default:
        return ioBMP_BM;
    }
}

static void ReadMasks(TStream& stream, const QByteArray& fields, uint32_t headerSize, TBmpHeader& header) {
    constexpr int MasksOffset = 40, MaskSize = 4;
    if (header.BitCount != 16 && header.BitCount != 32)
        return;
    // Without masks of its own, a bitmap has 8 bits per channel at 32 bits, and 5 at 16 bits with
    // no alpha.
    std::array<uint32_t, 4> masks = {0x00FF0000, 0x0000FF00, 0x000000FF, 0xFF000000};
    if (header.BitCount == 16)
        masks = {0x7C00, 0x03E0, 0x001F, 0};
    if (header.Coding == bcBitFields || header.Coding == bcAlphaBitFields) {
        // Longer headers contain the masks; the fourth mask exists from 56 bytes on.
        const bool isInside = headerSize == 52 || headerSize == 56 || headerSize >= 108;
        const int count = (isInside && headerSize > 52) || header.Coding == bcAlphaBitFields ? 4 : 3;
        const QByteArray bytes =
            isInside ? fields.mid(MasksOffset) : ReadExactly(stream, count * MaskSize, "BMP");
        masks = {};
        for (int i = 0; i < count; ++i)
            masks[size_t(i)] = qFromLittleEndian<uint32_t>(bytes.constData() + i * MaskSize);
        // Later code has to know only one coding with masks.
        header.Coding = bcBitFields;
    }
    header.Red = TBmpChannel(masks[0]);
    header.Green = TBmpChannel(masks[1]);
    header.Blue = TBmpChannel(masks[2]);
    header.Alpha = TBmpChannel(masks[3]);
    header.IsGray = masks[0] == 0xFFFFFFFF && masks[1] == masks[0] && masks[2] == masks[0];
}

static void ReadPalette(TStream& stream, uint32_t colorsUsed, int entrySize, TBmpHeader& header) {
    if (header.BitCount < 1 || header.BitCount > 8)
        return;
    const uint32_t most = 1u << header.BitCount;
    // An unusable count means the full palette: 16 colours at 4 bits.
    const uint32_t count = colorsUsed == 0 || colorsUsed > 256 ? most : colorsUsed;
    const QByteArray entries = stream.ReadBytes(int64_t(count) * entrySize);
    header.Palette.resize(count);
    // A palette that is cut short gives fewer entries; the remaining colours keep their initial
    // value.
    for (qsizetype i = 0; i < entries.size() / entrySize; ++i) {
        const char* entry = entries.constData() + i * entrySize;
        header.Palette[size_t(i)] = {uint8_t(entry[0]), uint8_t(entry[1]), uint8_t(entry[2])};
    }
}

TBmpHeader ReadBmpHeader(TStream& stream, int assumedBitCount) {
    const uint32_t size = stream.ReadValue<uint32_t>();
    if (size < CoreHeaderSize || size > BytesLeft(stream) + 4)
        throw EImageDataError("BMP", FormatTextDot("the header needs %d bytes, but the file has only %d left",
                                                   size, BytesLeft(stream) + 4));
    // Fields that a shorter header lacks are 0. The first field is the size.
    QByteArray fields =
        QByteArray(4, '\0') + ReadExactly(stream, std::min<int64_t>(size, LongestHeader) - 4, "BMP");
    // Four zeros stand in for the size, which is already read, so offsets count from the start of
    // the header.
    fields.resize(std::max<qsizetype>(fields.size(), LongestHeader), '\0');
    // Skips what a header has beyond 124 bytes, 76 of 200.
    stream.Seek(std::max<int64_t>(int64_t(size) - LongestHeader, 0), soCurrent);
    auto number = [&](int offset) { return qFromLittleEndian<uint32_t>(fields.constData() + offset); };
    auto word = [&](int offset) { return qFromLittleEndian<uint16_t>(fields.constData() + offset); };

    TBmpHeader header;
    header.Version = VersionOf(size);
    if (size == CoreHeaderSize) {
        header.Width = word(4);
        header.Height = word(6);
        header.BitCount = word(10);
        ReadMasks(stream, fields, size, header);
        ReadPalette(stream, 0, 3, header);
        return header;
    }
    const int32_t height = int32_t(number(8));
    header.Width = int32_t(number(4));
    // Widened first, as the lowest 32-bit number has no positive counterpart.
    header.Height = std::abs(int64_t(height));
    header.IsTopDown = height < 0;
    header.BitCount = word(14) ? word(14) : assumedBitCount;
    header.Coding = number(16);
    constexpr double MetresPerInch = 0.0254;
    // The file holds pixels per metre: 3780 gives about 96 dpi.
    header.DpiX = int32_t(number(24)) * MetresPerInch;
    header.DpiY = int32_t(number(28)) * MetresPerInch;
    ReadMasks(stream, fields, size, header);
    ReadPalette(stream, number(32), 4, header);
    return header;
}

}
