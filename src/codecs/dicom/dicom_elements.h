// Data elements as they stand in a DICOM file: tag, type (unless it is implicit), length, value.
#pragma once

#include <cstdint>
#include <optional>

#include <QByteArray>

#include "bitmap/metadata/dicom_tags.h"

namespace pixolan {

class TStream;

constexpr uint32_t DicomPixelDataTag = 0x7FE00010;
constexpr uint32_t DicomItemTag = 0xFFFEE000;
constexpr uint32_t DicomItemEndTag = 0xFFFEE00D;
constexpr uint32_t DicomSequenceEndTag = 0xFFFEE0DD;
// The value ends with a mark.
constexpr uint32_t DicomUndefinedLength = 0xFFFFFFFF;

struct TDicomElementHeader {
    int64_t Position = 0; // of its first byte
    uint32_t Tag = 0;
    TPXDicomTagType DataType = dvUN; // as the tag list keeps it
    uint32_t Length = 0;
    bool IsBigEndian = false; // of the value
    bool IsExplicit = false;
};

// Reverses the bytes of each whole number of `unitSize` bytes.
void SwapDicomUnits(void* data, int64_t size, int unitSize);

// Reads as far as the data makes sense, and never raises for what it finds.
class TDicomElementReader {
public:
    explicit TDicomElementReader(TStream& stream);

    // Appends elements up to the end of the stream or the main pixel data, whose header is the result then;
    // the stream stands at its value.
    std::optional<TDicomElementHeader> ReadUpToPixels(TPXDicomTags& tags);
    // Appends the element, whose value the stream stands at.
    void ReadValue(const TDicomElementHeader& header, TPXDicomTags& tags);

    // Why the reading ended before the stream did; empty when it didn't.
    const QString& Damage() const { return fDamage; }
    // The value of nested pixel data that is a whole JPEG file, -1 when there is none.
    int64_t ThumbPos() const { return fThumbPos; }

private:
    struct TEncoding {
        bool IsBigEndian = false;
        std::optional<bool> IsExplicit; // the first element tells
    };

    TDicomElementHeader ReadHeader(TEncoding& encoding, int64_t end);
    void ReadValue(const TDicomElementHeader& header, TPXDicomTags& tags, int64_t end);
    void ReadItems(const TDicomElementHeader& sequence, TPXDicomItems& items, int64_t end);
    void ReadItem(TPXDicomTags& item, TEncoding encoding, int64_t end);
    QByteArray ReadFragments(int64_t end);
    void ChooseByteOrder(const TPXDicomTags& tags);
    QByteArray Peek(int count);
    int64_t EndOfValue(uint32_t length, int64_t end) const;

    TStream& fStream;
    int64_t fSize;
    TEncoding fEncoding; // of the top level
    int fDepth = 0;
    int fElements = 0;
    int64_t fThumbPos = -1;
    QString fDamage;
};

// Always with explicit types.
class TDicomElementWriter {
public:
    explicit TDicomElementWriter(bool isBigEndian) : fIsBigEndian(isBigEndian) {}

    // Lengths of groups, sequences and items are counted here, whatever the list says.
    void AddTags(const TPXDicomTags& tags);
    // `type` counts for all but items and their end marks.
    void AddHeader(uint32_t tag, TPXDicomTagType type, uint32_t length);
    const QByteArray& Bytes() const { return fBytes; }

private:
    void AddTag(const TPXDicomTag& tag);
    template <typename T>
    void AddNumber(T value, uint32_t tag);
    // Fills the four bytes before `start` with the number of bytes from there on.
    void PatchLength(int64_t start, uint32_t tag);
    bool IsBigEndian(uint32_t tag) const;

    bool fIsBigEndian;
    QByteArray fBytes;
};

}
