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

// Application and comment markers in file order. A payload is the data after the marker's length field.
class TPXMarkerList {
public:
    int Count() const { return int(fMarkers.size()); }
    // Payloads of more than 65533 bytes raise EPXException, because a JPEG cannot hold them.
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
    // Sorts into the order in which a JPEG is written: by type, parts of a colour profile by number, EXIF
    // before other APP1 markers.
    void Sort();

    void SaveToStream(TStream& stream) const;
    // Returns false, with the list unchanged, for data that are no list of markers.
    bool LoadFromStream(TStream& stream);

private:
    struct TMarker {
        uint8_t Type;
        QByteArray Data;
    };
    std::vector<TMarker> fMarkers;
};

// IPTC datasets. An index outside the list reads as empty; writing to it raises EPXException.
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

    // The library's own stream form.
    void SaveToStream(TStream& stream) const;
    bool LoadFromStream(TStream& stream);

    // The standard form. `writeHeader` wraps it in the resource block in which JPEG and TIFF files store it.
    // Loading reads both, and returns false when there was no dataset.
    QByteArray SaveToStandardBuffer(bool writeHeader) const;
    bool LoadFromStandardBuffer(const QByteArray& buffer);

    // Whether the list was edited since it was read from a file.
    bool UserChanged() const { return fUserChanged; }
    void SetUserChanged(bool value) { fUserChanged = value; }

private:
    struct TItem {
        int RecordNumber;
        int DataSet;
        QByteArray Value;

        friend bool operator==(const TItem&, const TItem&) = default;
    };
    // Returns a text in the encoding of the list's texts. A text outside Latin 1 converts all of them to
    // UTF-8.
    QByteArray Encode(const QString& text);
    void UseUtf8();

    QList<TItem> fItems; // shared by copies until one changes
    bool fUserChanged = false;
};

}
