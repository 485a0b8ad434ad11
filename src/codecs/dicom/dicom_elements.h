// Data elements as a DICOM file stores them: tag, type (unless it is implicit), length, value.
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
// Instead of a length, a mark ends the value.
constexpr uint32_t DicomUndefinedLength = 0xFFFFFFFF;

struct TDicomElementHeader {
    int64_t Position = 0; // of its first byte
    uint32_t Tag = 0;
    TPXDicomTagType DataType = dvUN; // the type in the tag list
    uint32_t Length = 0;
    bool IsBigEndian = false; // byte order of the value
    bool IsExplicit = false;
};

// Whether the tag is a part of a drawing that lies on the picture
constexpr bool IsDicomOverlay(const TPXDicomTag& tag) {
    return tag.Group >> 8 == 0x60;
}

// Reverses the bytes of each whole number of `unitSize` bytes.
void SwapDicomUnits(void* data, int64_t size, int unitSize);

// Reads as far as the data makes sense. Damaged data raises no exception.
class TDicomElementReader {
public:
    explicit TDicomElementReader(TStream& stream);

    // Appends the elements up to the end of the stream or to the main pixel data. Returns the header of the
    // pixel data, with the stream at its value.
    std::optional<TDicomElementHeader> ReadUpToPixels(TPXDicomTags& tags);
    // Appends the element. The stream must be at its value.
    void ReadValue(const TDicomElementHeader& header, TPXDicomTags& tags);

    // Returns why reading ended before the stream did; empty when it didn't.
    const QString& Damage() const { return fDamage; }
    // Returns the position of nested pixel data that is a whole JPEG file, or -1.
    int64_t ThumbPos() const { return fThumbPos; }

private:
    struct TEncoding {
        bool IsBigEndian = false;
        std::optional<bool> IsExplicit; // the first element decides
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

// Writes elements, always with explicit types.
class TDicomElementWriter {
public:
    explicit TDicomElementWriter(bool isBigEndian) : fIsBigEndian(isBigEndian) {}

    // Calculates the lengths of groups, sequences and items, whatever the list says.
    void AddTags(const TPXDicomTags& tags);
    // `type` is ignored for items and their end marks.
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
    bool fIsSigned = false; // whether the tags describe signed samples
    QByteArray fBytes;
};

}
