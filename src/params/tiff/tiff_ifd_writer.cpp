/*
 * Collects the entries of a TIFF directory and writes them after the data they refer to. Short
 * values are kept in the entry itself; longer ones go to the stream at once, and the entry holds
 * their position. So the tags have to be added before WriteDirectory, which sorts the entries and
 * writes them in one piece. Data past the 4 GiB limit or a short write only sets fAborting:
 * entries are still added and positions still returned, so the result counts only while that flag
 * is clear.
 */
#include <algorithm>
#include <cstring>

#include "foundation/text/numbers.h"
#include "params/buffered_streams.h"
#include "params/tiff/tiff_container.h"

namespace pixolan {

void TPXTIFFIFDWriter::AddTag(uint16_t tag, uint16_t dataType, uint32_t dataNum, uint32_t dataPos) {
    fItems.push_back({tag, dataType, dataNum, dataPos});
}

void TPXTIFFIFDWriter::ReorderTags() {
    // TIFF wants the entries in ascending order of their tags. Entries with the same tag stay in
    // the order in which they were added.
    std::ranges::stable_sort(fItems, {}, &TTIFFTAG::IdTag);
}

static bool IsWanted(uint16_t tag, const TPXTIFFIFDWriter::TTagList* onlyIfIn) {
    // Without a list every tag is wanted; with an empty list none is.
    return !onlyIfIn || std::ranges::find(*onlyIfIn, tag) != onlyIfIn->end();
}

void TPXTIFFIFDWriter::WriteSingleLong(uint16_t tag, uint32_t value) {
    AddTag(tag, tdLong, 1, value);
}

void TPXTIFFIFDWriter::WriteSingleShort(uint16_t tag, uint16_t value, const TTagList* onlyIfIn) {
    if (IsWanted(tag, onlyIfIn))
        AddTag(tag, tdShort, 1, value);
}

void TPXTIFFIFDWriter::WriteSingleByte(uint16_t tag, uint8_t value) {
    AddTag(tag, tdByte, 1, value);
}

void TPXTIFFIFDWriter::WriteSingleUndefined(uint16_t tag, uint32_t value, const TTagList* onlyIfIn) {
    if (IsWanted(tag, onlyIfIn))
        AddTag(tag, tdUndefined, 1, value);
}

// Packs up to four bytes as an entry stores them.
static uint32_t InlineBytes(const void* data, int64_t size) {
    // The bytes keep their order in memory and the unused ones stay zero: on a little-endian
    // machine, {1, 2} becomes 0x0201. Bytes after the fourth are dropped, so longer data has to go
    // through WriteOutside.
    uint32_t value = 0;
    std::memcpy(&value, data, size_t(std::min<int64_t>(size, 4)));
    return value;
}

void TPXTIFFIFDWriter::WriteMiniString(uint16_t tag, const QByteArray& text) {
    AddTag(tag, tdAscii, uint32_t(text.size()), InlineBytes(text.constData(), text.size()));
}

void TPXTIFFIFDWriter::WriteMiniByteString(uint16_t tag, const QByteArray& text) {
    AddTag(tag, tdByte, uint32_t(text.size()), InlineBytes(text.constData(), text.size()));
}

// Returns the even position at which the bytes begin. Offsets of a classic file end at 4 GiB.
uint32_t TPXTIFFIFDWriter::WriteOutside(TStream& stream, const void* data, int64_t size) {
    int64_t position = StreamWritePadByte(stream, fAborting);
    // The end is checked before writing, so data that would pass the limit isn't written at all:
    // 10 bytes at position 4294967290 only set the flag.
    if (position + size > UINT32_MAX || stream.Write(data, size) != size)
        fAborting = true;
    return uint32_t(position);
}

void TPXTIFFIFDWriter::WriteSingleRational(TStream& stream, uint16_t tag, double value,
                                           const TTagList* onlyIfIn) {
    // This is checked first because WriteMultiRational puts its bytes into the stream at once.
    if (IsWanted(tag, onlyIfIn))
        WriteMultiRational(stream, tag, {&value, 1});
}

void TPXTIFFIFDWriter::WriteMultiRational(TStream& stream, uint16_t tag, std::span<const double> values) {
    // Each value becomes two 32-bit numbers, too many for an entry: three values have a count of 3
    // and take 24 bytes outside.
    std::vector<int32_t> pairs;
    for (double value : values) {
        TPXFraction fraction = FloatToFraction(value, 5e-9);
        pairs.insert(pairs.end(), {fraction.Numerator, fraction.Denominator});
    }
    AddTag(tag, tdRational, uint32_t(values.size()),
           WriteOutside(stream, pairs.data(), int64_t(pairs.size()) * 4));
}

void TPXTIFFIFDWriter::WriteMultiShort(TStream& stream, uint16_t tag, std::span<const uint16_t> values) {
    // Two shorts fill the four bytes of an entry; three need six bytes and go outside.
    AddTag(tag, tdShort, uint32_t(values.size()),
           values.size() <= 2 ? InlineBytes(values.data(), int64_t(values.size_bytes()))
                              : WriteOutside(stream, values.data(), int64_t(values.size_bytes())));
}

void TPXTIFFIFDWriter::WriteMultiLong(TStream& stream, uint16_t tag, std::span<const uint32_t> values) {
    AddTag(tag, tdLong, uint32_t(values.size()),
           values.size() <= 1 ? InlineBytes(values.data(), int64_t(values.size_bytes()))
                              : WriteOutside(stream, values.data(), int64_t(values.size_bytes())));
}

void TPXTIFFIFDWriter::WriteString(TStream& stream, uint16_t tag, const QByteArray& text) {
    if (text.isEmpty())
        return;
    if (text.size() <= 4)
        WriteMiniString(tag, text);
    else
        AddTag(tag, tdAscii, uint32_t(text.size() + 1),
               WriteOutside(stream, text.constData(), text.size() + 1));
}

void TPXTIFFIFDWriter::WriteWideString(TStream& stream, uint16_t tag, const QString& text) {
    if (text.isEmpty())
        return;
    // The closing zero of the text is written too.
    const void* units = text.utf16();
    // Each UTF-16 unit takes two bytes: "A" with its zero takes 4 and stays in the entry, "AB"
    // takes 6 and goes outside. The count is in bytes too, as the type is tdByte.
    const int64_t size = (int64_t(text.size()) + 1) * 2;
    AddTag(tag, tdByte, uint32_t(size),
           size <= 4 ? InlineBytes(units, size) : WriteOutside(stream, units, size));
}

void TPXTIFFIFDWriter::WriteArrayOfByte(TStream& stream, uint16_t tag, uint16_t dataType,
                                        const QByteArray& bytes) {
    if (bytes.isEmpty())
        return;
    AddTag(tag, dataType, uint32_t(bytes.size()),
           bytes.size() <= 4 ? InlineBytes(bytes.constData(), bytes.size())
                             : WriteOutside(stream, bytes.constData(), bytes.size()));
}

void TPXTIFFIFDWriter::WriteValues(TStream& stream, uint16_t tag, uint16_t dataType,
                                   const QByteArray& values) {
    // The count is in values, not bytes: 12 bytes of a two-byte type are 6 values. A type size of
    // 0 is taken as 1, which avoids a division by zero.
    const auto count = uint32_t(values.size() / std::max(GetTiffDataTypeSize(dataType), 1));
    if (values.size() <= 4)
        return AddTag(tag, dataType, count, InlineBytes(values.constData(), values.size()));
    // Equal bytes are written once. A later tag with the same bytes, even of another type, gets
    // the position of the first; the 0 only holds the place until WriteOutside returns it.
    const auto [known, isNew] = fValues.try_emplace({values.constData(), values.size()}, values, 0);
    if (isNew)
        known->second.second = WriteOutside(stream, values.constData(), values.size());
    AddTag(tag, dataType, count, known->second.second);
}

void TPXTIFFIFDWriter::WriteStream(TStream& stream, uint16_t tag, uint16_t dataType, TStream* input) {
    if (!input)
        return;
    const int64_t size = input->Size();
    // Up to four bytes belong in the entry itself, so they are read from the start of the input
    // instead of being copied. An empty input adds no tag.
    if (size <= 4) {
        input->SetPosition(0);
        WriteArrayOfByte(stream, tag, dataType, input->ReadBytes(size));
        return;
    }
    const int64_t position = StreamWritePadByte(stream, fAborting);
    // A stream error ends here as fAborting instead of reaching the caller, and the entry is added
    // in any case.
    try {
        if (position + size <= UINT32_MAX)
            stream.CopyFrom(*input);
        else
            fAborting = true;
    } catch (const EStreamError&) {
        fAborting = true;
    }
    AddTag(tag, dataType, uint32_t(size), uint32_t(position));
}

uint32_t TPXTIFFIFDWriter::WriteDirectory(TStream& stream) {
    ReorderTags();
    // The entries are copied as they lie in memory, so TTIFFTAG has to match the 12 bytes of an
    // entry in the file, without padding. Three entries make 2 + 36 + 4 = 42 bytes; the four zeros
    // at the end say that no other directory follows.
    QByteArray bytes;
    uint16_t count = uint16_t(fItems.size());
    bytes.append(reinterpret_cast<const char*>(&count), 2);
    bytes.append(reinterpret_cast<const char*>(fItems.data()), qsizetype(fItems.size() * sizeof(TTIFFTAG)));
    bytes.append(4, '\0');
    return WriteOutside(stream, bytes.constData(), bytes.size());
}

}
