/*
 * Reads maker notes into a little-endian directory that can be queried, and writes them to other
 * places with offsets that fit there. ReadFromStream keeps the raw bytes and picks a device by
 * signature; Parse then fills fData, its copy fDataAsRead, and fLayout, which tells where the
 * directory and its offsets lie in the raw bytes. WriteToStream lets Build compare fData with
 * fDataAsRead: if at most values of the same length differ, the raw bytes are patched, otherwise a
 * new note is laid out from fIFD. That is why fIFD must be reloaded with Update whenever fData
 * changes. TPXTagsHandlerRelocator uses the same reading code to adjust a note inside a stream.
 */
#include "params/exif/maker_note.h"

#include <algorithm>
#include <cstring>

#include "params/tiff/tiff_bytes.h"

namespace pixolan {

namespace {

// The length of a JPEG segment is a 16-bit number, at most 65535, so this leaves 535 bytes for
// everything else in the segment.
constexpr int LongestNote = 65000;

// Lengths are given explicitly because signatures contain zero bytes. Omitted members keep the
// defaults of the struct. The last number is sigbypass: "OLYMPUS\0II" has 10 bytes plus 2, so its
// directory starts at byte 12.
constexpr TPXEXIFMakerNoteDeviceInfo Devices[] = {
    {{"SONY CAM \0\0\0", 12}},
    {{"SONY DSC \0\0\0", 12}},
    {{"Nikon\0\x02\x10\0\0", 10}, pxmnTIFFHeader, pxmnTIFF, pxboFromTIFFHeader},
    {{"QVC\0\0\0", 6}, pxmnAbsolute, pxmnNONE, pxboBigEndian},
    {{"EPSON\0\x01\0", 8}},
    {{"Nikon\0\x01\0", 8}},
    {{"Panasonic\0\0\0", 12}},
    {{"FUJIFILM", 8}, pxmnTIFFHeader, pxmnIFDOFFSET, pxboLittleEndian},
    {{"LEICA\0\0\0", 8}, pxmnTIFFHeader},
    {{"OLYMP\0\x02\0", 8}, pxmnEXIFSegment},
    {{"Nikon\0\x02\x11\0\0", 10}, pxmnTIFFHeader, pxmnTIFF, pxboFromTIFFHeader},
    {{"Nikon\0\x02\0\0\0", 10}, pxmnTIFFHeader, pxmnTIFF, pxboFromTIFFHeader},
    {{"OLYMP\0\x01\0", 8}},
    {{"OLYMPUS\0II", 10}, pxmnTIFFHeader, pxmnNONE, pxboLittleEndian, 2},
    {{"OLYMPUS\0MM", 10}, pxmnTIFFHeader, pxmnNONE, pxboBigEndian, 2},
    {{"OM SYSTEM\0\0\0II", 14}, pxmnTIFFHeader, pxmnNONE, pxboLittleEndian, 2},
    {{"AOC\0", 4}, pxmnAbsolute, pxmnNONE, pxboFromEXIF, 2},
    {{"PENTAX \0II", 10}, pxmnTIFFHeader, pxmnNONE, pxboLittleEndian},
    {{"PENTAX \0MM", 10}, pxmnTIFFHeader, pxmnNONE, pxboBigEndian},
    {{"RICOH\0II", 8}, pxmnTIFFHeader, pxmnNONE, pxboLittleEndian},
    {{"RICOH\0MM", 8}, pxmnTIFFHeader, pxmnNONE, pxboBigEndian},
    {{"RICOH\0\0\0", 8}},
    {{"Ricoh", 5}, pxmnAbsolute, pxmnNONE, pxboFromEXIF, 3},
    {{"SIGMA\0\0\0", 8}, pxmnAbsolute, pxmnNONE, pxboFromEXIF, 2},
    {{"FOVEON\0\0", 8}, pxmnAbsolute, pxmnNONE, pxboFromEXIF, 2},
    {{"SANYO\0\x01\0", 8}},
    {{"JVC ", 4}},
    {{"Apple iOS\0\0\x01MM", 14}, pxmnTIFFHeader, pxmnNONE, pxboBigEndian},
    {{"MOT\0", 4}, pxmnTIFFHeader, pxmnNONE, pxboFromEXIF, 4},
};

// Notes without a known signature are taken for a bare directory.
TPXEXIFMakerNoteDeviceInfo FindDevice(const QByteArray& note) {
    // The first match wins. A note shorter than a signature is compared with the signature's
    // beginning only; Parse then rejects it, as the directory would start past its end.
    for (const TPXEXIFMakerNoteDeviceInfo& device : Devices)
        if (note.startsWith(device.signature.first(std::min(note.size(), device.signature.size()))))
            return device;
    return {};
}

struct TEntry {
    uint16_t Tag;
    uint16_t Type;
    QByteArray Values; // little-endian
};

// Returns a directory: the entries, `gap` zero bytes, and the values that don't fit into the entries, at
// multiples of `alignment`. `offset` is the offset of its first byte.
QByteArray BuildDirectory(const std::vector<TEntry>& entries, int64_t offset, int gap, int alignment,
                          bool littleEndian) {
    // `offset` is moved past the entries, to where `outside` begins. With 3 entries, an offset of
    // 8 and a gap of 4, that is 8 + 2 + 36 = 46, and the first long value goes to 50.
    QByteArray table = TiffBytes(uint16_t(entries.size()), littleEndian), outside(gap, '\0');
    offset += table.size() + int64_t(entries.size()) * NoteEntrySize;
    for (const TEntry& entry : entries) {
        const QByteArray values = littleEndian ? entry.Values : SwapTiffValues(entry.Type, entry.Values);
        // The count is in units of the type, so 6 bytes of a 2-byte type give 3. The lower limit
        // of 1 prevents a division by zero for types without a known size.
        table +=
            TiffBytes(entry.Tag, littleEndian) + TiffBytes(entry.Type, littleEndian) +
            TiffBytes(uint32_t(values.size() / std::max(GetTiffDataTypeSize(entry.Type), 1)), littleEndian);
        if (values.size() <= 4) {
            table += values.leftJustified(4, '\0');
        } else {
            // Must come before the values are appended, while the size of `outside` still tells
            // where they will start.
            table += TiffBytes(uint32_t(offset + outside.size()), littleEndian);
            // With an alignment of 2, an odd size gets one zero byte; with 1, nothing is added.
            outside += values + QByteArray(values.size() % alignment, '\0');
        }
    }
    return table + outside;
}

}

void TPXTagsHandler::Clear() {
    fUnparsedData.clear();
    fDataAsRead.clear();
    fEXIFMakerInfo = {};
    fData.Clear();
    fIFD.Clear();
}

void TPXTagsHandler::Assign(const TPXTagsHandler& source) {
    // Clear would otherwise wipe the source before it is copied.
    if (&source == this)
        return;
    Clear();
    // The bytes are copied and loaded again because fIFD reads from this object's own fData.
    fData.WriteBytes(source.fData.Bytes());
    Update();
    fUnparsedData = source.fUnparsedData;
    fDataAsRead = source.fDataAsRead;
    fLayout = source.fLayout;
    fEXIFMakerInfo = source.fEXIFMakerInfo;
}

void TPXTagsHandler::Update() {
    fIFD.LoadIFD(0);
}

void TPXTagsHandler::SetUnparsedData(const QByteArray& bytes) {
    fUnparsedData = bytes;
    // With nothing to compare against, Build can't patch the new bytes and lays out a note from
    // the directory instead.
    fDataAsRead.clear();
}

void TPXTagsHandler::ChangeBytes(const std::function<QByteArray(const QByteArray&)>& change) {
    // All three forms change alike, so a directory that equalled its copy still does, and Build
    // can keep using the raw bytes.
    fUnparsedData = change(fUnparsedData);
    fDataAsRead = change(fDataAsRead);
    const QByteArray data = change(fData.Bytes());
    fData.Clear();
    fData.WriteBytes(data);
    Update();
}

bool TPXTagsHandler::IsLittleEndian(bool exifIsLittleEndian) const {
    switch (fEXIFMakerInfo.byteOrder) {
    case pxboFromEXIF:
        return exifIsLittleEndian;
    case pxboFromTIFFHeader:
        return fEXIFMakerInfo.TIFFHeader.Id == TiffLittleEndianMark;
    default:
        return fEXIFMakerInfo.byteOrder == pxboLittleEndian;
    }
}

// ---- Reading ----

void TPXTagsHandler::ReadFromStreamUnparse(TStream& stream, int64_t size) {
    Clear();
    fUnparsedData = stream.ReadBytes(size);
}

void TPXTagsHandler::ReadFromStream(TStream& stream, int64_t size, bool littleEndian, int64_t exifSegmentPos,
                                    bool clearOnFail, const TPXTagsHandlerAddTagFunc& addTagFunc) {
    Clear();
    if (size < 2)
        return;
    // Must be taken before reading, which moves the stream on.
    const int64_t position = stream.Position();
    fUnparsedData = stream.ReadBytes(size);
    fEXIFMakerInfo = FindDevice(fUnparsedData);
    if (!Parse(position, littleEndian, exifSegmentPos, addTagFunc) && clearOnFail)
        Clear();
}

bool TPXTagsHandler::Parse(int64_t position, bool littleEndian, int64_t exifSegmentPos,
                           const TPXTagsHandlerAddTagFunc& addTagFunc) {
    const QByteArray& note = fUnparsedData;
    TPXEXIFMakerNoteDeviceInfo& device = fEXIFMakerInfo;
    int64_t at = device.signature.size() + device.sigbypass;
    // Where in the note an offset of 0 points to.
    int64_t origin = device.base == pxmnAbsolute      ? -position
                     : device.base == pxmnEXIFSegment ? -exifSegmentPos
                                                      : 0;
    if (device.headerType == pxmnTIFF && at + 8 <= note.size()) {
        // The offsets of such notes count from this inner header, and the directory is expected
        // right behind its 8 bytes. For a 10-byte signature the origin is 10 and the directory
        // starts at 18.
        std::memcpy(&device.TIFFHeader, note.constData() + at, 8);
        origin = at;
        at += 8;
    } else if (device.headerType == pxmnIFDOFFSET && at + 4 <= note.size()) {
        // This offset is read as little-endian and counts from the start of the note. It can be
        // any 32-bit number, so the check below has to follow.
        at = TiffNumber<uint32_t>(note.constData() + at, true);
    } else if (device.headerType != pxmnNONE) {
        return false;
    }
    if (at + 2 > note.size())
        return false;
    littleEndian = IsLittleEndian(littleEndian);
    auto isCount = [&](int entries) {
        // A count is plausible only if the note is large enough for that many entries.
        return entries > 0 && entries <= MostMakerNoteEntries && entries * NoteEntrySize <= note.size();
    };
    int count = TiffNumber<uint16_t>(note.constData() + at, littleEndian);
    // Programs that copy tags between files leave a note in its old byte order.
    if (const int swapped = TiffNumber<uint16_t>(note.constData() + at, !littleEndian);
        device.byteOrder == pxboFromEXIF && !isCount(count) && isCount(swapped)) {
        // A count of 18 read in the wrong order is 4608, which would need 55296 bytes. In a
        // smaller note it is therefore implausible, and 18 is taken. Devices with a fixed byte
        // order don't get here.
        littleEndian = !littleEndian;
        count = swapped;
    }
    // A count of 0 passes and gives an empty directory.
    if (count > MostMakerNoteEntries || count * NoteEntrySize > note.size())
        return false;
    fLayout = {at, origin, littleEndian};
    if (device.base != pxmnTIFFHeader)
        if (const int64_t found = LikelyOrigin(note, fLayout); found != origin) {
            // The offsets still fit a place where the note used to be. Changing the base makes
            // Build and Relocate leave them alone from now on, rather than shift them by a
            // distance that doesn't apply.
            fLayout.Origin = origin = found;
            device.base = pxmnTIFFHeader;
        }

    std::vector<TEntry> entries;
    // Without the limit, 100 entries that all point to the same 1000 bytes would grow to 100000.
    int64_t spare = 2 * note.size(); // values may overlap, but their total size is limited
    // A directory cut off by the end of the note yields the entries that are complete.
    for (at += 2; int(entries.size()) < count && at + NoteEntrySize <= note.size(); at += NoteEntrySize) {
        if (addTagFunc)
            addTagFunc(position + at, littleEndian, note.constData() + at);
        const TTIFFTAG tag = ReadTiffEntry(note.constData() + at, littleEndian);
        // For a note at position 500 with absolute offsets, the origin is -500, so an offset of
        // 620 means byte 120 of the note.
        const int64_t size = TiffValueBytes(tag), start = size <= 4 ? at + 8 : origin + tag.DataPos;
        const bool isInside = start >= 0 && start + size <= note.size() && size <= spare;
        const QByteArray values = isInside ? note.mid(start, size) : QByteArray();
        spare -= values.size();
        entries.push_back(
            {tag.IdTag, tag.DataType, littleEndian ? values : SwapTiffValues(tag.DataType, values)});
    }
    // Both copies start out identical, so any later difference is a change made by the caller.
    fDataAsRead = BuildDirectory(entries, 0, 0, 1, true);
    fData.WriteBytes(fDataAsRead);
    Update();
    return true;
}

// ---- Writing ----

// Returns the note with the values of `data` in their old places. This keeps parts that entries only point
// to: nested directories and preview pictures. Returns an empty array if `data` differs from what was read by
// more than values of the same length.
static QByteArray ChangedInPlace(QByteArray note, const TMakerNoteLayout& layout, const QByteArray& data,
                                 const QByteArray& dataAsRead) {
    if (data == dataAsRead)
        return note;
    if (data.size() != dataAsRead.size() || dataAsRead.size() < 2)
        return {};
    const int count = TiffNumber<uint16_t>(dataAsRead.constData(), true);
    for (qsizetype entryAt = 2; entryAt < 2 + count * NoteEntrySize; entryAt += NoteEntrySize) {
        const TTIFFTAG tag = ReadTiffEntry(data.constData() + entryAt, true);
        const qsizetype size = TiffValueBytes(tag);
        const bool isInside = size <= 4;
        // For short values only tag, type and count must match, as the last 4 bytes are the value
        // itself. For long ones the offset must match too, which also makes it valid for the
        // lookup below.
        if (data.mid(entryAt, isInside ? 8 : NoteEntrySize) !=
            dataAsRead.mid(entryAt, isInside ? 8 : NoteEntrySize))
            return {};
        const qsizetype at = isInside ? entryAt + 8 : tag.DataPos;
        const QByteArray values = data.mid(at, size);
        // Also skips entries whose values lay outside the note: their size is 0 here, and their
        // original entry stays as it was.
        if (values == dataAsRead.mid(at, size))
            continue;
        // Entries have the same order in both forms, and entryAt already includes the 2 bytes of
        // the count.
        const qsizetype oldEntryAt = layout.Directory + entryAt;
        const TTIFFTAG old = ReadTiffEntry(note.constData() + oldEntryAt, layout.LittleEndian);
        // The place comes from the note's own offset, as the one in `data` counts differently. The
        // length is the same, so nothing behind it moves.
        note.replace(isInside ? oldEntryAt + 8 : layout.Origin + old.DataPos, size,
                     layout.LittleEndian ? values : SwapTiffValues(tag.DataType, values));
    }
    return note;
}

QByteArray TPXTagsHandler::Build(int64_t position, int64_t exifSegmentPos, bool littleEndian) const {
    const TPXEXIFMakerNoteDeviceInfo& device = fEXIFMakerInfo;
    const QByteArray note = ChangedInPlace(fUnparsedData, fLayout, fData.Bytes(), fDataAsRead);
    // A raw note that is too long is laid out anew, which can shorten it because bytes that no
    // entry covers are dropped.
    if (!note.isEmpty() && note.size() <= LongestNote) {
        // A note with absolute offsets that moves from 500 to 700 has its origin change from -500
        // to -700; the difference of 200 is what its offsets must grow by.
        const int64_t origin = device.base == pxmnAbsolute      ? -position
                               : device.base == pxmnEXIFSegment ? -position - exifSegmentPos
                                                                : fLayout.Origin;
        // A note whose offsets count from itself fits any place.
        return device.base == pxmnTIFFHeader ? note : MoveMakerNote(note, fLayout, fLayout.Origin - origin);
    }

    littleEndian = IsLittleEndian(littleEndian);
    QByteArray head = device.signature.toByteArray();
    // The bytes between signature and directory are carried over from the old note, or filled with
    // zeros if it is too short.
    head += fUnparsedData.mid(head.size(), device.sigbypass).leftJustified(device.sigbypass, '\0');
    if (device.headerType == pxmnTIFF)
        head += TiffHeaderBytes(littleEndian, TiffVersion, 8);
    else if (device.headerType == pxmnIFDOFFSET)
        head += TiffBytes(uint32_t(head.size() + 4), true);
    // The directory's own offset, in the terms that its entries use. After an inner TIFF header it
    // is 8, the size of that header; with absolute offsets, a 6-byte signature at 500 gives 506.
    const int64_t offset = device.base == pxmnAbsolute      ? position + head.size()
                           : device.base == pxmnEXIFSegment ? position + head.size() + exifSegmentPos
                           : device.headerType == pxmnTIFF  ? 8
                                                            : head.size();
    std::vector<TEntry> entries;
    for (int i = 0; i < fIFD.NumTags(); ++i)
        entries.push_back({fIFD.GetTagID(i), fIFD.GetDataType(i), fIFD.GetRawValues(i)});
    // Four zero bytes after the entries are the TIFF link to a next directory, and zero means
    // there is none.
    constexpr int LinkSize = 4;
    return head + BuildDirectory(entries, offset, LinkSize, 2, littleEndian);
}

int TPXTagsHandler::WriteToStream(TStream& stream, int64_t exifSegmentPos, bool littleEndian) const {
    const QByteArray note =
        fIFD.NumTags() > 0 ? Build(stream.Position(), exifSegmentPos, littleEndian) : QByteArray();
    // Checked again because a newly laid out note can be too long as well.
    if (note.size() > LongestNote)
        return 0;
    stream.WriteBytes(note);
    return int(note.size());
}

void TPXTagsHandlerRelocator::Relocate() {
    TPXTagsHandler note;
    fStream.SetPosition(fPosition);
    // The note's length isn't known here, so everything up to the end of the stream is read. A
    // note that isn't understood comes back empty and is left untouched.
    note.ReadFromStream(fStream, fStream.Size() - fPosition, fLittleEndian, fPosition, true);
    if (note.UnparsedDataLength() == 0 || note.EXIFMakerInfo().base == pxmnTIFFHeader)
        return;
    // Reading has moved the stream on, and the adjusted bytes must overwrite the note where it
    // stands.
    fStream.SetPosition(fPosition);
    fStream.WriteBytes(MoveMakerNote(note.UnparsedData(), note.fLayout, fOffset));
}

}
