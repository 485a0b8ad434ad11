/*
 * Converts between the bytes of DICOM data elements and tag lists. For reading, ReadUpToPixels
 * alternates ReadHeader and ReadValue; sequences recurse through ReadItems and ReadItem, each
 * bounded by the end of what encloses it. Damage travels as EImageDataError to the nearest level
 * that knows where to continue, or else ends up in fDamage, with the tags read so far kept. The
 * writer appends to one byte array and fills in the lengths of groups, sequences and items once
 * their content is there.
 */
#include "codecs/dicom/dicom_elements.h"

#include <climits>

#include <QtEndian>

#include "codecs/guard.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

// The group that describes the file. It is always little-endian, with explicit types.
static constexpr uint16_t MetaGroup = 0x0002;
static constexpr uint16_t ItemGroup = 0xFFFE;

// The tags FFFE,E000 and FFFE,E0DD with each half in little-endian order. The explicit size is
// needed because the first contains a zero byte.
static constexpr QByteArrayView ItemBytes("\xFE\xFF\x00\xE0", 4);
static constexpr QByteArrayView SequenceEndBytes("\xFE\xFF\xDD\xE0", 4);

// With explicit types, these have two reserved bytes and then a length of 32 bits. The others have
// a length of 16 bits right after the type.
static bool HasLongLength(TPXDicomTagType type) {
    return type == dvOB || type == dvOF || type == dvOW || type == dvSQ || type == dvUN || type == dvUR ||
           type == dvUT;
}

// Works in place, and a second call restores the data, so reader and writer share it. An
// incomplete unit at the end stays as it is: 7 bytes in units of 2 are three numbers and an
// untouched byte.
void SwapDicomUnits(void* data, int64_t size, int unitSize) {
    if (unitSize == 2)
        qFromBigEndian<uint16_t>(data, size / 2, data);
    else if (unitSize == 4)
        qFromBigEndian<uint32_t>(data, size / 4, data);
    else if (unitSize == 8)
        qFromBigEndian<quint64>(data, size / 8, data);
}

// Whether the tag is pixel data in fragments. The tag list keeps these with their item headers and their end
// mark.
static bool HoldsDicomFragments(const TPXDicomTag& tag) {
    // The end mark takes the last eight bytes: four for its tag and four for its length.
    return tag.Number() == DicomPixelDataTag && tag.Data.startsWith(ItemBytes) &&
           tag.Data.right(8).startsWith(SequenceEndBytes);
}

// ---- Reading ----

template <typename T>
static T NumberAt(const char* bytes, bool isBigEndian) {
    return isBigEndian ? qFromBigEndian<T>(bytes) : qFromLittleEndian<T>(bytes);
}

// Types that are newer than the tag list count as unknown. Like the unknown type, they all have a long
// length.
static TPXDicomTagType ExplicitType(QByteArrayView code) {
    // The result dvUnknown means that the two bytes are no type at all, which ReadHeader takes as
    // a sign of implicit types. The newer types must therefore become dvUN.
    const TPXDicomTagType type = GetDicomVRIndex(code);
    for (QByteArrayView younger : {"OD", "OL", "OV", "SV", "UC", "UV"})
        if (type == dvUnknown && code == younger)
            return dvUN;
    return type;
}

// Returns the type in the dictionary, unless the type in the file gives the bytes another meaning.
static TPXDicomTagType KeptType(TPXDicomTagType inDictionary, TPXDicomTagType inFile) {
    if (inFile == dvUN || inFile == dvUnknown)
        return inDictionary;
    return IsDicomTextType(inDictionary) && IsDicomTextType(inFile) ? inDictionary : inFile;
}

TDicomElementReader::TDicomElementReader(TStream& stream) : fStream(stream), fSize(stream.Size()) {}

QByteArray TDicomElementReader::Peek(int count) {
    return PeekStream(fStream, QByteArray(), [&] { return fStream.ReadBytes(count); });
}

// Throws before anything is allocated for a value that can't fit. The undefined length counts as
// 4294967295 bytes here, so callers must handle it beforehand if they allow it.
int64_t TDicomElementReader::EndOfValue(uint32_t length, int64_t end) const {
    if (length > end - fStream.Position())
        throw EImageDataError("DICOM", FormatTextDot("a value needs %d bytes, but only %d are left",
                                                     int64_t(length), end - fStream.Position()));
    return fStream.Position() + length;
}

