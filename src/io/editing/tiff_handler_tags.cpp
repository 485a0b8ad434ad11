/*
 * Reads and changes the tags of a page, whose values are kept as raw bytes in the byte order of
 * the file. Entry checks both indexes and raises for a bad one, while the getters of count, code,
 * type and length first ask HasPage and give a neutral answer for a missing page. GetValue chooses
 * GetString, GetFloat or GetInteger by the type, and SetValue goes the opposite way through
 * ValueBytes. New values enter a page through Put, so a tag index that was found before a change
 * may no longer fit.
 */
#include <algorithm>
#include <bit>
#include <cmath>

#include "io/editing/tiff_handler.h"
#include "platform/files/files.h"
#include "platform/text/text.h"

namespace pixolan {

TTIFFEntry& TPXTIFFHandler::Entry(int pageIndex, int tagIndex) {
    std::vector<TTIFFEntry>& entries = Page(pageIndex).Entries;
    if (tagIndex < 0 || tagIndex >= int(entries.size()))
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, tagIndex));
    return entries[size_t(tagIndex)];
}

int TPXTIFFHandler::GetTagsCount(int pageIndex) const {
    return HasPage(pageIndex) ? int(fTree.Pages[size_t(pageIndex)].Entries.size()) : 0;
}

int TPXTIFFHandler::FindTag(int pageIndex, int tagCode) const {
    // Codes have 16 bits in the file, so only the low 16 bits of the argument count.
    return HasPage(pageIndex) ? fTree.Pages[size_t(pageIndex)].IndexOf(uint16_t(tagCode)) : -1;
}

int TPXTIFFHandler::GetTagCode(int pageIndex, int tagIndex) const {
    return HasPage(pageIndex) ? Entry(pageIndex, tagIndex).Tag : -1;
}

TPXTagType TPXTIFFHandler::GetTagType(int pageIndex, int tagIndex) const {
    const uint16_t type = HasPage(pageIndex) ? Entry(pageIndex, tagIndex).Type : 0;
    // The number comes from the file and can be anything. Above 13 the enumeration has no name for
    // it, so 16, for example, becomes ttUnknown.
    return type <= ttLongOffset ? TPXTagType(type) : ttUnknown;
}

int64_t TPXTIFFHandler::GetTagLength(int pageIndex, int tagIndex) const {
    return HasPage(pageIndex) ? Entry(pageIndex, tagIndex).Count() : 0;
}

int64_t TPXTIFFHandler::GetTagLengthInBytes(int pageIndex, int tagIndex) const {
    return HasPage(pageIndex) ? Entry(pageIndex, tagIndex).Values.size() : 0;
}

// ---- Reading values ----

int TPXTIFFHandler::GetInteger(int pageIndex, int tagIndex, int arrayIndex) const {
    const TTIFFEntry& entry = Entry(pageIndex, tagIndex);
    // The value of a directory tag is an offset, not a number to work with, and GetValue leaves it
    // out in the same way.
    return entry.Type == tdIFD ? 0 : int(entry.Integer(arrayIndex, LittleEndian()));
}

template <typename T>
static double Quotient(const char* bytes, bool littleEndian) {
    // The denominator follows the numerator directly. A zero counts as 1, so 300/0 gives 300
    // rather than infinity.
    const T denominator = TiffNumber<T>(bytes + sizeof(T), littleEndian);
    return double(TiffNumber<T>(bytes, littleEndian)) / (denominator == 0 ? 1 : denominator);
}

double TPXTIFFHandler::GetFloat(int pageIndex, int tagIndex, int arrayIndex) const {
    const TTIFFEntry& entry = Entry(pageIndex, tagIndex);
    // Must come before the address is formed, as the values are read without a further check of
    // their bounds.
    if (arrayIndex < 0 || arrayIndex >= entry.Count())
        return 0;
    const char* bytes = entry.Values.constData() + int64_t(arrayIndex) * GetTiffDataTypeSize(entry.Type);
    switch (entry.Type) {
    case tdRational:
        return Quotient<uint32_t>(bytes, LittleEndian());
    case tdSRational:
        return Quotient<int32_t>(bytes, LittleEndian());
    case tdFloat:
        return std::bit_cast<float>(TiffNumber<uint32_t>(bytes, LittleEndian()));
    case tdDouble:
        return std::bit_cast<double>(TiffNumber<uint64_t>(bytes, LittleEndian()));
    default:
        return 0;
    }
}

