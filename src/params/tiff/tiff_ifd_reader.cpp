/*
 * Parses TIFF headers and directories and decodes the values of their entries. ReadTIFFHeader
 * yields a layout that SetLayout passes to the reader. ReadIFD or LoadIFD then loads the entry
 * table, and the getters find an entry with FindTAG, fetch its bytes with ReadValues and decode
 * them with DecodeItem. Stream, StreamBase and the layout must be set before loading, and the
 * stream must outlive the getter calls, which read from it and move its position.
 */
#include <algorithm>
#include <cstring>
#include <unordered_set>

#include <QtEndian>

#include "params/buffered_streams.h"
#include "params/tiff/tiff_container.h"
#include "platform/files/files.h"

namespace pixolan {

std::optional<TTIFFLayout> ReadTIFFHeader(TStream& stream, const TTIFFHeader* providedHeader) {
    constexpr uint16_t Intel = 0x4949, Motorola = 0x4D4D;
    TTIFFLayout layout;

    if (providedHeader) {
        if (providedHeader->Id != Intel && providedHeader->Id != Motorola)
            return {};
        layout.LittleEndian = providedHeader->Id == Intel;
        // The field still has the byte order of the file, so a big-endian offset has to be
        // swapped.
        layout.FirstIFD = layout.LittleEndian ? providedHeader->PosIFD : qbswap(providedHeader->PosIFD);
    } else {
        // Both bytes of a valid mark are equal, so it can be read before the byte order is known.
        uint16_t id = StreamReadWordSwap(stream, false);
        if (id != Intel && id != Motorola)
            return {};
        layout.LittleEndian = id == Intel;
        bool swap = !layout.LittleEndian;
        // Any version other than 43 is read as a classic file, not just 42.
        if (StreamReadWordSwap(stream, swap) == 43) {
            layout.IsBigTIFF = true;
            layout.DataPosSize = 8;
            // BigTIFF states the size of its offsets, which must be 8, and a zero word before the
            // 64-bit offset of the first directory.
            if (StreamReadWordSwap(stream, swap) != 8 || StreamReadWordSwap(stream, swap) != 0)
                return {};
            layout.FirstIFD = int64_t(StreamReadInt64Swap(stream, swap));
        } else {
            layout.FirstIFD = StreamReadDWordSwap(stream, swap);
        }
        if (layout.FirstIFD <= 0)
            return {};
    }
    if (layout.FirstIFD >= stream.Size())
        return {};
    return layout;
}

int GetTiffDataTypeSize(uint16_t type) {
    // The type code is the index: type 5, a rational, takes 8 bytes. Codes 14 and 15 have no enum
    // name and count as single bytes.
    static constexpr uint8_t sizes[] = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4, 1, 1, 8, 8, 8};
    return type < std::size(sizes) ? sizes[type] : 0;
}

void TPXTIFFIFDReader::SetLayout(const TTIFFLayout& layout) {
    LittleEndian = layout.LittleEndian;
    IsBigTIFF = layout.IsBigTIFF;
    DataPosSize = layout.DataPosSize;
}

int64_t TPXTIFFIFDReader::ReadEntryCount(int64_t offset) {
    Stream->SetPosition(StreamBase + offset);
    // The cast keeps the low 32 bits of a BigTIFF count, so the result can be negative. Callers
    // treat that as no entries.
    const int64_t count = IsBigTIFF ? int32_t(StreamReadInt64Swap(*Stream, !LittleEndian))
                                    : StreamReadWordSwap(*Stream, !LittleEndian);
    // A corrupt count is cut to the whole entries that the stream can still hold: 100 remaining
    // bytes allow 8 classic entries.
    return std::min(count, (Stream->Size() - Stream->Position()) / (IsBigTIFF ? 20 : 12));
}

int64_t TPXTIFFIFDReader::ReadLink() {
    // Distinguishes a stream that ends too early from a link of 0, which ends the chain regularly.
    if (Stream->Size() - Stream->Position() < (IsBigTIFF ? 8 : 4))
        return -1;
    return IsBigTIFF ? int64_t(StreamReadInt64Swap(*Stream, !LittleEndian))
                     : int64_t(StreamReadDWordSwap(*Stream, !LittleEndian));
}

bool TPXTIFFIFDReader::ReadIFD(int imageIndex, int64_t offset, int& imageCount) {
    // The table is dropped on return, so each call of this overload walks the whole chain.
    TTIFFPageTable pages;
    return ReadIFD(imageIndex, offset, imageCount, pages);
}