TDicomElementHeader TDicomElementReader::ReadHeader(TEncoding& encoding, int64_t end) {
    // Slides of a microscope have a million elements; each takes ten times its size in memory.
    constexpr int MostElements = 5'000'000;
    // Counts the elements of all nesting levels together, including items and end marks.
    if (++fElements > MostElements)
        throw EImageDataError("DICOM", FormatTextDot("more than %d data elements", MostElements));

    TDicomElementHeader header{.Position = fStream.Position()};
    char bytes[8];
    // Called just for its check that a whole header is left.
    EndOfValue(sizeof bytes, end);
    ReadExactly(fStream, bytes, sizeof bytes, "DICOM");
    // The group must be recognised before the byte order is known, as the meta group is
    // little-endian even in big-endian files.
    const bool isMeta = NumberAt<uint16_t>(bytes, false) == MetaGroup;
    const bool isBigEndian = encoding.IsBigEndian && !isMeta;
    const auto group = NumberAt<uint16_t>(bytes, isBigEndian),
               element = NumberAt<uint16_t>(bytes + 2, isBigEndian);
    header.Tag = uint32_t(group) << 16 | element;

    // Files don't always follow their transfer syntax, so the bytes decide. But once they have shown implicit
    // types, two letters are just a part of a length.
    TPXDicomTagType inFile = dvUnknown;
    // Items and their end marks have no type in either encoding. While the encoding is undecided,
    // a type is looked for.
    if (group != ItemGroup && (isMeta || encoding.IsExplicit.value_or(true)))
        inFile = ExplicitType({bytes + 4, 2});
    header.IsExplicit = inFile != dvUnknown;
    // The first ordinary element settles the question for its list. The meta group, item tags and
    // group 0 say nothing about the elements that follow.
    if (!encoding.IsExplicit && !isMeta && group != ItemGroup && group != 0)
        encoding.IsExplicit = header.IsExplicit;

    // Replaces the type and the reserved bytes with the long length. It then lies at offset 4,
    // just as in an implicit header, and one expression below reads both.
    if (HasLongLength(inFile))
        ReadExactly(fStream, bytes + 4, 4, "DICOM");
    header.Length = header.IsExplicit && !HasLongLength(inFile) ? NumberAt<uint16_t>(bytes + 6, isBigEndian)
                                                                : NumberAt<uint32_t>(bytes + 4, isBigEndian);
    header.DataType = KeptType(GetDicomDictType(group, element, dvUN), inFile);
    // Values of unknown type are stored as in the implicit little-endian file from which they came.
    header.IsBigEndian = isBigEndian && inFile != dvUN;
    // Apart from the main kind of pixel data, which comes in fragments, a value of undefined
    // length can only be parsed as items.
    if (header.Length == DicomUndefinedLength && header.Tag != DicomPixelDataTag)
        header.DataType = dvSQ;
    return header;
}

// Runs before each element of the top level, but changes the order only at the start of the list
// and right after the transfer syntax, 0002,0010. In between, the earlier choice stays.
void TDicomElementReader::ChooseByteOrder(const TPXDicomTags& tags) {
    const TPXDicomTag* last = tags.GetTag(tags.Count() - 1);
    if (last && last->Group == MetaGroup && last->Element == 0x0010)
        fEncoding.IsBigEndian = FindDicomCompression(AnsiFieldToText(last->Data)) == pxdcUncompressed_BE;
    // A data set without a description begins with group 8, which reveals the byte order.
    else if (!last)
        fEncoding.IsBigEndian |= Peek(2) == QByteArrayView("\0\x08", 2);
}

// Without a result, the stream has ended, zeros fill its rest, or the data is damaged; only in the
// last case is Damage() set. The value of the pixel data is left unread, so that the caller can
// decide how to read it.
std::optional<TDicomElementHeader> TDicomElementReader::ReadUpToPixels(TPXDicomTags& tags) {
    try {
        while (fStream.Position() < fSize) {
            ChooseByteOrder(tags);
            const TDicomElementHeader header = ReadHeader(fEncoding, fSize);
            if (header.Tag == DicomPixelDataTag)
                return header;
            if (header.Tag == 0 && header.Length == 0) // zeros that fill the last block
                break;
            ReadValue(header, tags, fSize);
        }
    } catch (const EImageDataError& error) {
        fDamage = error.Text();
    }
    return std::nullopt;
}

void TDicomElementReader::ReadValue(const TDicomElementHeader& header, TPXDicomTags& tags) {
    try {
        ReadValue(header, tags, fSize);
    } catch (const EImageDataError& error) {
        fDamage = error.Text();
    }
}