QByteArray TPXTIFFHandler::GetString(int pageIndex, int tagIndex) const {
    if (tagIndex < 0)
        return {};
    const TTIFFEntry& entry = Entry(pageIndex, tagIndex);
    QByteArray text = entry.Values.left(entry.Count());
    // Only zeros at the end go. Several texts in one tag keep the zeros between them: "ab", 0,
    // "cd", 0, 0 becomes "ab", 0, "cd".
    while (text.endsWith('\0'))
        text.chop(1);
    return text;
}

QVariant TPXTIFFHandler::GetValue(int pageIndex, int tagIndex, int arrayIndex) const {
    // A missing page gives ttUnknown here and thus an invalid value, whereas a bad tag index on an
    // existing page raises in Entry. For texts the array index has no meaning and is ignored.
    switch (GetTagType(pageIndex, tagIndex)) {
    case ttUnknown:
    case ttLongOffset:
        return {};
    case ttAscii:
        return AnsiToText(GetString(pageIndex, tagIndex));
    case ttRational:
    case ttSRational:
    case ttFloat:
    case ttDouble:
        return GetFloat(pageIndex, tagIndex, arrayIndex);
    default:
        return GetInteger(pageIndex, tagIndex, arrayIndex);
    }
}

uint8_t* TPXTIFFHandler::GetValueRAW(int pageIndex, int tagIndex, int arrayIndex) {
    TTIFFEntry& entry = Entry(pageIndex, tagIndex);
    // Raises where GetFloat returns 0, because a pointer past the values could not be told from a
    // good one.
    if (arrayIndex < 0 || arrayIndex >= entry.Count())
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, arrayIndex));
    // The non-const data() gives this entry bytes of its own if it shares them with a copy, so
    // writing through the pointer doesn't change other pages.
    return reinterpret_cast<uint8_t*>(entry.Values.data()) +
           int64_t(arrayIndex) * GetTiffDataTypeSize(entry.Type);
}

// ---- Changing tags ----

// Written in ten-thousandths, or as a whole number where those don't fit.
template <typename T>
static QByteArray FractionBytes(double value, bool littleEndian) {
    constexpr double Least = std::numeric_limits<T>::min(), Most = std::numeric_limits<T>::max();
    // As uint32_t, 72.5 becomes 725000/10000. 500000 would need 5000000000, which is more than
    // 4294967295, so it is written as 500000/1. A NaN fails the comparison as well and ends as
    // 0/1.
    const T denominator = std::abs(value) * 10000 <= Most ? 10000 : 1;
    // Converting a double that is out of the range of T is undefined, hence the clamp. A negative
    // value becomes 0 in an unsigned fraction.
    const double numerator = std::isnan(value) ? 0 : std::clamp(value * denominator, Least, Most);
    return TiffBytes(T(numerator), littleEndian) + TiffBytes(denominator, littleEndian);
}

// Makes the bytes of a single value, or of a whole text. Integers are cut to the width of the
// type, so 70000 as ttShort is stored as 4464. Signed types share the unsigned path, as their bits
// are the same: -1 becomes 65535. An unknown type gives no bytes.
static QByteArray ValueBytes(TPXTagType type, const QVariant& value, bool littleEndian) {
    switch (type) {
    case ttByte:
    case ttSByte:
    case ttUndefined:
        return QByteArray(1, char(value.toLongLong()));
    case ttAscii:
        // A QByteArray is taken as it is, other values are converted from text. TIFF counts the
        // closing zero as part of the text, and GetString removes it again.
        return (value.typeId() == QMetaType::QByteArray ? value.toByteArray()
                                                        : TextToAnsi(value.toString())) +
               '\0';
    case ttShort:
    case ttSShort:
        return TiffBytes(uint16_t(value.toLongLong()), littleEndian);
    case ttLong:
    case ttSLong:
    case ttLongOffset:
        return TiffBytes(uint32_t(value.toLongLong()), littleEndian);
    case ttRational:
        return FractionBytes<uint32_t>(value.toDouble(), littleEndian);
    case ttSRational:
        return FractionBytes<int32_t>(value.toDouble(), littleEndian);
    case ttFloat:
        return TiffBytes(std::bit_cast<uint32_t>(value.toFloat()), littleEndian);
    case ttDouble:
        return TiffBytes(std::bit_cast<uint64_t>(value.toDouble()), littleEndian);
    default:
        return {};
    }
}

