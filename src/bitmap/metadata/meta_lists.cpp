/*
 * Edits, stores and reads back two kinds of image metadata: the markers of a JPEG and the datasets
 * of an IPTC block. Before a caller's index is used to change an element, At checks it and raises
 * EPXException. Both lists have a private stream form made of counts and lengths, which is read
 * into a temporary list first; IPTC also has the standard tagged form found in image files. Texts
 * enter the IPTC list through Encode, which may convert the stored texts and add a dataset, so
 * element references must be taken after that call. IPTC edits set fUserChanged, and reading the
 * standard form clears it.
 */
#include "bitmap/metadata/meta_lists.h"

#include <algorithm>
#include <tuple>

#include <QtEndian>

#include "foundation/definitions/errors.h"
#include "platform/files/streams.h"
#include "platform/text/text.h"

namespace pixolan {

// Serves both list types; a const list gives a const reference.
template <typename List>
static auto& At(List& list, int index) {
    if (index < 0 || index >= std::ssize(list))
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
    return list[size_t(index)];
}

// ---- Markers ----

// The length field of a JPEG marker has 16 bits and counts itself.
constexpr int LongestPayload = 65533;

// Called before a list is touched, so a payload that is too long leaves the markers as they were.
static void CheckPayload(const QByteArray& data) {
    if (data.size() > LongestPayload)
        throw EPXException("Marker too long");
}

int TPXMarkerList::AddMarker(uint8_t marker, const QByteArray& data) {
    InsertMarker(Count(), marker, data);
    return Count() - 1;
}

void TPXMarkerList::InsertMarker(int index, uint8_t marker, const QByteArray& data) {
    CheckPayload(data);
    // An index equal to Count() appends. Any other must name an existing marker, and At is called
    // just for that check: with 3 markers, 0 to 3 are accepted, while -1 and 4 raise.
    if (index != Count())
        At(fMarkers, index);
    fMarkers.insert(fMarkers.begin() + index, {marker, data});
}

void TPXMarkerList::SetMarker(int index, uint8_t marker, const QByteArray& data) {
    CheckPayload(data);
    At(fMarkers, index) = {marker, data};
}

uint8_t TPXMarkerList::GetMarkerType(int index) const {
    return At(fMarkers, index).Type;
}

int TPXMarkerList::GetMarkerLength(int index) const {
    return int(At(fMarkers, index).Data.size());
}

// The reference points into the list, so it must not be kept across an insertion, a deletion or a
// sort.
const QByteArray& TPXMarkerList::GetMarkerData(int index) const {
    return At(fMarkers, index).Data;
}

QList<QByteArray> TPXMarkerList::DataOfAll(uint8_t marker) const {
    QList<QByteArray> payloads;
    for (const TMarker& each : fMarkers)
        if (each.Type == marker)
            payloads << each.Data;
    return payloads;
}

int TPXMarkerList::IndexOf(uint8_t marker) const {
    auto found =
        std::find_if(fMarkers.begin(), fMarkers.end(), [=](const TMarker& m) { return m.Type == marker; });
    return found == fMarkers.end() ? -1 : int(found - fMarkers.begin());
}

void TPXMarkerList::DeleteMarker(int index) {
    At(fMarkers, index);
    fMarkers.erase(fMarkers.begin() + index);
}

void TPXMarkerList::DeleteMarkerInstances(uint8_t marker) {
    std::erase_if(fMarkers, [=](const TMarker& m) { return m.Type == marker; });
}

// The markers that stay keep their order. With no types given, the list ends up empty.
void TPXMarkerList::ClearExcept(std::span<const uint8_t> types) {
    std::erase_if(fMarkers, [=](const TMarker& m) {
        return std::find(types.begin(), types.end(), m.Type) == types.end();
    });
}

void TPXMarkerList::Sort() {
    constexpr uint8_t App1 = 0xE1, App2 = 0xE2;
    // The key is compared from left to right, and false sorts before true. So !isExif puts EXIF
    // first among the APP1 markers, and isProfile puts the profile parts behind other APP2
    // markers.
    auto key = [](const TMarker& marker) {
        bool isExif = marker.Type == App1 && marker.Data.startsWith(QByteArray("Exif\0", 5));
        // A profile part has 12 bytes of signature, then its number and the number of parts, so at
        // least 14 bytes.
        bool isProfile = marker.Type == App2 && marker.Data.size() > 13 &&
                         marker.Data.startsWith(QByteArray("ICC_PROFILE\0", 12));
        // Without the cast, numbers above 127 could become negative and sort to the front.
        int chunk = isProfile ? uint8_t(marker.Data[12]) : 0;
        return std::tuple(marker.Type, !isExif, isProfile, chunk);
    };
    // Stable, because the parts of a long XMP packet depend on their order.
    std::stable_sort(fMarkers.begin(), fMarkers.end(),
                     [&](const TMarker& a, const TMarker& b) { return key(a) < key(b); });
}

// LoadFromStream must read the same widths in the same order: a version byte, a count of 4 bytes,
// then for each marker its type, a length of 4 bytes and the payload.
void TPXMarkerList::SaveToStream(TStream& stream) const {
    stream.WriteValue(uint8_t(0)); // version
    stream.WriteValue(int32_t(Count()));
    for (const TMarker& marker : fMarkers) {
        stream.WriteValue(marker.Type);
        stream.WriteValue(int32_t(marker.Data.size()));
        stream.WriteBytes(marker.Data);
    }
}

bool TPXMarkerList::LoadFromStream(TStream& stream) {
    uint8_t version;
    int32_t count;
    if (!stream.TryReadValue(version) || !stream.TryReadValue(count) || count < 0)
        return false;
    // Collected apart and moved into fMarkers after the last marker, so that data which break off
    // halfway leave the list unchanged.
    std::vector<TMarker> markers;
    for (int i = 0; i < count; ++i) {
        uint8_t type;
        int32_t length;
        if (!stream.TryReadValue(type) || !stream.TryReadValue(length) || length < 0 ||
            length > LongestPayload)
            return false;
        QByteArray data = stream.ReadBytes(length);
        if (data.size() != length)
            return false;
        markers.push_back({type, data});
    }
    fMarkers = std::move(markers);
    return true;
}

// ---- IPTC ----

// Dataset 1:90 names the character set of all texts; this is UTF-8's name.
static constexpr QByteArrayView Utf8Name = "\x1B%G";

QByteArray TPXIPTCInfoList::Encode(const QString& text) {
    const QByteArray utf8 = text.toUtf8(), ansi = TextToAnsi(text);
    // Without dataset 1:90, IndexOf gives -1 and GetItemData an empty value, which doesn't match
    // the name.
    if (GetItemData(IndexOf(1, 90)) == Utf8Name)
        return utf8;
    // Equal bytes alone don't call for UTF-8, as plain ASCII is the same in both encodings. The
    // way through Latin 1 and back tells them apart: "abc" survives it and leaves the list alone,
    // a Greek word doesn't.
    if (ansi == utf8 && text != QString::fromLatin1(text.toLatin1()))
        UseUtf8();
    return ansi;
}

// Converts the texts of record 2 and then names the new character set. Binary datasets are left
// out, because decoding them as text would change their bytes.
void TPXIPTCInfoList::UseUtf8() {
    constexpr int Binary[] = {0, 125, 150, 151, 152, 153, 154, 200, 201, 202}; // versions, pictures, sounds
    for (TItem& item : fItems)
        if (item.RecordNumber == 2 && std::ranges::count(Binary, item.DataSet) == 0)
            item.Value = AnsiToText(item.Value).toUtf8();
    // Added at the end, where it moves no other dataset.
    if (const int index = IndexOf(1, 90); index >= 0)
        fItems[size_t(index)].Value = Utf8Name.toByteArray();
    else
        AddBufferItem(1, 90, Utf8Name.toByteArray());
}

int TPXIPTCInfoList::AddBufferItem(int recordNumber, int dataSet, const QByteArray& value) {
    fItems.push_back({recordNumber, dataSet, value});
    fUserChanged = true;
    return Count() - 1;
}

// Encode runs before the item is added, so a dataset 1:90 that it appends lies in front of the new
// item, and the returned index is still that of the new item.
int TPXIPTCInfoList::AddStringItem(int recordNumber, int dataSet, const QString& value) {
    return AddBufferItem(recordNumber, dataSet, Encode(value));
}

void TPXIPTCInfoList::InsertStringItem(int index, int recordNumber, int dataSet, const QString& value) {
    // Checked before Encode, so that a wrong index raises before any text is converted.
    if (index != Count())
        At(fItems, index);
    const QByteArray encoded = Encode(value); // may add a dataset, which moves the items
    fItems.insert(fItems.begin() + index, {recordNumber, dataSet, encoded});
    fUserChanged = true;
}

QString TPXIPTCInfoList::Strings(int index) const {
    return AnsiToText(GetItemData(index));
}

void TPXIPTCInfoList::SetStrings(int index, const QString& value) {
    // The right side of an assignment is evaluated first. Encode has therefore finished adding to
    // the list when At takes its reference, which an addition could otherwise leave dangling.
    At(fItems, index).Value = Encode(value);
    fUserChanged = true;
}

int TPXIPTCInfoList::RecordNumber(int index) const {
    return At(fItems, index).RecordNumber;
}

void TPXIPTCInfoList::SetRecordNumber(int index, int value) {
    At(fItems, index).RecordNumber = value;
    fUserChanged = true;
}

int TPXIPTCInfoList::DataSet(int index) const {
    return At(fItems, index).DataSet;
}

void TPXIPTCInfoList::SetDataSet(int index, int value) {
    At(fItems, index).DataSet = value;
    fUserChanged = true;
}

// Accepts -1, so that the result of IndexOf can be passed on without a check.
QByteArray TPXIPTCInfoList::GetItemData(int index) const {
    return index >= 0 && index < Count() ? fItems[size_t(index)].Value : QByteArray();
}

int TPXIPTCInfoList::IndexOf(int recordNumber, int dataSet) const {
    auto found = std::find_if(fItems.begin(), fItems.end(), [=](const TItem& item) {
        return item.RecordNumber == recordNumber && item.DataSet == dataSet;
    });
    return found == fItems.end() ? -1 : int(found - fItems.begin());
}

QStringList TPXIPTCInfoList::TextsOf(int recordNumber, int dataSet) const {
    QStringList texts;
    for (int i = 0; i < Count(); ++i)
        if (RecordNumber(i) == recordNumber && DataSet(i) == dataSet) {
            QString text = Strings(i);
            // Zeros at the end are dropped before carriage returns become blanks: "a\rb" followed
            // by two zeros gives "a b".
            while (text.endsWith(QChar(0)))
                text.chop(1);
            texts += text.replace('\r', ' ');
        }
    return texts;
}

void TPXIPTCInfoList::DeleteItem(int index) {
    At(fItems, index);
    fItems.erase(fItems.begin() + index);
    fUserChanged = true;
}

void TPXIPTCInfoList::Clear() {
    fItems.clear();
    fUserChanged = true;
}

void TPXIPTCInfoList::Assign(const TPXIPTCInfoList& source) {
    fItems = source.fItems;
    fUserChanged = true;
}

void TPXIPTCInfoList::SaveToStream(TStream& stream) const {
    stream.WriteValue(int32_t(0)); // version
    stream.WriteValue(int32_t(Count()));
    for (const TItem& item : fItems) {
        stream.WriteValue(int32_t(item.RecordNumber));
        stream.WriteValue(int32_t(item.DataSet));
        stream.WriteValue(int32_t(item.Value.size()));
        stream.WriteBytes(item.Value);
    }
}

bool TPXIPTCInfoList::LoadFromStream(TStream& stream) {
    int32_t version, count;
    if (!stream.TryReadValue(version) || !stream.TryReadValue(count) || count < 0)
        return false;
    QList<TItem> items;
    for (int i = 0; i < count; ++i) {
        int32_t recordNumber, dataSet, length;
        if (!stream.TryReadValue(recordNumber) || !stream.TryReadValue(dataSet) ||
            !stream.TryReadValue(length) || length < 0)
            return false;
        QByteArray value = stream.ReadBytes(length);
        if (value.size() != length)
            return false;
        items.push_back({recordNumber, dataSet, value});
    }
    fItems = std::move(items);
    // A list from this form counts as edited, unlike one from LoadFromStandardBuffer.
    fUserChanged = true;
    return true;
}

// A dataset consists of 0x1C, its record and number, the length in two bytes, and the value. From 32768 on,
// the length is 0x8004 and four bytes. Record 2, dataset 0 holds the version of the record.
constexpr char TagMarker = 0x1C;

template <typename T>
static void AppendBigEndian(QByteArray& bytes, T value) {
    // After the conversion the high byte comes first in memory, so that a 16-bit 300 is appended
    // as 01 2C.
    value = qToBigEndian(value);
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

static void AppendDataset(QByteArray& datasets, int record, int dataSet, const QByteArray& value) {
    datasets.append(TagMarker);
    datasets.append(char(record));
    datasets.append(char(dataSet));
    if (value.size() < 32768) {
        AppendBigEndian(datasets, uint16_t(value.size()));
    } else {
        // The high bit tells this from a plain length, and the 4 is the number of length bytes
        // that follow. A value of 40000 bytes gets 80 04 00 00 9C 40.
        AppendBigEndian(datasets, uint16_t(0x8004));
        AppendBigEndian(datasets, uint32_t(value.size()));
    }
    datasets.append(value);
}

QByteArray TPXIPTCInfoList::SaveToStandardBuffer(bool writeHeader) const {
    if (fItems.empty())
        return {};
    // A copy, as saving leaves out empty values and reorders the rest without changing the list
    // itself.
    QList<TItem> items = fItems;
    items.removeIf([](const TItem& item) { return item.Value.isEmpty(); });
    if (IndexOf(2, 0) < 0 && std::ranges::count(items, 2, &TItem::RecordNumber) > 0)
        items.push_back({2, 0, QByteArray("\0\2", 2)});
    // Sorts by record. The version comes first in its record.
    std::ranges::stable_sort(items, {}, [](const TItem& item) {
        // False sorts first: 2:5, 2:0, 1:90 become 1:90, 2:0, 2:5. Other datasets of a record keep
        // their order, because the sort is stable.
        return std::pair(item.RecordNumber, item.RecordNumber == 2 && item.DataSet != 0);
    });
    QByteArray datasets;
    for (const TItem& item : items)
        AppendDataset(datasets, item.RecordNumber, item.DataSet, item.Value);
    QByteArray buffer;
    if (writeHeader) {
        // The length is given because the text contains zeros: 14 bytes of program name, 4 of
        // block signature, 2 of resource number and 2 for an empty, padded name.
        buffer = QByteArray("Photoshop 3.0\0"
                            "8BIM\x04\x04\0\0",
                            22);
        // This size leaves out the padding byte that may follow the datasets.
        AppendBigEndian(buffer, uint32_t(datasets.size()));
    }
    buffer.append(datasets);
    if (buffer.size() % 2 != 0)
        buffer.append('\0');
    return buffer;
}

// Returns the datasets inside the resource block that image files wrap them in.
static QByteArray UnwrapResource(const QByteArray& buffer) {
    qsizetype start = buffer.indexOf(QByteArray("8BIM\x04\x04", 6));
    if (start < 0 || start + 7 > buffer.size())
        return {};
    qsizetype nameLength = uint8_t(buffer[start + 6]);
    // The name and its length byte together are padded to an even size: a name of 0 characters
    // takes 2 bytes, one of 4 takes 6.
    qsizetype size = start + 6 + (1 + nameLength + 1) / 2 * 2;
    if (size + 4 > buffer.size())
        return {};
    // If the stated size goes beyond the buffer, mid returns what is there.
    return buffer.mid(size + 4, qFromBigEndian<uint32_t>(buffer.constData() + size));
}

bool TPXIPTCInfoList::LoadFromStandardBuffer(const QByteArray& buffer) {
    Clear();
    QByteArray data = buffer;
    if (buffer.startsWith("Photoshop 3.0") || buffer.startsWith("8BIM"))
        data = UnwrapResource(buffer);
    // Skips whatever precedes the first tag. When there is none, position is 0 and the reading
    // loop ends at once.
    qsizetype position = std::max<qsizetype>(data.indexOf(TagMarker), 0);
    // Of several tag bytes in a row, the last one begins the dataset.
    while (position + 1 < data.size() && data[position] == TagMarker && data[position + 1] == TagMarker)
        ++position;
    // A segment of a JPEG has room for this many. There must be a limit, as thousands of pages may refer to
    // the same bytes, and each has a list of its own.
    constexpr qsizetype mostItems = 13'000;
    // Needs the five bytes of a short header. Each round moves on by at least that much, so the
    // loop ends even when the lengths are 0.
    while (position + 5 <= data.size() && data[position] == TagMarker && fItems.size() < mostItems) {
        const char* header = data.constData() + position;
        int64_t length = qFromBigEndian<uint16_t>(header + 3);
        int headerSize = 5;
        if (length & 0x8000) {
            headerSize = 9;
            if (position + headerSize > data.size())
                break;
            length = qFromBigEndian<uint32_t>(header + 5);
        }
        // A dataset that reaches past the end stops the reading, but those before it are kept and
        // the result is still true.
        if (length > data.size() - position - headerSize)
            break;
        fItems.push_back({uint8_t(header[1]), uint8_t(header[2]), data.mid(position + headerSize, length)});
        position += headerSize + length;
    }
    // Must come after Clear, which has set the flag.
    fUserChanged = false;
    return !fItems.empty();
}

}