// The stream must be at the value. If that is damaged, the tag is still added, with the items that
// were complete but without bytes, before the exception goes on to the caller.
void TDicomElementReader::ReadValue(const TDicomElementHeader& header, TPXDicomTags& tags, int64_t end) {
    const uint16_t group = header.Tag >> 16, element = header.Tag & 0xFFFF;
    if (group == ItemGroup && header.Length == 0) // a stray end mark
        return;
    QByteArray data;
    TPXDicomItems items;
    try {
        if (header.DataType == dvSQ && header.Length == DicomUndefinedLength) {
            ReadItems(header, items, end);
        } else if (header.Length == DicomUndefinedLength) {
            data = ReadFragments(end);
        } else {
            // Values of more than INT_MAX bytes are refused, even if the stream is long enough.
            const int64_t start = fStream.Position(),
                          valueEnd = EndOfValue(header.Length, std::min(end, start + INT_MAX));
            if (header.DataType == dvSQ)
                ReadItems(header, items, valueEnd);
            // A sequence may hold bytes that aren't items. If none were found, the value is read
            // again from its start as plain data; otherwise reading continues after its stated
            // length, wherever ReadItems stopped.
            fStream.SetPosition(items.empty() ? start : valueEnd);
            if (items.empty())
                data = ReadExactly(fStream, header.Length, "DICOM");
            // Looks for the start of a JPEG file within a sequence. This must precede the swap
            // below, which could turn FF D8 into D8 FF.
            if (header.Tag == DicomPixelDataTag && fDepth > 0 && data.startsWith("\xFF\xD8\xFF\xE0"))
                fThumbPos = start;
            if (header.IsBigEndian)
                SwapDicomUnits(data.data(), data.size(), DicomUnitSize(header.DataType));
        }
    } catch (const EImageDataError&) {
        tags.AddTag(group, element, header.DataType, {}, std::move(items));
        throw;
    }
    tags.AddTag(group, element, header.DataType, data, std::move(items));
}

void TDicomElementReader::ReadItems(const TDicomElementHeader& sequence, TPXDicomItems& items, int64_t end) {
    // ReadItems, ReadItem and ReadValue call each other, so the depth has to be limited here.
    // ReadValue also uses fDepth to tell nested pixel data from the main one.
    const TNestingLevel level(fDepth, MaxDicomNesting, "DICOM");
    // Elements in an implicit sequence are implicit too. In an explicit one, each item decides
    // anew by its first element, as ReadItem gets a copy of this encoding.
    TEncoding encoding{sequence.IsBigEndian, sequence.IsExplicit ? std::nullopt : std::optional(false)};
    try {
        while (fStream.Position() < end) {
            const TDicomElementHeader header = ReadHeader(encoding, end);
            if (header.Tag != DicomItemTag) {
                // The end mark is consumed. Any other tag belongs to the enclosing list, so the
                // stream goes back to its first byte.
                if (header.Tag != DicomSequenceEndTag)
                    fStream.SetPosition(header.Position);
                return;
            }
            TPXDicomTags item;
            item.SetSorted(false);
            // Nothing tells where such an item ends if it is damaged, so the exception leaves the
            // loop. An item with a length can be skipped instead.
            if (header.Length == DicomUndefinedLength) {
                ReadItem(item, encoding, end);
                items.push_back(std::move(item));
                continue;
            }
            const int64_t itemEnd = EndOfValue(header.Length, end);
            try {
                ReadItem(item, encoding, itemEnd);
                items.push_back(std::move(item));
            } catch (const EImageDataError&) {
                // Only this item is lost.
            }
            fStream.SetPosition(itemEnd);
        }
    } catch (const EImageDataError&) {
        // Without a length, the start of the next element is unknown.
        if (sequence.Length == DicomUndefinedLength)
            throw;
    }
}

void TDicomElementReader::ReadItem(TPXDicomTags& item, TEncoding encoding, int64_t end) {
    while (fStream.Position() < end) {
        const TDicomElementHeader header = ReadHeader(encoding, end);
        if (header.Tag == DicomItemEndTag)
            return;
        ReadValue(header, item, end);
    }
}

// Walks over the fragments to find the end mark, then goes back and reads everything in one piece,
// headers included. An empty first item, a fragment of 100 bytes and the end mark give 8 + 108 + 8
// = 124 bytes. A fragment of undefined length fails the check against INT_MAX.
QByteArray TDicomElementReader::ReadFragments(int64_t end) {
    const int64_t start = fStream.Position();
    TEncoding encoding;
    for (TDicomElementHeader header; header.Tag != DicomSequenceEndTag;) {
        header = ReadHeader(encoding, end);
        fStream.SetPosition(EndOfValue(header.Length, std::min(end, start + INT_MAX)));
    }
    const int64_t size = fStream.Position() - start;
    fStream.SetPosition(start);
    return ReadExactly(fStream, size, "DICOM");
}

// ---- Writing ----

bool TDicomElementWriter::IsBigEndian(uint32_t tag) const {
    return fIsBigEndian && tag >> 16 != MetaGroup;
}