bool TPXTIFFIFDReader::ReadIFD(int imageIndex, int64_t offset, int& imageCount, TTIFFPageTable& pages) {
    // After a failure no entries of an earlier directory remain.
    Clear();
    const int entrySize = IsBigTIFF ? 20 : 12;
    const int64_t size = Stream->Size();
    // Expects the stream at the first entry, where ReadEntryCount leaves it. Afterwards it stands
    // at the link to the next directory.
    auto skipEntries = [&](int64_t count) { Stream->SetPosition(Stream->Position() + count * entrySize); };

    // The table is valid if the previous page still points to the requested one.
    const std::vector<int64_t>& known = pages.Offsets;
    bool isKnown = pages.StreamSize == size && pages.StreamBase == StreamBase && imageIndex >= 0 &&
                   imageIndex < int(known.size()) && known[0] == offset;
    // The first page needs no such check, as its offset has just been compared. An empty directory
    // between two pages makes the link differ from the table, and the chain is walked again.
    if (isKnown && imageIndex > 0) {
        skipEntries(ReadEntryCount(known[size_t(imageIndex) - 1]));
        isKnown = ReadLink() == known[size_t(imageIndex)];
    }
    if (!isKnown) {
        pages = {size, StreamBase, {}};
        // Each directory is visited only once, which ends circular chains.
        std::unordered_set<int64_t> visited;
        while (offset >= 0 && offset < size - StreamBase && visited.insert(offset).second) {
            const int64_t count = ReadEntryCount(offset);
            // A directory without entries isn't counted as a page, but its link is still followed.
            if (count > 0) {
                pages.Offsets.push_back(offset);
                skipEntries(count);
            }
            offset = ReadLink();
            // The classic header takes 8 bytes, so no linked directory can begin before that. This
            // also stops at a link of 0 and at the -1 of a stream that ended.
            if (offset < 8)
                break;
        }
    }
    imageCount = int(pages.Offsets.size());
    if (imageIndex < 0 || imageIndex >= imageCount)
        return false;
    return LoadIFD(pages.Offsets[size_t(imageIndex)]);
}

bool TPXTIFFIFDReader::LoadIFD(int64_t offset) {
    Clear();
    // Offset 0 is allowed here, for a directory that begins right at StreamBase without a header.
    if (offset >= 0 && offset < Stream->Size() - StreamBase)
        LoadEntries(int(std::max<int64_t>(ReadEntryCount(offset), 0)));
    return !fEntries.empty();
}

void TPXTIFFIFDReader::LoadEntries(int count) {
    const int entrySize = IsBigTIFF ? 20 : 12;
    QByteArray table = Stream->ReadBytes(int64_t(count) * entrySize);
    fEntries.reserve(size_t(table.size() / entrySize));
    // Works from the bytes that were really read, and an incomplete entry at the end is dropped.
    for (const char* p = table.constData(); p + entrySize <= table.constEnd(); p += entrySize) {
        // The second parameter only selects the number type.
        auto number = [&]<typename T>(int at, T) {
            return LittleEndian ? qFromLittleEndian<T>(p + at) : qFromBigEndian<T>(p + at);
        };
        TEntry entry{};
        entry.Tag = number(0, uint16_t());
        entry.Type = number(2, uint16_t());
        entry.Count = IsBigTIFF ? number(4, int64_t()) : number(4, uint32_t());
        // The value field comes last in an entry: at 12 - 4 = 8 in classic files and at 20 - 8 =
        // 12 in BigTIFF.
        const int valueAt = entrySize - DataPosSize;
        entry.DataPos = IsBigTIFF ? number(valueAt, int64_t()) : number(valueAt, uint32_t());
        // The field is kept both as an offset and as raw bytes, since IsInline decides which of
        // them counts.
        std::memcpy(entry.Inline.data(), p + valueAt, size_t(DataPosSize));
        int typeSize = GetTiffDataTypeSize(entry.Type);
        // The entry stays in the list without values, so HasTag still finds it while GetItem
        // returns 0.
        if (entry.Count < 0 || typeSize == 0)
            entry.Count = 0;
        // Dividing avoids an overflow of count times size. In a classic entry two shorts are
        // inline (4 / 2 = 2), three aren't, and a rational never is (4 / 8 = 0).
        entry.IsInline = entry.Count <= DataPosSize / std::max(typeSize, 1);
        fEntries.push_back(entry);
    }
}