void TPXTIFFHandler::SetValue(int pageIndex, int tagCode, TPXTagType tagType, const QVariant& value) {
    Page(pageIndex).Put({uint16_t(tagCode), tagType, ValueBytes(tagType, value, LittleEndian())});
}

void TPXTIFFHandler::SetValueRAW(int pageIndex, int tagCode, TPXTagType tagType, int dataNum,
                                 const void* buffer) {
    // `dataNum` counts values, not bytes: 3 of ttShort need 6 bytes in `buffer`. They are copied
    // unchanged, so they must already be in the byte order of the file. A negative number counts
    // as 0.
    const int64_t size = int64_t(std::max(dataNum, 0)) * GetTiffDataTypeSize(tagType);
    Page(pageIndex).Put(
        {uint16_t(tagCode), tagType,
         buffer ? QByteArray(static_cast<const char*>(buffer), size) : QByteArray(size, '\0')});
}

void TPXTIFFHandler::DeleteTag(int pageIndex, int tagIndex) {
    // Raises for a bad index before anything is erased. The tags behind the deleted one move down
    // by one, so a loop that deletes several should run backwards.
    Entry(pageIndex, tagIndex);
    std::vector<TTIFFEntry>& entries = Page(pageIndex).Entries;
    entries.erase(entries.begin() + tagIndex);
}

void TPXTIFFHandler::ChangeTagCode(int pageIndex, int tagIndex, int newCode) {
    if (TTIFFEntry& entry = Entry(pageIndex, tagIndex); !entry.IsPointer())
        entry.Tag = uint16_t(newCode);
}

void TPXTIFFHandler::CopyTag(int srcPageIndex, int srcTagIndex, const TPXTIFFHandler& source,
                             int dstPageIndex) {
    if (!source.HasPage(srcPageIndex) || !HasPage(dstPageIndex) || srcTagIndex < 0 ||
        source.LittleEndian() != LittleEndian())
        return;
    const TTIFFEntry& entry = source.Entry(srcPageIndex, srcTagIndex);
    // What a pointer tag refers to may be just what couldn't be read. The mark goes along with it,
    // so that WriteStream refuses the page instead of losing that part silently.
    Page(dstPageIndex).IsDamaged |= entry.IsPointer() && source.fTree.Pages[size_t(srcPageIndex)].IsDamaged;
    Page(dstPageIndex).Put(entry);
}

void TPXTIFFHandler::SaveTagToFile(int pageIndex, int tagIndex, const QString& fileName) const {
    if (tagIndex < 0)
        return;
    const TTIFFEntry& entry = Entry(pageIndex, tagIndex);
    TFileReplacement file(fileName);
    // Strips and tiles come straight from their source, in the order of the pieces. The position
    // is set for each one, because pieces can share a stream.
    for (const TTIFFPiece& piece : entry.Pieces) {
        piece.Source->SetPosition(piece.Offset);
        file.Stream().CopyFrom(*piece.Source, piece.Size);
    }
    // Of the directories that the tag points to, only the first one of the first chain is saved.
    if (!entry.Chains.empty() && !entry.Chains[0].empty())
        WriteBareTIFFDirectory(file.Stream(), entry.Chains[0][0], LittleEndian());
    if (!entry.IsPointer())
        file.Stream().WriteBytes(entry.Values);
    file.Commit();
}

}
