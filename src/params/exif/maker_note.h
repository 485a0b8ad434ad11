// The maker note, a block in the EXIF directory that each camera maker designs for itself. Most notes consist
// of a signature and a TIFF directory, but differ in where offsets count from.
#pragma once

#include <functional>

#include "params/exif/maker_note_moving.h"
#include "params/tiff/tag_getters.h"

namespace pixolan {

// What offsets count from. pxmnAbsolute: the TIFF header of the EXIF block. pxmnTIFFHeader: the note itself,
// its own TIFF header if it has one, or the place where the note once was. pxmnEXIFSegment: a position that
// the caller passes.
enum TPXMakerNoteBase : uint8_t { pxmnAbsolute, pxmnTIFFHeader, pxmnEXIFSegment };
// What follows the signature: the directory, a TIFF header, or the offset of the directory.
enum TPXMakerNoteHeader : uint8_t { pxmnNONE, pxmnTIFF, pxmnIFDOFFSET };
enum TPXMakerNoteByteOrder : uint8_t { pxboFromEXIF, pxboFromTIFFHeader, pxboLittleEndian, pxboBigEndian };

struct TPXEXIFMakerNoteDeviceInfo {
    QByteArrayView signature;
    TPXMakerNoteBase base = pxmnAbsolute;
    TPXMakerNoteHeader headerType = pxmnNONE;
    TPXMakerNoteByteOrder byteOrder = pxboFromEXIF;
    int sigbypass = 0;           // bytes after the signature that differ from camera to camera
    TTIFFHeader TIFFHeader = {}; // as the note has it
};

// Called for each entry with its position in the stream, the note's byte order and its 12 bytes.
using TPXTagsHandlerAddTagFunc = std::function<void(int64_t position, bool littleEndian, const char* entry)>;

// Holds a note as it was read, and its directory in a form that can be queried and written to any place.
// Positions in streams count from the TIFF header of the EXIF block.
class TPXTagsHandler : public TPXTagGetters {
public:
    TPXTagsHandler() { fIFD.Stream = &fData; }

    void Clear();
    void Assign(const TPXTagsHandler& source);

    // Both read `size` bytes at the stream's position. A note that isn't understood leaves Data empty, and
    // with `clearOnFail` the unparsed bytes too. Entries whose values lie outside the note get the count 0.
    void ReadFromStream(TStream& stream, int64_t size, bool littleEndian, int64_t exifSegmentPos,
                        bool clearOnFail, const TPXTagsHandlerAddTagFunc& addTagFunc = {});
    void ReadFromStreamUnparse(TStream& stream, int64_t size);
    // Writes the note with offsets that fit the stream's position, for an EXIF block of the given byte order.
    // Returns the number of bytes. It is 0, and nothing is written, if there is no directory or if the note
    // is too long for a JPEG marker.
    int WriteToStream(TStream& stream, int64_t exifSegmentPos, bool littleEndian = true) const;

    // The directory: the number of entries, the entries, and their longer values. All numbers are
    // little-endian, and offsets count from the first byte. Call Update after changing it.
    TMemoryStream& Data() { return fData; }
    const TMemoryStream& Data() const { return fData; }
    void Update();

    const QByteArray& UnparsedData() const { return fUnparsedData; }
    int UnparsedDataLength() const { return int(fUnparsedData.size()); }
    void SetUnparsedData(const QByteArray& bytes);
    // Calls `change` for each form in which the note is held. It must return as many bytes as it gets.
    void ChangeBytes(const std::function<QByteArray(const QByteArray& bytes)>& change);
    const TPXEXIFMakerNoteDeviceInfo& EXIFMakerInfo() const { return fEXIFMakerInfo; }

private:
    friend class TPXTagsHandlerRelocator;

    bool Parse(int64_t position, bool littleEndian, int64_t exifSegmentPos,
               const TPXTagsHandlerAddTagFunc& addTagFunc);
    bool IsLittleEndian(bool exifIsLittleEndian) const;
    QByteArray Build(int64_t position, int64_t exifSegmentPos, bool littleEndian) const;

    QByteArray fUnparsedData;
    TPXEXIFMakerNoteDeviceInfo fEXIFMakerInfo;
    TMemoryStream fData;
    QByteArray fDataAsRead;   // fData as it was parsed; empty once fUnparsedData has been replaced
    TMakerNoteLayout fLayout; // of the unparsed bytes
};

// Adapts a note in a stream to a place `offset` bytes further on. Offsets that count from the note itself
// stay. Entries whose values don't lie between the note's start and the stream's end get the count 0.
class TPXTagsHandlerRelocator {
public:
    TPXTagsHandlerRelocator(TStream& stream, int64_t position, int64_t offset, bool littleEndian)
        : fStream(stream), fPosition(position), fOffset(offset), fLittleEndian(littleEndian) {}

    void Relocate();

private:
    TStream& fStream;
    int64_t fPosition;
    int64_t fOffset;
    bool fLittleEndian; // of the directory that holds the note
};

}