int TPXTIFFIFDReader::FindTAG(uint16_t tag) const {
    // Searches linearly, so the entries needn't be sorted, and the first of several with the same
    // tag wins.
    auto found = std::ranges::find(fEntries, tag, &TEntry::Tag);
    return found == fEntries.end() ? -1 : int(found - fEntries.begin());
}

int64_t TPXTIFFIFDReader::GetDataLengthInBytes(int index) const {
    const TEntry& entry = fEntries[size_t(index)];
    int typeSize = GetTiffDataTypeSize(entry.Type);
    // No type is larger than 8 bytes, so the product fits below this limit. Larger counts
    // saturate.
    return entry.Count > INT64_MAX / 8 ? INT64_MAX : entry.Count * typeSize;
}

int64_t TPXTIFFIFDReader::GetDataPos(int index) const {
    const TEntry& entry = fEntries[size_t(index)];
    return entry.IsInline ? 0 : entry.DataPos;
}

QByteArray TPXTIFFIFDReader::ReadValues(const TEntry& entry, int64_t first, int64_t length) const {
    if (entry.IsInline)
        return QByteArray(reinterpret_cast<const char*>(entry.Inline.data()), DataPosSize).mid(first, length);
    int64_t size = Stream->Size() - StreamBase;
    // Compares by subtraction, because DataPos + first could overflow with a corrupt offset.
    if (entry.DataPos < 0 || first > size || entry.DataPos > size - first)
        return {};
    Stream->SetPosition(StreamBase + entry.DataPos + first);
    // The result is shorter than `length` if the stream ends first. Callers must go by its size.
    return Stream->ReadBytes(std::min(length, size - entry.DataPos - first));
}

int64_t TPXTIFFIFDReader::DecodeItem(uint16_t type, const char* p) const {
    auto number = [&]<typename T>(T) {
        return LittleEndian ? qFromLittleEndian<T>(p) : qFromBigEndian<T>(p);
    };
    switch (type) {
    case tdShort:
    case tdSShort:
        // Signed types aren't sign-extended: a tdSShort of -1 comes back as 65535, and the caller
        // must narrow it.
        return number(uint16_t());
    case tdLong:
    case tdSLong:
    case tdFloat:
    case tdIFD:
        return number(uint32_t());
    case tdRational:
    case tdSRational: {
        int64_t numerator = number(uint32_t());
        p += 4;
        // The file has the numerator first. 72/1 becomes 1 in the high half and 72 in the low one.
        return int64_t(uint64_t(number(uint32_t())) << 32) | numerator;
    }
    case tdDouble:
    case tdLong8:
    case tdSLong8:
    case tdIFD8:
        return number(int64_t());
    default:
        return uint8_t(*p);
    }
}

int64_t TPXTIFFIFDReader::GetItem(int index, int64_t item) const {
    const TEntry& entry = fEntries[size_t(index)];
    if (item < 0 || item >= entry.Count)
        return 0;
    int typeSize = GetTiffDataTypeSize(entry.Type);
    // Keeps the multiplication by the type size from overflowing.
    if (item > INT64_MAX / 8)
        return 0;
    QByteArray value = ReadValues(entry, item * typeSize, typeSize);
    // A value that the end of the stream cuts off reads as 0.
    return value.size() == typeSize ? DecodeItem(entry.Type, value.constData()) : 0;
}

int64_t TPXTIFFIFDReader::ReadInteger(uint16_t tag, int64_t item, int64_t otherwise) const {
    int index = FindTAG(tag);
    if (index < 0)
        return otherwise;
    // A rational loses its fraction, so 5/2 gives 2. `otherwise` stands for an absent tag only,
    // while an item beyond the count gives 0.
    return GetDataType(index) == tdRational ? int64_t(ReadRational(tag, item, 0)) : GetItem(index, item);
}

double TPXTIFFIFDReader::ReadRational(uint16_t tag, int64_t item, double otherwise) const {
    int index = FindTAG(tag);
    if (index < 0)
        return otherwise;
    // tdRational is unsigned, but some writers store negative numbers in it.
    constexpr double MostBelieved = 1e6;
    // -1/2 in a tdRational reads as 4294967295/2, far above the limit, and is therefore read again
    // as signed, which gives -0.5.
    if (const double value = ReadURational(tag, item, 0);
        GetDataType(index) == tdRational && value < MostBelieved)
        return value;
    int64_t value = GetItem(index, item);
    int32_t denominator = int32_t(value >> 32);
    // A denominator of 0 counts as 1. That also serves plain integers: a short of 72 has an empty
    // high half and gives 72.
    return double(int32_t(value)) / (denominator == 0 ? 1 : denominator);
}

