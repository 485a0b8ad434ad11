// Metadata lists of an image: JPEG markers and IPTC datasets.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include <QByteArray>
#include <QList>
#include <QString>
#include <QStringList>

namespace pixolan {

class TStream;

// Application and comment markers in file order. A payload is what follows the marker's length field.
class TPXMarkerList {
public:
    int Count() const { return int(fMarkers.size()); }
    // Payloads of more than 65533 bytes raise EPXException: a JPEG cannot hold them.
    int AddMarker(uint8_t marker, const QByteArray& data);
    void InsertMarker(int index, uint8_t marker, const QByteArray& data);
    void SetMarker(int index, uint8_t marker, const QByteArray& data);
    uint8_t GetMarkerType(int index) const;
    int GetMarkerLength(int index) const;
    const QByteArray& GetMarkerData(int index) const;
    QList<QByteArray> DataOfAll(uint8_t marker) const; // of that type
    int IndexOf(uint8_t marker) const;                 // the first of that type, -1 when there is none
    void DeleteMarker(int index);
    void DeleteMarkerInstances(uint8_t marker);
    void Clear() { fMarkers.clear(); }
    void ClearExcept(std::span<const uint8_t> types);
    void Assign(const TPXMarkerList& source) { fMarkers = source.fMarkers; }
    // The order in which a JPEG is written: by type, chunks of a colour profile by number, EXIF before other
    // APP1.
    void Sort();

    void SaveToStream(TStream& stream) const;
    // False, and an unchanged list, for bytes that are none.
    bool LoadFromStream(TStream& stream);

private:
    struct TMarker {
        uint8_t Type;
        QByteArray Data;
    };
    std::vector<TMarker> fMarkers;
};

// IPTC datasets. An index outside the list reads as empty; writing there raises EPXException.
class TPXIPTCInfoList {
public:
    int Count() const { return int(fItems.size()); }
    int AddBufferItem(int recordNumber, int dataSet, const QByteArray& value);
    int AddStringItem(int recordNumber, int dataSet, const QString& value);
    void InsertStringItem(int index, int recordNumber, int dataSet, const QString& value);
    QString Strings(int index) const;
    void SetStrings(int index, const QString& value);
    int RecordNumber(int index) const;
    void SetRecordNumber(int index, int value);
    int DataSet(int index) const;
    void SetDataSet(int index, int value);
    QByteArray GetItemData(int index) const;
    int GetItemLength(int index) const { return int(GetItemData(index).size()); }
    int IndexOf(int recordNumber, int dataSet) const; // -1 when there is none
    QStringList TextsOf(int recordNumber, int dataSet) const;
    void DeleteItem(int index);
    void Clear();
    void Assign(const TPXIPTCInfoList& source);
    bool HasItemsOf(const TPXIPTCInfoList& other) const { return fItems == other.fItems; }

    // The library's own form.
    void SaveToStream(TStream& stream) const;
    bool LoadFromStream(TStream& stream);

    // The standard form; `writeHeader` wraps it in the resource block in which JPEG and TIFF files carry it.
    // Both are read. False when there was no dataset.
    QByteArray SaveToStandardBuffer(bool writeHeader) const;
    bool LoadFromStandardBuffer(const QByteArray& buffer);

    // Edited since it was read from a file.
    bool UserChanged() const { return fUserChanged; }
    void SetUserChanged(bool value) { fUserChanged = value; }

private:
    struct TItem {
        int RecordNumber;
        int DataSet;
        QByteArray Value;

        friend bool operator==(const TItem&, const TItem&) = default;
    };
    // As the list's texts are written. One outside Latin 1 makes UTF-8 of them all.
    QByteArray Encode(const QString& text);
    void UseUtf8();

    QList<TItem> fItems; // shared by copies until one changes
    bool fUserChanged = false;
};

}