template <typename T>
void TDicomElementWriter::AddNumber(T value, uint32_t tag) {
    value = IsBigEndian(tag) ? qToBigEndian(value) : qToLittleEndian(value);
    fBytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// `start` must directly follow a length field of four bytes, because that is what gets
// overwritten.
void TDicomElementWriter::PatchLength(int64_t start, uint32_t tag) {
    const auto length = uint32_t(fBytes.size() - start);
    qToUnaligned(IsBigEndian(tag) ? qToBigEndian(length) : qToLittleEndian(length),
                 fBytes.data() + start - 4);
}

// Writes 8 bytes for items and for types with a short length, and 12 for types with a long one. A
// short length must not exceed 0xFFFF; AddTag changes the type to dvUN where it would.
void TDicomElementWriter::AddHeader(uint32_t tag, TPXDicomTagType type, uint32_t length) {
    AddNumber(uint16_t(tag >> 16), tag);
    AddNumber(uint16_t(tag), tag);
    if (tag >> 16 != ItemGroup) {
        fBytes += GetDicomVRCode(type);
        AddNumber(uint16_t(HasLongLength(type) ? 0 : length), tag);
        if (!HasLongLength(type))
            return;
    }
    AddNumber(length, tag);
}

void TDicomElementWriter::AddTags(const TPXDicomTags& tags) {
    // An item without a Pixel Representation has that of the list around it.
    const bool wasSigned = fIsSigned;
    // Looked up before any tag is written, as AddTag needs it to choose between dvSS and dvUS.
    fIsSigned = tags.GetTagNumeric(0x0028, 0x0103, fIsSigned) == 1;
    for (auto tag = tags.begin(); tag != tags.end();) {
        const uint16_t group = tag->Group;
        // A group gets a length only if the list has one, as element 0 at the group's start. Its
        // old value is skipped in the loop below; a zero holds the place until the group is
        // written.
        const uint32_t lengthTag = uint32_t(group) << 16;
        // The length of the pixels' group isn't known here, and no reader needs it.
        const bool hasLength = tag->Element == 0 && group != DicomPixelDataTag >> 16 && group != ItemGroup;
        if (hasLength) {
            AddHeader(lengthTag, dvUL, 4);
            AddNumber(uint32_t(0), lengthTag);
        }
        const int64_t start = fBytes.size();
        for (; tag != tags.end() && tag->Group == group; ++tag)
            if (tag->Element != 0 && group != ItemGroup)
                AddTag(*tag);
        if (hasLength)
            PatchLength(start, lengthTag);
    }
    // Elements after a nested item must again follow the setting of their own list.
    fIsSigned = wasSigned;
}

void TDicomElementWriter::AddTag(const TPXDicomTag& tag) {
    // Sequences and items get real lengths, so no end marks are written. An item with 20 bytes of
    // elements has the length 20, and a sequence with just this item has 28, as the item's header
    // counts.
    if (!tag.Children.empty()) {
        AddHeader(tag.Number(), dvSQ, 0);
        const int64_t start = fBytes.size();
        for (const TPXDicomTags& item : tag.Children) {
            AddHeader(DicomItemTag, dvUnknown, 0);
            const int64_t itemStart = fBytes.size();
            AddTags(item);
            PatchLength(itemStart, DicomItemTag);
        }
        PatchLength(start, tag.Number());
    } else if (HoldsDicomFragments(tag)) {
        AddHeader(tag.Number(), dvOB, DicomUndefinedLength);
        fBytes += tag.Data;
    } else {
        QByteArray data = tag.Data;
        // DICOM values have an even length. Text is filled up with a space, but UIDs and binary
        // data with a zero.
        if (data.size() % 2)
            data += IsDicomTextType(tag.DataType) && tag.DataType != dvUI ? ' ' : '\0';
        // The type is also unknown if a sequence has bytes instead of items.
        const bool isUnknown = tag.DataType == dvUnknown || (tag.DataType == dvSQ && !data.isEmpty()) ||
                               (data.size() > 0xFFFF && !HasLongLength(tag.DataType));
        // dvUSorSS exists only in the tag list, so a file needs one of the two real types.
        const TPXDicomTagType type = isUnknown                  ? dvUN
                                     : tag.DataType != dvUSorSS ? tag.DataType
                                     : fIsSigned                ? dvSS
                                                                : dvUS;
        // Swaps the local copy, so the caller's tag list stays as it was.
        if (IsBigEndian(tag.Number()))
            SwapDicomUnits(data.data(), data.size(), DicomUnitSize(type));
        AddHeader(tag.Number(), type, uint32_t(data.size()));
        fBytes += data;
    }
}

}