double TPXTIFFIFDReader::ReadURational(uint16_t tag, int64_t item, double otherwise) const {
    int index = FindTAG(tag);
    if (index < 0)
        return otherwise;
    uint64_t value = uint64_t(GetItem(index, item));
    uint32_t denominator = uint32_t(value >> 32);
    return double(uint32_t(value)) / (denominator == 0 ? 1 : denominator);
}

std::vector<int64_t> TPXTIFFIFDReader::ReadArrayIntegers(uint16_t tag) const {
    std::vector<int64_t> values;
    int index = FindTAG(tag);
    if (index < 0)
        return values;
    const TEntry& entry = fEntries[size_t(index)];
    const int typeSize = GetTiffDataTypeSize(entry.Type);
    QByteArray bytes = ReadValues(entry, 0, GetDataLengthInBytes(index));
    // Division drops a value that is only partly there, and an unknown type gives an empty list.
    values.resize(size_t(typeSize ? bytes.size() / typeSize : 0));
    const char* p = bytes.constData();
    // Large files have many strips, whose places are of this type.
    if (entry.Type == tdLong)
        for (int64_t& value : values) {
            value = LittleEndian ? qFromLittleEndian<uint32_t>(p) : qFromBigEndian<uint32_t>(p);
            p += typeSize;
        }
    else
        for (int64_t& value : values) {
            value = DecodeItem(entry.Type, p);
            p += typeSize;
        }
    return values;
}

QByteArray TPXTIFFIFDReader::ReadRawData(uint16_t tag) const {
    int index = FindTAG(tag);
    // A count that reaches the size of the whole stream is taken as corrupt, before anything is
    // read.
    if (index < 0 || GetDataNum(index) >= Stream->Size())
        return {};
    return ReadValues(fEntries[size_t(index)], 0, GetDataNum(index));
}

std::unique_ptr<TStream> TPXTIFFIFDReader::ReadRawDataAsStream(uint16_t tag) const {
    constexpr int64_t MostInMemory = 1 << 20;
    int index = FindTAG(tag);
    if (index < 0)
        return nullptr;
    const TEntry& entry = fEntries[size_t(index)];
    // Inline values have at most 8 bytes and end here, so the code below can rely on DataPos being
    // an offset.
    if (entry.Count < MostInMemory)
        return std::make_unique<TMemoryStream>(ReadValues(entry, 0, entry.Count));

    auto file = std::make_unique<TTemporaryFile>(QString(), "~pxtrea");
    file->Unlink();
    int64_t left = Stream->Size() - StreamBase - std::max<int64_t>(entry.DataPos, 0);
    // If the offset lies outside the stream, the caller gets an empty file, not nullptr.
    if (entry.DataPos >= 0 && left > 0) {
        Stream->SetPosition(StreamBase + entry.DataPos);
        file->CopyFrom(*Stream, std::min(entry.Count, left));
        // The copy leaves the position at the end, but the caller reads from the start.
        file->SetPosition(0);
    }
    return file;
}

QByteArray TPXTIFFIFDReader::ReadString(uint16_t tag, bool truncToEZ) const {
    int index = FindTAG(tag);
    if (index < 0 || GetDataNum(index) >= Stream->Size())
        return {};
    QByteArray text;
    // Text stored in a wider type is narrowed value by value: the shorts 72 and 105 give "Hi".
    if (GetTiffDataTypeSize(GetDataType(index)) == 1)
        text = ReadValues(fEntries[size_t(index)], 0, GetDataNum(index));
    else
        for (int64_t value : ReadArrayIntegers(tag))
            text += char(value);
    // Without a zero byte indexOf would return -1, which is no length to truncate to.
    if (truncToEZ && text.contains('\0'))
        text.truncate(text.indexOf('\0'));
    return text;
}

QString TPXTIFFIFDReader::ReadWideString(uint16_t tag) const {
    // Latin letters have a zero as their second byte here, so truncating at the first zero would
    // leave a single letter.
    QByteArray bytes = ReadString(tag, false);
    QString text;
    text.reserve(bytes.size() / 2);
    // The pairs are taken as little-endian whatever the byte order of the file. An odd last byte
    // is dropped.
    for (int i = 0; i + 1 < bytes.size(); i += 2)
        text += QChar(qFromLittleEndian<uint16_t>(bytes.constData() + i));
    // Removes the terminator and any padding, but zeros within the text stay.
    while (text.endsWith(QChar(0)))
        text.chop(1);
    return text;
}

}
